/*
 * Records where a task came from when it is queued, and exposes that origin while the task runs.
 * `RunTask` publishes the running task in a thread-local pointer, from which `WillQueueTask`
 * copies the ancestry into tasks posted meanwhile. `LongTaskTracker` separately times a task and
 * traces it if it took long, with the IPC details that `OnIPCReceived` stored in the tracker.
 * Nested scopes save the outer thread-local pointer and restore it when they end.
 */
#include "base/task/task_annotator.h"

#include <algorithm>
#include <utility>

#include "base/allocator/partition_arena/quarantine.h"
#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/crash_reporter.h"
#include "base/threading/heap_context_tracker.h"
#include "base/time/tick_clock.h"

namespace base {
namespace {

constexpr char kLongTaskCategory[] = "scheduler.long_tasks";
constexpr TimeDelta kLongTask = Milliseconds(4);

constinit thread_local const PendingTask* t_current_task = nullptr;
constinit thread_local const ScopedSetIpcHash* t_ipc_scope = nullptr;
constinit thread_local LongTaskTracker* t_long_task_tracker = nullptr;

// Start and end of a flow must compute the same id. The sequence number fills the upper 32 bits
// and the low half of the annotator's address the lower ones: number 5 and an address ending in
// 0x00001000 give 0x500001000.
TraceFlowId FlowId(const TaskAnnotator* annotator, const PendingTask& task) {
  return TraceFlowId::InProcess(uint64_t{static_cast<uint32_t>(task.sequence_num)} << 32 |
                                static_cast<uint32_t>(reinterpret_cast<uintptr_t>(annotator)));
}

// Stores on the stack the places in the code from which the task and its ancestors were posted. The
// marks before and after these places make them easy to find in a core dump. `reported_` adds the
// same places to crash reports.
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
  // Clears the marks so that a search of a later dump doesn't find this dead frame. Without the
  // second `KeepOnStack`, the compiler could drop these stores, as the object is about to end.
  ~OriginOnStack() {
    words_[0] = words_[7] = nullptr;
    KeepOnStack();
  }

 private:
  static inline const void* const kFirstMark = reinterpret_cast<const void*>(0xC001C0DED017D00D);
  static inline const void* const kLastMark = reinterpret_cast<const void*>(0x00D00D1D1D178119);

  void KeepOnStack() { asm volatile("" : : "r"(this) : "memory"); }

  const void* words_[8];
  // Must be declared after `words_`, which has to be filled before this member reads it.
  const ScopedPostedFrom reported_{std::span(words_).subspan<1, ScopedPostedFrom::kPlaces>()};
  const int64_t run_time_;
};

}  // namespace

void TaskAnnotator::WillQueueTask(const char* trace_event_name, PendingTask* task) {
  TraceInstantEvent("toplevel.flow", trace_event_name,
                    [&](TraceEventContext& event) { event.StartFlow(FlowId(this, *task)); });
  // A task that already has an ancestry keeps it, along with its IPC interface name.
  if (task->task_backtrace[0]) return;

  if (t_ipc_scope) task->ipc_interface_name = t_ipc_scope->interface_name_;
  const PendingTask* parent = t_current_task;
  if (!parent) return;
  // Shifts the parent's ancestry by one. A parent posted from P with places A, B, C, D gives P, A,
  // B, C; losing D sets the overflow flag.
  task->task_backtrace[0] = parent->posted_from.program_counter();
  std::copy_n(parent->task_backtrace.begin(), 3, task->task_backtrace.begin() + 1);
  task->task_backtrace_overflow = parent->task_backtrace_overflow || parent->task_backtrace[3];
}

void TaskAnnotator::RunTask(PendingTask& task) {
  CHECK(task.task);
  const partition_arena::ScopedQuarantineTask quarantine;
  const OriginOnStack origin(task);
  const ScopedHeapTaskContext heap_context(task.posted_from.file_name());
  // `task` must outlive the run, since tasks posted by the callback read their parent through this
  // pointer. A nested run puts the outer task back afterwards.
  const PendingTask* const outer_task = std::exchange(t_current_task, &task);
  std::move(task.task).Run();
  t_current_task = outer_task;
}

void TaskAnnotator::EmitTaskDetails(TraceEventContext& event, const PendingTask& task) const {
  event.SetPostedFrom(task.posted_from);
  if (!task.delayed_run_time.is_null()) {
    if (!task.queue_time.is_null()) event.Add("delay_us", task.delayed_run_time - task.queue_time);
    event.Add("delay_policy", task.delay_policy);
  }
  if (TraceCategoryEnabled("toplevel.flow")) event.EndFlow(FlowId(this, task));
  if (TraceCategoryEnabled("disabled-by-default-toplevel.ipc"))
    event.Add("ipc_hash", task.ipc_hash);
}

const PendingTask* TaskAnnotator::CurrentTaskForThread() { return t_current_task; }

void TaskAnnotator::OnIPCReceived(const Ipc& ipc) {
  if (t_long_task_tracker) t_long_task_tracker->ipc_ = ipc;
}

TaskAnnotator::Ipc TaskAnnotator::CurrentIpcForThread() {
  return t_long_task_tracker ? t_long_task_tracker->ipc_ : Ipc();
}

LongTaskTracker::LongTaskTracker(const TickClock* clock, const PendingTask& task)
    : clock_(clock),
      task_(task),
      outer_(std::exchange(t_long_task_tracker, this)),
      is_timed_(TraceCategoryEnabled(kLongTaskCategory)) {
  if (is_timed_) start_ = clock_->NowTicks();
}

LongTaskTracker::~LongTaskTracker() {
  if (is_timed_) ReportIfLong();
  t_long_task_tracker = outer_;
}

void LongTaskTracker::ReportIfLong() const {
  const TimeTicks end = clock_->NowTicks();
  // A task of exactly 4 ms is reported.
  if (end - start_ < kLongTask) return;
  // The slice is written after the task has ended, so both of its ends need explicit times.
  TraceSliceBegin(kLongTaskCategory, "LongTaskTracker", [this](TraceEventContext& event) {
    event.SetTime(start_);
    event.SetPostedFrom(task_.posted_from);
    if (!ipc_.interface_name) return;
    event.Add("interface", ipc_.interface_name);
    event.Add("method", ipc_.method_name);
    event.Add("ipc_hash", ipc_.ipc_hash);
    event.Add("is_response", ipc_.is_response);
  });
  TraceSliceEnd(kLongTaskCategory, [end](TraceEventContext& event) { event.SetTime(end); });
}

ScopedSetIpcHash::ScopedSetIpcHash(const char* interface_name)
    : interface_name_(interface_name), previous_(std::exchange(t_ipc_scope, this)) {}

ScopedSetIpcHash::~ScopedSetIpcHash() { t_ipc_scope = previous_; }

}  // namespace base
