#ifndef BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_
#define BASE_SCHEDULER_THREAD_CONTROLLER_WORK_DEDUPLICATOR_H_

#include <atomic>

namespace base::sequence_manager {

// Makes sure that the message pump is woken only once, even if many threads post tasks. A thread
// wakes the pump only if the function that it calls here returns `kScheduleNow`. Any thread may
// request work. The other functions belong to the pump's thread, which calls them in this order:
//
//   BindToCurrentThread, and then for each batch of tasks
//   OnWorkStarted, WillCheckForMoreWork, DidCheckForMoreWork
//
// If work is requested after `WillCheckForMoreWork`, the check may have missed it. Then
// `DidCheckForMoreWork` returns `kScheduleNow`, and another batch follows.
//
// Another thread first posts a task and then sets a flag in `state_`. If the pump's thread sees the
// flag, it must also see the task. So `state_` is only changed by read-modify-write operations.
class WorkDeduplicator {
 public:
  enum class [[nodiscard]] Answer{kScheduleNow, kNotNeeded};

  Answer BindToCurrentThread() { return AnswerIf((Add(kBound) & kPending) != 0); }

  Answer OnWorkRequested() { return AnswerIf(Add(kPending) == kIdle); }

  // Delayed work needs no wake-up if the thread is awake or about to wake up: it then looks for
  // delayed work anyway.
  Answer OnDelayedWorkRequested() const {
    return AnswerIf(state_.load(std::memory_order_acquire) == kIdle);
  }

  // On a busy thread, `state_` is usually `kInDoWork` already. Checking this first is cheaper than
  // a needless exchange.
  void OnWorkStarted() {
    if (state_.load(std::memory_order_acquire) != kInDoWork)
      state_.exchange(kInDoWork, std::memory_order_acq_rel);
  }
  void WillCheckForMoreWork() { OnWorkStarted(); }
  Answer DidCheckForMoreWork(bool next_is_immediate) {
    // The next batch follows at once. `kRunning` stays set, so that requests don't wake the pump in
    // the meantime.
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
