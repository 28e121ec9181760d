/*
 * Checks both ways in which a call can miss the table: no table at all, and a table that ends
 * before the entry.
 */
#include "ferry/public/c/system/thunks.h"

#include <gtest/gtest.h>
#include <stddef.h>

namespace ferry {
namespace {

TEST(ThunksTest, CallBeforeInitEndsTheProcess) {
  SetSystemThunks({});
  EXPECT_DEATH(FerryClose(1), "Ferry has not been initialized in this process");
}

TEST(ThunksTest, EntriesBeyondTheSizeOfTheTableAreUnimplemented) {
  static_assert(offsetof(SystemThunks, NotifyBadMessage) == 0x80);
  // `Close` returns its argument as the result, so getting 17 back as `kShouldWait` proves that
  // the call went through the table.
  SetSystemThunks({.size = 0x80, .Close = [](FerryHandle handle) { return FerryResult(handle); }});
  EXPECT_EQ(FerryClose(17), FerryResult::kShouldWait);
  EXPECT_EQ(FerryNotifyBadMessage(nullptr, "", 0, nullptr), FerryResult::kUnimplemented);
}

}  // namespace
}  // namespace ferry
