/*
 * Checks the mapping from types to short types on both sides of its boundaries.
 */
#include "base/metrics/current_process.h"

#include <gtest/gtest.h>

#include <utility>

namespace base {
namespace {

TEST(CurrentProcessTest, RareTypesShareOneShortType) {
  EXPECT_EQ(CurrentProcess::GetInstance().GetShortType(), 0);
  constexpr std::pair<uint32_t, int32_t> kCases[] = {{9, 9},   {10, 11}, {11, 10}, {12, 11},
                                                     {39, 11}, {40, 12}, {41, 11}};
  for (const auto& [type, short_type] : kCases)
    EXPECT_EQ(CurrentProcess(type).GetShortType(), short_type) << type;
  // 42 is the first type that fails the `CHECK` in `GetShortType`.
  EXPECT_DEATH(CurrentProcess(42).GetShortType(), "");
}

}  // namespace
}  // namespace base
