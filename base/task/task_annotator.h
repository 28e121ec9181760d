#ifndef BASE_TASK_TASK_ANNOTATOR_H_
#define BASE_TASK_TASK_ANNOTATOR_H_

#include "base/task/pending_task.h"

namespace base {

class TickClock;
class TraceEventContext;

// Runs tasks, for threads with a run loop and for the thread pool. Also records in each new task
// which task has posted it, so that crash reports show where the task comes from. The object itself
// has no state: everything is stored in the tasks and in variables of each thread.
class TaskAnnotator {
 public:
  // Must be called on the posting thread, just before `task` is queued.
  void WillQueueTask(const char* trace_event_name, PendingTask* task);

  // Runs the task's callback, which must not be null. The callback is destroyed afterwards.
  void RunTask(PendingTask& task);

  // Adds the place that posted the task, and the task's delay, to the trace event that shows the
  // run of the task. Also ends the trace flow that `WillQueueTask` has started.
  void EmitTaskDetails(TraceEventContext& event, const PendingTask& task) const;

  // Returns the task that `RunTask` is running on this thread, or null.
  static const PendingTask* CurrentTaskForThread();

  // Describes an IPC message that a task handles. If the task takes long, the trace shows this
  // description. The names must be string literals.
  struct Ipc {
    const char* interface_name = nullptr;
    const char* method_name = nullptr;
    uint32_t ipc_hash = 0;
    bool is_response = false;
  };

  // Must be called when the current task begins to handle a message. Does nothing if there is no
  // `LongTaskTracker` for the task.
  static void OnIPCReceived(const Ipc& ipc);

  // Returns the message with which the current task has last called `OnIPCReceived`. If the task
  // hasn't called it, the names are null.
  static Ipc CurrentIpcForThread();
};

// Measures how long a task takes. An object of this class must exist while the task runs. If the
// task takes 4 ms or more, the trace shows this, together with the IPC message that the task has
// handled. The clock is only read while the trace category for this is enabled.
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
