/*
 * Makes each default clock on first use and never deletes it, so callers may keep the pointer.
 */
#include "base/time/clock.h"

#include "base/time/tick_clock.h"

namespace base {

const DefaultClock* DefaultClock::GetInstance() {
  static const auto* const clock = new DefaultClock;
  return clock;
}

const DefaultTickClock* DefaultTickClock::GetInstance() {
  static const auto* const clock = new DefaultTickClock;
  return clock;
}

}  // namespace base
