#ifndef BASE_PROFILER_THREAD_GROUP_PROFILER_H_
#define BASE_PROFILER_THREAD_GROUP_PROFILER_H_

#include <stdint.h>

#include <map>
#include <memory>

#include "base/profiler/periodic_sampling_scheduler.h"
#include "base/profiler/stack_sampling_profiler.h"

namespace base {

// What a program supplies that wants its thread pool profiled. None of ours does.
class ThreadGroupProfilerClient {
 public:
  virtual ~ThreadGroupProfilerClient() = default;

  // A collection lasts as long as such a profile.
  virtual SamplingParams GetSamplingParams() = 0;
  // The builder runs `on_completed` when its profile is complete.
  virtual std::unique_ptr<ProfileBuilder> CreateProfileBuilder(OnceClosure on_completed) = 0;
  virtual UnwindersFactory GetUnwindersFactory() = 0;
  virtual bool IsProfilerEnabledForCurrentProcess() = 0;
};

// A `StackSamplingProfiler`, as far as the class below needs one. Destroying it ends the sampling.
class SamplingProfiler {
 public:
  virtual ~SamplingProfiler() = default;
  virtual void Start() = 0;
};

// Samples the workers of one group of the thread pool for 2 % of the time. At random moments it
// opens a collection, in which each worker gets a profile that is busy then, or becomes so while a
// second or more is left. Profiles have the metadata "ThreadGroupType".
//
// The group reports what its workers do, each on its own thread. All else happens on `task_runner`,
// which must have ended when the group calls `Shutdown`. After that the object may go.
class ThreadGroupProfiler {
 public:
  using WorkerId = const void*;
  using ProfilerFactory = RepeatingCallback<std::unique_ptr<SamplingProfiler>(
      const SamplingProfilerThreadToken&, const SamplingParams&, std::unique_ptr<ProfileBuilder>,
      UnwindersFactory)>;

  // Before the pool starts. The client, or null for none, outlives the pool.
  static void SetClient(ThreadGroupProfilerClient* client);
  // Whether there is a client and it says so. Only then may one of these be made.
  static bool IsProfilingEnabled();

  static ProfilerFactory GetDefaultProfilerFactory();

  ThreadGroupProfiler(scoped_refptr<SequencedTaskRunner> task_runner, int64_t thread_group_type,
                      std::unique_ptr<PeriodicSamplingScheduler> scheduler = nullptr,
                      ProfilerFactory profiler_factory = GetDefaultProfilerFactory());
  ~ThreadGroupProfiler();

  // A new worker is idle.
  void OnWorkerThreadStarted(WorkerId worker);
  void OnWorkerThreadActive(WorkerId worker);
  void OnWorkerThreadIdle(WorkerId worker);
  // Waits until the worker is no longer sampled, so that its thread may end.
  void OnWorkerThreadExiting(WorkerId worker);

  // Ends all sampling and waits for that.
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
