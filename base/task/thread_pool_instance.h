#ifndef BASE_TASK_THREAD_POOL_INSTANCE_H_
#define BASE_TASK_THREAD_POOL_INSTANCE_H_

#include <stddef.h>

#include <memory>

#include "base/task/sequenced_task_runner.h"
#include "base/task/task_traits.h"

namespace base {

// The process's thread pool, as its owner sees it. Everybody else posts through
// base/task/thread_pool.h.
class ThreadPoolInstance {
 public:
  struct InitParams {
    // Chooses the other limits for this one.
    explicit InitParams(size_t max_foreground_threads);

    size_t max_foreground_threads;
    size_t max_utility_threads;
    size_t max_background_threads = 2;
    // How long a surplus thread stays without work.
    TimeDelta suggested_reclaim_time = Seconds(30);
  };

  virtual ~ThreadPoolInstance() = default;

  // Null when there is none.
  static ThreadPoolInstance* Get();

  // Destroys the previous pool first. Not while other threads may still post.
  static void Set(std::unique_ptr<ThreadPoolInstance> instance);

  // Called once. Tasks posted before run from now on.
  virtual void Start(const InitParams& params) = 0;
  virtual bool WasStarted() const = 0;

  // Refuses new tasks, apart from those that shutdown waits for, and returns when the latter have
  // run. The pool's threads stay.
  virtual void Shutdown() = 0;

  virtual bool PostDelayedTask(const Location& from_here, const TaskTraits& traits,
                               OnceClosure task, TimeDelta delay) = 0;
  virtual scoped_refptr<SequencedTaskRunner> CreateSequencedTaskRunner(
      const TaskTraits& traits) = 0;

  // Waits until no task runs or could run now. Delayed ones don't count, and none does after
  // shutdown.
  virtual void FlushForTesting() = 0;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_INSTANCE_H_
