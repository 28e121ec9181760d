#ifndef BASE_SCHEDULER_THREAD_POOL_THREAD_POOL_IMPL_H_
#define BASE_SCHEDULER_THREAD_POOL_THREAD_POOL_IMPL_H_

#include <string>
#include <utility>
#include <vector>

#include "base/scheduler/executor/thread.h"
#include "base/scheduler/thread_pool/job.h"
#include "base/scheduler/thread_pool/task_router.h"
#include "base/task/thread_pool_instance.h"

namespace base {

// The thread pool. A program makes one, starts it, and destroys it at its end:
//
//   ThreadPoolInstance::Create("updater");
//   ThreadPoolInstance::Get()->Start(ThreadPoolInstance::InitParams(4));
//   ...
//   ThreadPoolInstance::Set(nullptr);
//
// The destructor shuts the pool down and waits until all of its threads have ended, even if a
// thread runs a task for which shutdown doesn't wait. Then it destroys the remaining tasks. While a
// task is destroyed, its sequence is the current one. If the pool was never started, the thread
// that shuts it down runs all `kBlockShutdown` tasks itself.
//
// If the process has the command-line switch "disable-best-effort-tasks", best-effort tasks don't
// run before shutdown.
class ThreadPoolImpl final : public ThreadPoolInstance {
 public:
  // `name` becomes a part of the names of histograms.
  explicit ThreadPoolImpl(const std::string& name);
  ~ThreadPoolImpl() override;

  void Start(const InitParams& params, WorkerThreadObserver* observer = nullptr) override;
  bool WasStarted() const override { return started_; }
  void Shutdown() override;

  bool PostDelayedTask(const Location& from_here, const TaskTraits& traits, OnceClosure task,
                       TimeDelta delay) override;
  scoped_refptr<SequencedTaskRunner> CreateSequencedTaskRunner(const TaskTraits& traits) override;
  size_t GetMaxConcurrentNonBlockedTasksDeprecated(const TaskTraits& traits) const override;
  void BeginFence() override { ChangeFences(&fences_, +1); }
  void EndFence() override { ChangeFences(&fences_, -1); }
  void BeginBestEffortFence() override { ChangeFences(&best_effort_fences_, +1); }
  void EndBestEffortFence() override { ChangeFences(&best_effort_fences_, -1); }
  void FlushForTesting() override;
  void FlushAsyncForTesting(OnceClosure done) override;
  void JoinForTesting() override;

  // `CreateDedicatedTaskRunner` and `CreateSharedThreadTaskRunner` make a task runner whose tasks
  // all run on one thread, for code that must always run on the same thread. The limits in
  // `InitParams` don't apply to these threads.
  //
  // A dedicated thread runs the tasks of only one task runner, and ends with it. A shared thread
  // runs the tasks of several task runners, so a task that blocks delays all of them.
  scoped_refptr<SingleThreadTaskRunner> CreateDedicatedTaskRunner(const TaskTraits& traits) {
    return router_->CreateSingleThreadTaskRunner(traits, WorkerThread::Kind::kDedicated);
  }
  scoped_refptr<SingleThreadTaskRunner> CreateSharedThreadTaskRunner(const TaskTraits& traits) {
    return router_->CreateSingleThreadTaskRunner(traits, WorkerThread::Kind::kShared);
  }

  scoped_refptr<Job> CreateJob(const TaskTraits& traits, Job::Callbacks callbacks) {
    return MakeRefCounted<Job>(router_, traits, std::move(callbacks));
  }

  // Between `BeginRestrictedTasks` and `EndRestrictedTasks`, at most two foreground tasks and one
  // task of each other thread group run at once, not counting blocked tasks. Only the pool's owner
  // may call these functions, once the pool is started.
  void BeginRestrictedTasks();
  void EndRestrictedTasks();

 private:
  // The thread that waits until delayed tasks are due. It also allows other tasks to run in place
  // of blocked ones.
  class ServiceThread final : public Thread {
   public:
    ServiceThread() : Thread("ThreadPoolServiceThread") {}

   private:
    void Run(RunLoop* run_loop) override;
  };

  bool IsFlushed() const;
  void PollAsyncFlushes();
  void ChangeFences(int* fences, int change);
  void UpdateCanRunPolicy();
  void ApplyCanRunPolicy(CanRunPolicy policy);

  const scoped_refptr<TaskRouter> router_;
  ServiceThread service_thread_;
  std::atomic<bool> started_ = false;
  int fences_ = 0;
  int best_effort_fences_ = 0;

  Lock flush_lock_;
  std::vector<OnceClosure> flush_callbacks_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_THREAD_POOL_IMPL_H_
