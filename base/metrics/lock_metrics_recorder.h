#ifndef BASE_METRICS_LOCK_METRICS_RECORDER_H_
#define BASE_METRICS_LOCK_METRICS_RECORDER_H_

#include <pthread.h>
#include <stddef.h>
#include <stdint.h>

#include <array>

#include "base/core/time_delta.h"
#include "base/system/random.h"

namespace base {

class HistogramBase;

// Measures how long one thread waits for locks that others hold, once in a thousand waits. The
// times are kept aside, since histograms take locks themselves, until the thread has nothing to do.
// They go to "Scheduling.ContendedLockAcquisitionTime.<kind of lock>.<thread's name>".
class LockMetricsRecorder {
 public:
  enum class LockType { kBaseLock, kPartitionArenaLock };

  // Gives the calling thread a recorder until it ends.
  static void EnableForCurrentThread(double probability = 0.001);
  // Null for a thread that has none.
  static LockMetricsRecorder* ForCurrentThread();

  // Of each type the last 256 are kept.
  void RecordLockAcquisitionTime(TimeDelta time, LockType type);
  // Moves what is kept into the histograms, unless the thread has no name yet.
  void Flush();

 private:
  struct Ring {
    std::array<TimeDelta, 256> samples;
    uint64_t count = 0;
    HistogramBase* histogram = nullptr;
  };

  explicit LockMetricsRecorder(double probability) : probability_(probability) {}

  static void WaitForLock(pthread_mutex_t* mutex);
  bool FindHistograms();

  const double probability_;
  MetricsSubSampler sampler_;
  std::array<Ring, 2> rings_;
  bool is_flushing_ = false;
};

}  // namespace base

#endif  // BASE_METRICS_LOCK_METRICS_RECORDER_H_
