#ifndef BASE_PROFILER_STACK_SAMPLING_PROFILER_H_
#define BASE_PROFILER_STACK_SAMPLING_PROFILER_H_

#include <stdint.h>

#include <memory>
#include <string_view>

#include "base/profiler/stack_sampler.h"
#include "base/synchronization/waitable_event.h"

namespace base {

struct SamplingParams {
  // Before the first sample.
  TimeDelta initial_delay;
  // There is at least one.
  int32_t samples_per_profile = 300;
  TimeDelta sampling_interval = Milliseconds(100);
};

// Makes one profile of a thread: from `Start` on it stops the thread at regular intervals and gives
// its call stack to the builder, until there are enough samples or it is stopped. Then the builder
// is told that the profile is complete.
//
// All profilers share the thread "StackSamplingProfiler", which ends a minute after the last
// profile and starts again when it is needed. A profiler is used by one other thread at a time. The
// thread that it samples, and the thread pool, must outlive it.
class StackSamplingProfiler {
 public:
  // The last three as for `StackSampler::Create`.
  StackSamplingProfiler(const SamplingProfilerThreadToken& thread, const SamplingParams& params,
                        std::unique_ptr<ProfileBuilder> profile_builder,
                        UnwindersFactory core_unwinders_factory,
                        RepeatingClosure record_sample_callback = {},
                        StackSamplerTestDelegate* test_delegate = nullptr);
  // Stops, and waits until the profile is complete.
  ~StackSamplingProfiler();

  // Does nothing the second time.
  void Start();
  // Returns at once; a few more samples may arrive.
  void Stop();

  // Tells the builders of the profiles that are being made of this thread.
  static void AddProfileMetadata(std::string_view name, int64_t value, PlatformThreadId thread_id);

  // In the place of the minute. With `TimeDelta::Max` the sampling thread never ends.
  static void SetIdleShutdownDelayForTesting(TimeDelta delay);

 private:
  class SamplingThread;

  static constexpr int32_t kNoProfilerId = -1;

  const SamplingProfilerThreadToken thread_;
  const SamplingParams params_;
  // Until it goes to the sampling thread.
  std::unique_ptr<StackSampler> sampler_;
  WaitableEvent profiling_inactive_{WaitableEvent::ResetPolicy::kManual,
                                    WaitableEvent::InitialState::kSignaled};
  int32_t profiler_id_ = kNoProfilerId;
};

// Samples keep to the grid of the first one: after a late one the next is due at the first point of
// the grid that is at least half an interval from `now`.
TimeTicks GetNextSampleTime(TimeTicks scheduled_current_sample_time, TimeDelta interval,
                            TimeTicks now);

}  // namespace base

#endif  // BASE_PROFILER_STACK_SAMPLING_PROFILER_H_
