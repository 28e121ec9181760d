/*
 * Turns queues, tasks and wake-up times into nested dictionaries that can be written as JSON.
 * `SequenceManagerImpl::Describe` reads the clock once and passes that time down, so all relative
 * times in one description fit together. The short form gives mostly sizes, and the verbose form
 * also lists the tasks. `DescribeAllPendingTasks` makes text of the result at once, while
 * `TraceSelection` wraps it in a `Snapshot`, which makes the text only when asked for it.
 */
#include <string>

#include "base/scheduler/sequence_manager/sequence_manager_impl.h"
#include "base/scheduler/sequence_manager/task_queue_impl.h"
#include "base/scheduler/sequence_manager/wake_up_queue.h"
#include "base/strings/stringprintf.h"
#include "base/values/json_writer.h"
#include "base/values/values.h"

// The functions in this file describe the state of a sequence manager, for traces and for
// `SequenceManager::DescribeAllPendingTasks`.
namespace base::sequence_manager {
namespace {

int ToInt(uint64_t count) { return static_cast<int>(count); }

Value::Dict DescribeTask(const Task& task, TimeTicks now) {
  Value::Dict description;
  description.Set("posted_from", task.posted_from.ToString());
  // Left out while the order is unset, so a missing key means that the task has none yet.
  if (task.enqueue_order) description.Set("enqueue_order", ToInt(task.enqueue_order));
  description.Set("sequence_num", task.sequence_num);
  description.Set("nestable", task.nestable);
  description.Set("is_cancelled", task.IsCancelled());
  // A null run time marks an immediate task. Its time from now is set to 0, because null minus
  // `now` would give the whole clock reading as a negative number. A delayed task due at 5000 ms
  // gives 200 if `now` is 4800 ms, and a negative number once it is overdue.
  const bool is_delayed = !task.delayed_run_time.is_null();
  description.Set("delayed_run_time", (task.delayed_run_time - TimeTicks()).InMillisecondsF());
  description.Set("delayed_run_time_milliseconds_from_now",
                  is_delayed ? (task.delayed_run_time - now).InMillisecondsF() : 0.0);
  return description;
}

Value::List DescribeTasks(const TaskDeque& tasks, TimeTicks now) {
  Value::List descriptions;
  tasks.ForEach([&](const Task& task) { descriptions.Append(DescribeTask(task, now)); });
  return descriptions;
}

Value::Dict DescribeWakeUpQueue(const WakeUpQueue& queue, TimeTicks now) {
  Value::Dict description;
  description.Set("name", queue.name());
  description.Set("registered_delay_count", ToInt(queue.size()));
  // Without a next wake-up, the key is missing.
  if (const auto next = queue.GetNextDelayedWakeUp())
    description.Set("next_delay_ms", (next->time - now).InMillisecondsF());
  return description;
}

// Owns a finished description, so the queues may change or go away before the trace asks for the
// text.
class Snapshot final : public TraceValueHolder {
 public:
  explicit Snapshot(Value::Dict state) : state_(std::move(state)) {}
  // If the state can't be written, an empty object takes its place, so the output is still JSON.
  void AppendAsTraceFormat(std::string* out) const override {
    *out += WriteJson(state_).value_or("{}");
  }

 private:
  const Value::Dict state_;
};

}  // namespace

Value::Dict TaskQueueImpl::Describe(TimeTicks now, bool verbose) const {
  Value::Dict description;
  description.Set("name", GetName());
  // An unregistered queue is described by its name and this mark alone; the members below are not
  // read.
  if (IsUnregistered()) {
    description.Set("unregistered", true);
    return description;
  }
  // The address tells apart queues that have the same name.
  description.Set("task_queue_id", StringPrintf("%p", static_cast<const void*>(this)));
  description.Set("enabled", IsQueueEnabled());
  description.Set("priority", GetQueuePriority());

  // The poster lends the incoming tasks for the length of the callback, so both the size and the
  // list are taken inside it.
  poster_->WithIncomingTasks([&](const TaskDeque& incoming) {
    description.Set("any_thread_.immediate_incoming_queuesize", ToInt(incoming.size()));
    if (verbose) description.Set("immediate_incoming_queue", DescribeTasks(incoming, now));
  });
  description.Set("delayed_incoming_queue_size", ToInt(delayed_tasks_.size()));
  description.Set("immediate_work_queue_size", ToInt(immediate_work_queue_.tasks().size()));
  description.Set("delayed_work_queue_size", ToInt(delayed_work_queue_.tasks().size()));
  // Takes the first entry as the next task, so it relies on the order of `delayed_tasks_`. An
  // overdue task gives a negative delay.
  if (!delayed_tasks_.empty())
    description.Set("delay_to_next_task_ms",
                    (delayed_tasks_.begin()->second.delayed_run_time - now).InMillisecondsF());
  if (fence_) {
    description.Set("current_fence",
                    Value::Dict()
                        .Set("enqueue_order", ToInt(fence_->enqueue_order))
                        .Set("activated_in_wake_up", !fence_->latest_delayed_run_time.is_null()));
  }
  if (delayed_fence_)
    description.Set("delayed_fence_seconds_from_now", (*delayed_fence_ - now).InSecondsF());
  // The part below grows with the number of tasks, so it is kept for the verbose form.
  if (!verbose) return description;

  description.Set("immediate_work_queue", DescribeTasks(immediate_work_queue_.tasks(), now));
  description.Set("delayed_work_queue", DescribeTasks(delayed_work_queue_.tasks(), now));
  Value::List delayed;
  for (const auto& [order, task] : delayed_tasks_) delayed.Append(DescribeTask(task, now));
  description.Set("delayed_incoming_queue", std::move(delayed));
  return description;
}

Value::Dict SequenceManagerImpl::Describe(const WorkQueue* selected, bool verbose) const {
  const TimeTicks now = GetTickClock()->NowTicks();
  Value::List active, to_delete;
  for (const TaskQueueImpl* queue : active_queues_) active.Append(queue->Describe(now, verbose));
  for (const auto& queue : queues_to_delete_) to_delete.Append(queue->Describe(now, verbose));
  Value::Dict time_domain;
  // Without a time domain, the description still has the key, with an empty dictionary.
  if (time_domain_) time_domain.Set("name", time_domain_->GetName());

  Value::Dict description;
  description.Set("active_queues", std::move(active));
  description.Set("queues_to_delete", std::move(to_delete));
  description.Set("selector", Value::Dict().Set("immediate_starvation_count",
                                                selector_.immediate_starvation_count()));
  // May be null, and then both keys about the selection are missing.
  if (selected) {
    description.Set("selected_queue", selected->task_queue()->GetName());
    description.Set("work_queue_name",
                    selected->type() == WorkQueue::Type::kImmediate ? "immediate" : "delayed");
  }
  description.Set("time_domain", std::move(time_domain));
  description.Set("wake_up_queue", DescribeWakeUpQueue(wake_up_queue_, now));
  description.Set("non_waking_wake_up_queue", DescribeWakeUpQueue(non_waking_wake_up_queue_, now));
  return description;
}

std::string SequenceManagerImpl::DescribeAllPendingTasks() const {
  return WriteJson(Describe(nullptr, /*verbose=*/true)).value_or("");
}

void SequenceManagerImpl::TraceSelection(const WorkQueue* selected) const {
  static constexpr char kCategory[] = "disabled-by-default-sequence_manager.debug";
  // Comes before all other work, because a description visits every queue and would be wasted if
  // nobody records the category.
  if (!TraceCategoryEnabled(kCategory)) return;
  // A second category decides whether the snapshot lists the single tasks.
  const bool verbose =
      TraceCategoryEnabled("disabled-by-default-sequence_manager.verbose_snapshots");
  TraceObjectSnapshot(kCategory, "SequenceManager:select_task_snapshot", this, "snapshot",
                      Snapshot(Describe(selected, verbose)));
}

}  // namespace base::sequence_manager
