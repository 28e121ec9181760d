#ifndef BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
#define BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "base/core/time_delta.h"

namespace base {

// What one thread of the scheduler sleeps on while it has nothing to do. Unlike a `WaitableEvent`
// it needs no descriptor, so it can always be made, and waiting doesn't count as blocking.
class WakeUpFlag {
 public:
  // Ends the current wait, or the next. The waiter may destroy the flag at once.
  void Raise() {
    const std::lock_guard hold(mutex_);
    is_raised_ = true;
    raised_.notify_one();
  }

  // Lowers the flag again. False when the time was up first.
  bool TimedWait(TimeDelta timeout) {
    std::unique_lock hold(mutex_);
    const auto is_raised = [this] { return is_raised_; };
    if (timeout > Days(365)) {  // The clock's nanoseconds would overflow.
      raised_.wait(hold, is_raised);
    } else {
      raised_.wait_for(hold, std::chrono::microseconds(timeout.InMicroseconds()), is_raised);
    }
    return std::exchange(is_raised_, false);
  }

 private:
  std::mutex mutex_;
  std::condition_variable raised_;
  bool is_raised_ = false;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
