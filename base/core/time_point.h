#ifndef BASE_CORE_TIME_POINT_H_
#define BASE_CORE_TIME_POINT_H_

#include <stdint.h>
#include <time.h>

#include <compare>

#include "base/core/time_delta.h"

namespace base {

// What the moments of all clocks have in common: microseconds since the clock's origin. Each
// clock derives a type of its own, so that moments of different clocks never mix. The default
// value is null: no moment. Arithmetic saturates like that of TimeDelta.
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

// What a clock of the system shows. A clock that doesn't exist ends the process.
TimeDelta ReadSystemClock(clockid_t clock);

}  // namespace base

#endif  // BASE_CORE_TIME_POINT_H_
