#ifndef BASE_TIME_TICK_CLOCK_H_
#define BASE_TIME_TICK_CLOCK_H_

#include "base/core/time_ticks.h"

namespace base {

// A source of monotonic time. Tests can pass a clock of their own to code that takes a `TickClock`.
class TickClock {
 public:
  virtual ~TickClock() = default;
  virtual TimeTicks NowTicks() const = 0;
};

// The clock that shows `TimeTicks::Now`.
class DefaultTickClock : public TickClock {
 public:
  // Returns an object that is never destroyed.
  static const DefaultTickClock* GetInstance();
  TimeTicks NowTicks() const override { return TimeTicks::Now(); }
};

}  // namespace base

#endif  // BASE_TIME_TICK_CLOCK_H_
