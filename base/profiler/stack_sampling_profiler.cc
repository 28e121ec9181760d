#include "base/profiler/stack_sampling_profiler.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>
#include <utility>

#include "base/core/trace_event.h"
#include "base/diagnostics/check_error.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/hash/metrics_hashes.h"
#include "base/scheduler/executor/thread.h"
#include "base/threading/thread_restrictions.h"

namespace base {
namespace {

constexpr char kTraceCategory[] = "disabled-by-default-cpu_profiler";

constinit std::atomic<int32_t> g_next_collection_id = 0;

using ScopedAllowThreadRecallForStackSamplingProfiler =
    ScopedAllowBaseSyncPrimitivesOutsideBlockingScope;

// The state of a profile that is being made.
struct CollectionContext {
  const int32_t id;
  const PlatformThreadId thread_id;
  const SamplingParams params;
  const raw_ptr<WaitableEvent> finished;
  const std::unique_ptr<StackSampler> sampler;

  TimeTicks next_sample_time = TimeTicks();
  TimeTicks profile_start_time = TimeTicks();
  int32_t sample_count = 0;
  bool stopping = false;
};

}  // namespace

class StackSamplingProfiler::SamplingThread {
 public:
  static SamplingThread& GetInstance() {
    static auto& instance = *new SamplingThread;
    return instance;
  }

  // These functions may be called on any thread.
  int32_t Add(std::unique_ptr<CollectionContext> collection);
  void Remove(int32_t id);
  void AddProfileMetadata(const MetadataRecorder::Item& item);
  void SetIdleShutdownDelay(TimeDelta delay);

 private:
  // Returns null if the thread isn't running or is about to end.
  scoped_refptr<SingleThreadTaskRunner> GetTaskRunner();
  // Posts `add_collection` to the sampling thread. If this thread isn't running or is about to end,
  // returns false and doesn't change `add_collection`.
  bool PostIfRunning(OnceClosure& add_collection);
  void StartThread();

  // These functions run on the sampling thread.
  void AddCollectionTask(std::unique_ptr<CollectionContext> collection);
  void ScheduleSample(int32_t id, TimeDelta delay, const Location& from_here = Location::Current());
  void RecordSampleTask(int32_t id);
  void AddProfileMetadataTask(const MetadataRecorder::Item& item);
  void RemoveCollectionTask(int32_t id);
  void FinishCollection(int32_t id);
  void ScheduleShutdownIfIdle();
  void ShutdownTask(uint32_t add_events);

  // Held while the thread is joined and started. `lock_` must not be held then, since the last
  // tasks of the thread may need it.
  Lock start_lock_;
  Thread thread_{"StackSamplingProfiler"};

  // While the sampling thread is running, no other thread uses the next two members.
  std::unique_ptr<StackBuffer> stack_buffer_;
  std::map<int32_t, std::unique_ptr<CollectionContext>> active_collections_;

  // Guards the members below.
  Lock lock_;
  scoped_refptr<SingleThreadTaskRunner> task_runner_;
  TimeDelta idle_shutdown_delay_ = Seconds(60);
  // Changes when a collection is added. A shutdown that was scheduled before the change is
  // cancelled.
  uint32_t add_events_ = 0;
};

int32_t StackSamplingProfiler::SamplingThread::Add(std::unique_ptr<CollectionContext> collection) {
  const int32_t id = collection->id;
  OnceClosure add_collection =
      BindOnce(&SamplingThread::AddCollectionTask, Unretained(this), std::move(collection));
  const AutoLock one_starter(start_lock_);
  if (!PostIfRunning(add_collection)) {
    StartThread();
    // This succeeds, since a new thread doesn't end before it has had a collection.
    PostIfRunning(add_collection);
  }
  return id;
}

void StackSamplingProfiler::SamplingThread::Remove(int32_t id) {
  if (const auto runner = GetTaskRunner())
    runner->PostTask(FROM_HERE,
                     BindOnce(&SamplingThread::RemoveCollectionTask, Unretained(this), id));
}

void StackSamplingProfiler::SamplingThread::AddProfileMetadata(const MetadataRecorder::Item& item) {
  if (const auto runner = GetTaskRunner())
    runner->PostTask(FROM_HERE,
                     BindOnce(&SamplingThread::AddProfileMetadataTask, Unretained(this), item));
}

void StackSamplingProfiler::SamplingThread::SetIdleShutdownDelay(TimeDelta delay) {
  const AutoLock hold(lock_);
  idle_shutdown_delay_ = delay;
}

scoped_refptr<SingleThreadTaskRunner> StackSamplingProfiler::SamplingThread::GetTaskRunner() {
  const AutoLock hold(lock_);
  return task_runner_;
}

// `ShutdownTask` ends the thread unless `add_events_` has changed since the shutdown was scheduled.
// So the lock must be held from the change of `add_events_` until `add_collection` is posted.
// Otherwise a shutdown could be scheduled in between, and would end the thread although it has a
// new collection.
bool StackSamplingProfiler::SamplingThread::PostIfRunning(OnceClosure& add_collection) {
  const AutoLock hold(lock_);
  if (!task_runner_) return false;
  ++add_events_;
  task_runner_->PostTask(FROM_HERE, std::move(add_collection));
  return true;
}

void StackSamplingProfiler::SamplingThread::StartThread() {
  {
    const ScopedAllowThreadRecallForStackSamplingProfiler allow_join;
    thread_.Stop();
  }
  stack_buffer_ = StackSampler::CreateStackBuffer();
  CHECK_LOGGED(thread_.Start());
  const AutoLock hold(lock_);
  task_runner_ = thread_.task_runner();
}

void StackSamplingProfiler::SamplingThread::AddCollectionTask(
    std::unique_ptr<CollectionContext> collection) {
  const int32_t id = collection->id;
  // This start time counts only if the profile is stopped before its first sample, which sets a new
  // start time.
  collection->profile_start_time = TimeTicks::Now();
  collection->sampler->Initialize();
  ScheduleSample(id, collection->params.initial_delay);
  active_collections_.emplace(id, std::move(collection));
  // Cancels a shutdown that was scheduled after `Add` had posted this task.
  const AutoLock hold(lock_);
  ++add_events_;
}

void StackSamplingProfiler::SamplingThread::ScheduleSample(int32_t id, TimeDelta delay,
                                                           const Location& from_here) {
  SingleThreadTaskRunner::GetCurrentDefault()->PostDelayedTask(
      from_here, BindOnce(&SamplingThread::RecordSampleTask, Unretained(this), id),
      std::max(delay, TimeDelta()));
}

void StackSamplingProfiler::SamplingThread::RecordSampleTask(int32_t id) {
  const auto found = active_collections_.find(id);
  if (found == active_collections_.end() || found->second->stopping) return;
  CollectionContext& collection = *found->second;
  if (collection.sample_count == 0)
    collection.profile_start_time = collection.next_sample_time = TimeTicks::Now();

  if (++collection.sample_count >= collection.params.samples_per_profile) {
    // `RemoveCollectionTask` runs when this last sample is complete. That can be before earlier
    // samples are complete: if the thread's stack can't be copied, the last sample is empty and
    // needn't be unwound on another thread. So `RemoveCollectionTask` waits for the earlier
    // samples.
    return collection.sampler->RecordStackFrames(
        stack_buffer_.get(), collection.thread_id,
        BindOnce(&SamplingThread::RemoveCollectionTask, Unretained(this), id));
  }
  collection.sampler->RecordStackFrames(stack_buffer_.get(), collection.thread_id, DoNothing());
  const TimeTicks now = TimeTicks::Now();
  collection.next_sample_time =
      GetNextSampleTime(collection.next_sample_time, collection.params.sampling_interval, now);
  ScheduleSample(id, collection.next_sample_time - now);
}

void StackSamplingProfiler::SamplingThread::AddProfileMetadataTask(
    const MetadataRecorder::Item& item) {
  for (const auto& [id, collection] : active_collections_)
    if (!item.thread_id || item.thread_id == collection->thread_id)
      collection->sampler->profile_builder().AddProfileMetadata(item);
}

void StackSamplingProfiler::SamplingThread::RemoveCollectionTask(int32_t id) {
  const auto found = active_collections_.find(id);
  if (found == active_collections_.end() || std::exchange(found->second->stopping, true)) return;
  found->second->sampler->Stop(BindOnce(&SamplingThread::FinishCollection, Unretained(this), id));
}

void StackSamplingProfiler::SamplingThread::FinishCollection(int32_t id) {
  const auto found = active_collections_.find(id);
  if (found == active_collections_.end()) return;
  const CollectionContext& collection = *found->second;
  const TimeDelta interval = collection.params.sampling_interval;
  collection.sampler->profile_builder().OnProfileCompleted(
      TimeTicks::Now() - collection.profile_start_time + interval, interval);
  WaitableEvent* const finished = collection.finished;
  active_collections_.erase(found);
  finished->Signal();
  ScheduleShutdownIfIdle();
}

void StackSamplingProfiler::SamplingThread::ScheduleShutdownIfIdle() {
  if (!active_collections_.empty()) return;
  const ScopedTraceSlice slice(kTraceCategory,
                               "StackSamplingProfiler::SamplingThread::ScheduleShutdownIfIdle");
  const AutoLock hold(lock_);
  if (idle_shutdown_delay_.is_max()) return;
  task_runner_->PostDelayedTask(
      FROM_HERE, BindOnce(&SamplingThread::ShutdownTask, Unretained(this), add_events_),
      idle_shutdown_delay_);
}

void StackSamplingProfiler::SamplingThread::ShutdownTask(uint32_t add_events) {
  const AutoLock hold(lock_);
  if (add_events != add_events_) return;
  const ScopedTraceSlice slice(kTraceCategory,
                               "StackSamplingProfiler::SamplingThread::ShutdownTask");
  thread_.StopSoon();
  task_runner_ = nullptr;
  stack_buffer_ = nullptr;
}

StackSamplingProfiler::StackSamplingProfiler(const SamplingProfilerThreadToken& thread,
                                             const SamplingParams& params,
                                             std::unique_ptr<ProfileBuilder> profile_builder,
                                             UnwindersFactory core_unwinders_factory,
                                             RepeatingClosure record_sample_callback,
                                             StackSamplerTestDelegate* test_delegate)
    : thread_(thread), params_(params) {
  const ScopedTraceSlice slice(kTraceCategory, "StackSamplingProfiler::StackSamplingProfiler");
  sampler_ = StackSampler::Create(
      thread, MakeRefCounted<StackUnwindData>(std::move(profile_builder)),
      std::move(core_unwinders_factory), std::move(record_sample_callback), test_delegate);
}

StackSamplingProfiler::~StackSamplingProfiler() {
  const ScopedTraceSlice slice(kTraceCategory, "StackSamplingProfiler::~StackSamplingProfiler");
  Stop();
  const ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_wait;
  profiling_inactive_.Wait();
}

void StackSamplingProfiler::Start() {
  const ScopedTraceSlice slice(kTraceCategory, "StackSamplingProfiler::Start");
  if (!sampler_) return;
  profiling_inactive_.Reset();
  profiler_id_ =
      SamplingThread::GetInstance().Add(std::unique_ptr<CollectionContext>(new CollectionContext{
          g_next_collection_id++, thread_.id, params_, &profiling_inactive_, std::move(sampler_)}));
  TraceInstantEvent(kTraceCategory, "StackSamplingProfiler::Started", "profiler_id", profiler_id_);
}

void StackSamplingProfiler::Stop() {
  const ScopedTraceSlice slice(kTraceCategory, "StackSamplingProfiler::Stop", "profiler_id",
                               profiler_id_);
  if (profiler_id_ != kNoProfilerId)
    SamplingThread::GetInstance().Remove(std::exchange(profiler_id_, kNoProfilerId));
}

void StackSamplingProfiler::AddProfileMetadata(std::string_view name, int64_t value,
                                               PlatformThreadId thread_id) {
  SamplingThread::GetInstance().AddProfileMetadata(
      {.name_hash = HashMetricName(name), .thread_id = thread_id, .value = value});
}

void StackSamplingProfiler::SetIdleShutdownDelayForTesting(TimeDelta delay) {
  SamplingThread::GetInstance().SetIdleShutdownDelay(delay);
}

TimeTicks GetNextSampleTime(TimeTicks scheduled_current_sample_time, TimeDelta interval,
                            TimeTicks now) {
  if (!interval.is_positive()) return now;
  if (interval.is_max()) return TimeTicks::Max();
  const TimeTicks earliest = now + interval / 2;
  return scheduled_current_sample_time +
         interval * std::ceil((earliest - scheduled_current_sample_time) / interval);
}

}  // namespace base
