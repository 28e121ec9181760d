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

// A destination of posted tasks, reference-counted and usable from any thread.
//
// Every post answers whether the task was accepted. An accepted task runs later, unless its
// destination ends first. A refused one is destroyed at once, on the calling thread; only the
// thread pool keeps it for ever, since it may belong to a sequence that has ended.
class TaskRunner : public RefCountedThreadSafe<TaskRunner, TaskRunnerTraits> {
 public:
  TaskRunner(const TaskRunner&) = delete;
  TaskRunner& operator=(const TaskRunner&) = delete;

  bool PostTask(const Location& from_here, OnceClosure task) {
    return PostDelayedTask(from_here, std::move(task), TimeDelta());
  }

  virtual bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) = 0;

  // Runs `task` here and then `reply` on the sequence that called. Whatever becomes of the two,
  // `reply` (and a task that was dropped with it) is destroyed on the calling sequence. The
  // caller must be on a sequence with a default runner.
  bool PostTaskAndReply(const Location& from_here, OnceClosure task, OnceClosure reply);

  // The same with a reply that takes the task's result.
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

  // Called when the last reference goes; deletes the runner.
  virtual void OnDestruct() const;
};

}  // namespace base

#endif  // BASE_TASK_TASK_RUNNER_H_
