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

// Keeps the delayed tasks of the thread pool until they are due. The pool's service thread has one
// timer for all of them.
class DelayedTaskManager {
 public:
  // Called on the service thread for each task that is due.
  using PostFunction = RepeatingCallback<void(PooledTask)>;

  explicit DelayedTaskManager(PostFunction post,
                              const TickClock* clock = DefaultTickClock::GetInstance());
  DelayedTaskManager(const DelayedTaskManager&) = delete;
  DelayedTaskManager& operator=(const DelayedTaskManager&) = delete;

  // Starts the timer. Tasks may be added earlier, but `PostFunction` isn't called for them before
  // this call.
  void Start(scoped_refptr<SingleThreadTaskRunner> service_runner);

  // Takes ownership of `task`. If the manager is closed, returns false and leaves `task` as it is.
  // Thread-safe.
  bool Add(PooledTask& task);

  // Destroys the tasks that aren't due yet. Called after the service thread has ended.
  void Close();

 private:
  using WakeUp = std::pair<TimeTicks, DelayPolicy>;

  static bool IsDueLater(const PooledTask& a, const PooledTask& b);

  // The caller of these functions must hold `lock_`.
  WakeUp NextWakeUp() const;
  PooledTask PopFirst();

  // These functions run on the service thread.
  void ScheduleWakeUp();
  void PostDueTasks();

  const PostFunction post_;
  const TickClock& clock_;
  // The timer for the next task. Used on the service thread.
  DelayedTaskHandle wake_up_;

  Lock lock_;
  scoped_refptr<SingleThreadTaskRunner> service_runner_;
  bool closed_ = false;
  // A heap, ordered by `IsDueLater`.
  std::vector<PooledTask> tasks_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_DELAYED_TASK_MANAGER_H_
