#ifndef BASE_PROFILER_PROFILE_BUILDER_H_
#define BASE_PROFILER_PROFILE_BUILDER_H_

#include <vector>

#include "base/core/time_ticks.h"
#include "base/profiler/metadata_recorder.h"
#include "base/profiler/unwinder.h"

namespace base {

// Makes a profile of one thread's samples. Called on the sampling thread, but for `GetModuleCache`,
// and destroyed on any.
class ProfileBuilder {
 public:
  virtual ~ProfileBuilder() = default;

  // Has the modules of the frames. It lives as long as the builder, and is used while unwinding.
  virtual ModuleCache* GetModuleCache() = 0;

  // The thread is stopped: nothing may be allocated or locked.
  virtual void RecordMetadata(const MetadataRecorder::MetadataProvider& provider) {}
  // About the whole profile.
  virtual void AddProfileMetadata(const MetadataRecorder::Item& item) {}

  // The innermost frame is the first. There are none when the stack could not be copied.
  virtual void OnSampleCompleted(std::vector<Frame> frames, TimeTicks timestamp) = 0;
  // The last call.
  virtual void OnProfileCompleted(TimeDelta profile_duration, TimeDelta sampling_interval) = 0;
};

}  // namespace base

#endif  // BASE_PROFILER_PROFILE_BUILDER_H_
