#ifndef BASE_TASK_TASK_ANNOTATOR_H_
#define BASE_TASK_TASK_ANNOTATOR_H_

#include "base/task/pending_task.h"

namespace base {

// The common way in which tasks are announced and run, by threads and by the thread pool. It
// connects a new task with the one that posted it, so that crash reports show where work came
// from. Has no state of its own; what it knows is kept per thread.
class TaskAnnotator {
 public:
  // Called on the posting thread just before `task` is queued.
  void WillQueueTask(const char* trace_event_name, PendingTask* task);

  // Runs the task's callback, which must not be null, and releases it.
  void RunTask(PendingTask& task);

  // The task that `RunTask` is running on this thread, or null.
  static const PendingTask* CurrentTaskForThread();

  // The message that a task handles, in constant texts. Traces name it when the task takes long.
  struct Ipc {
    const char* interface_name = nullptr;
    const char* method_name = nullptr;
    bool is_response = false;
  };

  // Says that the running task, if there is one, begins to handle this message.
  static void OnIPCReceived(const char* interface_name, const char* method_name, bool is_response);

  // The last one of the running task; no names when there was none.
  static Ipc CurrentIpcForThread();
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
