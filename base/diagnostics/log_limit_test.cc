/*
 * Tests the log limits with a clock that stands still until the test moves it, so that a period of
 * an hour passes at once.
 */
#include "base/diagnostics/log_limit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <utility>

#include "base/core/time_ticks.h"
#include "testing/output.h"

namespace base {
namespace {

TimeTicks g_now;

int AdmittedOfAFlood() {
  int admitted = 0;
  // All calls come from this source line, so they share one count, even across floods.
  for (int i = 0; i < 1000; ++i) admitted += IsWithinLogLimit();
  return admitted;
}

TEST(LogLimitTest, AFloodIsCutOffUntilThePeriodEndsAndHidesNothingElse) {
  ResetLogLimitsForTesting();
  const auto real_clock = std::exchange(g_time_ticks_now_function, [] { return g_now; });
  const std::string log = testing::StderrOf([] {
    EXPECT_EQ(AdmittedOfAFlood(), kLogLimitRecords);
    EXPECT_TRUE(IsWithinLogLimit());
    EXPECT_TRUE(IsNewInLog("disk full") && IsNewInLog("no file") && !IsNewInLog("disk full"));
    g_now += kLogLimitPeriod - Seconds(1);
    EXPECT_EQ(AdmittedOfAFlood(), 0);
    g_now += Seconds(1);
    EXPECT_EQ(AdmittedOfAFlood(), kLogLimitRecords);
    EXPECT_TRUE(IsNewInLog("disk full"));
  });
  g_time_ticks_now_function = real_clock;
  const auto notice = testing::ContainsRegex("log_limit_test.cc:[0-9]+. Too many records");
  // The second flood continues the count beyond 51, so only the first and the third one cause a
  // notice.
  EXPECT_THAT(testing::LinesOf(log), testing::ElementsAre(notice, notice));
}

}  // namespace
}  // namespace base
