#include "base/time/time.h"

#include <limits>

namespace base {
namespace {

constexpr auto kMaxSeconds = std::numeric_limits<time_t>::max();

}  // namespace

Time Time::Now() {
  timespec now;
  CHECK(clock_gettime(CLOCK_REALTIME, &now) == 0);
  return UnixEpoch() + Seconds(now.tv_sec) + Microseconds(now.tv_nsec / 1000);
}

Time Time::FromTimeVal(timeval time) {
  if (time.tv_sec == kMaxSeconds && time.tv_usec == 999999) return Max();
  return UnixEpoch() + Seconds(time.tv_sec) + Microseconds(time.tv_usec);
}

timeval Time::ToTimeVal() const {
  if (is_null()) return {};
  if (is_max()) return {.tv_sec = kMaxSeconds, .tv_usec = 999999};
  const int64_t microseconds = (*this - UnixEpoch()).InMicroseconds();
  return {.tv_sec = microseconds / 1000000, .tv_usec = microseconds % 1000000};
}

Time Time::FromFileTime(int64_t seconds, int64_t nanoseconds) {
  const Time whole = seconds == 0 ? Time() : UnixEpoch() + Seconds(seconds);
  return whole + Microseconds(nanoseconds / 1000);
}

}  // namespace base
