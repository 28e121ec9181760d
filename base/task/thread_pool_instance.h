#ifndef BASE_TASK_THREAD_POOL_INSTANCE_H_
#define BASE_TASK_THREAD_POOL_INSTANCE_H_

#include <stddef.h>

#include <memory>
#include <string_view>

#include "base/task/sequenced_task_runner.h"
#include "base/task/task_traits.h"

namespace base {

// Told on each worker thread of the pool, first and last of all.
class WorkerThreadObserver {
 public:
  virtual void OnWorkerThreadMainEntry() = 0;
  virtual void OnWorkerThreadMainExit() = 0;

 protected:
  ~WorkerThreadObserver() = default;
};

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

  // Sets a new pool that isn't started yet. The name is for metrics. Comes with the library of
  // base/scheduler/thread_pool.
  static void Create(std::string_view name);

  // Called once. Tasks posted before run from now on. An observer must outlive the pool.
  virtual void Start(const InitParams& params, WorkerThreadObserver* observer = nullptr) = 0;
  virtual bool WasStarted() const = 0;

  // Refuses new tasks, apart from those that shutdown waits for, and returns when the latter have
  // run. The pool's threads stay.
  virtual void Shutdown() = 0;

  virtual bool PostDelayedTask(const Location& from_here, const TaskTraits& traits,
                               OnceClosure task, TimeDelta delay) = 0;
  virtual scoped_refptr<SequencedTaskRunner> CreateSequencedTaskRunner(
      const TaskTraits& traits) = 0;

  // How many tasks were meant to run at once, not counting those that are blocked.
  virtual size_t GetMaxConcurrentNonBlockedTasksDeprecated(const TaskTraits& traits) const = 0;

  // While there are fences no tasks start, or no best-effort ones. Shutdown ignores them.
  virtual void BeginFence() = 0;
  virtual void EndFence() = 0;
  virtual void BeginBestEffortFence() = 0;
  virtual void EndBestEffortFence() = 0;

  // Waits until no task runs or waits, and lifts fences meanwhile. Delayed tasks don't count, and
  // none does after shutdown.
  virtual void FlushForTesting() = 0;
  // Runs `done` then instead, on any thread; at once if it is so already. Lifts no fence.
  virtual void FlushAsyncForTesting(OnceClosure done) = 0;
  // Shuts the pool down and waits until all of its threads have ended.
  virtual void JoinForTesting() = 0;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_INSTANCE_H_
