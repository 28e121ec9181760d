#ifndef BASE_TASK_THREAD_POOL_H_
#define BASE_TASK_THREAD_POOL_H_

#include "base/task/sequenced_task_runner.h"
#include "base/task/task_traits.h"

namespace base {

// Posts tasks to the thread pool of the process. The pool must exist (see
// base/task/thread_pool_instance.h), but needn't be started yet. Thread-safe.
//
// Tasks that are posted here may run at the same time and in any order. If tasks have to run one
// after another, make a sequenced task runner for them.
//
// The functions that post tasks return whether the task was accepted. Once the pool shuts down, it
// refuses most tasks (see `ThreadPoolInstance::Shutdown`). It doesn't destroy refused tasks, but
// keeps them until the process ends (see `TaskRunner`).
class ThreadPool {
 public:
  static bool PostTask(const Location& from_here, const TaskTraits& traits, OnceClosure task) {
    return PostDelayedTask(from_here, traits, std::move(task), TimeDelta());
  }
  static bool PostDelayedTask(const Location& from_here, const TaskTraits& traits, OnceClosure task,
                              TimeDelta delay);

  // Works like `TaskRunner::PostTaskAndReply`.
  static bool PostTaskAndReply(const Location& from_here, const TaskTraits& traits,
                               OnceClosure task, OnceClosure reply);
  template <typename Result, typename ReplyArgument>
  static bool PostTaskAndReplyWithResult(const Location& from_here, const TaskTraits& traits,
                                         OnceCallback<Result()> task,
                                         OnceCallback<void(ReplyArgument)> reply) {
    TaskAndReply closures = RelayResult(std::move(task), std::move(reply));
    return PostTaskAndReply(from_here, traits, std::move(closures.task), std::move(closures.reply));
  }

  // Makes a task runner with a sequence of its own. The tasks may run on any thread of the pool.
  static scoped_refptr<SequencedTaskRunner> CreateSequencedTaskRunner(const TaskTraits& traits);
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_H_
