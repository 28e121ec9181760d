#include "components/named_system_lock/scoped_lock.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "base/core/time_ticks.h"
#include "testing/child.h"

namespace named_system_lock {
namespace {

std::string LockName() { return "test.lock." + std::to_string(getpid()); }

// Stops itself once it has the lock.
TEST_CHILD(HoldLock) {
  const std::unique_ptr<ScopedLock> lock = ScopedLock::Create(argv[0], base::TimeDelta::Max());
  return lock && raise(SIGSTOP) == 0 ? 0 : 1;
}

TEST(ScopedLockTest, IsHeldByOneAtATime) {
  std::unique_ptr<ScopedLock> lock = ScopedLock::Create(LockName(), base::TimeDelta());
  ASSERT_TRUE(lock);
  EXPECT_TRUE(ScopedLock::Create(LockName() + ".other", base::TimeDelta()));
  EXPECT_FALSE(ScopedLock::Create(LockName(), base::Seconds(-1)));

  const base::TimeTicks start = base::TimeTicks::Now();
  EXPECT_FALSE(ScopedLock::Create(LockName(), base::Milliseconds(300)));
  EXPECT_GE(base::TimeTicks::Now() - start, base::Milliseconds(300));

  lock.reset();
  EXPECT_TRUE(ScopedLock::Create(LockName(), base::TimeDelta()));
}

TEST(ScopedLockTest, GoesToWhoeverWaitsAndIsFreeWhenHeIsKilled) {
  std::unique_ptr<ScopedLock> lock = ScopedLock::Create(LockName(), base::TimeDelta());
  ASSERT_TRUE(lock);
  testing::Child holder("HoldLock", {LockName()});
  lock.reset();
  int status = 0;
  ASSERT_EQ(waitpid(holder.pid(), &status, WUNTRACED), holder.pid());
  ASSERT_TRUE(WIFSTOPPED(status));
  EXPECT_FALSE(ScopedLock::Create(LockName(), base::TimeDelta()));

  holder.Kill();
  EXPECT_TRUE(ScopedLock::Create(LockName(), base::Minutes(1)));
}

}  // namespace
}  // namespace named_system_lock
