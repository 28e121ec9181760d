/*
 * Stores the waiting tasks of a sequence and tracks whether it is scheduled. `PushTask` relies on
 * the caller holding the lock, while the holder of a scheduled sequence calls `TakeTask` or
 * `Clear`, then `DidProcessTask`. Tasks are in `later_tasks_` only while `next_task_` is filled
 * too.
 */
#include "base/task/thread_pool/sequence.h"

#include <algorithm>
#include <utility>

#include "base/features.h"

namespace base {
namespace {

ThreadType PriorityFor(const TaskTraits& traits) {
  // The lower value wins, so a thread can't request more importance than its own.
  if (traits.importance())
    return std::min(GetTaskThreadTypeForCurrentThread(), *traits.importance());
  if (!traits.priority_set_explicitly() && FeatureList::IsEnabled(kInheritTaskImportanceByDefault))
    return std::min(GetTaskThreadTypeForCurrentThread(), ThreadType::kDefault);
  return static_cast<ThreadType>(traits.priority());
}

}  // namespace

Sequence::Sequence(const TaskTraits& traits, SequencedTaskRunner* runner)
    : traits_(traits), runner_(runner), priority_(PriorityFor(traits)) {}

void Sequence::PushTask(PendingTask task) {
  // The runner owns the sequence, so this reference closes a cycle, which `DidProcessTask` opens
  // again when no task is left.
  if (!is_scheduled_) runner_kept_alive_ = runner_.get();
  is_scheduled_ = true;
  if (next_task_.task) {
    later_tasks_.push_back(std::move(task));
  } else {
    ready_time_.store(task.queue_time, std::memory_order_relaxed);
    next_task_ = std::move(task);
  }
}

PendingTask Sequence::TakeTask() {
  const AutoLock hold(lock_);
  PendingTask task = std::move(next_task_);
  if (!later_tasks_.empty()) {
    next_task_ = later_tasks_.pop_front();
    ready_time_.store(next_task_.queue_time, std::memory_order_relaxed);
  }
  return task;
}

void Sequence::Clear() {
  PendingTask next_task;
  CircularDeque<PendingTask> later_tasks;
  {
    // Only swaps under the lock, since destroying a callback may run code that posts here and
    // needs the same lock.
    const AutoLock hold(lock_);
    std::swap(next_task, next_task_);
    later_tasks.swap(later_tasks_);
  }
  // Locals are destroyed in reverse order, so without this the later tasks would go before the
  // next one.
  next_task.task.Reset();
}

bool Sequence::DidProcessTask() {
  // Goes last, outside the lock: it may be what holds the runner.
  scoped_refptr<SequencedTaskRunner> runner;
  const AutoLock hold(lock_);
  is_scheduled_ = static_cast<bool>(next_task_.task);
  if (!is_scheduled_) runner = std::move(runner_kept_alive_);
  return is_scheduled_;
}

}  // namespace base
