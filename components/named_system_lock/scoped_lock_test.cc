/*
 * Checks who can hold a lock, how it passes on and how its holder learns that it is wanted. Child
 * processes act as the competitors. `HoldLock` stops itself once it has the lock, so that the
 * parent can see this with `waitpid` while the lock is still held.
 */
#include "components/named_system_lock/scoped_lock.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>
#include <semaphore>
#include <string>

#include "base/core/time_ticks.h"
#include "base/functional/bind.h"
#include "platform/ports/bootstrap.h"
#include "testing/child.h"
#include "testing/output.h"
#include "testing/scoped_dir.h"

namespace named_system_lock {
namespace {

// The process ID keeps simultaneous runs apart. A child would compute another name, so the tests
// pass the parent's name to children that must share the lock.
std::string LockName() { return "test.lock." + std::to_string(getpid()); }

// Acquires the lock and then stops itself with SIGSTOP.
TEST_CHILD(HoldLock) {
  const std::unique_ptr<ScopedLock> lock = ScopedLock::Create(argv[0], base::TimeDelta::Max());
  // The stopped process still owns `lock`, which is released only when the function returns or the
  // process dies.
  return lock && raise(SIGSTOP) == 0 ? 0 : 1;
}

TEST_CHILD(CallLock) {
  base::ScopedMachReceiveRight call;
  return platform::BootstrapLookUp(argv[0], &call) == platform::BootstrapResult::kSuccess ? 0 : 1;
}

TEST_CHILD(FindNoLockIn) {
  platform::MoveNamesForTests(argv[0]);
  // With an unlimited timeout, `Create` returns null only for an error other than a name in use.
  // So the child ends only if `Create` gives up at once.
  return ScopedLock::Create(LockName(), base::TimeDelta::Max()) ? 1 : 0;
}

TEST(ScopedLockTest, IsHeldByOneAtATime) {
  // A timeout of zero is enough for a free lock, because `Create` tries once before it looks at
  // the deadline.
  std::unique_ptr<ScopedLock> lock = ScopedLock::Create(LockName(), base::TimeDelta());
  ASSERT_TRUE(lock);
  EXPECT_TRUE(ScopedLock::Create(LockName() + ".other", base::TimeDelta()));
  EXPECT_FALSE(ScopedLock::Create(LockName(), base::Seconds(-1)));

  const base::TimeTicks start = base::TimeTicks::Now();
  EXPECT_FALSE(ScopedLock::Create(LockName(), base::Milliseconds(300)));
  // `Create` waits at most 250 ms at a time, so here it waits about 250 ms, then the remaining 50
  // ms, and tries once more before it gives up.
  EXPECT_GE(base::TimeTicks::Now() - start, base::Milliseconds(300));

  lock.reset();
  EXPECT_TRUE(ScopedLock::Create(LockName(), base::TimeDelta()));
}

TEST(ScopedLockTest, GoesToWhoeverWaitsAndIsFreeWhenTheyAreKilled) {
  std::unique_ptr<ScopedLock> lock = ScopedLock::Create(LockName(), base::TimeDelta());
  ASSERT_TRUE(lock);
  testing::Child holder("HoldLock", {LockName()});
  lock.reset();
  int status = 0;
  // `WUNTRACED` makes `waitpid` return when the child stops, not only when it ends.
  ASSERT_EQ(waitpid(holder.pid(), &status, WUNTRACED), holder.pid());
  ASSERT_TRUE(WIFSTOPPED(status));
  EXPECT_FALSE(ScopedLock::Create(LockName(), base::TimeDelta()));

  holder.Kill();
  EXPECT_TRUE(ScopedLock::Create(LockName(), base::Minutes(1)));
}

TEST(ScopedLockTest, HolderHearsOfWhoeverWaits) {
  // Covers both orders: the competitor is started before the holder asks to be notified, or after.
  for (const bool waits_already : {true, false}) {
    const std::unique_ptr<ScopedLock> lock = ScopedLock::Create(LockName(), base::TimeDelta());
    ASSERT_TRUE(lock);
    std::optional<testing::Child> waiting;
    if (waits_already) waiting.emplace("HoldLock", std::vector{LockName()});
    // The closure may run on another thread, so the test blocks on a semaphore until then.
    std::binary_semaphore wanted(0);
    lock->NotifyWhenWanted(base::BindOnce([&] { wanted.release(); }));
    if (!waits_already) waiting.emplace("HoldLock", std::vector{LockName()});
    wanted.acquire();
  }
}

// Another user's process could send a file that blocks for ever when it is closed. Then the process
// that holds the lock could never end. So other users must not be able to connect to the lock's
// port.
TEST(ScopedLockTest, OtherUsersCannotEvenCallIt) {
  if (geteuid() != 0) GTEST_SKIP() << "Other users can't see the locks of an ordinary user";
  const std::unique_ptr<ScopedLock> lock = ScopedLock::Create(LockName(), base::TimeDelta());
  // Shows that the port can be reached by the same user, so the failure of the next child is due
  // to its user.
  EXPECT_EQ(testing::Child("CallLock", {LockName()}).Wait(), 0);
  EXPECT_EQ(testing::Child("CallLock", {LockName()}, {.uid = 65534}).Wait(), 1);
}

TEST(ScopedLockTest, SaysAtOnceWhyItCannotBeHad) {
  const testing::ScopedDir machine;
  // The directory exists but "missing" in it doesn't, so the child can't create any name there.
  const std::string missing = machine.path() / "missing";
  const std::string log =
      testing::StderrOf([&] { EXPECT_EQ(testing::Child("FindNoLockIn", {missing}).Wait(), 0); });
  // A single line also shows that the child didn't try again and log each failure.
  EXPECT_EQ(testing::LinesOf(log).size(), 1u) << log;
}

}  // namespace
}  // namespace named_system_lock
