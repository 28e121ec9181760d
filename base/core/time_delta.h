#ifndef BASE_CORE_TIME_DELTA_H_
#define BASE_CORE_TIME_DELTA_H_

#include <stdint.h>
#include <time.h>

#include <compare>
#include <concepts>
#include <iosfwd>
#include <limits>

#include "base/core/check.h"

namespace base {

// A duration in whole microseconds. The largest and the smallest value stand for plus and minus
// infinity. A result that would overflow becomes infinite, and calculations with infinity stay
// infinite. Adding plus and minus infinity ends the process.
class TimeDelta {
 public:
  constexpr TimeDelta() = default;

  static constexpr TimeDelta FromInternalValue(int64_t microseconds) {
    return TimeDelta(microseconds);
  }
  static constexpr TimeDelta Max() { return TimeDelta(kMax); }
  static constexpr TimeDelta Min() { return TimeDelta(kMin); }

  constexpr bool is_zero() const { return microseconds_ == 0; }
  constexpr bool is_positive() const { return microseconds_ > 0; }
  constexpr bool is_negative() const { return microseconds_ < 0; }
  constexpr bool is_max() const { return microseconds_ == kMax; }
  constexpr bool is_min() const { return microseconds_ == kMin; }
  constexpr bool is_inf() const { return is_max() || is_min(); }

  // The functions that return whole units truncate toward zero. Infinity becomes the largest or the
  // smallest value of the result's type.
  constexpr int64_t InMicroseconds() const { return microseconds_; }
  constexpr int64_t InMilliseconds() const { return InWhole(1000); }
  constexpr int64_t InSeconds() const { return InWhole(1000000); }
  constexpr int64_t InMinutes() const { return InWhole(60000000); }
  constexpr double InSecondsF() const { return AsDouble() / 1000000; }
  constexpr double InMillisecondsF() const { return AsDouble() / 1000; }

  // Converts the duration for system calls. A negative duration becomes 0.
  timespec ToTimeSpec() const;

  constexpr TimeDelta operator+(TimeDelta other) const {
    if (is_inf() || other.is_inf()) {
      CHECK(!is_inf() || !other.is_inf() || microseconds_ == other.microseconds_);
      return is_inf() ? *this : other;
    }
    int64_t sum = 0;
    if (__builtin_add_overflow(microseconds_, other.microseconds_, &sum))
      return other.is_negative() ? Min() : Max();
    return TimeDelta(sum);
  }
  constexpr TimeDelta operator-() const {
    if (is_inf()) return is_max() ? Min() : Max();
    return TimeDelta(-microseconds_);
  }
  constexpr TimeDelta Magnitude() const { return is_negative() ? -*this : *this; }
  constexpr TimeDelta operator-(TimeDelta other) const { return *this + -other; }
  constexpr TimeDelta& operator+=(TimeDelta other) { return *this = *this + other; }
  constexpr TimeDelta& operator-=(TimeDelta other) { return *this = *this - other; }

  template <std::integral T>
  constexpr TimeDelta operator*(T factor) const {
    int64_t product = 0;
    if (is_inf() || __builtin_mul_overflow(microseconds_, factor, &product))
      return is_negative() != (factor < 0) ? Min() : Max();
    return TimeDelta(product);
  }
  template <std::floating_point T>
  constexpr TimeDelta operator*(T factor) const {
    return Saturated(AsDouble() * factor);
  }
  template <std::integral T>
  constexpr TimeDelta operator/(T divisor) const {
    CHECK(divisor != 0);
    if (is_inf()) return is_negative() != (divisor < 0) ? Min() : Max();
    return TimeDelta(microseconds_ / static_cast<int64_t>(divisor));
  }
  template <std::floating_point T>
  constexpr TimeDelta operator/(T divisor) const {
    return Saturated(AsDouble() / divisor);
  }

  // Returns the ratio of two durations. Ends the process if both are 0 or both are infinite.
  constexpr double operator/(TimeDelta other) const {
    CHECK(!(is_zero() && other.is_zero()) && !(is_inf() && other.is_inf()));
    if (other.is_zero())
      return is_negative() ? -std::numeric_limits<double>::infinity()
                           : std::numeric_limits<double>::infinity();
    return AsDouble() / other.AsDouble();
  }

  constexpr auto operator<=>(const TimeDelta&) const = default;

  // Converts a number of microseconds. NaN becomes 0, and a number that is too large becomes
  // infinite.
  static constexpr TimeDelta Saturated(double microseconds) {
    if (microseconds != microseconds) return TimeDelta();
    if (microseconds >= 9223372036854775808.0) return Max();
    if (microseconds <= -9223372036854775808.0) return Min();
    return TimeDelta(static_cast<int64_t>(microseconds));
  }

 private:
  static constexpr int64_t kMax = std::numeric_limits<int64_t>::max();
  static constexpr int64_t kMin = std::numeric_limits<int64_t>::min();

  explicit constexpr TimeDelta(int64_t microseconds) : microseconds_(microseconds) {}

  constexpr int64_t InWhole(int64_t unit) const {
    return is_inf() ? microseconds_ : microseconds_ / unit;
  }
  constexpr double AsDouble() const {
    if (is_inf())
      return is_max() ? std::numeric_limits<double>::infinity()
                      : -std::numeric_limits<double>::infinity();
    return static_cast<double>(microseconds_);
  }

  int64_t microseconds_ = 0;
};

// Writes the duration in seconds, for example "1.5 s".
std::ostream& operator<<(std::ostream& out, TimeDelta delta);

template <typename T>
constexpr TimeDelta Microseconds(T n) {
  return TimeDelta::FromInternalValue(1) * n;
}
template <typename T>
constexpr TimeDelta Milliseconds(T n) {
  return TimeDelta::FromInternalValue(1000) * n;
}
template <typename T>
constexpr TimeDelta Seconds(T n) {
  return TimeDelta::FromInternalValue(1000000) * n;
}
template <typename T>
constexpr TimeDelta Minutes(T n) {
  return TimeDelta::FromInternalValue(60000000) * n;
}
template <typename T>
constexpr TimeDelta Hours(T n) {
  return TimeDelta::FromInternalValue(int64_t{3600} * 1000000) * n;
}
template <typename T>
constexpr TimeDelta Days(T n) {
  return TimeDelta::FromInternalValue(int64_t{86400} * 1000000) * n;
}

}  // namespace base

#endif  // BASE_CORE_TIME_DELTA_H_
