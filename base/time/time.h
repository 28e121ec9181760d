#ifndef BASE_TIME_TIME_H_
#define BASE_TIME_TIME_H_

#include <sys/time.h>

#include <iosfwd>
#include <optional>
#include <string_view>

#include "base/core/time_delta.h"
#include "base/core/time_point.h"
#include "base/core/time_ticks.h"

namespace base {

// A moment of the wall clock: microseconds since 1601-01-01 00:00 UTC. The default value is the
// null time; the extreme values are infinitely early and late.
class Time : public TimePoint<Time> {
 public:
  // The moment as a calendar shows it.
  struct Exploded {
    int year = 0;
    int month = 0;        // 1 to 12
    int day_of_week = 0;  // 0 is Sunday
    int day_of_month = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
    int millisecond = 0;
  };

  static Time Now();
  static Time NowFromSystemTime();

  // 1970-01-01 00:00 UTC.
  static constexpr Time UnixEpoch() { return FromInternalValue(11644473600000000); }

  // The calendar of the local time zone, or of UTC. Parts of a millisecond are dropped.
  void Explode(bool is_local, Exploded* exploded) const;
  // The reverse; the day of the week is not looked at. False and the null time for a moment that
  // doesn't exist: 31 April, or an hour that is skipped when daylight saving begins.
  static bool FromExploded(bool is_local, const Exploded& exploded, Time* time);

  // False and the null time when the result is out of range.
  static bool FromMillisecondsSinceUnixEpoch(int64_t milliseconds, Time* time);
  int64_t ToRoundedDownMillisecondsSinceUnixEpoch() const;

  // A zero timeval is the Unix epoch. The largest seconds with 999999 microseconds stand for
  // `Max()`, and the null time gives a zero timeval.
  static Time FromTimeVal(timeval time);
  timeval ToTimeVal() const;

  // A file's time stamp, with its nanoseconds cut off. Zero seconds give the null time.
  static Time FromFileTime(int64_t seconds, int64_t nanoseconds);

  // Reads a date in any of the forms that servers and people write:
  //
  //   Wed, 21 Oct 2015 07:28:00 GMT      2015-10-21T07:28:00Z
  //   21-Oct-2015 07:28:00 -0700         10/21/2015 7:28 pm
  //
  // The day, the month and the year are required, everything that makes no sense is skipped, and
  // numbers that are too large roll over, as in 31 April. Text that names no time zone means
  // local time. Leaves `*time` alone on failure.
  static bool FromString(std::string_view text, Time* time);
};

// The clocks behind `Time::Now` and `Time::NowFromSystemTime`. They can be replaced as a whole,
// before other threads run.
using TimeNowFunction = Time (*)();
extern TimeNowFunction g_time_now_function;
extern TimeNowFunction g_time_now_from_system_time_function;

// Like `Time::FromString`, but text that names no time zone means UTC.
std::optional<Time> ParseUtcTime(std::string_view text);

// Reads durations such as "1h30m", "-1.5s", "inf" and "0". The units are ns, us, ms, s, m, h and
// d. Too long a duration is infinite.
std::optional<TimeDelta> TimeDeltaFromString(std::string_view text);

// As in "2015-10-21 07:28:00.000000 UTC".
std::ostream& operator<<(std::ostream& out, Time time);

}  // namespace base

#endif  // BASE_TIME_TIME_H_
