#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCED_TASK_SOURCE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCED_TASK_SOURCE_H_

#include <stdint.h>

#include <optional>

#include "base/scheduler/sequence_manager/lazy_now.h"
#include "base/scheduler/sequence_manager/task_queue.h"
#include "base/scheduler/sequence_manager/wake_up.h"
#include "base/task/pending_task.h"
#include "base/threading/thread_type.h"

namespace base::sequence_manager {

// A task source supplies a thread controller with the tasks that it has to run. Each sequence
// manager is the task source of its thread. Used on the thread to which the manager is bound.
class SequencedTaskSource {
 public:
  enum class SelectTaskOption { kDefault = 0, kSkipDelayedTask = 1 };

  struct SelectedTask {
    // Valid until `DidRunTask` is called.
    PendingTask& task;
    uint8_t priority;
    // What `SequenceManager::Settings::thread_type_of_priority` returns for `priority`.
    ThreadType thread_type;
    // The logger that was set for the task's queue. May be null.
    TaskQueue::TaskExecutionTraceLogger trace_logger;
    QueueName queue_name = {};
  };

  virtual ~SequencedTaskSource() = default;

  // Sets whether other threads may run tasks of this source while this thread is idle (see
  // `SequencedTaskRunner::RunOrPostTask`). If `allowed` is false and another thread is running such
  // a task, waits until the task has ended.
  virtual void SetRunTaskSynchronouslyAllowed(bool allowed) = 0;

  // Returns the next task, or std::nullopt if no task is ready. When the task has run, the caller
  // must call `DidRunTask`. If the task runs a nested loop, that loop calls both functions for
  // other tasks in the meantime.
  virtual std::optional<SelectedTask> SelectNextTask(LazyNow& lazy_now,
                                                     SelectTaskOption option) = 0;
  virtual void DidRunTask(LazyNow& lazy_now) = 0;

  // Adds details to `event`, the trace event that shows the run of the task, for example the name
  // of the task's queue.
  virtual void MaybeEmitTaskDetails(TraceEventContext& event, const SelectedTask& selected) const {}

  // Returns the time at which the next task is due, or std::nullopt if no task is waiting.
  virtual std::optional<WakeUp> GetPendingWakeUp(LazyNow* lazy_now, SelectTaskOption option) = 0;

  virtual void OnBeginWork() = 0;

  // Called when no task is ready to run. Returns true if this call has made a task ready, by moving
  // the clock of a `TimeDomain`.
  virtual bool OnIdle() = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCED_TASK_SOURCE_H_
