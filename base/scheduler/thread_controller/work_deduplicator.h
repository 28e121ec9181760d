#ifndef BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_
#define BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_

#include <atomic>

namespace base::sequence_manager {

// Decides who has to wake the message pump, so that a burst of posts wakes it once. Work may be
// requested on any thread; the other steps are those of the pump's thread, in this order:
//
//   BindToCurrentThread, and then for each batch of tasks
//   OnWorkStarted, WillCheckForMoreWork, DidCheckForMoreWork
//
// A request that a batch has not taken into account answers to the end of that batch. Every change
// is a read-modify-write: whoever finds an earlier request also sees the work it was made for.
class WorkDeduplicator {
 public:
  enum class [[nodiscard]] Answer{kScheduleNow, kNotNeeded};

  Answer BindToCurrentThread() { return AnswerIf((Add(kBound) & kPending) != 0); }

  Answer OnWorkRequested() { return AnswerIf(Add(kPending) == kIdle); }

  // Delayed work needs no wake-up while the thread is going to ask for it anyway.
  Answer OnDelayedWorkRequested() const {
    return AnswerIf(state_.load(std::memory_order_acquire) == kIdle);
  }

  // A busy thread finds nothing changed, which is cheap to see.
  void OnWorkStarted() {
    if (state_.load(std::memory_order_acquire) != kInDoWork)
      state_.exchange(kInDoWork, std::memory_order_acq_rel);
  }
  void WillCheckForMoreWork() { OnWorkStarted(); }
  Answer DidCheckForMoreWork(bool next_is_immediate) {
    // The next batch follows at once, and requests need no wake-up until then.
    if (next_is_immediate) return Answer::kScheduleNow;
    return AnswerIf((state_.fetch_and(~kRunning, std::memory_order_acq_rel) & kPending) != 0);
  }

 private:
  static constexpr int kRunning = 1;
  static constexpr int kPending = 2;
  static constexpr int kBound = 4;
  static constexpr int kIdle = kBound;
  static constexpr int kInDoWork = kBound | kRunning;

  static Answer AnswerIf(bool schedule) {
    return schedule ? Answer::kScheduleNow : Answer::kNotNeeded;
  }
  int Add(int flag) { return state_.fetch_or(flag, std::memory_order_acq_rel); }

  std::atomic<int> state_ = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_
