#ifndef BASE_SCHEDULER_THREAD_POOL_JOB_H_
#define BASE_SCHEDULER_THREAD_POOL_JOB_H_

#include <stddef.h>

#include <atomic>

#include "base/scheduler/thread_pool/task_router.h"

namespace base {

// A job is work that several threads of the pool do together: the pool calls `work` on several
// threads at the same time. `max_concurrency` tells how many threads the job can use, but the pool
// may have fewer threads to spare. Thread-safe.
class Job : public RefCountedThreadSafe<Job> {
 public:
  struct Callbacks {
    // Does a part of the work. Returns when there is nothing left to do, or soon after
    // `ShouldYield` has returned true.
    RepeatingCallback<void(Job&)> work;
    // Returns the number of threads that could work on the job now, including the threads that are
    // already working on it.
    RepeatingCallback<size_t()> max_concurrency;
  };

  Job(scoped_refptr<TaskRouter> router, const TaskTraits& traits, Callbacks callbacks);

  // Asks the pool for more threads if `max_concurrency` returns more than the job has. The job's
  // owner calls this function at the start, and again whenever there is more work. Returns false if
  // the pool refuses because it is shutting down.
  bool Enqueue();
  // Prevents further threads from joining the job. Threads that are already working on it continue.
  void Cancel() { cancelled_ = true; }

  // Changes the priority for all threads that haven't joined the job yet.
  void UpdatePriority(TaskPriority priority);

  // Returns true if `work` should return, because the pool needs the calling thread for other
  // tasks, or because the thread no longer suits the job's priority. The pool gives the job another
  // thread later.
  bool ShouldYield() const;

 private:
  friend class RefCountedThreadSafe<Job>;
  ~Job() = default;

  bool WantsThread() const;
  // Works on the job with the calling thread. `priority` is the priority that the job had when it
  // asked for this thread.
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
