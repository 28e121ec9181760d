#ifndef BASE_TASK_KEEP_FOREVER_H_
#define BASE_TASK_KEEP_FOREVER_H_

#include "base/functional/callback.h"

namespace base {

// For a callback whose sequence has ended, so that it can't run, nor safely be destroyed. It and
// what is bound to it stay reachable, as leak checkers want it.
void KeepForever(OnceClosure callback);

}  // namespace base

#endif  // BASE_TASK_KEEP_FOREVER_H_
