#ifndef BASE_TIME_TICK_CLOCK_H_
#define BASE_TIME_TICK_CLOCK_H_

#include "base/core/time_ticks.h"

namespace base {

// A source of monotonic time that can be exchanged, for instance for one that a test moves on.
class TickClock {
 public:
  virtual ~TickClock() = default;
  virtual TimeTicks NowTicks() const = 0;
};

// `TimeTicks::Now` as a clock.
class DefaultTickClock : public TickClock {
 public:
  // Lives until the process ends.
  static const DefaultTickClock* GetInstance();
  TimeTicks NowTicks() const override { return TimeTicks::Now(); }
};

}  // namespace base

#endif  // BASE_TIME_TICK_CLOCK_H_
