#ifndef BASE_TASK_KEEP_FOREVER_H_
#define BASE_TASK_KEEP_FOREVER_H_

#include "base/functional/callback.h"

namespace base {

// Keeps a callback until the process ends. Use this if the callback's sequence has ended: then the
// callback can't run any more, and destroying it on another sequence wouldn't be safe. The callback
// and its arguments stay reachable, so leak checkers don't report them.
void KeepForever(OnceClosure callback);

}  // namespace base

#endif  // BASE_TASK_KEEP_FOREVER_H_
