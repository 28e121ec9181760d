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
// Destroying it shuts it down and waits until all of its threads have ended, also for running tasks
// that shutdown doesn't wait for. Then it drops the tasks that still wait, as a part of their
// sequences. A pool that was never started runs those that block shutdown first, on the thread that
// shuts it down.
//
// The switch "disable-best-effort-tasks" of the process keeps best-effort tasks waiting until
// shutdown.
class ThreadPoolImpl final : public ThreadPoolInstance {
 public:
  // The name is for metrics.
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

  // A sequence whose tasks all run on one thread. It is for code that is bound to its thread, and
  // doesn't count for the limits of the others. A dedicated thread lives as long as its runner; a
  // shared one runs the tasks of others, too, and a task that blocks holds these up.
  scoped_refptr<SingleThreadTaskRunner> CreateDedicatedTaskRunner(const TaskTraits& traits) {
    return router_->CreateSingleThreadTaskRunner(traits, WorkerThread::Kind::kDedicated);
  }
  scoped_refptr<SingleThreadTaskRunner> CreateSharedThreadTaskRunner(const TaskTraits& traits) {
    return router_->CreateSingleThreadTaskRunner(traits, WorkerThread::Kind::kShared);
  }

  scoped_refptr<Job> CreateJob(const TaskTraits& traits, Job::Callbacks callbacks) {
    return MakeRefCounted<Job>(router_, traits, std::move(callbacks));
  }

  // In between, two foreground tasks run at once and one of each other group, apart from those
  // that are blocked. For the owner of a started pool.
  void BeginRestrictedTasks();
  void EndRestrictedTasks();

 private:
  // Runs timers, and looks after blocked threads.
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
