/*
 * Samples the worker threads of a thread group, in collections that take up a small part of the
 * time. Workers report their changes of state by posting tasks, and those tasks alone use
 * `workers_` while the task runner is running, so no lock is needed. `StartTask` waits for the
 * scheduler's delay, then an `ActiveCollection` runs one profiler for each active worker, and its
 * end leads back to `StartTask`. A worker that exits waits until its profiler is gone. `Shutdown`
 * must be called after the task runner has stopped and before the destructor.
 */
#include "base/profiler/thread_group_profiler.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/task/bind_post_task.h"
#include "base/threading/thread_restrictions.h"

namespace base {
namespace {

constexpr double kFractionOfTimeToSample = 0.02;
// A worker that becomes active when less than this is left of a collection isn't added to it.
constexpr TimeDelta kShortestProfile = Seconds(1);

constinit std::atomic<ThreadGroupProfilerClient*> g_client = nullptr;

// For code that runs only while profiling is in use, and so must have a client.
// `IsProfilingEnabled` accepts that there is none.
ThreadGroupProfilerClient& Client() {
  ThreadGroupProfilerClient* const client = g_client;
  CHECK(client);
  return *client;
}

// For example, 300 samples at intervals of 100 ms take 30 seconds. The initial delay isn't
// included.
TimeDelta DurationOf(const SamplingParams& params) {
  return params.sampling_interval * params.samples_per_profile;
}

std::unique_ptr<PeriodicSamplingScheduler> MakeDefaultScheduler() {
  return std::make_unique<PeriodicSamplingScheduler>(DurationOf(Client().GetSamplingParams()),
                                                     kFractionOfTimeToSample, TimeTicks::Now());
}

class DefaultSamplingProfiler final : public SamplingProfiler {
 public:
  static std::unique_ptr<SamplingProfiler> Create(const SamplingProfilerThreadToken& thread,
                                                  const SamplingParams& params,
                                                  std::unique_ptr<ProfileBuilder> builder,
                                                  UnwindersFactory unwinders) {
    auto made = std::make_unique<DefaultSamplingProfiler>();
    // Constructs the profiler in its final place, so it never has to be moved.
    made->profiler_.emplace(thread, params, std::move(builder), std::move(unwinders));
    return made;
  }

  void Start() override { profiler_->Start(); }

 private:
  std::optional<StackSamplingProfiler> profiler_;
};

}  // namespace

// A collection ends when its last profile is complete. If it has no profile, it ends when its time
// is up.
class ThreadGroupProfiler::ActiveCollection {
 public:
  ActiveCollection(ThreadGroupProfiler& group, const SamplingParams& params)
      : group_(group), end_time_(TimeTicks::Now() + DurationOf(params)) {
    for (const auto& [worker, info] : group_.workers_)
      if (!info.is_idle) StartProfiler(worker, info.token, params);
    // Without a profiler, no completed profile would ever end this collection.
    if (profilers_.empty()) EndWhenTimeIsUp();
  }

  void MaybeAddWorkerThread(WorkerId worker, const SamplingProfilerThreadToken& token) {
    const TimeDelta remaining = end_time_ - TimeTicks::Now();
    // A worker that was idle for a while may still have its profiler, which has kept running.
    if (remaining < kShortestProfile || profilers_.contains(worker)) return;
    SamplingParams params = Client().GetSamplingParams();
    // Fits the profile into the time that is left: 12 seconds at intervals of 100 ms give 120
    // samples. The value is limited before the cast, because converting a double that is out of
    // range is undefined behavior.
    params.samples_per_profile = static_cast<int32_t>(
        std::clamp<double>(remaining / params.sampling_interval, 0, INT32_MAX));
    StartProfiler(worker, token, params);
    // From now on, the end of the last profile ends the collection, so the timer must not cut it
    // off.
    on_time_up_.Reset();
  }

  void RemoveWorkerThread(WorkerId worker) {
    // Erasing the profiler blocks until its profile is complete, so the worker's thread may end
    // afterwards. If the worker had no profiler, a timer that is already running stays as it is.
    if (profilers_.erase(worker) && profilers_.empty()) EndWhenTimeIsUp();
  }

 private:
  void StartProfiler(WorkerId worker, const SamplingProfilerThreadToken& token,
                     const SamplingParams& params) {
    // The builder completes on the sampling thread, so the call is passed on to the task runner.
    // The pointer is weak because the task may run after the collection has ended.
    OnceClosure on_completed = BindPostTask(
        group_.task_runner_,
        BindOnce(&ActiveCollection::OnProfileCompleted, weak_factory_.GetWeakPtr(), worker));
    std::unique_ptr<SamplingProfiler>& profiler = profilers_[worker];
    profiler = group_.profiler_factory_.Run(token, params,
                                            Client().CreateProfileBuilder(std::move(on_completed)),
                                            Client().GetUnwindersFactory());
    // Must come before `AddProfileMetadata`, which only reaches profiles that are already running.
    profiler->Start();
    StackSamplingProfiler::AddProfileMetadata("ThreadGroupType", group_.thread_group_type_,
                                              token.id);
  }

  // A profile is also completed when `RemoveWorkerThread` destroys its profiler. Then `profilers_`
  // doesn't contain the worker any more, and the collection must go on, since other workers can
  // still join it.
  void OnProfileCompleted(WorkerId worker) {
    // `EndActiveCollectionTask` destroys this object, so nothing may use it after this call.
    if (profilers_.erase(worker) && profilers_.empty()) group_.EndActiveCollectionTask();
  }

  void EndWhenTimeIsUp(const Location& from_here = Location::Current()) {
    // The group owns this collection, and destroying the collection cancels the callback, so the
    // plain pointer to the group stays valid.
    on_time_up_.Reset(BindOnce(&ThreadGroupProfiler::EndActiveCollectionTask, Unretained(&group_)));
    group_.task_runner_->PostDelayedTask(from_here, on_time_up_.callback(),
                                         std::max(end_time_ - TimeTicks::Now(), TimeDelta()));
  }

  ThreadGroupProfiler& group_;
  const TimeTicks end_time_;
  std::map<WorkerId, std::unique_ptr<SamplingProfiler>> profilers_;
  CancelableOnceClosure on_time_up_;
  // Must be the last member, so that the weak pointers become invalid before the profilers are
  // destroyed and complete their profiles.
  WeakPtrFactory<ActiveCollection> weak_factory_{this};
};

void ThreadGroupProfiler::SetClient(ThreadGroupProfilerClient* client) { g_client = client; }

bool ThreadGroupProfiler::IsProfilingEnabled() {
  ThreadGroupProfilerClient* const client = g_client;
  return client && client->IsProfilerEnabledForCurrentProcess();
}

ThreadGroupProfiler::ProfilerFactory ThreadGroupProfiler::GetDefaultProfilerFactory() {
  return BindRepeating(&DefaultSamplingProfiler::Create);
}

ThreadGroupProfiler::ThreadGroupProfiler(scoped_refptr<SequencedTaskRunner> task_runner,
                                         int64_t thread_group_type,
                                         std::unique_ptr<PeriodicSamplingScheduler> scheduler,
                                         ProfilerFactory profiler_factory)
    : task_runner_(std::move(task_runner)),
      thread_group_type_(thread_group_type),
      scheduler_(scheduler ? std::move(scheduler) : MakeDefaultScheduler()),
      profiler_factory_(std::move(profiler_factory)) {
  // The first delay is also computed on the task runner, so `scheduler_` is used in only one
  // sequence of tasks.
  task_runner_->PostTask(FROM_HERE, BindOnce(&ThreadGroupProfiler::StartTask, Unretained(this)));
}

ThreadGroupProfiler::~ThreadGroupProfiler() { CHECK(!active_collection_); }

// Must be called on the worker's own thread, since the token is taken from the current thread
// before the task is posted.
void ThreadGroupProfiler::OnWorkerThreadStarted(WorkerId worker) {
  task_runner_->PostTask(FROM_HERE,
                         BindOnce(&ThreadGroupProfiler::AddWorkerTask, Unretained(this), worker,
                                  SamplingProfilerThreadToken::ForCurrentThread()));
}

void ThreadGroupProfiler::OnWorkerThreadActive(WorkerId worker) {
  task_runner_->PostTask(
      FROM_HERE, BindOnce(&ThreadGroupProfiler::WorkerActiveTask, Unretained(this), worker));
}

void ThreadGroupProfiler::OnWorkerThreadIdle(WorkerId worker) {
  task_runner_->PostTask(FROM_HERE,
                         BindOnce(&ThreadGroupProfiler::WorkerIdleTask, Unretained(this), worker));
}

// Blocks the exiting worker until it is no longer sampled, because a thread must outlive its
// profiler.
void ThreadGroupProfiler::OnWorkerThreadExiting(WorkerId worker) {
  WaitableEvent removed;
  task_runner_->PostTask(FROM_HERE, BindOnce(&ThreadGroupProfiler::RemoveWorkerTask,
                                             Unretained(this), worker, Unretained(&removed)));
  const ScopedAllowBaseSyncPrimitives allow_wait;
  // If the task runner has stopped, the task may never run and `removed` is never signaled. The
  // second event then releases the worker.
  WaitableEvent* const events[] = {&removed, &shutdown_started_};
  WaitableEvent::WaitMany(events);
}

void ThreadGroupProfiler::Shutdown() {
  // The task runner must have stopped. Otherwise its tasks could run at the same time as this
  // function, and could signal the `removed` event of a worker whose thread has already ended.
  CHECK(!task_runner_->PostTask(FROM_HERE, DoNothing()));
  // Waits for the profiles that are still running. This must happen before the signal, which lets
  // the sampled workers end.
  active_collection_ = nullptr;
  shutdown_started_.Signal();
}

void ThreadGroupProfiler::StartTask() {
  task_runner_->PostDelayedTask(
      FROM_HERE, BindOnce(&ThreadGroupProfiler::StartActiveCollectionTask, Unretained(this)),
      scheduler_->GetTimeToNextCollection());
}

void ThreadGroupProfiler::StartActiveCollectionTask() {
  active_collection_ = std::make_unique<ActiveCollection>(*this, Client().GetSamplingParams());
}

void ThreadGroupProfiler::EndActiveCollectionTask() {
  // Destroys the remaining profilers, and cancels the timer if there is one.
  active_collection_ = nullptr;
  StartTask();
}

void ThreadGroupProfiler::AddWorkerTask(WorkerId worker, const SamplingProfilerThreadToken& token) {
  // The worker doesn't join a running collection yet. That happens when it reports that it is
  // active.
  workers_.emplace(worker, WorkerThreadInfo{token});
}

void ThreadGroupProfiler::WorkerActiveTask(WorkerId worker) {
  WorkerThreadInfo& info = workers_.at(worker);
  info.is_idle = false;
  if (active_collection_) active_collection_->MaybeAddWorkerThread(worker, info.token);
}

// Only keeps the worker out of the next collection. A profiler that is already running continues.
void ThreadGroupProfiler::WorkerIdleTask(WorkerId worker) { workers_.at(worker).is_idle = true; }

void ThreadGroupProfiler::RemoveWorkerTask(WorkerId worker, WaitableEvent* removed) {
  if (active_collection_) active_collection_->RemoveWorkerThread(worker);
  workers_.erase(worker);
  // Must be the last step. The event is on the stack of the worker, which may return from
  // `OnWorkerThreadExiting` and end as soon as it is signaled.
  removed->Signal();
}

}  // namespace base
