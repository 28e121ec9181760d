/*
 * Checks that several raises end only one wait, and that the waiter sees earlier writes and may
 * destroy the flag right away.
 */
#include "base/synchronization/wake_up_flag.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "base/core/time_ticks.h"

namespace base {
namespace {

TEST(WakeUpFlagTest, AnyNumberOfRaisesEndsOneWait) {
  WakeUpFlag flag;
  for (const TimeDelta timeout : {TimeDelta::Min(), TimeDelta(), Days(400), TimeDelta::Max()}) {
    flag.Raise();
    flag.Raise();
    EXPECT_TRUE(flag.TimedWait(timeout));
    // The second `Raise` posted nothing, so the semaphore is at 0 again. A negative timeout counts
    // as zero.
    EXPECT_FALSE(flag.TimedWait(Seconds(-1)));
  }
  const TimeTicks start = TimeTicks::Now();
  EXPECT_FALSE(flag.TimedWait(Milliseconds(20)));
  EXPECT_GE(TimeTicks::Now() - start, Milliseconds(20));
}

TEST(WakeUpFlagTest, TheWaiterSeesWhatWasDoneAndMayDestroyTheFlag) {
  for (int i = 0; i < 200; ++i) {
    auto flag = std::make_unique<WakeUpFlag>();
    bool done = false;
    // The thread gets a raw pointer, since the test resets `flag` while `Raise` may still be
    // running.
    const std::jthread raiser([&done, flag = flag.get()] {
      done = true;
      flag->Raise();
    });
    EXPECT_TRUE(flag->TimedWait(i % 2 ? Days(1) : TimeDelta::Max()));
    flag.reset();
    EXPECT_TRUE(done);
  }
}

}  // namespace
}  // namespace base
