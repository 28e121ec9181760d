#ifndef BASE_TASK_THREAD_POOL_INSTANCE_H_
#define BASE_TASK_THREAD_POOL_INSTANCE_H_

#include <stddef.h>

#include <memory>
#include <string_view>

#include "base/task/sequenced_task_runner.h"
#include "base/task/task_traits.h"

namespace base {

// Each worker thread of the pool calls `OnWorkerThreadMainEntry` when it starts, and
// `OnWorkerThreadMainExit` just before it ends.
class WorkerThreadObserver {
 public:
  virtual void OnWorkerThreadMainEntry() = 0;
  virtual void OnWorkerThreadMainExit() = 0;

 protected:
  ~WorkerThreadObserver() = default;
};

// The thread pool of the process, with the functions that only its owner needs. All other code
// posts tasks through base/task/thread_pool.h.
class ThreadPoolInstance {
 public:
  struct InitParams {
    // Sets `max_utility_threads` to a value that suits `max_foreground_threads`.
    explicit InitParams(size_t max_foreground_threads);

    size_t max_foreground_threads;
    size_t max_utility_threads;
    size_t max_background_threads = 2;
    // The time after which an idle surplus thread ends. The pool starts surplus threads while other
    // threads are blocked.
    TimeDelta suggested_reclaim_time = Seconds(30);
  };

  virtual ~ThreadPoolInstance() = default;

  // Returns null if there is no pool.
  static ThreadPoolInstance* Get();

  // Destroys the pool of the process, if there is one, and replaces it with `instance`. No other
  // thread may post tasks at the same time.
  static void Set(std::unique_ptr<ThreadPoolInstance> instance);

  // Makes a pool that isn't started yet, and calls `Set` with it. `name` becomes a part of the
  // names of histograms. This function is defined in the library base/scheduler/thread_pool.
  static void Create(std::string_view name);

  // Starts to run tasks, including those that were posted before. Must be called only once.
  // `observer` must outlive the pool.
  virtual void Start(const InitParams& params, WorkerThreadObserver* observer = nullptr) = 0;
  virtual bool WasStarted() const = 0;

  // Shuts the pool down. From now on, the pool refuses all tasks except `kBlockShutdown` tasks
  // without a delay. Returns when all tasks for which shutdown waits have run (see
  // `TaskShutdownBehavior`). Some of the pool's threads may still exist afterwards.
  virtual void Shutdown() = 0;

  virtual bool PostDelayedTask(const Location& from_here, const TaskTraits& traits,
                               OnceClosure task, TimeDelta delay) = 0;
  virtual scoped_refptr<SequencedTaskRunner> CreateSequencedTaskRunner(
      const TaskTraits& traits) = 0;

  // Returns how many tasks may run at once on foreground threads, not counting blocked tasks.
  virtual size_t GetMaxConcurrentNonBlockedTasksDeprecated(const TaskTraits& traits) const = 0;

  // A fence prevents tasks from starting. `BeginFence` does this for all tasks, and
  // `BeginBestEffortFence` for best-effort tasks. Several fences can exist at the same time. During
  // shutdown, fences have no effect.
  virtual void BeginFence() = 0;
  virtual void EndFence() = 0;
  virtual void BeginBestEffortFence() = 0;
  virtual void EndBestEffortFence() = 0;

  // Waits until no task is running or waiting to run. Until then, fences have no effect. Doesn't
  // wait for delayed tasks that aren't due yet. Returns at once after shutdown.
  virtual void FlushForTesting() = 0;
  // Calls `done` as soon as no task is running or waiting to run. This may happen on any thread,
  // and even before this function returns. Fences stay in effect.
  virtual void FlushAsyncForTesting(OnceClosure done) = 0;
  // Shuts the pool down and waits until all of its threads have ended.
  virtual void JoinForTesting() = 0;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_INSTANCE_H_
