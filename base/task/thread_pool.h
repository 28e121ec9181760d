#ifndef BASE_TASK_THREAD_POOL_H_
#define BASE_TASK_THREAD_POOL_H_

#include "base/task/sequenced_task_runner.h"
#include "base/task/task_traits.h"

namespace base {

// Work for the process's thread pool, which must exist (base/task/thread_pool_instance.h). Tasks
// may be posted before the pool is started. May be called on any thread.
//
// Tasks posted here may run at the same time and in any order; for tasks that follow each other
// make a sequenced runner. The functions answer whether the task was accepted, as those of
// `TaskRunner`. What the pool refuses, since it is shutting down, is kept for ever: its callback
// may belong to a sequence that has ended.
class ThreadPool {
 public:
  static bool PostTask(const Location& from_here, const TaskTraits& traits, OnceClosure task) {
    return PostDelayedTask(from_here, traits, std::move(task), TimeDelta());
  }
  static bool PostDelayedTask(const Location& from_here, const TaskTraits& traits, OnceClosure task,
                              TimeDelta delay);

  // As `TaskRunner::PostTaskAndReply`.
  static bool PostTaskAndReply(const Location& from_here, const TaskTraits& traits,
                               OnceClosure task, OnceClosure reply);
  template <typename Result, typename ReplyArgument>
  static bool PostTaskAndReplyWithResult(const Location& from_here, const TaskTraits& traits,
                                         OnceCallback<Result()> task,
                                         OnceCallback<void(ReplyArgument)> reply) {
    TaskAndReply closures = RelayResult(std::move(task), std::move(reply));
    return PostTaskAndReply(from_here, traits, std::move(closures.task), std::move(closures.reply));
  }

  // A sequence of its own. Its tasks run on any of the pool's threads.
  static scoped_refptr<SequencedTaskRunner> CreateSequencedTaskRunner(const TaskTraits& traits);
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_H_
