#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <memory>
#include <optional>

#include "base/core/time_ticks.h"
#include "base/core/trace_event.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/scheduler/sequence_manager/lazy_now.h"
#include "base/scheduler/sequence_manager/queue_name.h"
#include "base/scheduler/sequence_manager/wake_up.h"
#include "base/task/pending_task.h"
#include "base/task/single_thread_task_runner.h"
#include "base/time/thread_ticks.h"

namespace base::sequence_manager {

class SequenceManager;
struct Task;

// Told of tasks just before and after they run.
class TaskObserver {
 public:
  // The flag says that the task could have run earlier, had its queue not been held back by a
  // fence or a low priority.
  virtual void WillProcessTask(const PendingTask& task, bool was_blocked_or_low_priority) = 0;
  virtual void DidProcessTask(const PendingTask& task) = 0;

 protected:
  virtual ~TaskObserver() = default;
};

// When a task ran. Times that were not recorded are null.
struct TaskTiming {
  TimeTicks start_time = TimeTicks();
  TimeTicks end_time = TimeTicks();
  ThreadTicks start_thread_time = ThreadTicks();
  ThreadTicks end_thread_time = ThreadTicks();
};

// One of the queues from which a sequence manager takes the tasks of its thread. Tasks are posted
// from any thread through the queue's task runner; all the rest is for the manager's thread.
class TaskQueue {
 public:
  struct Spec {
    // For traces and descriptions.
    QueueName name = QueueName::kDefault;
    // Whether running one of its tasks clears the manager's quiescence.
    bool monitors_quiescence = false;
    // Whether observers, time observers and handlers are told of its tasks.
    bool notifies_observers = true;
    // Whether `InsertFenceAt` also finds immediate tasks. Each of them then costs a clock reading.
    bool allows_delayed_fences = false;
    // Means nothing to the scheduler; the queue's owner can ask for it.
    bool is_marked = true;
    // Its delayed tasks don't wake the thread; they run when it is awake anyway.
    bool non_waking = false;
  };

  // Ends the queue: from then on its runner refuses tasks, and those that still wait are destroyed
  // without running. May happen in a task of the queue itself, and after the manager has gone.
  struct Unregister {
    void operator()(TaskQueue* queue) const;
  };
  using Handle = std::unique_ptr<TaskQueue, Unregister>;

  // Decides when a queue may wake up. Not owned by the queue.
  class Throttler {
   public:
    virtual void OnWakeUp(LazyNow& lazy_now) = 0;
    virtual void OnHasImmediateTask() = 0;
    // May postpone the wake-up, drop it, or ask for one where the queue wants none. Asking at once
    // for another one that is already due would go on for ever.
    virtual std::optional<WakeUp> GetNextAllowedWakeUp(LazyNow& lazy_now,
                                                       std::optional<WakeUp> next_desired_wake_up,
                                                       bool has_ready_task) = 0;

   protected:
    ~Throttler() = default;
  };

  // A queue is enabled while none of its voters is against it. A disabled one takes tasks, but runs
  // none and wakes nobody. A voter is for it at first, and may outlive the queue.
  class QueueEnabledVoter {
   public:
    virtual ~QueueEnabledVoter() = default;
    virtual void SetVoteToEnable(bool enable) = 0;
  };

  // Removes its handler when it goes, on any thread and also after the queue.
  class OnTaskPostedCallbackHandle {
   public:
    virtual ~OnTaskPostedCallbackHandle() = default;
  };
  using OnTaskPostedHandler = RepeatingCallback<void(const Task&)>;

  enum class FencePosition {
    // Behind everything that was posted.
    kNow,
    // Before it: nothing runs.
    kBeginningOfTime,
  };

  using TaskTimingHandler = RepeatingCallback<void(const PendingTask&, const TaskTiming&)>;
  using TaskExecutionTraceLogger = RepeatingCallback<void(TraceEventContext&, const PendingTask&)>;

  virtual ~TaskQueue() = default;

  // From any thread. The runner may outlive the queue.
  virtual scoped_refptr<SingleThreadTaskRunner> task_runner() const = 0;
  // A further one, whose tasks carry this type instead of 0.
  virtual scoped_refptr<SingleThreadTaskRunner> CreateTaskRunner(uint8_t task_type) const = 0;

  // From any thread. The handler sees each immediate task on the thread that posts it, while the
  // queue is locked: it must not use the queue.
  [[nodiscard]] virtual std::unique_ptr<OnTaskPostedCallbackHandle> AddOnTaskPostedHandler(
      OnTaskPostedHandler handler) = 0;

  // From any thread: whether the queue has ended, by itself or with its manager.
  virtual bool IsUnregistered() const = 0;
  // Null once the manager is gone.
  virtual WeakPtr<SequenceManager> GetSequenceManagerWeakPointer() const = 0;

  virtual std::unique_ptr<QueueEnabledVoter> CreateQueueEnabledVoter() = 0;
  virtual bool IsQueueEnabled() const = 0;
  // Whether immediate tasks that are posted while the queue is disabled show in the trace. Can be
  // turned on only while the category "disabled-by-default-lifecycles" is enabled.
  virtual void SetShouldReportPostedTasksWhenDisabled(bool report) = 0;

  virtual const char* GetName() const = 0;
  virtual bool IsMarked() const = 0;
  virtual bool IsEmpty() const = 0;
  virtual size_t GetNumberOfPendingTasks() const = 0;
  virtual bool HasTaskToRunImmediatelyOrReadyDelayedTask() const = 0;

  // When its first delayed task wants to run.
  virtual std::optional<WakeUp> GetNextDesiredWakeUp() const = 0;

  // 0 is the most urgent.
  virtual void SetQueuePriority(uint8_t priority) = 0;
  virtual uint8_t GetQueuePriority() const = 0;

  virtual void AddTaskObserver(TaskObserver* observer) = 0;
  virtual void RemoveTaskObserver(TaskObserver* observer) = 0;

  // Called around each task, with its timing.
  virtual void SetOnTaskStartedHandler(TaskTimingHandler handler) = 0;
  virtual void SetOnTaskCompletedHandler(TaskTimingHandler handler) = 0;
  // Adds to the trace event around each task, when that is recorded.
  virtual void SetTaskExecutionTraceLogger(TaskExecutionTraceLogger logger) = 0;

  // Tasks behind the fence wait until it is removed or replaced.
  virtual void InsertFence(FencePosition position) = 0;
  // Removes the fence, and puts a new one in front of the first task that comes at `time` or later.
  virtual void InsertFenceAt(TimeTicks time) = 0;
  virtual void RemoveFence() = 0;
  virtual bool HasActiveFence() const = 0;
  virtual bool BlockedByFence() const = 0;

  virtual void SetThrottler(Throttler* throttler) = 0;
  virtual void ResetThrottler() = 0;
  // For throttlers that have changed their mind.
  virtual void UpdateWakeUp(LazyNow& lazy_now) = 0;

  // Destroys the tasks that would do nothing. They go by themselves when they reach the front.
  virtual void RemoveCancelledTasks() = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_H_
