/*
 * Brings each posted task to the queue of the thread or thread group that runs it. `PostTask` asks
 * the tracker first, then either parks a delayed task in `delayed_tasks_`, whose callback leads to
 * `PostTaskNow` when the task is due, or goes there directly. `PostTaskNow` asks the tracker again
 * and passes the task through its sequence, and `Queue` picks the destination. A task that is
 * turned down on the way ends in `Refuse`.
 */
#include "base/scheduler/thread_pool/task_router.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/diagnostics/stack_trace.h"
#include "base/features.h"
#include "base/functional/bind.h"
#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"
#include "base/task/keep_forever.h"
#include "base/task/thread_pool_instance.h"

namespace base {
namespace {

constexpr struct {
  ThreadType type;
  const char* label;
  Feature* feature;  // Null if the group always exists.
} kGroups[] = {
    {ThreadType::kBackground, "Background", nullptr},
    {ThreadType::kUtility, "Utility", &kUseUtilityThreadGroup},
    {ThreadType::kDefault, "Foreground", nullptr},
    {ThreadType::kPresentation, "Presentation", &kUseHighPriorityThreadGroup},
    {ThreadType::kAudio, "Audio", &kUseHighPriorityThreadGroup},
};

}  // namespace

TaskRouter::TaskRouter(const std::string& pool_name)
    : delayed_tasks_(BindRepeating(
          [](TaskRouter* router, PooledTask task) { router->PostTaskNow(std::move(task)); },
          this)) {
  for (const auto& [type, label, feature] : kGroups) {
    if (feature && !FeatureList::IsEnabled(*feature)) continue;
    const std::string histogram_label = pool_name.empty() ? "" : pool_name + "." + label;
    groups_[static_cast<size_t>(type)] =
        std::make_unique<ThreadGroup>(label, histogram_label, type, tracker_, *this);
  }
}

bool TaskRouter::PostTask(PooledTask&& task) {
  CHECK(task);
  if (tracker_.WillPostTask(&task)) {
    if (task.delayed_run_time.is_null()) return PostTaskNow(std::move(task));
    if (delayed_tasks_.Add(task)) return true;
  }
  Refuse(std::move(task));
  return false;
}

bool TaskRouter::PostTaskNow(PooledTask&& task) {
  // The sequence's priority may have changed since the delayed task was posted.
  if (task.sequence) task.priority = task.sequence->priority();
  // Shutdown may have begun while a delayed task waited, so the tracker decides again. This must
  // come before queueing: it also gives a `kBlockShutdown` task its blocker, without which
  // shutdown could complete while the task waits.
  if (!tracker_.WillQueueTask(&task)) {
    Refuse(std::move(task));
    return false;
  }
  if (task.sequence) task.sequence->PushTask(&task);
  // The task is empty here if the sequence has kept it. It then comes out later through
  // `NextTask`, when `RunTask` has finished an earlier task of the sequence.
  if (task) Queue(std::move(task));
  return true;
}

void TaskRouter::Queue(PooledTask&& task) const {
  if (task.sequence && task.sequence->worker()) {
    // Keeps the worker alive until `Push` returns. The worker may already run the task before that.
    // Afterwards, the task's sequence can be destroyed, and the worker with it.
    const scoped_refptr<SingleThreadWorker> worker = task.sequence->worker();
    worker->Push(std::move(task));
  } else {
    GroupFor(task.priority, task.traits.thread_policy()).Push(std::move(task));
  }
}

void TaskRouter::Refuse(PooledTask&& task) const {
  KeepForever(std::move(task.task));
  LOG_IF(ERROR, closed_ && ThreadPoolInstance::Get())
      << "Stale pooled_task_runner_delegate_ - task not posted. This is\n"
         "almost certainly caused by a previous test leaving a stale task\n"
         "runner in a global object, and a subsequent test triggering the\n"
         " global object to post a task to the stale task runner.\n"
      << StackTrace();
}

void TaskRouter::Close() {
  for (const auto& group : groups_)
    if (group) group->Join();
  single_thread_workers_.Join();
  delayed_tasks_.Close();
  // Set last, so that a task refused while the threads are still being joined logs no error.
  closed_ = true;
}

void TaskRouter::OnPriorityChanged(const PooledSequencedTaskRunner& sequence, ThreadType previous) {
  // The task has to leave its queue before its priority changes, because the queue is ordered by
  // it. A group is looked up with the previous priority, since that is where the task was put.
  PooledTask task = sequence.worker()
                        ? sequence.worker()->Remove(sequence)
                        : GroupFor(previous, sequence.traits().thread_policy()).Remove(sequence);
  if (!task) return;
  task.priority = sequence.priority();
  Queue(std::move(task));
}

scoped_refptr<SingleThreadTaskRunner> TaskRouter::CreateSingleThreadTaskRunner(
    const TaskTraits& traits, WorkerThread::Kind kind) {
  // Uses the type of the group that would run such tasks, so that a disabled group affects single
  // threads too. Without the high-priority groups, `kAudio` becomes `kDefault`.
  const ThreadType type = GroupFor(PriorityForTraits(traits), traits.thread_policy()).type();
  return MakeRefCounted<PooledSequencedTaskRunner>(
      traits, this, single_thread_workers_.GetWorker(kind, type, traits.shutdown_behavior()));
}

ThreadGroup& TaskRouter::GroupFor(ThreadType priority, ThreadPolicy policy) const {
  constexpr auto kForeground = static_cast<size_t>(ThreadType::kDefault);
  // Types beyond the last slot use the last one. If a group is missing, the loop below moves
  // towards `kDefault`: upwards from `kUtility`, downwards from `kAudio`. It ends there at the
  // latest, because the `kDefault` group has no feature flag in `kGroups` and so always exists.
  size_t type = std::min(static_cast<size_t>(priority), groups_.size() - 1);
  if (policy == ThreadPolicy::kMustUseForeground) type = std::max(type, kForeground);
  while (!groups_[type]) type += type < kForeground ? 1 : -1;
  return *groups_[type];
}

}  // namespace base
