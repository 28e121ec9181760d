#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_TRACKER_H_

#include <stdint.h>

#include <atomic>
#include <utility>

namespace base::sequence_manager {

// Tracks whether a sequence manager has anything to do. While it has nothing to do, another thread
// may run a task in place of the manager's thread. This is called synchronous work. If the manager
// gets other tasks in the meantime, its thread waits for the end of the synchronous work before it
// runs them.
class WorkTracker {
 public:
  // If an authorization converts to true, its owner may run a task. The owner must destroy the
  // authorization when the task has ended.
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

  // Asks for permission to run a task on the calling thread, in place of the manager's thread. The
  // result converts to true if this is allowed now. Thread-safe.
  SyncWorkAuthorization TryAcquireSyncWorkAuthorization();

  // Must be called when a task was posted, and the manager has to take it from the incoming queue
  // of a task queue. Thread-safe.
  void WillRequestReloadImmediateWorkQueue() { state_.fetch_or(kReloadRequested); }

  // Only the manager's thread may call the following functions.

  // Must be called before the manager takes tasks from the incoming queues.
  void WillReloadImmediateWorkQueues() { Clear(kReloadRequested | kIdle); }

  // Must be called before the manager looks for a task to run, and when a task becomes ready. If
  // another thread is running a task in place of the manager's thread, waits until that task has
  // ended.
  void OnBeginWork() { Clear(kIdle); }
  void OnIdle() { state_.fetch_or(kIdle); }
  bool IsIdle() const { return state_.load(std::memory_order_relaxed) & kIdle; }

  // Sets whether other threads may run tasks in place of the manager's thread. At first, they may
  // not. If `allowed` is false while another thread is running such a task, waits until the task
  // has ended.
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
