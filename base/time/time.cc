/*
 * Reads the wall clock and converts times to and from calendar fields, milliseconds, `timeval` and
 * file time stamps. The stored count starts in 1601 but the outside formats start in 1970, so the
 * conversions go through `UnixEpoch()`. Reading calendar fields uses both directions: the C
 * library computes a moment, and `Explode` turns it back to show that the date exists. A sum that
 * is out of range becomes an infinite time, which the millisecond conversion reports as a failure.
 */
#include "base/time/time.h"

#include <stdio.h>

#include <limits>
#include <ostream>
#include <tuple>

namespace base {
namespace {

constexpr auto kMaxSeconds = std::numeric_limits<time_t>::max();

// Needs a positive divisor. C++ division cuts towards zero, so a negative remainder takes off one
// more: -1 / 1000 is 0, and the result is -1. `Explode` relies on this to get second -1 and
// millisecond 999 just before 1970.
constexpr int64_t DivideRoundingDown(int64_t value, int64_t divisor) {
  return value / divisor - (value % divisor < 0);
}

Time ReadWallClock() { return Time::UnixEpoch() + ReadSystemClock(CLOCK_REALTIME); }

}  // namespace

// Set at compile time, so initializers of other globals can already call `Time::Now`.
constinit TimeNowFunction g_time_now_function = &ReadWallClock;
constinit TimeNowFunction g_time_now_from_system_time_function = &ReadWallClock;

Time Time::Now() { return g_time_now_function(); }

Time Time::NowFromSystemTime() { return g_time_now_from_system_time_function(); }

void Time::Explode(bool is_local, Exploded* exploded) const {
  const int64_t milliseconds = ToRoundedDownMillisecondsSinceUnixEpoch();
  const time_t seconds = DivideRoundingDown(milliseconds, 1000);
  tm fields = {};
  is_local ? localtime_r(&seconds, &fields) : gmtime_r(&seconds, &fields);
  *exploded = {.year = fields.tm_year + 1900,
               .month = fields.tm_mon + 1,
               .day_of_week = fields.tm_wday,
               .day_of_month = fields.tm_mday,
               .hour = fields.tm_hour,
               .minute = fields.tm_min,
               .second = fields.tm_sec,
               .millisecond = static_cast<int>(milliseconds - seconds * 1000)};
}

bool Time::FromExploded(bool is_local, const Exploded& exploded, Time* time) {
  *time = Time();
  // A `tm_isdst` of -1 lets `mktime` work out whether daylight saving applies.
  tm fields = {.tm_sec = exploded.second,
               .tm_min = exploded.minute,
               .tm_hour = exploded.hour,
               .tm_mday = exploded.day_of_month,
               .tm_isdst = -1};
  if (__builtin_sub_overflow(exploded.month, 1, &fields.tm_mon) ||
      __builtin_sub_overflow(exploded.year, 1900, &fields.tm_year))
    return false;
  // `mktime` and `timegm` return -1 after an error, but -1 also stands for the last second of 1969.
  // The comparison at the end of this function tells these cases apart.
  const int64_t seconds = is_local ? mktime(&fields) : timegm(&fields);
  int64_t milliseconds = 0;
  Time result;
  if (__builtin_mul_overflow(seconds, 1000, &milliseconds) ||
      __builtin_add_overflow(milliseconds, exploded.millisecond, &milliseconds) ||
      !FromMillisecondsSinceUnixEpoch(milliseconds, &result))
    return false;

  // The C library accepts impossible dates: it turns 31 April into 1 May. So the result is
  // converted back and must be the same as `exploded`.
  Exploded check;
  result.Explode(is_local, &check);
  const auto without_weekday = [](const Exploded& e) {
    return std::tie(e.year, e.month, e.day_of_month, e.hour, e.minute, e.second, e.millisecond);
  };
  if (without_weekday(check) != without_weekday(exploded)) return false;
  *time = result;
  return true;
}

bool Time::FromMillisecondsSinceUnixEpoch(int64_t milliseconds, Time* time) {
  const Time result = UnixEpoch() + Milliseconds(milliseconds);
  *time = result.is_inf() ? Time() : result;
  return !result.is_inf();
}

int64_t Time::ToRoundedDownMillisecondsSinceUnixEpoch() const {
  // Dividing before subtracting keeps the result in range even for times near the lower limit.
  return DivideRoundingDown(ToInternalValue(), 1000) - UnixEpoch().ToInternalValue() / 1000;
}

Time Time::FromTimeVal(timeval time) {
  if (time.tv_sec == kMaxSeconds && time.tv_usec == 999999) return Max();
  return UnixEpoch() + Seconds(time.tv_sec) + Microseconds(time.tv_usec);
}

timeval Time::ToTimeVal() const {
  if (is_null()) return {};
  if (is_max()) return {.tv_sec = kMaxSeconds, .tv_usec = 999999};
  // Both parts keep the sign: 1.5 seconds before 1970 becomes -1 and -500000, which `FromTimeVal`
  // adds up again.
  const int64_t microseconds = (*this - UnixEpoch()).InMicroseconds();
  return {.tv_sec = microseconds / 1000000, .tv_usec = microseconds % 1000000};
}

Time Time::FromFileTime(int64_t seconds, int64_t nanoseconds) {
  const Time whole = seconds == 0 ? Time() : UnixEpoch() + Seconds(seconds);
  return whole + Microseconds(nanoseconds / 1000);
}

std::ostream& operator<<(std::ostream& out, Time time) {
  Time::Exploded utc;
  time.Explode(/*is_local=*/false, &utc);
  char text[96];
  // `Explode` stops at milliseconds, so the six decimals come from the stored count. 1970 is a
  // whole number of seconds after 1601, so both counts have the same remainder.
  snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d:%02d.%06lld UTC", utc.year, utc.month,
           utc.day_of_month, utc.hour, utc.minute, utc.second,
           static_cast<long long>(time.ToInternalValue() % 1000000));
  return out << text;
}

}  // namespace base
