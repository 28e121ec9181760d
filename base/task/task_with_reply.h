#ifndef BASE_TASK_TASK_WITH_REPLY_H_
#define BASE_TASK_TASK_WITH_REPLY_H_

#include "base/core/location.h"
#include "base/functional/callback.h"
#include "base/functional/task_and_reply.h"

namespace base {

// Returns the callback that `PostTaskAndReply` posts. This callback runs the task, and then posts
// the reply to the calling sequence, which is the one that has called `BindTaskWithReply`. If the
// task or the reply never runs, it is destroyed on the calling sequence.
//
// If the calling sequence has no default task runner, the returned callback must not be run.
OnceClosure BindTaskWithReply(const Location& from_here, TaskAndReply callbacks);

}  // namespace base

#endif  // BASE_TASK_TASK_WITH_REPLY_H_
