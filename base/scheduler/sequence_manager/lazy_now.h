#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_LAZY_NOW_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_LAZY_NOW_H_

#include <optional>

#include "base/core/raw_ptr.h"
#include "base/core/time_ticks.h"
#include "base/time/tick_clock.h"

namespace base::sequence_manager {

// The current time, for code that may not need it. Reads the clock only when the time is first
// asked for, and returns the same time from then on.
class LazyNow {
 public:
  explicit LazyNow(TimeTicks now) : now_(now) {}
  explicit LazyNow(const TickClock* clock) : clock_(clock) {}
  LazyNow(std::optional<TimeTicks> now, const TickClock* clock) : now_(now), clock_(clock) {}
  LazyNow(LazyNow&&) = default;

  TimeTicks Now() {
    if (!now_) now_ = clock_->NowTicks();
    return *now_;
  }
  bool has_value() const { return now_.has_value(); }
  std::optional<TimeTicks> value() const { return now_; }

 private:
  std::optional<TimeTicks> now_;
  raw_ptr<const TickClock> clock_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_LAZY_NOW_H_
