#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_

#include <stdint.h>

#include <atomic>
#include <utility>

namespace base::sequence_manager {

// Knows whether a sequence manager has anything to do. While it has nothing to do, another thread
// may run a task in place of the manager's thread: this is called synchronous work. The manager's
// thread then waits for the end of that task before it runs others.
class WorkTracker {
 public:
  // If this converts to true, its owner may run a task until it destroys this object.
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

  // Returns an authorization that converts to true if synchronous work is possible now.
  // Thread-safe.
  SyncWorkAuthorization TryAcquireSyncWorkAuthorization();

  // Must be called after a task was posted that the manager has to take from an incoming queue.
  // Thread-safe.
  void WillRequestReloadImmediateWorkQueue() { state_.fetch_or(kReloadRequested); }

  // Only the manager's thread may call the following functions.

  // Must be called before the manager looks into the incoming queues.
  void WillReloadImmediateWorkQueues() { Clear(kReloadRequested | kIdle); }

  // Must be called before the manager looks for work, and when there is some. Waits for the end of
  // synchronous work.
  void OnBeginWork() { Clear(kIdle); }
  void OnIdle() { state_.fetch_or(kIdle); }
  bool IsIdle() const { return state_.load(std::memory_order_relaxed) & kIdle; }

  // Allows or forbids synchronous work. Forbidding it waits for its end. At first it is forbidden.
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
