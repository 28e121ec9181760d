#ifndef BASE_TASK_TASK_WITH_REPLY_H_
#define BASE_TASK_TASK_WITH_REPLY_H_

#include "base/core/location.h"
#include "base/functional/callback.h"
#include "base/functional/task_and_reply.h"

namespace base {

// What `PostTaskAndReply` posts: runs the task and then posts the reply to the current default
// runner of the sequence that calls this. What doesn't run is destroyed there. When there is no
// default runner the result must not run.
OnceClosure BindTaskWithReply(const Location& from_here, TaskAndReply callbacks);

}  // namespace base

#endif  // BASE_TASK_TASK_WITH_REPLY_H_
