#ifndef BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_
#define BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_

#include <atomic>

namespace base::sequence_manager {

// Decides which thread has to wake the message pump, so that many posts wake it only once. Any
// thread may request work. The other functions belong to the pump's thread, which calls them in
// this order:
//
//   BindToCurrentThread, and then for each batch of tasks
//   OnWorkStarted, WillCheckForMoreWork, DidCheckForMoreWork
//
// If a request comes too late for a batch of tasks, `DidCheckForMoreWork` returns `kScheduleNow`,
// and another batch follows.
//
// `state_` is changed only by read-modify-write operations. So a thread that finds an earlier
// request also sees the work for which it was made.
class WorkDeduplicator {
 public:
  enum class [[nodiscard]] Answer{kScheduleNow, kNotNeeded};

  Answer BindToCurrentThread() { return AnswerIf((Add(kBound) & kPending) != 0); }

  Answer OnWorkRequested() { return AnswerIf(Add(kPending) == kIdle); }

  // If the thread is awake or has been woken, it looks for delayed work anyway.
  Answer OnDelayedWorkRequested() const {
    return AnswerIf(state_.load(std::memory_order_acquire) == kIdle);
  }

  // On a busy thread, the state usually has this value already. Reading it is cheaper than an
  // exchange.
  void OnWorkStarted() {
    if (state_.load(std::memory_order_acquire) != kInDoWork)
      state_.exchange(kInDoWork, std::memory_order_acq_rel);
  }
  void WillCheckForMoreWork() { OnWorkStarted(); }
  Answer DidCheckForMoreWork(bool next_is_immediate) {
    // The next batch follows at once. Until then, requests needn't wake the pump.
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
