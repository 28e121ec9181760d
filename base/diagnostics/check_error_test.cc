/*
 * Tests checks that end the process as death tests, and the others with a dump function that
 * stores a copy of the crash keys. `DumpTest` installs this function and collects the copies in
 * `dumps_`, where tests count the reports and compare their keys. Reports are limited per code
 * location, and the remembered times outlive a test, so it matters which calls share a location.
 */
#include "base/diagnostics/check_error.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <thread>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/milestone_check.h"
#include "testing/output.h"

namespace base {
namespace {

using Keys = std::map<std::string, std::string>;
using testing::Pair;
using testing::UnorderedElementsAre;

// Collects the keys that are set at the moment of the call. Empty ones are left out, so a cleared
// key looks like one that was never set.
Keys CurrentCrashKeys() {
  Keys keys;
  for (const CrashKeyString* key = CrashKeyString::First(); key; key = key->next()) {
    std::string value;
    for (uint32_t i = 0; i < key->length(); ++i) value += key->at(i);
    if (!value.empty()) keys[key->name()] = value;
  }
  return keys;
}

TEST(CheckErrorTest, DiesWithTheConditionAndTheOperands) {
  enum class Colour { kRed = 3 };
  const std::string text = "abc";
  const char* const null_text = nullptr;
  EXPECT_DEATH(CHECK_LOGGED(text.empty()) << "more",
               "FATAL:.*Check failed: text.empty\\(\\). more");
  EXPECT_DEATH(CHECK_EQ(text, "abd"), "Check failed: text == \"abd\" \\(abc vs. abd\\). \n");
  // If both were compared as unsigned numbers, 3 would be less than -1 and the check would pass.
  EXPECT_DEATH(CHECK_LT(text.size(), -1), "text.size\\(\\) < -1 \\(3 vs. -1\\)");
  EXPECT_DEATH(CHECK_NE(Colour::kRed, Colour::kRed), "\\(3 vs. 3\\)");
  EXPECT_DEATH(CHECK_GT(EPERM, ENOENT), "Check failed: EPERM > ENOENT \\(1 vs. 2\\)");
  // The byte must appear as a number, not as the letter A.
  EXPECT_DEATH(CHECK_EQ(uint8_t{65}, true), "\\(65 vs. 1\\)");
  EXPECT_DEATH(CHECK_NE(null_text, nullptr) << "text", "\\(0 vs. null\\). text");
  EXPECT_DEATH(PCHECK(open("", 0) >= 0), "Check failed: .*: No such file or directory \\(2\\)\n");
}

TEST(CheckErrorTest, EvaluatesOperandsOnceAndTextOnlyOnFailure) {
  int evaluated = 0;
  if (evaluated == 0)
    CHECK_GE(++evaluated, 1) << ++evaluated;
  else
    CHECK_LE(evaluated, 0u);
  CHECK_LOGGED(++evaluated == 2) << ++evaluated;
  // One increment comes from `CHECK_GE` and one from `CHECK_LOGGED`. An evaluated text would add
  // another.
  EXPECT_EQ(evaluated, 2);
}

class DumpTest : public testing::Test {
 protected:
  DumpTest() {
    InitializeCrashKeys();
    dumps_.clear();
    SetDumpWithoutCrashingFunction([] { dumps_.push_back(CurrentCrashKeys()); });
  }
  ~DumpTest() override { SetDumpWithoutCrashingFunction(nullptr); }

  // Static, because the dump function is a plain function pointer, so its lambda can't capture the
  // fixture.
  static inline std::vector<Keys> dumps_;
};

// Must stand directly above `Expect0`, with no line between them, because the reports name that
// line. `Expect0` isn't inlined, so that its calls share one code address and only the first
// failure is reported.
constexpr int kCheckLine = __LINE__ + 1;
[[gnu::noinline]] void Expect0(int i) { CHECK_NOT_FATAL_UNTIL(152, i == 0) << "Got " << i; }

TEST_F(DumpTest, IsTakenOnceForACheckThatIsSurvived) {
  const std::string log = testing::StderrOf([] {
    for (const int i : {0, 1, 2}) Expect0(i);
  });
  EXPECT_THAT(log, testing::HasSubstr("Check failed: i == 0. Got 2\n"));
  ASSERT_EQ(dumps_.size(), 1u);
  EXPECT_THAT(
      dumps_[0],
      UnorderedElementsAre(Pair("Logging-DUMP_WILL_BE_CHECK_MESSAGE",
                                "check_error_test.cc:" + std::to_string(kCheckLine) +
                                    ": Check failed: i == 0. Got 1"),
                           Pair("Logging-FATAL_MILESTONE", "152"),
                           Pair("DumpWithoutCrashing-file", "base/diagnostics/check_error_test.cc"),
                           Pair("DumpWithoutCrashing-line", std::to_string(kCheckLine))));
  EXPECT_THAT(CurrentCrashKeys(), testing::IsEmpty());

  DUMP_WILL_BE_NOTREACHED() << "here";
  DUMP_WILL_BE_CHECK(EPERM == 0);
  ASSERT_EQ(dumps_.size(), 3u);
  EXPECT_THAT(dumps_[1]["Logging-NOTREACHED_MESSAGE"], testing::EndsWith("NOTREACHED hit. here"));
  EXPECT_THAT(dumps_[2]["Logging-DUMP_WILL_BE_CHECK_MESSAGE"],
              testing::EndsWith("Check failed: EPERM == 0. "));
  // The current release is 151, so this milestone is already fatal.
  EXPECT_DEATH(CHECK_NOT_FATAL_UNTIL(151, false), "FATAL:.*Check failed: false. ");
}

TEST_F(DumpTest, ComparisonsWithAMilestoneShowTheirOperands) {
  int count = 7;
  const std::string log = testing::StderrOf([&] {
    // The operand becomes 8, which passes, and then 9, which fails.
    for (int i = 0; i < 2; ++i) CHECK_OP_NOT_FATAL_UNTIL(152, LE, ++count, 8) << "Round " << i;
  });
  EXPECT_THAT(log, testing::EndsWith("Check failed: ++count <= 8 (9 vs. 8). Round 1\n"));
  EXPECT_EQ(count, 9);
  EXPECT_EQ(dumps_.size(), 1u);
  EXPECT_DEATH(CHECK_OP_NOT_FATAL_UNTIL(151, EQ, count, 1), "FATAL:.*count == 1 .9 vs. 1");
}

TEST_F(DumpTest, IsRepeatedAfterTheInterval) {
  static TimeTicks now = TimeTicks::Now();
  const TimeTicksNowFunction clock = std::exchange(g_time_ticks_now_function, [] { return now; });
  const Location here = FROM_HERE;
  EXPECT_TRUE(DumpWithoutCrashing(here, Days(1)));
  now += Days(1) - Microseconds(1);
  EXPECT_FALSE(DumpWithoutCrashing(here, Days(1)));
  EXPECT_TRUE(DumpWithoutCrashing(FROM_HERE, Days(1)));
  // The refused report didn't restart the interval, so now exactly one day has passed since the
  // first report, which is enough.
  now += Microseconds(1);
  EXPECT_TRUE(DumpWithoutCrashing(here, Days(1)));
  g_time_ticks_now_function = clock;

  SetDumpWithoutCrashingFunction(nullptr);
  EXPECT_FALSE(DumpWithoutCrashing(FROM_HERE));
}

TEST_F(DumpTest, IsNotTakenOfItsOwnFailures) {
  // Starts as true, so that false at the end proves that the inner call ran and was refused.
  static bool nested = true;
  SetDumpWithoutCrashingFunction([] {
    nested = DumpWithoutCrashing();
    DUMP_WILL_BE_CHECK(nested);
  });
  EXPECT_TRUE(DumpWithoutCrashing());
  EXPECT_FALSE(nested);
}

// Each instance has its own code address, so the check of one thread doesn't suppress the report
// of another.
template <int thread>
void FailOften() {
  // The milestone and the text end in the same digit, such as 1002 and 2, which shows whether keys
  // of two threads got mixed.
  CheckError(CheckError::Kind::kCheck, 1000 + thread).stream() << thread;
  for (int i = 0; i < 50; ++i) EXPECT_TRUE(DumpWithoutCrashing(FROM_HERE, TimeDelta()));
}

TEST_F(DumpTest, ShowsTheKeysOfItsOwnFailureAlone) {
  testing::StderrOf([] {
    std::vector<std::jthread> threads;
    for (void (*const fail)() : {&FailOften<0>, &FailOften<1>, &FailOften<2>, &FailOften<3>})
      threads.emplace_back(fail);
  });

  EXPECT_EQ(dumps_.size(), 4u * (1 + 50));
  for (Keys& keys : dumps_) {
    // Reports that don't come from a check have only the file and line keys.
    if (keys.size() == 2) continue;
    EXPECT_EQ(keys.size(), 4u);
    EXPECT_EQ(keys["Logging-FATAL_MILESTONE"].back(),
              keys["Logging-DUMP_WILL_BE_CHECK_MESSAGE"].back());
  }
}

}  // namespace
}  // namespace base
