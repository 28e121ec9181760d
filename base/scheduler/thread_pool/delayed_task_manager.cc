/*
 * Holds delayed tasks in a heap and passes them to `post_` when they are due. `Add` may run on any
 * thread. If it changes the next wake-up, it sends `ScheduleWakeUp` to the service thread, which
 * sets the one timer. The timer runs `PostDueTasks`, which takes out the due tasks and sets the
 * timer again. The posted callbacks hold unretained pointers, so the manager must outlive them.
 */
#include "base/scheduler/thread_pool/delayed_task_manager.h"

#include <algorithm>

#include "base/features.h"
#include "base/functional/bind.h"
#include "base/metrics/field_trials/field_trial_params.h"
#include "base/scheduler/thread_pool/scoped_task_environment.h"

namespace base {
namespace {

// A task with this delay or a longer one runs as `DelayPolicy::kFlexibleNoSooner`, even if it was
// posted as `kPrecise`.
constinit const FeatureParam<TimeDelta> kMaxPreciseDelay = {kAddTaskLeeway, "max_precise_delay",
                                                            Milliseconds(36)};

}  // namespace

DelayedTaskManager::DelayedTaskManager(PostFunction post, const TickClock* clock)
    : post_(std::move(post)), clock_(*clock) {}

void DelayedTaskManager::Start(scoped_refptr<SingleThreadTaskRunner> service_runner) {
  {
    const AutoLock hold(lock_);
    service_runner_ = service_runner;
  }
  // Covers the tasks that were added earlier, when `Add` found no service runner to notify.
  service_runner->PostTask(FROM_HERE,
                           BindOnce(&DelayedTaskManager::ScheduleWakeUp, Unretained(this)));
}

bool DelayedTaskManager::Add(PooledTask& task) {
  CHECK(task.task);
  if (task.delay_policy == DelayPolicy::kPrecise &&
      task.delayed_run_time - task.queue_time >= kMaxPreciseDelay.Get())
    task.delay_policy = DelayPolicy::kFlexibleNoSooner;

  scoped_refptr<SingleThreadTaskRunner> service_runner;
  {
    const AutoLock hold(lock_);
    if (closed_) return false;
    // A task that doesn't change the time or policy of the next wake-up needs no new timer. The
    // first task does change it, since an empty heap reports `TimeTicks::Max()`.
    const WakeUp previous = NextWakeUp();
    tasks_.push_back(std::move(task));
    std::push_heap(tasks_.begin(), tasks_.end(), &IsDueLater);
    if (NextWakeUp() != previous) service_runner = service_runner_;
  }
  if (service_runner)
    service_runner->PostTask(FROM_HERE,
                             BindOnce(&DelayedTaskManager::ScheduleWakeUp, Unretained(this)));
  return true;
}

void DelayedTaskManager::Close() {
  std::vector<PooledTask> tasks;
  {
    const AutoLock hold(lock_);
    closed_ = true;
    // The tasks are destroyed after the lock is released. Destroying a callback can run code that
    // calls `Add`, which takes `lock_` and then returns false.
    tasks.swap(tasks_);
  }
  wake_up_ = {};
  for (PooledTask& task : tasks) {
    const ScopedTaskEnvironment environment(task);
    task.task.Reset();
  }
}

// The standard heap functions put the greatest element first, so "later" as the order brings the
// earliest task to the front. For equal times, the number 0x80000000 counts as later than
// 0x7FFFFFFF, because the difference is 1.
bool DelayedTaskManager::IsDueLater(const PooledTask& a, const PooledTask& b) {
  const TimeTicks time_a = a.latest_delayed_run_time();
  const TimeTicks time_b = b.latest_delayed_run_time();
  if (time_a != time_b) return time_a > time_b;
  // Sequence numbers overflow after a while. So they are compared by the sign of their difference.
  return static_cast<int32_t>(static_cast<uint32_t>(a.sequence_num) -
                              static_cast<uint32_t>(b.sequence_num)) > 0;
}

DelayedTaskManager::WakeUp DelayedTaskManager::NextWakeUp() const {
  if (tasks_.empty()) return {TimeTicks::Max(), DelayPolicy::kFlexibleNoSooner};
  return {tasks_.front().delayed_run_time, tasks_.front().delay_policy};
}

PooledTask DelayedTaskManager::PopFirst() {
  std::pop_heap(tasks_.begin(), tasks_.end(), &IsDueLater);
  PooledTask first = std::move(tasks_.back());
  tasks_.pop_back();
  return first;
}

void DelayedTaskManager::ScheduleWakeUp() {
  WakeUp next;
  {
    const AutoLock hold(lock_);
    next = NextWakeUp();
  }
  const auto [time, policy] = next;
  // The heap is empty, so there is nothing to wait for.
  if (time.is_max()) return;
  wake_up_ = service_runner_->PostCancelableDelayedTaskAt(
      FROM_HERE, BindOnce(&DelayedTaskManager::PostDueTasks, Unretained(this)), time, policy);
}

void DelayedTaskManager::PostDueTasks() {
  std::vector<PooledTask> due;
  {
    const AutoLock hold(lock_);
    const TimeTicks now = clock_.NowTicks();
    // A cancelled task needn't wait until it is due. But it must be destroyed on its own sequence,
    // so it is posted, too.
    while (!tasks_.empty() &&
           (tasks_.front().earliest_delayed_run_time() <= now || !tasks_.front().task.MaybeValid()))
      due.push_back(PopFirst());
  }
  // Sets the timer for the remaining tasks before `post_` runs. `lock_` is free by then, so
  // `post_` may call `Add`.
  ScheduleWakeUp();
  for (PooledTask& task : due) post_.Run(std::move(task));
}

}  // namespace base
