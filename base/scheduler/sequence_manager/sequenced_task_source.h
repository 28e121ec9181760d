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
    // The thread type that suits the priority of the task.
    ThreadType thread_type;
    // The logger that was set for the task's queue. May be null.
    TaskQueue::TaskExecutionTraceLogger trace_logger;
    QueueName queue_name = {};
  };

  virtual ~SequencedTaskSource() = default;

  // Says whether other threads may run their tasks themselves while this thread is idle, instead of
  // posting them (see `SequencedTaskRunner::RunOrPostTask`). Forbidding this waits until no such
  // task runs.
  virtual void SetRunTaskSynchronouslyAllowed(bool allowed) = 0;

  // Returns the next task, or std::nullopt if none is ready. When the task has run, the caller must
  // call `DidRunTask`. If the task runs a nested loop, that loop calls both functions for other
  // tasks in the meantime.
  virtual std::optional<SelectedTask> SelectNextTask(LazyNow& lazy_now,
                                                     SelectTaskOption option) = 0;
  virtual void DidRunTask(LazyNow& lazy_now) = 0;

  // Adds what the source knows about the task to `event`, the trace event around its run.
  virtual void MaybeEmitTaskDetails(TraceEventContext& event, const SelectedTask& selected) const {}

  // Returns when the next task is due, or std::nullopt if there is none.
  virtual std::optional<WakeUp> GetPendingWakeUp(LazyNow* lazy_now, SelectTaskOption option) = 0;

  virtual void OnBeginWork() = 0;

  // Called when the thread has nothing to run. Returns true if that has changed in the meantime.
  virtual bool OnIdle() = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCED_TASK_SOURCE_H_
