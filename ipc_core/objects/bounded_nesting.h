#ifndef IPC_CORE_OBJECTS_BOUNDED_NESTING_H_
#define IPC_CORE_OBJECTS_BOUNDED_NESTING_H_

#include "base/functional/callback.h"

namespace ipc_core {

// Runs `step` at once. But if this thread is already inside many nested calls of this function,
// `step` is postponed and runs before the outermost call returns.
//
// A parcel may contain a portal that contains a parcel, and so on, as deep as a malicious peer
// wants. Functions that go through such parcels recursively use this function, so that the stack
// can't overflow.
void RunWithBoundedNesting(base::OnceClosure step);

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_BOUNDED_NESTING_H_
