#ifndef BASE_PROFILER_STACK_SAMPLING_PROFILER_H_
#define BASE_PROFILER_STACK_SAMPLING_PROFILER_H_

#include <stdint.h>

#include <memory>
#include <string_view>

#include "base/profiler/stack_sampler.h"
#include "base/synchronization/waitable_event.h"

namespace base {

struct SamplingParams {
  // The delay before the first sample.
  TimeDelta initial_delay;
  // A profile has at least one sample, even if this number is lower.
  int32_t samples_per_profile = 300;
  TimeDelta sampling_interval = Milliseconds(100);
};

// Makes one profile of a thread. From `Start` on, the thread is stopped at regular intervals and
// its call stack is passed to the profile builder. This ends when there are enough samples, or when
// `Stop` is called. The builder is then told that the profile is complete.
//
// All profilers share one sampling thread, which is called "StackSamplingProfiler". It ends a
// minute after the last profile, and starts again when it is needed.
//
// A profiler isn't thread-safe. The sampled thread and the thread pool must outlive it.
class StackSamplingProfiler {
 public:
  // The last three parameters are passed to `StackSampler::Create`.
  StackSamplingProfiler(const SamplingProfilerThreadToken& thread, const SamplingParams& params,
                        std::unique_ptr<ProfileBuilder> profile_builder,
                        UnwindersFactory core_unwinders_factory,
                        RepeatingClosure record_sample_callback = {},
                        StackSamplerTestDelegate* test_delegate = nullptr);
  // Stops the profiler, and blocks until the profile is complete.
  ~StackSamplingProfiler();

  // A second call has no effect.
  void Start();
  // Returns immediately. The builder may still receive a few samples.
  void Stop();

  // Adds an item to all unfinished profiles of the thread `thread_id`.
  static void AddProfileMetadata(std::string_view name, int64_t value, PlatformThreadId thread_id);

  // Sets the time after which the idle sampling thread ends, which is normally a minute. With
  // `TimeDelta::Max`, the thread never ends.
  static void SetIdleShutdownDelayForTesting(TimeDelta delay);

 private:
  class SamplingThread;

  static constexpr int32_t kNoProfilerId = -1;

  const SamplingProfilerThreadToken thread_;
  const SamplingParams params_;
  // Null after `Start`, which moves the sampler to the sampling thread.
  std::unique_ptr<StackSampler> sampler_;
  WaitableEvent profiling_inactive_{WaitableEvent::ResetPolicy::kManual,
                                    WaitableEvent::InitialState::kSignaled};
  int32_t profiler_id_ = kNoProfilerId;
};

// Returns when the next sample is due: a whole number of intervals after
// `scheduled_current_sample_time`, and at least half an interval after `now`. For example, if the
// interval is 10 and a sample that was due at 100 is taken at 106, the next one is due at 120.
TimeTicks GetNextSampleTime(TimeTicks scheduled_current_sample_time, TimeDelta interval,
                            TimeTicks now);

}  // namespace base

#endif  // BASE_PROFILER_STACK_SAMPLING_PROFILER_H_
