#ifndef BASE_PROFILER_PROFILE_BUILDER_H_
#define BASE_PROFILER_PROFILE_BUILDER_H_

#include <vector>

#include "base/core/time_ticks.h"
#include "base/profiler/metadata_recorder.h"
#include "base/profiler/unwinder.h"

namespace base {

// Builds a profile from the samples of one thread. All functions except `GetModuleCache` are called
// on the sampling thread. Any thread may destroy the builder.
class ProfileBuilder {
 public:
  virtual ~ProfileBuilder() = default;

  // The cache that finds the modules of the frames. It is used while stacks are unwound, and must
  // live as long as the builder.
  virtual ModuleCache* GetModuleCache() = 0;

  // Called while the sampled thread is stopped. Must not allocate memory or take a lock, since the
  // stopped thread may hold any lock.
  virtual void RecordMetadata(const MetadataRecorder::MetadataProvider& provider) {}
  // Adds an item that concerns the whole profile.
  virtual void AddProfileMetadata(const MetadataRecorder::Item& item) {}

  // The first frame is the innermost one. `frames` is empty if the stack could not be copied.
  virtual void OnSampleCompleted(std::vector<Frame> frames, TimeTicks timestamp) = 0;
  // No other function is called after this one.
  virtual void OnProfileCompleted(TimeDelta profile_duration, TimeDelta sampling_interval) = 0;
};

}  // namespace base

#endif  // BASE_PROFILER_PROFILE_BUILDER_H_
