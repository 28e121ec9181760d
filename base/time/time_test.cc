/*
 * Checks time conversions, date and duration parsing, and the clocks. Most tests walk through a
 * table that pairs an input with an absolute moment, counted in seconds from 1970, so the expected
 * values don't depend on the code that splits or joins calendar fields. A null time or
 * `std::nullopt` in a table means that the input must be rejected. Results in local time depend on
 * the process-wide `TZ` variable, so the tests that need a certain zone set it for as long as they
 * use it.
 */
#include "base/time/time.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <random>
#include <sstream>

#include "base/time/clock.h"
#include "base/time/elapsed_timer.h"
#include "base/time/thread_ticks.h"
#include "base/time/tick_clock.h"

namespace base {

// Makes the failure messages of these tests show readable times.
void PrintTo(const Time& time, std::ostream* out) { *out << time; }

namespace {

// Changes the local time zone while it exists.
class ScopedTimeZone {
 public:
  explicit ScopedTimeZone(const char* name) {
    setenv("TZ", name, 1);
    tzset();
  }
  // Removes `TZ` and doesn't bring back an earlier value, so objects of this class must not be
  // nested.
  ~ScopedTimeZone() {
    unsetenv("TZ");
    tzset();
  }
};

// The microseconds count forward even before 1970: `At(-1, 999000)` is one millisecond before the
// epoch.
Time At(int64_t unix_seconds, int64_t microseconds = 0) {
  return Time::UnixEpoch() + Seconds(unix_seconds) + Microseconds(microseconds);
}

TEST(TimeTest, ConvertsCalendarFieldsBothWays) {
  // The third number in `fields` is the day of the week. A millisecond of 1000 fails because it
  // carries into the next second and no longer matches when converted back. The year 300000 is too
  // late for a 64-bit count of microseconds. The case in 1601 is one millisecond after midnight,
  // because midnight itself is the null time, which stands for failure here.
  const struct {
    const char* zone;
    Time::Exploded fields;
    Time time;  // Null if no such date and time exists.
  } cases[] = {
      {"UTC", {1969, 12, 3, 31, 23, 59, 59, 999}, At(-1, 999000)},
      {"UTC", {1969, 12, 3, 31, 23, 59, 59, 0}, At(-1)},
      {"UTC", {2024, 2, 4, 29, 12, 0, 0, 500}, At(1709208000, 500000)},
      {"UTC", {2023, 2, 3, 29, 0, 0, 0, 0}, Time()},
      {"UTC", {2024, 4, 0, 31, 0, 0, 0, 0}, Time()},
      {"UTC", {2024, 1, 0, 1, 0, 0, 0, 1000}, Time()},
      {"UTC", {1601, 1, 1, 1, 0, 0, 0, 1}, Time() + Milliseconds(1)},
      {"UTC", {300000, 1, 0, 1, 0, 0, 0, 0}, Time()},
      {"UTC", {INT32_MIN, INT32_MIN, 0, 1, 0, 0, 0, 0}, Time()},
      {"America/New_York", {2024, 2, 4, 29, 7, 0, 0, 0}, At(1709208000)},
      {"America/New_York", {2024, 3, 0, 10, 1, 59, 59, 0}, At(1710053999)},
      // On this day, the clocks go forward from 2:00 to 3:00, so 2:30 doesn't exist.
      {"America/New_York", {2024, 3, 0, 10, 2, 30, 0, 0}, Time()},
      {"America/New_York", {2024, 3, 0, 10, 3, 0, 0, 0}, At(1710054000)},
      {"America/New_York", {1969, 12, 3, 31, 18, 59, 59, 0}, At(-1)},
  };
  for (const auto& [zone, fields, time] : cases) {
    const ScopedTimeZone scoped_zone(zone);
    // Starts with a value that no case expects, so a failed call has to overwrite it with the null
    // time.
    Time read = Time::Max();
    EXPECT_EQ(Time::FromExploded(true, fields, &read), !time.is_null()) << time;
    EXPECT_EQ(read, time);
    if (time.is_null()) continue;
    Time::Exploded exploded;
    time.Explode(true, &exploded);
    // `FromExploded` ignores the weekday, so this checks the one that `Explode` works out.
    EXPECT_EQ(exploded.day_of_week, fields.day_of_week) << time;
    EXPECT_EQ(exploded.hour, fields.hour) << time;
    EXPECT_EQ(exploded.millisecond, fields.millisecond) << time;
  }
}

TEST(TimeTest, ReadsAnHourThatOccursTwiceAsOneOfThem) {
  const ScopedTimeZone zone("America/New_York");
  Time time;
  ASSERT_TRUE(
      Time::FromExploded(true, {.year = 2024, .month = 11, .day_of_month = 3, .hour = 1}, &time));
  // The clocks go back on this day, so 1:00 occurs first in daylight time (05:00 UTC) and again in
  // standard time (06:00 UTC). The C library may choose either.
  EXPECT_TRUE(time == At(1730610000) || time == At(1730613600)) << time;
}

TEST(TimeTest, ConvertsToOtherCounts) {
  Time time;
  EXPECT_TRUE(Time::FromMillisecondsSinceUnixEpoch(-1, &time));
  // This is 1001 microseconds before 1970, which rounds down to -2 milliseconds, not towards zero
  // to -1.
  EXPECT_EQ((time - Microseconds(1)).ToRoundedDownMillisecondsSinceUnixEpoch(), -2);
  // This count still fits into 64 bits as microseconds, but not after the distance from 1601 to
  // 1970 is added.
  EXPECT_FALSE(Time::FromMillisecondsSinceUnixEpoch(INT64_MAX / 1000, &time));
  EXPECT_TRUE(time.is_null());

  EXPECT_EQ(Time::FromTimeVal({}), Time::UnixEpoch());
  EXPECT_EQ(Time().ToTimeVal().tv_sec, 0);
  EXPECT_EQ(At(-2, 500000).ToTimeVal().tv_sec, -1);
  EXPECT_EQ(At(-2, 500000).ToTimeVal().tv_usec, -500000);
  for (const Time moment : {Time::Max(), At(-2, 500000), At(1, 1)})
    EXPECT_EQ(Time::FromTimeVal(moment.ToTimeVal()), moment);

  std::ostringstream text;
  text << At(1445412480, 42) << ", " << Time::UnixEpoch();
  EXPECT_EQ(text.str(), "2015-10-21 07:28:00.000042 UTC, 1970-01-01 00:00:00.000000 UTC");
}

constexpr int64_t kMidnight = 1445385600;  // 2015-10-21
constexpr int64_t kHour = 3600;

// The expected values show which part of a text wins. "GMT+2" uses the offset, but after "EST" an
// offset is ignored. Fields that are too large run over: 31 September is 1 October, 20 days before
// the 21st, and 25:61:61 is 26 hours and 121 seconds. A time whose seconds have more than two
// digits is dropped as a whole, which leaves midnight.
TEST(TimeTest, ReadsDatesInManyForms) {
  constexpr int64_t kMorning = kMidnight + 7 * kHour + 28 * 60;
  const struct {
    const char* text;
    Time time;
  } cases[] = {
      {"Wed, 21 Oct 2015 07:28:00 GMT", At(kMorning)},
      {"21-Oct-2015 07:28:00 -0700", At(kMorning + 7 * kHour)},
      {"2015-10-21T07:28:00Z", At(kMorning)},
      {"2015-10-21T07:28:00.25+0130", At(kMorning - kHour * 3 / 2, 250000)},
      {"10/21/2015 7:28 pm", At(kMorning + 12 * kHour)},
      {"21/10/15 12:28am", At(kMidnight + 28 * 60)},
      {"12:28 pm Oct 21 15", At(kMidnight + 12 * kHour + 28 * 60)},
      {"Thursday, 21-Oct-15 07:28:00 EST", At(kMorning + 5 * kHour)},
      {"21 October 2015 07:28:00 edt", At(kMorning + 4 * kHour)},
      {"21 Oct 2015 GMT+2", At(kMidnight - 2 * kHour)},
      {"21 Oct 2015 EST +0200", At(kMidnight + 5 * kHour)},
      {"UTC 2015-10-21", At(kMidnight)},
      {"(2015) [Oct], 21;", At(kMidnight)},
      {"Oct 21 07:28:00 2015", At(kMorning)},
      {"Oct 21 2015 1234567 999 10th 7:28:99999999999999999999", At(kMidnight)},
      {"31 Sep 2015 25:61:61", At(kMidnight - 20 * 24 * kHour + 26 * kHour + 121)},
      {"9/51/2015", At(kMidnight)},
      {"29 Feb 2024", At(1709164800)},
      {"29 Feb 2023", At(1677628800)},
      {"1 Jan 32767", At(971859427200)},
  };
  for (const auto& [text, time] : cases) EXPECT_EQ(ParseUtcTime(text), time) << text;

  // These texts lack a field or break a limit. In "13/13/2015" the first number can't be a month,
  // so the second is tried and is too large as well. "20151021" has eight digits, which fits
  // neither a day nor a year.
  for (const char* text :
       {"", "Oct 2015", "21 2015", "Oct 21", "13/13/2015", "0/0/0", "1 Jan 32768", "2015-10-32",
        "2015-10-21x", "2015-10", "20151021T072800"})
    EXPECT_EQ(ParseUtcTime(text), std::nullopt) << text;
}

TEST(TimeTest, ReadsDatesWithoutZoneAsLocalTime) {
  const ScopedTimeZone zone("America/New_York");
  // "UTC" isn't in the table of zones, and "ut" counts only if no letter follows, so the December
  // text is read as local time, five hours behind. The date in July 1950 also gets five hours,
  // although it is in summer, because dates before 1970 use the offset of early January 1970.
  const struct {
    const char* text;
    Time time;
  } cases[] = {
      {"21 Oct 2015", At(kMidnight + 4 * kHour)}, {"21 Dec 2015 UTC", At(1450656000 + 5 * kHour)},
      {"21 Oct 2015 GMT", At(kMidnight)},         {"10 Mar 2024 03:00:00", At(1710054000)},
      {"31 Dec 1969 18:59:59", At(-1)},           {"1 Jul 1950", At(-615513600 + 5 * kHour)},
  };
  for (const auto& [text, expected] : cases) {
    Time time;
    EXPECT_TRUE(Time::FromString(text, &time)) << text;
    EXPECT_EQ(time, expected) << text;
  }
  Time untouched = At(5);
  EXPECT_FALSE(Time::FromString("Oct 2015", &untouched));
  EXPECT_EQ(untouched, At(5));
}

TEST(TimeTest, SurvivesAnyText) {
  constexpr const char* kPieces[] = {
      "Oct", "jan", "T",  "t",  "Z",    "GMT",   "ut",        "est",  "am",  "pm", "-",
      "+",   "/",   ":",  ".",  " ",    "\t",    ",",         ";",    "(",   "]",  "0",
      "7",   "12",  "31", "99", "2015", "32767", "123456789", "\xff", "\x80"};
  // The fixed seed makes each run test the same texts, so a failure can be repeated.
  std::mt19937 random(1);
  int readable = 0;
  for (int round = 0; round < 100000; ++round) {
    std::string text;
    for (size_t length = random() % 16; length > 0; --length)
      text += kPieces[random() % std::size(kPieces)];
    Time time;
    if (!Time::FromString(text, &time)) continue;
    ++readable;
    // The earliest year that can be read is 0, about 719,500 days before 1970, so the limit leaves
    // some room.
    EXPECT_GT(time, Time::UnixEpoch() - Days(800000)) << text;
  }
  // Without this, the loop would also pass if every text were rejected.
  EXPECT_GT(readable, 100);

  // The date has three tokens, so 998 more reach the limit of 1001 exactly, and one more goes over
  // it.
  std::string many_tokens = "21 Oct 2015";
  for (int i = 0; i < 998; ++i) many_tokens += " x";
  EXPECT_TRUE(ParseUtcTime(many_tokens));
  EXPECT_FALSE(ParseUtcTime(many_tokens + " x"));
}

TEST(TimeDeltaTest, IsReadFromText) {
  // Long durations become infinite, but 9223372036854775808 is 2^63 and fails while its digits are
  // read, even though nanoseconds count as 0. "1sec" fails because "ec" is left after "1s" and has
  // no digits. A sign is accepted only at the front and applies to all parts.
  constexpr struct {
    const char* text;
    std::optional<TimeDelta> delta;
  } kCases[] = {
      {"1h30m", Minutes(90)},
      {"1d2h", Hours(26)},
      {"-1.5s", Milliseconds(-1500)},
      {"+2ms3us", Microseconds(2003)},
      {".5s", Milliseconds(500)},
      {"1.s", Seconds(1)},
      {"2500ns", TimeDelta()},
      {"0", TimeDelta()},
      {"-0", TimeDelta()},
      {"1.000000000000000000999s", Seconds(1)},
      {"inf", TimeDelta::Max()},
      {"-inf", TimeDelta::Min()},
      {"9223372036854775807d", TimeDelta::Max()},
      {"-9223372036854775807h1s", TimeDelta::Min()},
      {"9223372036854775808ns", std::nullopt},
      {"", std::nullopt},
      {"-", std::nullopt},
      {"5", std::nullopt},
      {"1.5", std::nullopt},
      {"5 s", std::nullopt},
      {".s", std::nullopt},
      {"s", std::nullopt},
      {"1sec", std::nullopt},
      {"1s ", std::nullopt},
      {"--1s", std::nullopt},
      {"1h-1m", std::nullopt},
  };
  for (const auto& [text, delta] : kCases) EXPECT_EQ(TimeDeltaFromString(text), delta) << text;
}

TEST(ClocksTest, RunForward) {
  EXPECT_GT(Time::Now(), At(1700000000));
  const ElapsedTimer timer;
  const ThreadTicks start = ThreadTicks::Now();
  // Has to keep the processor busy: thread time stands still while a thread sleeps. `timer` starts
  // before `start` is read, so it must show at least as much time.
  while (ThreadTicks::Now() - start < Milliseconds(1)) {
  }
  EXPECT_GE(timer.Elapsed(), Milliseconds(1));
  const TimeTicks before = TimeTicks::Now();
  EXPECT_GE(DefaultTickClock::GetInstance()->NowTicks(), before);
  EXPECT_GT(DefaultClock::GetInstance()->Now(), At(1700000000));
}

}  // namespace
}  // namespace base
