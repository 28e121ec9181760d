#ifndef BASE_TASK_TASK_ANNOTATOR_H_
#define BASE_TASK_TASK_ANNOTATOR_H_

#include "base/task/pending_task.h"

namespace base {

class TickClock;
class TraceEventContext;

// The common way in which tasks are announced and run, by threads and by the thread pool. It
// connects a new task with the one that posted it, so that crash reports show where work came
// from. Has no state of its own; what it knows is kept per thread.
class TaskAnnotator {
 public:
  // Called on the posting thread just before `task` is queued.
  void WillQueueTask(const char* trace_event_name, PendingTask* task);

  // Runs the task's callback, which must not be null, and releases it.
  void RunTask(PendingTask& task);

  // Adds to the trace event around `RunTask` where the task was posted and with what delay, and
  // ends the flow that `WillQueueTask` of this annotator has started.
  void EmitTaskDetails(TraceEventContext& event, const PendingTask& task) const;

  // The task that `RunTask` is running on this thread, or null.
  static const PendingTask* CurrentTaskForThread();

  // The message that a task handles, in constant texts. Traces name it when the task takes long.
  struct Ipc {
    const char* interface_name = nullptr;
    const char* method_name = nullptr;
    uint32_t ipc_hash = 0;
    bool is_response = false;
  };

  // Says that the task of the innermost `LongTaskTracker`, if there is one, begins to handle this
  // message.
  static void OnIPCReceived(const Ipc& ipc);

  // The last one of that task; no names when there was none.
  static Ipc CurrentIpcForThread();
};

// Stands around the run of a task. One that takes 4 ms or more becomes a slice of the trace, with
// the message that it has handled. The clock is read only while that is being recorded.
class [[nodiscard]] LongTaskTracker {
 public:
  LongTaskTracker(const TickClock* clock, const PendingTask& task);
  ~LongTaskTracker();
  LongTaskTracker(const LongTaskTracker&) = delete;
  LongTaskTracker& operator=(const LongTaskTracker&) = delete;

 private:
  friend class TaskAnnotator;

  void ReportIfLong() const;

  const TickClock* const clock_;
  const PendingTask& task_;
  LongTaskTracker* const outer_;
  const bool is_timed_;
  TimeTicks start_;
  TaskAnnotator::Ipc ipc_;
};

// While it lives, tasks posted on this thread are marked as caused by a message of the interface.
class [[nodiscard]] ScopedSetIpcHash {
 public:
  explicit ScopedSetIpcHash(const char* interface_name);
  ~ScopedSetIpcHash();
  ScopedSetIpcHash(const ScopedSetIpcHash&) = delete;
  ScopedSetIpcHash& operator=(const ScopedSetIpcHash&) = delete;

 private:
  friend class TaskAnnotator;

  const char* const interface_name_;
  const ScopedSetIpcHash* const previous_;
};

}  // namespace base

#endif  // BASE_TASK_TASK_ANNOTATOR_H_
