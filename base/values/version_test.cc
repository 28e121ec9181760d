/*
 * Checks how version texts are read and printed, and how versions compare, with one table of cases
 * for each.
 */
#include "base/values/version.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(VersionTest, ReadsNumbersAndDotsAlone) {
  // 4294967295 is the largest 32-bit number, so 4294967296 no longer fits and makes the version
  // invalid.
  constexpr struct {
    const char* text;
    const char* printed;
  } kCases[] = {
      {"1.2.3", "1.2.3"},  {"1.02", "1.2"},
      {"0.1", "0.1"},      {"4294967295", "4294967295"},
      {"01.2", "invalid"}, {"4294967296", "invalid"},
      {"", "invalid"},     {"1.", "invalid"},
      {".1", "invalid"},   {"1..2", "invalid"},
      {"+1", "invalid"},   {"1.+2", "invalid"},
      {"-1", "invalid"},   {"1 ", "invalid"},
      {" 1", "invalid"},   {"1. 2", "invalid"},
      {"1e3", "invalid"},
  };
  for (const auto& [text, printed] : kCases) {
    EXPECT_EQ(Version(text).GetString(), printed) << text;
    EXPECT_EQ(Version(text).IsValid(), std::string(printed) != "invalid") << text;
  }
}

TEST(VersionTest, ComparesNumberByNumber) {
  constexpr struct {
    const char* a;
    const char* b;
    int order;
  } kCases[] = {
      {"1.10", "1.9", 1},     {"10.0", "9.9.9", 1},  {"1", "1.0.0", 0},      {"1.2.0.1", "1.2", 1},
      {"1.2", "1.2.0.1", -1}, {"invalid", "0.0", 0}, {"invalid", "0.1", -1}, {"4294967295", "1", 1},
  };
  for (const auto& [a, b, order] : kCases) {
    EXPECT_EQ(Version(a).CompareTo(Version(b)), order) << a << " and " << b;
    // The operands are swapped, so the expected sign is swapped too: for 1.10 and 1.9 the order is
    // 1, and both `1.9 <=> 1.10` and `0 <=> 1` are less.
    EXPECT_EQ(Version(b) <=> Version(a), 0 <=> order) << a << " and " << b;
  }
}

}  // namespace
}  // namespace base
