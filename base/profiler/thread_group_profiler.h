#ifndef BASE_PROFILER_THREAD_GROUP_PROFILER_H_
#define BASE_PROFILER_THREAD_GROUP_PROFILER_H_

#include <stdint.h>

#include <map>
#include <memory>

#include "base/profiler/periodic_sampling_scheduler.h"
#include "base/profiler/stack_sampling_profiler.h"

namespace base {

// Implemented by programs that want their thread pool to be profiled. No program of this project
// does this.
class ThreadGroupProfilerClient {
 public:
  virtual ~ThreadGroupProfilerClient() = default;

  // The parameters of the profiles that are made during a collection. The collection takes as long
  // as one profile with these parameters.
  virtual SamplingParams GetSamplingParams() = 0;
  // The builder must call `on_completed` when its profile is complete.
  virtual std::unique_ptr<ProfileBuilder> CreateProfileBuilder(OnceClosure on_completed) = 0;
  virtual UnwindersFactory GetUnwindersFactory() = 0;
  virtual bool IsProfilerEnabledForCurrentProcess() = 0;
};

// An interface with the functions of `StackSamplingProfiler` that `ThreadGroupProfiler` needs, so
// that tests can replace them. The destructor ends the sampling.
class SamplingProfiler {
 public:
  virtual ~SamplingProfiler() = default;
  virtual void Start() = 0;
};

// Samples the worker threads of one group of the thread pool for 2 % of the time. The profiler
// starts a collection at random moments. During a collection, each worker that is busy gets a
// profile. Workers that become busy later get one too, if the collection still takes at least a
// second. All profiles have the metadata "ThreadGroupType".
//
// Each worker calls the `OnWorkerThread` functions on its own thread. Everything else happens on
// `task_runner`. Before the thread group calls `Shutdown`, this task runner must have stopped.
// After `Shutdown`, the profiler can be destroyed.
class ThreadGroupProfiler {
 public:
  using WorkerId = const void*;
  using ProfilerFactory = RepeatingCallback<std::unique_ptr<SamplingProfiler>(
      const SamplingProfilerThreadToken&, const SamplingParams&, std::unique_ptr<ProfileBuilder>,
      UnwindersFactory)>;

  // Must be called before the thread pool starts. `client` may be null. Otherwise it must outlive
  // the pool.
  static void SetClient(ThreadGroupProfilerClient* client);
  // Returns whether a client has enabled profiling for this process. If not, no
  // `ThreadGroupProfiler` may be created.
  static bool IsProfilingEnabled();

  static ProfilerFactory GetDefaultProfilerFactory();

  ThreadGroupProfiler(scoped_refptr<SequencedTaskRunner> task_runner, int64_t thread_group_type,
                      std::unique_ptr<PeriodicSamplingScheduler> scheduler = nullptr,
                      ProfilerFactory profiler_factory = GetDefaultProfilerFactory());
  ~ThreadGroupProfiler();

  // A new worker counts as idle.
  void OnWorkerThreadStarted(WorkerId worker);
  void OnWorkerThreadActive(WorkerId worker);
  void OnWorkerThreadIdle(WorkerId worker);
  // Blocks until the worker isn't sampled any more, so that its thread can end.
  void OnWorkerThreadExiting(WorkerId worker);

  // Ends all sampling, and blocks until that is done.
  void Shutdown();

 private:
  class ActiveCollection;

  struct WorkerThreadInfo {
    SamplingProfilerThreadToken token;
    bool is_idle = true;
  };

  void StartTask();
  void StartActiveCollectionTask();
  void EndActiveCollectionTask();

  void AddWorkerTask(WorkerId worker, const SamplingProfilerThreadToken& token);
  void WorkerActiveTask(WorkerId worker);
  void WorkerIdleTask(WorkerId worker);
  void RemoveWorkerTask(WorkerId worker, WaitableEvent* removed);

  const scoped_refptr<SequencedTaskRunner> task_runner_;
  const int64_t thread_group_type_;
  const std::unique_ptr<PeriodicSamplingScheduler> scheduler_;
  const ProfilerFactory profiler_factory_;
  WaitableEvent shutdown_started_;

  std::map<WorkerId, WorkerThreadInfo> workers_;
  std::unique_ptr<ActiveCollection> active_collection_;
};

}  // namespace base

#endif  // BASE_PROFILER_THREAD_GROUP_PROFILER_H_
