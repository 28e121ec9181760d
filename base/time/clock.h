#ifndef BASE_TIME_CLOCK_H_
#define BASE_TIME_CLOCK_H_

#include "base/time/time.h"

namespace base {

// A source of wall-clock time. Tests can pass a clock of their own to code that takes a `Clock`.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual Time Now() const = 0;
};

// The clock that shows `Time::Now`.
class DefaultClock : public Clock {
 public:
  // Returns an object that is never destroyed.
  static const DefaultClock* GetInstance();
  Time Now() const override { return Time::Now(); }
};

}  // namespace base

#endif  // BASE_TIME_CLOCK_H_
