#ifndef BASE_SCHEDULER_THREAD_POOL_JOB_H_
#define BASE_SCHEDULER_THREAD_POOL_JOB_H_

#include <stddef.h>

#include <atomic>

#include "base/scheduler/thread_pool/task_router.h"

namespace base {

// Work that several threads of the pool do together. Any thread may call anything.
class Job : public RefCountedThreadSafe<Job> {
 public:
  struct Callbacks {
    // Does a part of the work. Returns when there is none left, or soon after `ShouldYield` says
    // so.
    RepeatingCallback<void(Job&)> work;
    // How many threads could be at work now, those included that are.
    RepeatingCallback<size_t()> max_concurrency;
  };

  Job(scoped_refptr<TaskRouter> router, const TaskTraits& traits, Callbacks callbacks);

  // Brings threads to work as far as there is something to do for them. Called at the start and
  // whenever there is more. False when the pool refuses.
  bool Enqueue();
  // No further thread comes to work.
  void Cancel() { cancelled_ = true; }

  // Applies to threads that come from now on, also to one that was asked for already.
  void UpdatePriority(TaskPriority priority);

  // Whether the calling thread is needed for other tasks, or no longer suits the job's priority.
  // The job gets one back later.
  bool ShouldYield() const;

 private:
  friend class RefCountedThreadSafe<Job>;
  ~Job() = default;

  bool WantsThread() const;
  // `priority` is that with which the thread was asked for.
  void Run(ThreadType priority);

  const scoped_refptr<TaskRouter> router_;
  const TaskTraits traits_;
  const Callbacks callbacks_;
  std::atomic<ThreadType> priority_;
  std::atomic<size_t> threads_ = 0;
  std::atomic<bool> started_ = false;
  std::atomic<bool> queued_ = false;
  std::atomic<bool> cancelled_ = false;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_JOB_H_
