#ifndef BASE_CORE_TIME_TICKS_H_
#define BASE_CORE_TIME_TICKS_H_

#include <stdint.h>

#include <compare>

#include "base/core/time_delta.h"

namespace base {

// A moment of the monotonic clock, in microseconds from an unspecified origin. The default
// value is null: no moment. Arithmetic saturates like that of TimeDelta.
class TimeTicks {
 public:
  constexpr TimeTicks() = default;

  static TimeTicks Now();
  // For the times at which delayed work is due.
  static TimeTicks NowForDeadlines();
  static constexpr bool IsHighResolution() { return true; }

  static constexpr TimeTicks FromInternalValue(int64_t microseconds) {
    return TimeTicks(TimeDelta::FromInternalValue(microseconds));
  }
  static constexpr TimeTicks Max() { return TimeTicks(TimeDelta::Max()); }
  static constexpr TimeTicks Min() { return TimeTicks(TimeDelta::Min()); }

  constexpr bool is_null() const { return since_origin_.is_zero(); }
  constexpr bool is_max() const { return since_origin_.is_max(); }
  constexpr bool is_min() const { return since_origin_.is_min(); }
  constexpr bool is_inf() const { return since_origin_.is_inf(); }
  constexpr int64_t ToInternalValue() const { return since_origin_.InMicroseconds(); }
  constexpr TimeDelta since_origin() const { return since_origin_; }

  constexpr TimeTicks operator+(TimeDelta delta) const { return TimeTicks(since_origin_ + delta); }
  constexpr TimeTicks operator-(TimeDelta delta) const { return TimeTicks(since_origin_ - delta); }
  constexpr TimeDelta operator-(TimeTicks other) const {
    return since_origin_ - other.since_origin_;
  }
  constexpr TimeTicks& operator+=(TimeDelta delta) { return *this = *this + delta; }
  constexpr TimeTicks& operator-=(TimeDelta delta) { return *this = *this - delta; }

  constexpr auto operator<=>(const TimeTicks&) const = default;

 private:
  explicit constexpr TimeTicks(TimeDelta since_origin) : since_origin_(since_origin) {}

  TimeDelta since_origin_;
};

// The clocks behind `TimeTicks::Now` and `TimeTicks::NowForDeadlines`. They can be replaced as a
// whole, before other threads run.
using TimeTicksNowFunction = TimeTicks (*)();
extern TimeTicksNowFunction g_time_ticks_now_function;
extern TimeTicksNowFunction g_time_ticks_now_for_deadlines_function;

}  // namespace base

#endif  // BASE_CORE_TIME_TICKS_H_
