#include "base/scheduler/sequence_manager/work_tracker.h"

namespace base::sequence_manager {

WorkTracker::SyncWorkAuthorization WorkTracker::TryAcquireSyncWorkAuthorization() {
  uint32_t expected = kSyncWorkAllowed | kIdle;
  const bool acquired = state_.compare_exchange_strong(expected, expected | kSyncWorkActive);
  return SyncWorkAuthorization(acquired ? this : nullptr);
}

void WorkTracker::SetRunTaskSynchronouslyAllowed(bool allowed) {
  if (allowed)
    state_.fetch_or(kSyncWorkAllowed);
  else
    Clear(kSyncWorkAllowed);
}

void WorkTracker::Clear(uint32_t flags) {
  // Another thread can only begin to run a task of the manager while the manager is idle. If a
  // plain read shows that the manager isn't idle and that no other thread is running such a task,
  // there is nothing to wait for. On busy threads, this saves an atomic write.
  uint32_t state = state_.load(std::memory_order_acquire);
  if (!(state & (flags | kSyncWorkActive))) return;
  state = state_.fetch_and(~flags, std::memory_order_acq_rel) & ~flags;
  while (state & kSyncWorkActive) {
    state_.wait(state, std::memory_order_acquire);
    state = state_.load(std::memory_order_acquire);
  }
}

void WorkTracker::EndSyncWork() {
  state_.fetch_and(~kSyncWorkActive, std::memory_order_release);
  state_.notify_all();
}

}  // namespace base::sequence_manager
