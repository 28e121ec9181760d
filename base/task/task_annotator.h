#ifndef BASE_TASK_TASK_ANNOTATOR_H_
#define BASE_TASK_TASK_ANNOTATOR_H_

#include "base/task/pending_task.h"

namespace base {

class TickClock;
class TraceEventContext;

// Announces and runs tasks, for threads with a run loop and for the thread pool. Records in each
// new task which task has posted it, so that crash reports show where the work comes from. The
// object itself has no state: everything is recorded in the tasks and per thread.
class TaskAnnotator {
 public:
  // Must be called on the posting thread, just before `task` is queued.
  void WillQueueTask(const char* trace_event_name, PendingTask* task);

  // Runs the task's callback, which must not be null, and releases it.
  void RunTask(PendingTask& task);

  // Adds to the trace event around `RunTask` where the task was posted from, and with which delay.
  // Also ends the trace flow that `WillQueueTask` has started.
  void EmitTaskDetails(TraceEventContext& event, const PendingTask& task) const;

  // Returns the task that `RunTask` is running on this thread, or null.
  static const PendingTask* CurrentTaskForThread();

  // Describes an IPC message that a task handles. If the task takes long, the trace shows this. The
  // names must be string literals.
  struct Ipc {
    const char* interface_name = nullptr;
    const char* method_name = nullptr;
    uint32_t ipc_hash = 0;
    bool is_response = false;
  };

  // Must be called when the current task begins to handle a message. Does nothing if there is no
  // `LongTaskTracker` for the task.
  static void OnIPCReceived(const Ipc& ipc);

  // Returns the last message for which the current task has called `OnIPCReceived`. If there was
  // none, the names are null.
  static Ipc CurrentIpcForThread();
};

// Measures how long a task takes: it must exist while the task runs. If that takes 4 ms or more,
// the trace gets a slice that names the IPC message which the task has handled. The clock is read
// only while such slices are recorded.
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

// While an object of this class exists, the tasks that this thread posts are marked as caused by an
// IPC message of `interface_name`.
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
