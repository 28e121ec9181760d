#ifndef IPC_CORE_OBJECTS_BOUNDED_NESTING_H_
#define IPC_CORE_OBJECTS_BOUNDED_NESTING_H_

#include "base/functional/callback.h"

namespace ipc_core {

// Runs `step` at once, unless this thread is deep inside such steps already: then it runs before
// the outermost of them returns.
//
// A parcel may hold a portal that holds a parcel, as deep as a peer cares to make it. Whatever
// descends into them goes through here, so that no peer can overflow the stack.
void RunWithBoundedNesting(base::OnceClosure step);

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_BOUNDED_NESTING_H_
