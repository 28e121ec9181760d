#ifndef BASE_CORE_TIME_POINT_H_
#define BASE_CORE_TIME_POINT_H_

#include <stdint.h>
#include <time.h>

#include <compare>

#include "base/core/time_delta.h"

namespace base {

// The base class for points in time: the number of microseconds since the origin of a clock. Each
// clock has its own derived class, so that times of different clocks can't be mixed up. The default
// value is null, which means no time. Results that would overflow become infinite, as with
// `TimeDelta`.
template <typename Moment>
class TimePoint {
 public:
  static constexpr Moment FromInternalValue(int64_t microseconds) {
    return At(TimeDelta::FromInternalValue(microseconds));
  }
  static constexpr Moment Max() { return At(TimeDelta::Max()); }
  static constexpr Moment Min() { return At(TimeDelta::Min()); }

  constexpr bool is_null() const { return since_origin_.is_zero(); }
  constexpr bool is_max() const { return since_origin_.is_max(); }
  constexpr bool is_min() const { return since_origin_.is_min(); }
  constexpr bool is_inf() const { return since_origin_.is_inf(); }
  constexpr int64_t ToInternalValue() const { return since_origin_.InMicroseconds(); }
  constexpr TimeDelta since_origin() const { return since_origin_; }

  constexpr Moment operator+(TimeDelta delta) const { return At(since_origin_ + delta); }
  constexpr Moment operator-(TimeDelta delta) const { return At(since_origin_ - delta); }
  constexpr TimeDelta operator-(Moment other) const { return since_origin_ - other.since_origin_; }
  constexpr Moment& operator+=(TimeDelta delta) {
    since_origin_ += delta;
    return static_cast<Moment&>(*this);
  }
  constexpr Moment& operator-=(TimeDelta delta) {
    since_origin_ -= delta;
    return static_cast<Moment&>(*this);
  }

  constexpr auto operator<=>(const TimePoint&) const = default;

 protected:
  constexpr TimePoint() = default;

 private:
  static constexpr Moment At(TimeDelta since_origin) {
    Moment moment;
    moment.since_origin_ = since_origin;
    return moment;
  }

  TimeDelta since_origin_;
};

// Returns the present time of a system clock. Ends the process if the clock doesn't exist.
TimeDelta ReadSystemClock(clockid_t clock);

}  // namespace base

#endif  // BASE_CORE_TIME_POINT_H_
