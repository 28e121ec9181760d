/*
 * Checks which calls an observer gets from three nested scopes, and that errno survives their end.
 */
#include "base/core/scoped_blocking_call.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <string>

namespace base {
namespace {

struct Recorder : BlockingObserver {
  void BlockingStarted(BlockingType type) override {
    calls += type == BlockingType::kWillBlock ? "will " : "may ";
  }
  void BlockingTypeUpgraded() override { calls += "upgraded "; }
  void BlockingEnded() override {
    calls += "ended";
    // Overwrites errno, so that the test fails if the destructor of the scope doesn't restore it.
    errno = EBADF;
  }

  std::string calls;
};

TEST(ScopedBlockingCallTest, TellsTheObserverOnceAboutNestedScopes) {
  constexpr auto kMay = BlockingType::kMayBlock;
  constexpr auto kWill = BlockingType::kWillBlock;
  // In the second case, `first` adds "may " and `second` adds "upgraded ". `third` inherits
  // `will_block_` and adds nothing, and only the end of `first` adds "ended".
  constexpr struct {
    BlockingType outer, middle, inner;
    const char* calls;
  } kCases[] = {{kMay, kMay, kMay, "may ended"},
                {kMay, kWill, kMay, "may upgraded ended"},
                {kMay, kWill, kWill, "may upgraded ended"},
                {kWill, kMay, kWill, "will ended"}};
  for (const auto& [outer, middle, inner, calls] : kCases) {
    Recorder recorder;
    SetBlockingObserverForCurrentThread(&recorder);
    {
      const ScopedBlockingCall first(FROM_HERE, outer);
      const ScopedBlockingCallWithBaseSyncPrimitives second(FROM_HERE, middle);
      const ScopedBlockingCall third(FROM_HERE, inner);
      errno = ENOENT;
    }
    EXPECT_EQ(errno, ENOENT);
    // Must happen before `recorder` is destroyed, or the thread would keep a dangling pointer to
    // it.
    SetBlockingObserverForCurrentThread(nullptr);
    EXPECT_EQ(recorder.calls, calls);
  }
}

}  // namespace
}  // namespace base
