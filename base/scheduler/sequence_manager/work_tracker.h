#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_

#include <stdint.h>

#include <atomic>
#include <utility>

namespace base::sequence_manager {

// Knows whether a sequence manager has anything to do. Only when it hasn't, another thread may run
// a task in the place of the manager's thread, which then waits for it before it goes on.
class WorkTracker {
 public:
  // One that converts to true allows its owner to run a task now.
  class [[nodiscard]] SyncWorkAuthorization {
   public:
    SyncWorkAuthorization(SyncWorkAuthorization&& other)
        : tracker_(std::exchange(other.tracker_, nullptr)) {}
    ~SyncWorkAuthorization() {
      if (tracker_) tracker_->EndSyncWork();
    }
    explicit operator bool() const { return tracker_ != nullptr; }

   private:
    friend class WorkTracker;
    explicit SyncWorkAuthorization(WorkTracker* tracker) : tracker_(tracker) {}

    WorkTracker* tracker_;
  };

  // From any thread.
  SyncWorkAuthorization TryAcquireSyncWorkAuthorization();

  // A task waits to be taken over from an incoming queue. From any thread, after the fact.
  void WillRequestReloadImmediateWorkQueue() { state_.fetch_or(kReloadRequested); }

  // The rest is for the manager's thread.

  // Before the incoming queues are looked through.
  void WillReloadImmediateWorkQueues() { Clear(kReloadRequested | kIdle); }

  // The manager's thread looks for work, or there is some. Waits for the end of synchronous work.
  void OnBeginWork() { Clear(kIdle); }
  void OnIdle() { state_.fetch_or(kIdle); }
  bool IsIdle() const { return state_.load(std::memory_order_relaxed) & kIdle; }

  // Forbidding it waits for its end, too. Forbidden at first.
  void SetRunTaskSynchronouslyAllowed(bool allowed);

 private:
  static constexpr uint32_t kReloadRequested = 1;
  static constexpr uint32_t kIdle = 2;
  static constexpr uint32_t kSyncWorkActive = 4;
  static constexpr uint32_t kSyncWorkAllowed = 8;

  void Clear(uint32_t flags);
  void EndSyncWork();

  std::atomic<uint32_t> state_ = kIdle;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_
