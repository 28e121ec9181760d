#ifndef BASE_TASK_THREAD_POOL_SEQUENCE_H_
#define BASE_TASK_THREAD_POOL_SEQUENCE_H_

#include <atomic>
#include <compare>

#include "base/containers/circular_deque.h"
#include "base/core/lock.h"
#include "base/memory/ref_counted.h"
#include "base/task/pending_task.h"
#include "base/task/sequenced_task_runner.h"
#include "base/task/task_traits.h"
#include "base/threading/sequence_local_storage.h"
#include "base/threading/sequence_token.h"

namespace base {

// Tells which sequence runs first: that with the greatest.
struct SequenceSortKey {
  ThreadType priority = ThreadType::kBackground;
  // When the next task was posted.
  TimeTicks ready_time;

  friend bool operator==(const SequenceSortKey&, const SequenceSortKey&) = default;
  friend std::strong_ordering operator<=>(const SequenceSortKey& a, const SequenceSortKey& b) {
    if (a.priority != b.priority) return a.priority <=> b.priority;
    return b.ready_time <=> a.ready_time;
  }
};

// Tasks of the pool that run one at a time, in the order in which they were posted. While any of
// them waits or runs the sequence is scheduled: it is on its way into a thread group, queued there
// or held by a worker.
class Sequence : public RefCountedThreadSafe<Sequence> {
 public:
  // `runner` posts to this sequence and keeps it alive. A scheduled sequence keeps it alive in
  // turn. A task without companions is a sequence without a runner.
  explicit Sequence(const TaskTraits& traits, SequencedTaskRunner* runner = nullptr);

  // The next two are used while holding it.
  Lock& lock() { return lock_; }
  bool is_scheduled() const { return is_scheduled_; }
  // The sequence is scheduled from now on.
  void PushTask(PendingTask task);

  // For whoever holds the scheduled sequence: takes a task, or destroys all that wait, and then
  // learns whether there are more. If not, the sequence is no longer scheduled.
  PendingTask TakeTask();
  void Clear();
  bool DidProcessTask();

  const TaskTraits& traits() const { return traits_; }
  SequenceToken token() const { return token_; }
  SequencedTaskRunner* runner() const { return runner_; }
  SequenceLocalStorageMap& storage() { return storage_; }

  // Follows from the traits and the thread that made the sequence, until it is changed. A queued
  // sequence isn't sorted again by this.
  ThreadType priority() const { return priority_.load(std::memory_order_relaxed); }
  void set_priority(ThreadType priority) { priority_.store(priority, std::memory_order_relaxed); }

  SequenceSortKey sort_key() const {
    return {priority(), ready_time_.load(std::memory_order_relaxed)};
  }

 private:
  friend class RefCountedThreadSafe<Sequence>;
  ~Sequence() = default;

  const TaskTraits traits_;
  const SequenceToken token_ = SequenceToken::Create();
  const raw_ptr<SequencedTaskRunner> runner_;
  SequenceLocalStorageMap storage_;
  std::atomic<ThreadType> priority_;
  std::atomic<TimeTicks> ready_time_;

  Lock lock_;
  bool is_scheduled_ = false;
  scoped_refptr<SequencedTaskRunner> runner_kept_alive_;
  // Stands apart from the others because most sequences never have more than one. Its callback is
  // null when there is none.
  PendingTask next_task_;
  CircularDeque<PendingTask> later_tasks_;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_SEQUENCE_H_
