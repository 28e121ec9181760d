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

// Where a thread controller gets its tasks from: the sequence manager. Used on the bound thread.
class SequencedTaskSource {
 public:
  enum class SelectTaskOption { kDefault = 0, kSkipDelayedTask = 1 };

  struct SelectedTask {
    // Valid until `DidRunTask`.
    PendingTask& task;
    uint8_t priority;
    // The type that suits the task's priority.
    ThreadType thread_type;
    // That of the task's queue; may be null.
    TaskQueue::TaskExecutionTraceLogger trace_logger;
    QueueName queue_name = {};
  };

  virtual ~SequencedTaskSource() = default;

  // Whether posts may run on the posting thread while this one has nothing to do. Forbidding it
  // waits until no such task runs.
  virtual void SetRunTaskSynchronouslyAllowed(bool allowed) = 0;

  // Each selected task is followed by `DidRunTask`; nested loops nest these pairs.
  virtual std::optional<SelectedTask> SelectNextTask(LazyNow& lazy_now,
                                                     SelectTaskOption option) = 0;
  virtual void DidRunTask(LazyNow& lazy_now) = 0;

  // Adds what the source knows of the task to the trace event around its run.
  virtual void MaybeEmitTaskDetails(TraceEventContext& event, const SelectedTask& selected) const {}

  // When the next task is due, none when there is none.
  virtual std::optional<WakeUp> GetPendingWakeUp(LazyNow* lazy_now, SelectTaskOption option) = 0;

  virtual void OnBeginWork() = 0;

  // The thread has nothing to run. Answers whether that changed.
  virtual bool OnIdle() = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCED_TASK_SOURCE_H_
