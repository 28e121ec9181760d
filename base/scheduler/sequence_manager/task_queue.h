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

// Gets called just before and just after each task.
class TaskObserver {
 public:
  // `was_blocked_or_low_priority` says that the task might have run earlier without a fence or a
  // low priority of its queue.
  virtual void WillProcessTask(const PendingTask& task, bool was_blocked_or_low_priority) = 0;
  virtual void DidProcessTask(const PendingTask& task) = 0;

 protected:
  virtual ~TaskObserver() = default;
};

// When a task ran. Times that weren't recorded are null.
struct TaskTiming {
  TimeTicks start_time = TimeTicks();
  TimeTicks end_time = TimeTicks();
  ThreadTicks start_thread_time = ThreadTicks();
  ThreadTicks end_thread_time = ThreadTicks();
};

// A queue of tasks that a sequence manager runs on its thread. A manager can have several queues.
// Any thread may post tasks through the queue's task runner. The other functions must be called on
// the manager's thread, unless they are described as thread-safe.
class TaskQueue {
 public:
  struct Spec {
    // The name of the queue in traces and in `SequenceManager::DescribeAllPendingTasks`.
    QueueName name = QueueName::kDefault;
    // Whether the tasks of this queue count for `SequenceManager::GetAndClearSystemIsQuiescentBit`.
    bool monitors_quiescence = false;
    // Whether observers and handlers are called for the tasks of this queue.
    bool notifies_observers = true;
    // Whether `InsertFenceAt` also works for immediate tasks. If so, the clock is read for each of
    // them.
    bool allows_delayed_fences = false;
    // Has no meaning for the scheduler. The owner of the queue can read it with `IsMarked`.
    bool is_marked = true;
    // Whether the delayed tasks of this queue don't wake the thread. They then wait until the
    // thread is awake for another reason.
    bool non_waking = false;
  };

  // Closes the queue: from now on its task runner refuses tasks, and the tasks that still wait are
  // destroyed without running. A task of the queue itself may do this, and it may also happen after
  // the manager was destroyed.
  struct Unregister {
    void operator()(TaskQueue* queue) const;
  };
  using Handle = std::unique_ptr<TaskQueue, Unregister>;

  // Decides when the delayed tasks of a queue may wake the thread. The queue doesn't own the
  // throttler.
  class Throttler {
   public:
    virtual void OnWakeUp(LazyNow& lazy_now) = 0;
    virtual void OnHasImmediateTask() = 0;
    // Returns the wake-up that the queue gets in place of `next_desired_wake_up`. It may be later,
    // or std::nullopt. It may also be a wake-up although the queue wants none. If every call
    // returned a time that has already passed, the manager would call this function for ever.
    virtual std::optional<WakeUp> GetNextAllowedWakeUp(LazyNow& lazy_now,
                                                       std::optional<WakeUp> next_desired_wake_up,
                                                       bool has_ready_task) = 0;

   protected:
    ~Throttler() = default;
  };

  // Can disable a queue. A queue is enabled as long as none of its voters has voted against that. A
  // disabled queue accepts tasks, but doesn't run them and doesn't wake the thread. A voter may
  // outlive the queue.
  class QueueEnabledVoter {
   public:
    virtual ~QueueEnabledVoter() = default;
    virtual void SetVoteToEnable(bool enable) = 0;
  };

  // Destroying the handle removes the handler. This may happen on any thread, and after the queue
  // was destroyed.
  class OnTaskPostedCallbackHandle {
   public:
    virtual ~OnTaskPostedCallbackHandle() = default;
  };
  using OnTaskPostedHandler = RepeatingCallback<void(const Task&)>;

  enum class FencePosition {
    // The fence is behind all tasks that were posted so far.
    kNow,
    // The fence is in front of all tasks, so that none runs.
    kBeginningOfTime,
  };

  using TaskTimingHandler = RepeatingCallback<void(const PendingTask&, const TaskTiming&)>;
  using TaskExecutionTraceLogger = RepeatingCallback<void(TraceEventContext&, const PendingTask&)>;

  virtual ~TaskQueue() = default;

  // Returns a task runner that posts tasks to this queue. It may outlive the queue. Thread-safe.
  virtual scoped_refptr<SingleThreadTaskRunner> task_runner() const = 0;
  // Makes another task runner for this queue. Its tasks have the type `task_type` instead of 0.
  virtual scoped_refptr<SingleThreadTaskRunner> CreateTaskRunner(uint8_t task_type) const = 0;

  // Calls `handler` for each immediate task, on the thread that posts it. Meanwhile the queue is
  // locked, so the handler must not use it. Thread-safe.
  [[nodiscard]] virtual std::unique_ptr<OnTaskPostedCallbackHandle> AddOnTaskPostedHandler(
      OnTaskPostedHandler handler) = 0;

  // Returns whether the queue was closed, or its manager destroyed. Thread-safe.
  virtual bool IsUnregistered() const = 0;
  // Returns null after the manager was destroyed.
  virtual WeakPtr<SequenceManager> GetSequenceManagerWeakPointer() const = 0;

  virtual std::unique_ptr<QueueEnabledVoter> CreateQueueEnabledVoter() = 0;
  virtual bool IsQueueEnabled() const = 0;
  // Says whether the trace gets an event for each immediate task that is posted while the queue is
  // disabled. This can only be turned on while the trace category "disabled-by-default-lifecycles"
  // is enabled.
  virtual void SetShouldReportPostedTasksWhenDisabled(bool report) = 0;

  virtual const char* GetName() const = 0;
  virtual bool IsMarked() const = 0;
  virtual bool IsEmpty() const = 0;
  virtual size_t GetNumberOfPendingTasks() const = 0;
  virtual bool HasTaskToRunImmediatelyOrReadyDelayedTask() const = 0;

  // Returns when the next delayed task of the queue is due, without regard to the throttler.
  virtual std::optional<WakeUp> GetNextDesiredWakeUp() const = 0;

  // 0 is the most urgent priority.
  virtual void SetQueuePriority(uint8_t priority) = 0;
  virtual uint8_t GetQueuePriority() const = 0;

  virtual void AddTaskObserver(TaskObserver* observer) = 0;
  virtual void RemoveTaskObserver(TaskObserver* observer) = 0;

  // The handlers are called before and after each task, with its timing.
  virtual void SetOnTaskStartedHandler(TaskTimingHandler handler) = 0;
  virtual void SetOnTaskCompletedHandler(TaskTimingHandler handler) = 0;
  // `logger` can add details to the trace event of each task. It is only called if the event is
  // recorded.
  virtual void SetTaskExecutionTraceLogger(TaskExecutionTraceLogger logger) = 0;

  // Inserts a fence. The tasks behind it wait until the fence is removed or replaced.
  virtual void InsertFence(FencePosition position) = 0;
  // Removes the current fence. Inserts a new one later, in front of the first task that is posted
  // or due at `time` or after it.
  virtual void InsertFenceAt(TimeTicks time) = 0;
  virtual void RemoveFence() = 0;
  virtual bool HasActiveFence() const = 0;
  virtual bool BlockedByFence() const = 0;

  virtual void SetThrottler(Throttler* throttler) = 0;
  virtual void ResetThrottler() = 0;
  // Must be called when the throttler would now allow another wake-up than before.
  virtual void UpdateWakeUp(LazyNow& lazy_now) = 0;

  // Destroys all cancelled tasks. Otherwise, a cancelled task is destroyed when it comes to the
  // front of the queue.
  virtual void RemoveCancelledTasks() = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_H_
