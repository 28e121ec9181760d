#ifndef BASE_SCHEDULER_THREAD_POOL_DELAYED_TASK_MANAGER_H_
#define BASE_SCHEDULER_THREAD_POOL_DELAYED_TASK_MANAGER_H_

#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "base/scheduler/thread_pool/pooled_task.h"
#include "base/task/single_thread_task_runner.h"
#include "base/time/tick_clock.h"

namespace base {

// Keeps the pool's delayed tasks until they are due, with one pending wake-up of the pool's service
// thread for all of them.
class DelayedTaskManager {
 public:
  // Receives the tasks that are due, on the service thread.
  using PostFunction = RepeatingCallback<void(PooledTask)>;

  explicit DelayedTaskManager(PostFunction post,
                              const TickClock* clock = DefaultTickClock::GetInstance());
  DelayedTaskManager(const DelayedTaskManager&) = delete;
  DelayedTaskManager& operator=(const DelayedTaskManager&) = delete;

  // Tasks that were added before become due from now on.
  void Start(scoped_refptr<SingleThreadTaskRunner> service_runner);

  // From any thread. False, with `task` untouched, when the manager is closed.
  bool Add(PooledTask& task);

  // Destroys the tasks that still wait. Called once the service thread has ended.
  void Close();

 private:
  using WakeUp = std::pair<TimeTicks, DelayPolicy>;

  static bool IsDueLater(const PooledTask& a, const PooledTask& b);

  // The lock must be held for these.
  WakeUp NextWakeUp() const;
  PooledTask PopFirst();

  // On the service thread.
  void ScheduleWakeUp();
  void PostDueTasks();

  const PostFunction post_;
  const TickClock& clock_;
  // Used on the service thread.
  DelayedTaskHandle wake_up_;

  Lock lock_;
  scoped_refptr<SingleThreadTaskRunner> service_runner_;
  bool closed_ = false;
  // A heap by `IsDueLater`.
  std::vector<PooledTask> tasks_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_DELAYED_TASK_MANAGER_H_
