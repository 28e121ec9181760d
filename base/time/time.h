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

// A moment of wall-clock time, stored as microseconds since 1601-01-01 00:00 UTC. The default value
// is the null time. `Min()` and `Max()` are infinitely early and late.
class Time : public TimePoint<Time> {
 public:
  // The parts of a date and time.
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

  // Converts to a date and time in the local time zone or in UTC. Rounds down to milliseconds.
  void Explode(bool is_local, Exploded* exploded) const;
  // Converts a date and time to a `Time`, and ignores the day of the week. Returns false and the
  // null time if the date or time doesn't exist: 31 April, or an hour that is skipped when daylight
  // saving begins.
  static bool FromExploded(bool is_local, const Exploded& exploded, Time* time);

  // Returns false and the null time if the result is out of range.
  static bool FromMillisecondsSinceUnixEpoch(int64_t milliseconds, Time* time);
  int64_t ToRoundedDownMillisecondsSinceUnixEpoch() const;

  // A `timeval` counts from the Unix epoch. The largest possible `tv_sec` with a `tv_usec` of
  // 999999 stands for `Max()`. `ToTimeVal` returns zeros both for the Unix epoch and for the null
  // time.
  static Time FromTimeVal(timeval time);
  timeval ToTimeVal() const;

  // Converts a file's time stamp, rounded down to microseconds. The time stamp 0 becomes the null
  // time.
  static Time FromFileTime(int64_t seconds, int64_t nanoseconds);

  // Reads a date in any of the forms that servers and people write:
  //
  //   Wed, 21 Oct 2015 07:28:00 GMT      2015-10-21T07:28:00Z
  //   21-Oct-2015 07:28:00 -0700         10/21/2015 7:28 pm
  //
  // The day, the month and the year are required. Words and numbers that aren't understood are
  // ignored. A value that is too large runs over: 31 April becomes 1 May. Text without a time zone
  // means local time. On failure, returns false and doesn't change `*time`.
  static bool FromString(std::string_view text, Time* time);
};

// The functions that `Time::Now` and `Time::NowFromSystemTime` call. They can be replaced for the
// whole process, before other threads run.
using TimeNowFunction = Time (*)();
extern TimeNowFunction g_time_now_function;
extern TimeNowFunction g_time_now_from_system_time_function;

// Like `Time::FromString`, but text without a time zone means UTC. Returns std::nullopt on failure.
std::optional<Time> ParseUtcTime(std::string_view text);

// Reads durations such as "1h30m", "-1.5s", "inf" and "0". The units are ns (which count as 0), us,
// ms, s, m, h and d. A duration that is too long for a `TimeDelta` becomes infinite, but a number
// of 2^63 or more is an error.
std::optional<TimeDelta> TimeDeltaFromString(std::string_view text);

// Writes times like "2015-10-21 07:28:00.000000 UTC".
std::ostream& operator<<(std::ostream& out, Time time);

}  // namespace base

#endif  // BASE_TIME_TIME_H_
