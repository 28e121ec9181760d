#include "ipc_core/route/router_link_state.h"

#include <gtest/gtest.h>

namespace ipc_core {
namespace {

using enum LinkSide;

// The test compares with numbers instead of the constants. Processes with another version of this
// code use the same numbers in shared memory, so the numbers must not change.
TEST(RouterLinkStateTest, OneSideLocksOnceBothAreStable) {
  RouterLinkState state;
  EXPECT_FALSE(state.TryLock(kA));
  EXPECT_EQ(state.status(), 0u) << "a side that isn't stable doesn't wait";

  state.MarkSideStable(kA);
  EXPECT_FALSE(state.TryLock(kA));
  EXPECT_EQ(state.status(), 1u + 4);
  EXPECT_FALSE(state.ClearWaitingIfStable(kA));

  state.MarkSideStable(kB);
  EXPECT_TRUE(state.TryLock(kB));
  EXPECT_EQ(state.status(), 3u + 4 + 32);
  EXPECT_FALSE(state.TryLock(kA));
  EXPECT_FALSE(state.TryLock(kB));
  EXPECT_FALSE(state.ClearWaitingIfStable(kA));

  state.Unlock(kA);
  EXPECT_FALSE(state.TryLock(kA));
  state.Unlock(kB);
  EXPECT_FALSE(state.ClearWaitingIfStable(kB));
  EXPECT_TRUE(state.ClearWaitingIfStable(kA));
  EXPECT_TRUE(state.TryLock(kA));
  EXPECT_EQ(state.status(), 3u + 16);
}

TEST(RouterLinkStateTest, AcceptsOnlyTheNodeThatTheOtherSideHasNamed) {
  constexpr NodeName kNamed = {1, 2};
  RouterLinkState state;
  state.MarkSideStable(kA);
  state.MarkSideStable(kB);
  ASSERT_TRUE(state.TryLockForBypass(kA, kNamed));

  EXPECT_TRUE(state.AcceptsBypassRequestFrom(kB, kNamed));
  EXPECT_FALSE(state.AcceptsBypassRequestFrom(kB, {1, 3}));
  EXPECT_FALSE(state.AcceptsBypassRequestFrom(kA, kNamed));
  state.Unlock(kA);
  EXPECT_FALSE(state.AcceptsBypassRequestFrom(kB, kNamed));
}

}  // namespace
}  // namespace ipc_core
