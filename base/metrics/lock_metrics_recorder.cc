/*
 * Collects the times that a thread waits for locks in one ring per lock type and moves them to
 * histograms later. `EnableForCurrentThread` installs `WaitForLock` once for the process and
 * creates the thread's recorder. `WaitForLock` then times a sample of the waits, and `Flush`
 * empties the rings once the thread has a name. Each recorder is used only by its own thread, so
 * its fields need no lock.
 */
#include "base/metrics/lock_metrics_recorder.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <string_view>

#include "base/core/lock_contention.h"
#include "base/core/time_ticks.h"
#include "base/metrics/histogram.h"
#include "base/strings/string_util.h"
#include "base/threading/platform_thread.h"
#include "base/threading/thread_local_storage.h"

namespace base {
namespace {

// The names of the lock types, indexed by `LockType`.
constexpr std::string_view kLockNames[] = {"BaseLock", "PartitionArenaLock"};

// Owns the recorder of each thread, and deletes it when the thread ends. Before the first call of
// `EnableForCurrentThread`, reading this slot would end the process. So `ForCurrentThread` reads
// `t_recorder` instead.
constinit ThreadLocalStorage::Slot g_owner;
constinit thread_local LockMetricsRecorder* t_recorder = nullptr;

void DeleteRecorder(void* recorder) {
  // Cleared first, so that a wait for a lock later in the thread's end doesn't reach the deleted
  // recorder.
  t_recorder = nullptr;
  delete static_cast<LockMetricsRecorder*>(recorder);
}

}  // namespace

void LockMetricsRecorder::EnableForCurrentThread(double probability) {
  static constinit std::once_flag once;
  std::call_once(once, [] {
    g_owner.Initialize(&DeleteRecorder);
    SetContendedLockFunction(&WaitForLock);
  });
  if (t_recorder) return;
  t_recorder = new LockMetricsRecorder(probability);
  g_owner.Set(t_recorder);
}

LockMetricsRecorder* LockMetricsRecorder::ForCurrentThread() { return t_recorder; }

void LockMetricsRecorder::WaitForLock(pthread_mutex_t* mutex) {
  LockMetricsRecorder* const recorder = t_recorder;
  // Waits that `Flush` causes itself are left out, since they would write to the ring that it is
  // reading.
  const bool is_timed = recorder && !recorder->is_flushing_ &&
                        recorder->sampler_.ShouldSample(recorder->probability_);
  const TimeTicks start = is_timed ? TimeTicks::Now() : TimeTicks();
  CHECK(pthread_mutex_lock(mutex) == 0);
  if (is_timed) recorder->RecordLockAcquisitionTime(TimeTicks::Now() - start, LockType::kBaseLock);
}

void LockMetricsRecorder::RecordLockAcquisitionTime(TimeDelta time, LockType type) {
  Ring& ring = rings_[static_cast<size_t>(type)];
  // `count` isn't wrapped, so `Flush` can tell a full ring from a partly filled one. The 257th
  // time replaces the first.
  ring.samples[ring.count++ % ring.samples.size()] = time;
}

void LockMetricsRecorder::Flush() {
  if (is_flushing_) return;
  is_flushing_ = true;
  if (FindHistograms()) {
    for (Ring& ring : rings_) {
      for (size_t i = 0; i < std::min(ring.count, ring.samples.size()); ++i)
        ring.histogram->AddTimeMicrosecondsGranularity(ring.samples[i]);
      ring.count = 0;
    }
  }
  is_flushing_ = false;
}

bool LockMetricsRecorder::FindHistograms() {
  // The histograms are looked up together, so the first one stands for both.
  if (rings_[0].histogram) return true;
  const std::string_view thread_name = PlatformThread::GetName();
  if (thread_name.empty()) return false;
  for (size_t i = 0; i < rings_.size(); ++i) {
    rings_[i].histogram = Histogram::FactoryMicrosecondsTimeGetWithName(
        StrCat({"Scheduling.ContendedLockAcquisitionTime.", kLockNames[i], ".", thread_name}),
        Microseconds(1), Seconds(1), 100, HistogramBase::kUmaTargeted);
  }
  return true;
}

}  // namespace base
