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
  // `was_blocked_or_low_priority` is true if the task may have been delayed by a fence or by the
  // low priority of its queue.
  virtual void WillProcessTask(const PendingTask& task, bool was_blocked_or_low_priority) = 0;
  virtual void DidProcessTask(const PendingTask& task) = 0;

 protected:
  virtual ~TaskObserver() = default;
};

// The times at which a task started and ended, and the CPU time that the thread had used at each of
// these two moments. Times that weren't measured are null.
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
    // Whether observers and handlers are called when a task of this queue starts or ends.
    bool notifies_observers = true;
    // Whether `InsertFenceAt` also works for immediate tasks. To make this possible, the queue
    // reads the clock whenever an immediate task is posted.
    bool allows_delayed_fences = false;
    // The scheduler doesn't use this flag. The owner of the queue can read it with `IsMarked`.
    bool is_marked = true;
    // If true, the thread doesn't wake up for the delayed tasks of this queue. They wait until the
    // thread is awake for another reason.
    bool non_waking = false;
  };

  // Closes the queue when its handle is destroyed. From then on, the queue's task runner refuses
  // tasks, and the tasks that are still waiting are destroyed without running. The handle may be
  // destroyed in a task of the queue itself, and also after the manager was destroyed.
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
    // Returns the time at which the queue may wake the thread, or std::nullopt if the queue must
    // not wake it. `next_desired_wake_up` is the time at which the next delayed task is due. The
    // returned time may be earlier or later than `next_desired_wake_up`.
    //
    // The result must not always be a time that has already passed. Otherwise, the manager would
    // call this function in an endless loop.
    virtual std::optional<WakeUp> GetNextAllowedWakeUp(LazyNow& lazy_now,
                                                       std::optional<WakeUp> next_desired_wake_up,
                                                       bool has_ready_task) = 0;

   protected:
    ~Throttler() = default;
  };

  // Can disable a queue. The queue is disabled as long as at least one of its voters has called
  // `SetVoteToEnable(false)`. A disabled queue accepts tasks, but doesn't run them, and doesn't
  // wake the thread when a delayed task is due. A voter may outlive the queue.
  class QueueEnabledVoter {
   public:
    virtual ~QueueEnabledVoter() = default;
    virtual void SetVoteToEnable(bool enable) = 0;
  };

  // Owns a handler that `AddOnTaskPostedHandler` has added, and removes it in the destructor. This
  // object may be destroyed on any thread, and after the queue was destroyed.
  class OnTaskPostedCallbackHandle {
   public:
    virtual ~OnTaskPostedCallbackHandle() = default;
  };
  using OnTaskPostedHandler = RepeatingCallback<void(const Task&)>;

  enum class FencePosition {
    // The fence is behind all immediate tasks that were posted so far.
    kNow,
    // The fence is in front of all tasks, so that no task runs.
    kBeginningOfTime,
  };

  using TaskTimingHandler = RepeatingCallback<void(const PendingTask&, const TaskTiming&)>;
  using TaskExecutionTraceLogger = RepeatingCallback<void(TraceEventContext&, const PendingTask&)>;

  virtual ~TaskQueue() = default;

  // Returns a task runner that posts tasks to this queue. The task runner may outlive the queue.
  // Thread-safe.
  virtual scoped_refptr<SingleThreadTaskRunner> task_runner() const = 0;
  // Makes another task runner for this queue. All tasks that are posted to the new task runner have
  // the type `task_type`, which an `OnTaskPostedHandler` can read.
  virtual scoped_refptr<SingleThreadTaskRunner> CreateTaskRunner(uint8_t task_type) const = 0;

  // Calls `handler` on the posting thread for each task, except for delayed tasks that the queue's
  // own thread posts. The queue is locked during that call, so the handler must not use the queue.
  // Thread-safe.
  [[nodiscard]] virtual std::unique_ptr<OnTaskPostedCallbackHandle> AddOnTaskPostedHandler(
      OnTaskPostedHandler handler) = 0;

  // Returns whether the queue was closed or its manager was destroyed. Thread-safe.
  virtual bool IsUnregistered() const = 0;
  // Returns null after the manager was destroyed.
  virtual WeakPtr<SequenceManager> GetSequenceManagerWeakPointer() const = 0;

  virtual std::unique_ptr<QueueEnabledVoter> CreateQueueEnabledVoter() = 0;
  virtual bool IsQueueEnabled() const = 0;
  // Sets whether the trace shows an event for each immediate task that is posted while the queue is
  // disabled. This can only be turned on while the trace category "disabled-by-default-lifecycles"
  // is enabled.
  virtual void SetShouldReportPostedTasksWhenDisabled(bool report) = 0;

  virtual const char* GetName() const = 0;
  virtual bool IsMarked() const = 0;
  virtual bool IsEmpty() const = 0;
  virtual size_t GetNumberOfPendingTasks() const = 0;
  virtual bool HasTaskToRunImmediatelyOrReadyDelayedTask() const = 0;

  // Returns the time at which the next delayed task of the queue is due, even if the throttler
  // doesn't allow the thread to wake up at that time.
  virtual std::optional<WakeUp> GetNextDesiredWakeUp() const = 0;

  // 0 is the most urgent priority.
  virtual void SetQueuePriority(uint8_t priority) = 0;
  virtual uint8_t GetQueuePriority() const = 0;

  virtual void AddTaskObserver(TaskObserver* observer) = 0;
  virtual void RemoveTaskObserver(TaskObserver* observer) = 0;

  // The first function sets a handler that is called when a task of the queue starts. The second
  // one sets a handler that is called when a task has ended. The handlers get the times that were
  // measured so far.
  virtual void SetOnTaskStartedHandler(TaskTimingHandler handler) = 0;
  virtual void SetOnTaskCompletedHandler(TaskTimingHandler handler) = 0;
  // `logger` can add details to the trace event of each task. It is only called if the event is
  // recorded.
  virtual void SetTaskExecutionTraceLogger(TaskExecutionTraceLogger logger) = 0;

  // Inserts a fence, or moves the current one. The tasks behind the fence don't run until it is
  // moved or removed.
  virtual void InsertFence(FencePosition position) = 0;
  // Removes the current fence. Later, inserts a fence in front of the first task that is posted or
  // due at `time` or afterwards.
  virtual void InsertFenceAt(TimeTicks time) = 0;
  virtual void RemoveFence() = 0;
  virtual bool HasActiveFence() const = 0;
  virtual bool BlockedByFence() const = 0;

  virtual void SetThrottler(Throttler* throttler) = 0;
  virtual void ResetThrottler() = 0;
  // Must be called when something has changed the time that the throttler's `GetNextAllowedWakeUp`
  // returns.
  virtual void UpdateWakeUp(LazyNow& lazy_now) = 0;

  // Destroys all cancelled tasks that are due. Without this call, such a task is only destroyed
  // when it reaches the front of the queue.
  virtual void RemoveCancelledTasks() = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_H_
