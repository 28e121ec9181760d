/*
 * Tests `Process` on real children, most of them short shell scripts or `sleep`. Waiting for a
 * child also removes its zombie, so tests look at its id or start time before or after the wait on
 * purpose. Priorities are changed only in a separate child, because an unprivileged process
 * couldn't raise its own again.
 */
#include "base/process/process.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <atomic>
#include <thread>

#include "base/process/launch.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/synchronization/waitable_event.h"
#include "testing/child.h"

namespace base {
namespace {

// No child here exits with this value, so finding it afterwards proves that the exit code wasn't
// written.
constexpr int kUnchanged = 77;

TEST(ProcessTest, ReportsHowAChildEnded) {
  const struct {
    const char* script;
    int exit_code;
  } kCases[] = {{"exit 3", 3}, {"exit 255", 255}, {"kill -KILL $$", -1}, {"sleep 0.1", 0}};
  for (const auto& [script, expected] : kCases) {
    const Process child = LaunchProcess({"sh", "-c", script});
    int exit_code = kUnchanged;
    EXPECT_TRUE(child.WaitForExitWithTimeout(Seconds(30), &exit_code)) << script;
    EXPECT_EQ(exit_code, expected) << script;
    EXPECT_EQ(kill(child.Pid(), 0), -1) << "A zombie is left: " << script;
  }
}

TEST(ProcessTest, WaitsForAChildAlsoWithoutDescriptors) {
  const Process child = LaunchProcess(std::vector<std::string>{"sh", "-c", "sleep 0.1; exit 3"});
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  const rlimit none = {0, limit.rlim_max};
  // With no descriptor to be had, `OpenProcessDescriptor` fails and the wait falls back to
  // `PollForEndOfChild`. The hard limit stays as it was, so the old soft limit can be restored.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  int exit_code = 0;
  const bool ended = child.WaitForExit(&exit_code);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  EXPECT_TRUE(ended);
  EXPECT_EQ(exit_code, 3);
}

TEST(ProcessTest, GivesUpAtTheTimeout) {
  const Process child = LaunchProcess({"sleep", "1000"});
  int exit_code = kUnchanged;
  for (const TimeDelta timeout : {TimeDelta::Min(), TimeDelta(), Milliseconds(50)}) {
    const TimeTicks start = TimeTicks::Now();
    EXPECT_FALSE(child.WaitForExitWithTimeout(timeout, &exit_code));
    EXPECT_GE(TimeTicks::Now() - start, timeout);
  }
  EXPECT_EQ(exit_code, kUnchanged);
  kill(child.Pid(), SIGKILL);
  EXPECT_TRUE(child.WaitForExit(nullptr));
}

TEST(ProcessTest, KnowsNoExitCodeOfOtherProcesses) {
  std::string pid_text;
  // The `sleep` closes its standard output. Otherwise it would hold the pipe open, and
  // `GetAppOutput` would wait for the end of the output for 1000 seconds.
  ASSERT_TRUE(GetAppOutput({"sh", "-c", "sleep 1000 >&- & echo $!"}, &pid_text));
  int grandchild = 0;
  StringToInt(TrimWhitespaceASCII(pid_text), &grandchild);
  EXPECT_NE(GetParentProcessId(grandchild), getpid());
  int exit_code = kUnchanged;
  EXPECT_FALSE(Process(grandchild).WaitForExitWithTimeout(TimeDelta(), &exit_code));
  EXPECT_EQ(kill(grandchild, SIGKILL), 0);
  EXPECT_TRUE(Process(grandchild).WaitForExit(&exit_code));
  EXPECT_EQ(exit_code, 0);

  LaunchOptions options;
  options.wait_for_exit = true;
  const Process reaped = LaunchProcess({"false", ""}, std::move(options));
  exit_code = kUnchanged;
  EXPECT_TRUE(reaped.WaitForExit(&exit_code));
  // `false` exits with 1, but `LaunchProcess` has already collected that code, so it is reported
  // as unknown.
  EXPECT_EQ(exit_code, 0);
  EXPECT_EQ(GetParentProcessId(reaped.Pid()), -1);
  EXPECT_TRUE(reaped.CreationTime().is_null());
}

TEST(ProcessTest, TwoWaitersSeeTheSameEnd) {
  const Process child = LaunchProcess({"sh", "-c", "sleep 0.1; exit 3"});
  int codes[2] = {kUnchanged, kUnchanged};
  std::thread other([&] { EXPECT_TRUE(child.WaitForExit(&codes[0])); });
  EXPECT_TRUE(child.WaitForExit(&codes[1]));
  other.join();
  // Only one thread can collect the exit code. It gets 3 and the other gets 0, so the sum is 3
  // whichever comes first.
  EXPECT_EQ(codes[0] + codes[1], 3);
}

TEST(ProcessTest, KnowsItself) {
  Process current = Process::Current();
  EXPECT_TRUE(current.is_current() && current.Duplicate().is_current());
  EXPECT_FALSE(current.WaitForExit(nullptr));
  EXPECT_EQ(GetParentProcessId(getpid()), getppid());

  EXPECT_TRUE(Process(std::move(current)).is_current());
  EXPECT_FALSE(current.IsValid());  // NOLINT(bugprone-use-after-move)
  // The id is now 0, which neither a process descriptor nor `waitid` accepts, so this returns at
  // once despite the unlimited timeout.
  EXPECT_FALSE(current.WaitForExit(nullptr));

  const Time before = Time::Now();
  const Process child = LaunchProcess({"sleep", "0.05"});
  const TimeDelta difference = child.CreationTime() - before;
  // The kernel counts start times in whole clock ticks, so the child can seem slightly older than
  // `before`.
  EXPECT_GT(difference, Seconds(-1));
  EXPECT_LT(difference, Seconds(10));
  child.WaitForExit(nullptr);
}

TEST_CHILD(LowerPriority) {
  WaitableEvent lowered;
  std::atomic<int> priority_of_thread = 0;
  std::thread thread([&] {
    lowered.Wait();
    // On Linux, an id of 0 means the calling thread here, so each thread has to read its own
    // priority.
    priority_of_thread = getpriority(PRIO_PROCESS, 0);
  });
  const bool set = Process::Current().SetPriority(Process::Priority::kBackground);
  lowered.Signal();
  thread.join();
  return set && priority_of_thread == 19 && getpriority(PRIO_PROCESS, 0) == 19 ? 0 : 1;
}

TEST(ProcessTest, LowersThePriorityOfAllThreads) {
  EXPECT_EQ(testing::Child("LowerPriority").Wait(), 0);
}

}  // namespace
}  // namespace base
