#include "base/task/task_annotator.h"

#include <algorithm>
#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"

namespace base {
namespace {

constinit thread_local const PendingTask* t_current_task = nullptr;
constinit thread_local const ScopedSetIpcHash* t_ipc_scope = nullptr;

uint64_t FlowId(const TaskAnnotator* annotator, const PendingTask& task) {
  return uint64_t{static_cast<uint32_t>(task.sequence_num)} << 32 |
         static_cast<uint32_t>(reinterpret_cast<uintptr_t>(annotator));
}

// Puts the task's origin on the stack, between two marks, where a crash report takes it along.
class [[nodiscard]] OriginOnStack {
 public:
  explicit OriginOnStack(const PendingTask& task)
      : words_{kFirstMark,
               task.posted_from.program_counter(),
               task.task_backtrace[0],
               task.task_backtrace[1],
               task.task_backtrace[2],
               task.task_backtrace[3],
               reinterpret_cast<const void*>(uintptr_t{task.ipc_hash}),
               kLastMark},
        run_time_(task.GetDesiredExecutionTime().since_origin().InSeconds()) {
    KeepOnStack();
  }
  ~OriginOnStack() {
    words_[0] = words_[7] = nullptr;
    KeepOnStack();
  }

 private:
  static inline const void* const kFirstMark = reinterpret_cast<const void*>(0xC001C0DED017D00D);
  static inline const void* const kLastMark = reinterpret_cast<const void*>(0x00D00D1D1D178119);

  void KeepOnStack() { asm volatile("" : : "r"(this) : "memory"); }

  const void* words_[8];
  const int64_t run_time_;
};

// Reports a task that takes long to the trace, with the message that it has handled.
class [[nodiscard]] LongTaskTracker {
 public:
  explicit LongTaskTracker(const PendingTask& task)
      : task_(task), outer_(std::exchange(t_current, this)) {
    if (TraceCategoryEnabled(kCategory)) start_ = TimeTicks::Now();
  }
  ~LongTaskTracker() {
    t_current = outer_;
    if (!TraceCategoryEnabled(kCategory)) return;
    const TimeDelta duration = TimeTicks::Now() - start_;
    if (duration < Milliseconds(4)) return;
    TraceInstantEvent(kCategory, "LongTaskTracker", "duration", duration, "location",
                      task_.posted_from, "interface", ipc.interface_name, "method", ipc.method_name,
                      "is_response", ipc.is_response);
  }

  static inline constinit thread_local LongTaskTracker* t_current = nullptr;
  TaskAnnotator::Ipc ipc;

 private:
  static constexpr char kCategory[] = "scheduler.long_tasks";

  const PendingTask& task_;
  LongTaskTracker* const outer_;
  TimeTicks start_;
};

}  // namespace

void TaskAnnotator::WillQueueTask(const char* trace_event_name, PendingTask* task) {
  TraceInstantWithFlow("toplevel.flow", trace_event_name, FlowId(this, *task));
  if (task->task_backtrace[0]) return;

  if (t_ipc_scope) task->ipc_interface_name = t_ipc_scope->interface_name_;
  const PendingTask* parent = t_current_task;
  if (!parent) return;
  task->task_backtrace[0] = parent->posted_from.program_counter();
  std::copy_n(parent->task_backtrace.begin(), 3, task->task_backtrace.begin() + 1);
  task->task_backtrace_overflow = parent->task_backtrace_overflow || parent->task_backtrace[3];
}

void TaskAnnotator::RunTask(PendingTask& task) {
  CHECK(task.task);
  const OriginOnStack origin(task);
  LongTaskTracker tracker(task);
  const PendingTask* const outer_task = std::exchange(t_current_task, &task);
  std::move(task.task).Run();
  t_current_task = outer_task;
}

const PendingTask* TaskAnnotator::CurrentTaskForThread() { return t_current_task; }

void TaskAnnotator::OnIPCReceived(const char* interface_name, const char* method_name,
                                  bool is_response) {
  if (LongTaskTracker* tracker = LongTaskTracker::t_current)
    tracker->ipc = {interface_name, method_name, is_response};
}

TaskAnnotator::Ipc TaskAnnotator::CurrentIpcForThread() {
  return LongTaskTracker::t_current ? LongTaskTracker::t_current->ipc : Ipc();
}

ScopedSetIpcHash::ScopedSetIpcHash(const char* interface_name)
    : interface_name_(interface_name), previous_(std::exchange(t_ipc_scope, this)) {}

ScopedSetIpcHash::~ScopedSetIpcHash() { t_ipc_scope = previous_; }

}  // namespace base
