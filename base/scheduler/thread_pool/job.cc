#include "base/scheduler/thread_pool/job.h"

#include <algorithm>
#include <utility>

#include "base/functional/bind.h"

namespace base {

Job::Job(scoped_refptr<TaskRouter> router, const TaskTraits& traits, Callbacks callbacks)
    : router_(std::move(router)),
      traits_(traits),
      callbacks_(std::move(callbacks)),
      priority_(PriorityForTraits(traits)) {}

// Posts a task that brings one thread to the job. That thread calls `Enqueue` again before it
// starts to work, to bring the next one.
bool Job::Enqueue() {
  if (!WantsThread() || queued_.exchange(true)) return true;
  const ThreadType priority = priority_;
  PooledTask task(MakePendingTask(FROM_HERE, BindOnce(&Job::Run, this, priority), TimeDelta()),
                  traits_);
  task.priority = priority;
  task.starts_job = !started_.exchange(true);
  task.worker_count = static_cast<uint8_t>(std::min<size_t>(threads_, UINT8_MAX));
  const bool is_accepted = router_->PostTask(std::move(task));
  if (!is_accepted) queued_ = false;
  return is_accepted;
}

void Job::UpdatePriority(TaskPriority priority) {
  const auto type = static_cast<ThreadType>(priority);
  if (priority_.exchange(type) != type && queued_.exchange(false)) Enqueue();
}

bool Job::ShouldYield() const {
  return router_->GroupFor(priority_, traits_.thread_policy()).ShouldYield(priority_, threads_);
}

bool Job::WantsThread() const { return !cancelled_ && threads_ < callbacks_.max_concurrency.Run(); }

void Job::Run(ThreadType priority) {
  // If the priority has changed, `UpdatePriority` has posted another task in place of this one.
  if (priority != priority_) return;
  queued_ = false;
  const size_t other_threads = threads_++;
  if (!cancelled_ && other_threads < callbacks_.max_concurrency.Run()) {
    Enqueue();
    callbacks_.work.Run(*this);
  }
  --threads_;
  Enqueue();
}

}  // namespace base
