/*
 * Runs the tasks of single-thread task runners on worker threads. `Push` puts a task into the
 * worker's queue, `SwapTask` hands it to the thread, and `End` passes what is left to the tracker
 * once the thread is gone. The worker's `lock_` guards the queue, the state of the running task
 * and `has_ended_`. `SingleThreadWorkers` creates or shares the workers, and its own flags decide
 * whether a new one gets a thread.
 */
#include "base/scheduler/thread_pool/single_thread_workers.h"

#include <algorithm>

#include "base/diagnostics/check_error.h"
#include "base/task/thread_pool_instance.h"

namespace base {
namespace {

constinit thread_local const SingleThreadWorker* t_current_worker = nullptr;

}  // namespace

SingleThreadWorker::SingleThreadWorker(Kind kind, ThreadType type, TaskTracker& tracker)
    : WorkerThread(kind, type, tracker), tracker_(tracker) {}

void SingleThreadWorker::StartThread(WorkerThreadObserver* observer) {
  observer_ = observer;
  CHECK_LOGGED(Start()) << "The thread pool has no thread for a single-thread task runner";
}

void SingleThreadWorker::OnMainEntry() {
  if (observer_) observer_->OnWorkerThreadMainEntry();
  PlatformThread::SetName(kind() == Kind::kShared ? "ThreadPoolSharedWorker"
                                                  : "ThreadPoolDedicatedWorker");
  t_current_worker = this;
}

void SingleThreadWorker::OnMainExit() {
  if (observer_) observer_->OnWorkerThreadMainExit();
  has_exited_ = true;
}

bool SingleThreadWorker::BelongsToCurrentThread() const { return t_current_worker == this; }

void SingleThreadWorker::Push(PooledTask&& task) {
  {
    const AutoLock hold(lock_);
    queue_.Push(std::move(task));
    if (!has_ended_) return WakeUp();
  }
  End();
}

PooledTask SingleThreadWorker::Remove(const PooledSequencedTaskRunner& sequence) {
  const AutoLock hold(lock_);
  return queue_.Remove(sequence);
}

PooledTask SingleThreadWorker::SwapTask(PooledTask&& next_of_sequence) {
  const AutoLock hold(lock_);
  running_.reset();
  shutdown_blocker_.reset();
  if (next_of_sequence) queue_.Push(std::move(next_of_sequence));
  const std::optional<ThreadType> priority = queue_.top_priority();
  // The top task has the highest priority in the queue. If the policy forbids it, no other task
  // may run either, and all of them stay queued.
  if (!priority || !tracker_.CanRunPriority(*priority)) return {};
  PooledTask task = queue_.Pop();
  running_ = task.traits.shutdown_behavior();
  return task;
}

void SingleThreadWorker::OnRunnerGone() {
  if (kind() == Kind::kDedicated) TellToEnd();
}

void SingleThreadWorker::OnShutdownStarted() {
  const AutoLock hold(lock_);
  // A `kBlockShutdown` task has carried a blocker since it was queued, and shutdown doesn't wait
  // for `kContinueOnShutdown`.
  if (running_ == TaskShutdownBehavior::kSkipOnShutdown)
    shutdown_blocker_ = tracker_.BlockShutdown();
}

void SingleThreadWorker::End() {
  Join();
  PooledTaskQueue queue;
  {
    const AutoLock hold(lock_);
    // The flag and the swap share one lock section. So a task is either in the swapped queue, or
    // its `Push` sees the flag and calls `End` again.
    has_ended_ = true;
    std::swap(queue, queue_);
  }
  tracker_.RunAll(std::move(queue));
}

bool SingleThreadWorker::IsIdleForTesting() {
  const AutoLock hold(lock_);
  return !running_ && queue_.empty();
}

void SingleThreadWorkers::Start(WorkerThreadObserver* observer) {
  const AutoLock hold(lock_);
  is_started_ = true;
  observer_ = observer;
  for (const Entry& entry : entries_) entry.worker->StartThread(observer);
}

scoped_refptr<SingleThreadWorker> SingleThreadWorkers::GetWorker(WorkerThread::Kind kind,
                                                                 ThreadType type,
                                                                 TaskShutdownBehavior behavior) {
  const AutoLock hold(lock_);
  std::optional<SharedBy> shared_by;
  if (kind == WorkerThread::Kind::kShared) {
    // The types above `kDefault` share the key of `kDefault`. Dedicated workers have no key, so
    // the search below can't find them.
    shared_by = {std::min(type, ThreadType::kDefault),
                 behavior == TaskShutdownBehavior::kContinueOnShutdown};
    const auto shared = std::ranges::find(entries_, shared_by, &Entry::shared_by);
    if (shared != entries_.end()) return shared->worker;
  }
  // Threads that have ended must be joined. Otherwise their stacks would stay allocated.
  std::erase_if(entries_, [](const Entry& entry) {
    // Reads the flag only once. With a second read, a thread that exits in between could be erased
    // without being joined.
    const bool has_exited = entry.worker->has_exited();
    if (has_exited) entry.worker->Join();
    return has_exited;
  });
  const auto worker = MakeRefCounted<SingleThreadWorker>(kind, type, tracker_);
  entries_.push_back({worker, shared_by});
  if (is_joined_)
    worker->End();
  else if (is_started_)
    worker->StartThread(observer_);
  return worker;
}

std::vector<scoped_refptr<SingleThreadWorker>> SingleThreadWorkers::workers() {
  const AutoLock hold(lock_);
  std::vector<scoped_refptr<SingleThreadWorker>> workers;
  for (const Entry& entry : entries_) workers.push_back(entry.worker);
  return workers;
}

void SingleThreadWorkers::Join() {
  {
    const AutoLock hold(lock_);
    // Set before `workers()` copies the list, so that `GetWorker` itself ends a worker that is
    // added too late for the copy. `End` is called without this lock, because a leftover task may
    // need it to create a task runner.
    is_joined_ = true;
  }
  for (const auto& worker : workers()) worker->End();
}

}  // namespace base
