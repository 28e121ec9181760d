#ifndef BASE_TIME_CLOCK_H_
#define BASE_TIME_CLOCK_H_

#include "base/time/time.h"

namespace base {

// A source of wall-clock time that can be exchanged, for instance for one that a test moves on.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual Time Now() const = 0;
};

// `Time::Now` as a clock.
class DefaultClock : public Clock {
 public:
  // Lives until the process ends.
  static const DefaultClock* GetInstance();
  Time Now() const override { return Time::Now(); }
};

}  // namespace base

#endif  // BASE_TIME_CLOCK_H_
