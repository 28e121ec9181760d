#ifndef BASE_TASK_TASK_RUNNER_H_
#define BASE_TASK_TASK_RUNNER_H_

#include "base/core/location.h"
#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "base/functional/task_and_reply.h"
#include "base/memory/ref_counted.h"

namespace base {

class TaskRunner;

struct TaskRunnerTraits {
  static void Destruct(const TaskRunner* runner);
};

// Runs the tasks that are posted to it. Reference-counted and thread-safe.
//
// The functions that post tasks return whether the task was accepted. An accepted task runs later,
// unless the thread or the thread pool ends first. A refused task is destroyed at once, on the
// calling thread.
//
// The thread pool is an exception: it never destroys the tasks that it refuses. Such a task may own
// objects that must be destroyed on a certain sequence, which may have ended by then. So the pool
// leaks the task.
class TaskRunner : public RefCountedThreadSafe<TaskRunner, TaskRunnerTraits> {
 public:
  TaskRunner(const TaskRunner&) = delete;
  TaskRunner& operator=(const TaskRunner&) = delete;

  bool PostTask(const Location& from_here, OnceClosure task) {
    return PostDelayedTask(from_here, std::move(task), TimeDelta());
  }

  virtual bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) = 0;

  // Posts `task` to this task runner. When `task` has run, posts `reply` to the sequence that
  // called this function, which must have a default task runner. `reply` is only destroyed on the
  // calling sequence. The same applies to `task` if it doesn't run.
  bool PostTaskAndReply(const Location& from_here, OnceClosure task, OnceClosure reply);

  // Like `PostTaskAndReply`, but passes the result of `task` to `reply`.
  template <typename Result, typename ReplyArgument>
  bool PostTaskAndReplyWithResult(const Location& from_here, OnceCallback<Result()> task,
                                  OnceCallback<void(ReplyArgument)> reply) {
    TaskAndReply closures = RelayResult(std::move(task), std::move(reply));
    return PostTaskAndReply(from_here, std::move(closures.task), std::move(closures.reply));
  }

 protected:
  friend struct TaskRunnerTraits;

  TaskRunner() = default;
  virtual ~TaskRunner() = default;

  // Called when the last reference is released. Deletes the task runner.
  virtual void OnDestruct() const;
};

}  // namespace base

#endif  // BASE_TASK_TASK_RUNNER_H_
