#ifndef BASE_TASK_KEEP_FOREVER_H_
#define BASE_TASK_KEEP_FOREVER_H_

#include "base/functional/callback.h"

namespace base {

// Keeps a callback until the process ends. For one whose sequence has ended: the callback can't run
// any more, and destroying it on another sequence wouldn't be safe. Leak checkers don't report the
// callback and its arguments, since they stay reachable.
void KeepForever(OnceClosure callback);

}  // namespace base

#endif  // BASE_TASK_KEEP_FOREVER_H_
