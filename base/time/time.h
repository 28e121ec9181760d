#ifndef BASE_TIME_TIME_H_
#define BASE_TIME_TIME_H_

#include <sys/time.h>
#include <time.h>

#include <iosfwd>

#include "base/core/time_delta.h"
#include "base/core/time_point.h"
#include "base/core/time_ticks.h"

namespace base {

// A moment of the wall clock: microseconds since 1601-01-01 00:00 UTC. The default value is the
// null time; the extreme values are infinitely early and late.
class Time : public TimePoint<Time> {
 public:
  static Time Now();
  static Time NowFromSystemTime() { return Now(); }

  // 1970-01-01 00:00 UTC.
  static constexpr Time UnixEpoch() { return FromInternalValue(11644473600000000); }

  // A zero timeval is the Unix epoch. The largest seconds with 999999 microseconds stand for
  // `Max()`, and the null time gives a zero timeval.
  static Time FromTimeVal(timeval time);
  timeval ToTimeVal() const;

  // A file's time stamp, with its nanoseconds cut off. Zero seconds give the null time.
  static Time FromFileTime(int64_t seconds, int64_t nanoseconds);
};

}  // namespace base

#endif  // BASE_TIME_TIME_H_
