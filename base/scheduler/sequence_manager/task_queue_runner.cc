/*
 * Lets any thread post tasks to a queue that may be closed in the meantime. `TaskQueueRunner`
 * wraps a closure in a `Task` and hands it to the shared `GuardedTaskPoster`. Immediate tasks get
 * their number and enter `incoming_tasks_` under `lock_`, where they stay until the queue takes
 * them as one batch. Delayed tasks go straight to the queue, protected by a token of `operations_`
 * instead of the lock. `Close` ends both paths and returns what was still waiting to its caller.
 */
#include "base/scheduler/sequence_manager/task_queue_runner.h"

#include <memory>
#include <utility>

#include "base/core/trace_event.h"
#include "base/scheduler/sequence_manager/sequence_manager_impl.h"
#include "base/scheduler/sequence_manager/task_queue_impl.h"
#include "base/threading/sequence_token.h"
#include "base/threading/thread_restrictions.h"

namespace base::sequence_manager {
namespace {

constexpr char kLifecycles[] = "disabled-by-default-lifecycles";

// Cancels a delayed task. On the queue's thread, this usually destroys the task at once. Otherwise
// it only marks the task as cancelled, and the queue drops it later.
class DelayedTaskCanceller : public DelayedTaskHandle::Delegate {
 public:
  DelayedTaskCanceller(scoped_refptr<TaskCancellation> cancellation,
                       scoped_refptr<const GuardedTaskPoster> poster)
      : cancellation_(std::move(cancellation)), poster_(std::move(poster)) {}

  bool IsValid() const override { return cancellation_->IsTaskPending(); }
  void CancelTask() override {
    // `Finish` comes first so that the task is marked no matter which thread cancels it.
    // `delayed_order` is read only on the queue's thread.
    if (cancellation_->Finish() && poster_->BelongsToCurrentThread())
      poster_->RemoveDelayedTask(cancellation_->delayed_order);
  }

 private:
  const scoped_refptr<TaskCancellation> cancellation_;
  const scoped_refptr<const GuardedTaskPoster> poster_;
};

}  // namespace

class GuardedTaskPoster::HandlerHandle final : public TaskQueue::OnTaskPostedCallbackHandle {
 public:
  explicit HandlerHandle(GuardedTaskPoster* poster) : poster_(poster) {}
  // Destroying a handler also destroys its bound arguments, whose destructors might post here and
  // take `lock_` again. If `Close` has already taken the handlers, `extract` returns an empty
  // node.
  ~HandlerHandle() override {
    // Declared before `hold`, so that the handler is destroyed after the lock was released.
    Handlers::node_type handler;
    const AutoLock hold(poster_->lock_);
    handler = poster_->handlers_.extract(this);
  }

 private:
  const scoped_refptr<GuardedTaskPoster> poster_;
};

GuardedTaskPoster::GuardedTaskPoster(TaskQueueImpl* queue, scoped_refptr<AssociatedThreadId> thread,
                                     AtomicFlagSet::AtomicFlag reload_flag)
    : queue_(queue), thread_(std::move(thread)), reload_flag_(std::move(reload_flag)) {
  operations_.StartAcceptingOperations();
}

DelayedTaskHandle GuardedTaskPoster::PostCancelable(Task&& task, TimeDelta delay) {
  const auto cancellation = MakeRefCounted<TaskCancellation>();
  task.cancellation = cancellation;
  // If the task is refused, the caller gets an empty handle. Otherwise the task and the handle
  // share `cancellation`, and the handle keeps the poster alive, but not the queue.
  if (!Post(std::move(task), delay)) return DelayedTaskHandle();
  return DelayedTaskHandle(std::make_unique<DelayedTaskCanceller>(cancellation, this));
}

bool GuardedTaskPoster::Post(Task&& task, TimeDelta delay) {
  CHECK(task.task);
  // A zero delay alone doesn't make a task immediate. With delay 0 and a `delayed_run_time` that
  // is set, even one in the past, the task still takes the delayed path below.
  if (delay.is_zero() && task.delayed_run_time.is_null()) return PostImmediateTask(std::move(task));
  // While this token exists, `Close` waits, so `queue_` stays valid without `lock_`.
  const auto operation = operations_.TryBeginOperation();
  if (!operation) return false;
  queue_->PostDelayedTask(std::move(task), delay);
  return true;
}

bool GuardedTaskPoster::PostImmediateTask(Task&& task) {
  bool tells_manager = false;
  {
    const AutoLock hold(lock_);
    if (!queue_) return false;
    SequenceManagerImpl& manager = queue_->manager();
    if (manager.settings().adds_queue_time_to_tasks || queue_->spec().allows_delayed_fences ||
        TraceCategoryEnabled("config.scheduler.record_task_post_time"))
      task.queue_time = manager.GetTickClock()->NowTicks();
    // The lock must be held here. Otherwise, the order of the tasks in the queue could differ from
    // the order of their numbers.
    task.enqueue_order = manager.GetNextSequenceNumber();
    task.sequence_num = static_cast<int32_t>(task.enqueue_order);
    manager.WillQueueTask(&task);
    // Must come after the number and the queue time were set, because handlers get the task as it
    // will be queued, and before the task is moved away.
    AnnouncePost(task);
    incoming_tasks_.push_back(std::move(task));
    // Only the first post after an empty take wakes the manager. If A, B and C are posted then, A
    // finds true and resets it, so B and C are queued silently.
    tells_manager = std::exchange(tells_of_next_task_, false);
    if (tells_manager) {
      // Done under `lock_` because `Close` releases this flag under the same lock.
      reload_flag_.SetActive(true);
      manager.work_tracker().WillRequestReloadImmediateWorkQueue();
    }
  }
  // Releases the lock before waking the manager's thread. Otherwise that thread would wake up only
  // to wait for the lock.
  if (tells_manager) {
    // The queue may have been closed since the lock was released, so a token is needed to use it
    // again. Without one, there is no queue left to wake up for.
    if (const auto operation = operations_.TryBeginOperation()) queue_->manager().ScheduleWork();
  }
  if (TraceCategoryEnabled(kDetailTraceCategory) && BelongsToCurrentThread())
    queue_->TraceQueueSize();
  // True means that the task was accepted, not that it will run: `Close` may still remove it.
  return true;
}

// Handlers run while `lock_` is held. So a handler must not post an immediate task to this poster,
// nor add or remove handlers, as these take the lock too.
void GuardedTaskPoster::AnnouncePost(const Task& task) const {
  for (const auto& [handle, handler] : handlers_) handler.Run(task);
  if (reports_posts_when_disabled_ && !queue_enabled_)
    TraceInstantEvent(kLifecycles, "TaskPostedToDisabledQueue", "posted_from", task.posted_from);
}

std::unique_ptr<TaskQueue::OnTaskPostedCallbackHandle> GuardedTaskPoster::AddOnTaskPostedHandler(
    TaskQueue::OnTaskPostedHandler handler) {
  auto handle = std::make_unique<HandlerHandle>(this);
  const AutoLock hold(lock_);
  handlers_.emplace(handle.get(), std::move(handler));
  return handle;
}

// Turning reports on has no effect while the trace category is disabled, so it has to be repeated
// once tracing has started. Turning them off always works.
void GuardedTaskPoster::SetReportsPostsWhenDisabled(bool reports) {
  if (reports && !TraceCategoryEnabled(kLifecycles)) return;
  const AutoLock hold(lock_);
  reports_posts_when_disabled_ = reports;
}

bool GuardedTaskPoster::RunOrPost(Task&& task) {
  // Held until the function returns, so `Close` on another thread also waits for a task that runs
  // right here.
  const auto operation = operations_.TryBeginOperation();
  if (!operation) return false;
  SequenceManagerImpl& manager = queue_->manager();
  const auto authorization = manager.work_tracker().TryAcquireSyncWorkAuthorization();
  if (!authorization || !queue_enabled_) return PostImmediateTask(std::move(task));

  // The task runs on the caller's thread but has to look as if it ran in the queue's sequence.
  // There is no default single-thread runner meanwhile, since this may not be the queue's thread.
  // A task that runs here gets no sequence number, and the handlers aren't told about it.
  const TaskScope task_scope(thread_->sequence_token(), /*running_synchronously=*/true);
  const auto no_single_thread_default = SingleThreadTaskRunner::OverrideCurrentDefault(nullptr);
  const auto sequenced_default =
      SequencedTaskRunner::OverrideCurrentDefault(manager.GetDefaultTaskRunner());
  thread_->StartInSequenceWithCurrentThread();
  std::move(task.task).Run();
  thread_->StopInSequenceWithCurrentThread();
  return true;
}

bool GuardedTaskPoster::RunsTasksInCurrentSequence() const {
  // The second condition covers tasks that `RunOrPost` runs on another thread, where `TaskScope`
  // has set the queue's sequence token.
  return BelongsToCurrentThread() ||
         (thread_->IsBound() && thread_->sequence_token() == SequenceToken::GetForCurrentThread());
}

void GuardedTaskPoster::RemoveDelayedTask(const TaskOrder& order) const {
  if (queue_) queue_->RemoveDelayedTask(order);
}

void GuardedTaskPoster::TakeIncomingTasks(TaskDeque* tasks) {
  const AutoLock hold(lock_);
  incoming_tasks_.swap(*tasks);
  // If the batch was empty, the queue has run dry and the next post must wake the manager. After a
  // batch of two tasks this stays false, because the queue will come back for more by itself.
  tells_of_next_task_ = tasks->empty();
}

GuardedTaskPoster::Remains GuardedTaskPoster::Close() {
  const ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_waiting;
  // Must happen before taking `lock_`: a thread in `RunOrPost` holds a token and may still need
  // the lock to post, so the reverse order could deadlock. Immediate tasks posted during the wait
  // are still accepted and end up in the result.
  operations_.ShutdownAndWaitForZeroOperations();
  const AutoLock hold(lock_);
  queue_ = nullptr;
  reload_flag_.ReleaseAtomicFlag();
  // Moved out instead of destroyed here, because destructors of bound arguments might post to this
  // object while `lock_` is held.
  return {std::exchange(incoming_tasks_, TaskDeque()), std::exchange(handlers_, {})};
}

Task TaskQueueRunner::MakeTask(const Location& from_here, OnceClosure closure, TimeTicks run_time,
                               DelayPolicy policy) const {
  Task task(from_here, std::move(closure), TimeTicks(), run_time, TimeDelta(), policy);
  task.task_type = task_type_;
  return task;
}

bool TaskQueueRunner::PostDelayedTask(const Location& from_here, OnceClosure task,
                                      TimeDelta delay) {
  return poster_->Post(MakeTask(from_here, std::move(task)), delay);
}

bool TaskQueueRunner::PostNonNestableDelayedTask(const Location& from_here, OnceClosure closure,
                                                 TimeDelta delay) {
  Task task = MakeTask(from_here, std::move(closure));
  task.nestable = false;
  return poster_->Post(std::move(task), delay);
}

bool TaskQueueRunner::PostDelayedTaskAt(const Location& from_here, OnceClosure task,
                                        TimeTicks run_time, DelayPolicy policy) {
  // No delay is passed, so `run_time` alone decides. If it is null, the task is immediate.
  return poster_->Post(MakeTask(from_here, std::move(task), run_time, policy));
}

DelayedTaskHandle TaskQueueRunner::PostCancelableDelayedTask(const Location& from_here,
                                                             OnceClosure task, TimeDelta delay) {
  return poster_->PostCancelable(MakeTask(from_here, std::move(task)), delay);
}

DelayedTaskHandle TaskQueueRunner::PostCancelableDelayedTaskAt(const Location& from_here,
                                                               OnceClosure task, TimeTicks run_time,
                                                               DelayPolicy policy) {
  return poster_->PostCancelable(MakeTask(from_here, std::move(task), run_time, policy));
}

// The task may run inside this call, so the caller must not hold a lock that the task needs.
bool TaskQueueRunner::RunOrPostTask(const Location& from_here, OnceClosure task) {
  return poster_->RunOrPost(MakeTask(from_here, std::move(task)));
}

}  // namespace base::sequence_manager
