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

// Measures how long one thread waits for locks that other threads hold. By default, it measures
// only one of a thousand waits. Histograms take locks themselves, so the times are first collected
// here. When the thread has nothing to do, `Flush` records them in the histograms
// "Scheduling.ContendedLockAcquisitionTime.<kind of lock>.<thread's name>".
class LockMetricsRecorder {
 public:
  enum class LockType { kBaseLock, kPartitionArenaLock };

  // Creates a recorder for the calling thread. The recorder is deleted when the thread ends.
  static void EnableForCurrentThread(double probability = 0.001);
  // Returns null if the thread has no recorder.
  static LockMetricsRecorder* ForCurrentThread();

  // Collects a time. Only the last 256 times of each lock type are kept.
  void RecordLockAcquisitionTime(TimeDelta time, LockType type);
  // Moves the collected times to the histograms. Does nothing while the thread has no name yet.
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
