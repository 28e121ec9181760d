#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <sstream>
#include <thread>

#include "base/core/descriptor_table.h"
#include "base/core/location.h"
#include "base/core/platform_thread_id.h"
#include "base/core/scoped_fd.h"
#include "base/core/time_ticks.h"

namespace base {
namespace {

Location SomewhereHere() { return FROM_HERE; }

TEST(LocationTest, NamesTheCallSiteRelativeToTheSourceRoot) {
  const Location location = SomewhereHere();
  EXPECT_STREQ(location.function_name(), "SomewhereHere");
  EXPECT_STREQ(location.file_name(), "base/core/core_test.cc");
  EXPECT_EQ(location.ToString(),
            "SomewhereHere@base/core/core_test.cc:" + std::to_string(location.line_number()));
  EXPECT_NE(FROM_HERE.program_counter(), location.program_counter());
  EXPECT_EQ(Location::CurrentWithoutFunctionName().ToString().substr(0, 5), "pc:0x");
  EXPECT_EQ(Location().line_number(), -1);
}

TEST(TimeDeltaTest, SaturatesInsteadOfWrapping) {
  constexpr TimeDelta kAlmostMax = TimeDelta::Max() - Microseconds(1);
  EXPECT_EQ(kAlmostMax, TimeDelta::Max());
  const struct {
    TimeDelta result;
    TimeDelta expected;
  } kCases[] = {
      {Days(INT64_MAX), TimeDelta::Max()},
      {Seconds(-1e300), TimeDelta::Min()},
      {Seconds(1.5), Milliseconds(1500)},
      {Seconds(NAN), TimeDelta()},
      {Microseconds(INT64_MAX - 1) + Microseconds(5), TimeDelta::Max()},
      {Microseconds(INT64_MIN + 1) - Microseconds(5), TimeDelta::Min()},
      {TimeDelta::Max() - Days(1), TimeDelta::Max()},
      {TimeDelta::Min() * -2, TimeDelta::Max()},
      {TimeDelta::Max() / -2, TimeDelta::Min()},
      {-Seconds(3) / 2, Milliseconds(-1500)},
  };
  for (const auto& [result, expected] : kCases) EXPECT_EQ(result, expected);
  EXPECT_EQ(TimeTicks::Max() - TimeTicks::FromInternalValue(5), TimeDelta::Max());
}

TEST(TimeDeltaTest, ConvertsToOtherForms) {
  EXPECT_EQ(Seconds(3) / Seconds(2), 1.5);
  EXPECT_EQ(TimeDelta::Max() / Seconds(1), INFINITY);
  EXPECT_DEATH((void)(TimeDelta() / TimeDelta()), "");
  std::ostringstream text;
  text << Seconds(1.5);
  EXPECT_EQ(text.str(), "1.5 s");
  EXPECT_EQ(Microseconds(-1).ToTimeSpec().tv_nsec, 0);
  EXPECT_EQ(Seconds(1.5).ToTimeSpec().tv_nsec, 500000000);
  EXPECT_EQ(TimeDelta::Max().ToTimeSpec().tv_sec, INT64_MAX);
  EXPECT_EQ(TimeDelta::Max().ToTimeSpec().tv_nsec, 775807000);
}

TEST(ScopedFDTest, ClosesOnceAndKeepsErrno) {
  const int raw = open("/dev/null", O_RDONLY | O_CLOEXEC);
  {
    ScopedFD fd(raw);
    ScopedFD moved = std::move(fd);
    EXPECT_FALSE(fd.is_valid());  // NOLINT(bugprone-use-after-move)
    errno = EAGAIN;
  }
  EXPECT_EQ(errno, EAGAIN);
  EXPECT_EQ(fcntl(raw, F_GETFD), -1);
  EXPECT_DEATH({ ScopedFD closed_already(raw); }, "");
}

TEST(DescriptorTableTest, AThreadLeavesItAndTheOthersKeepTheirs) {
  const Pipe first, second, third;
  const auto is_open = [](int fd) { return fcntl(fd, F_GETFD) >= 0; };
  std::thread([&] {
    ASSERT_TRUE(LeaveDescriptorTable({second.write_end.get()}));
    EXPECT_TRUE(is_open(STDERR_FILENO));
    EXPECT_TRUE(is_open(second.write_end.get()));
    for (const Pipe* pipe : {&first, &third}) EXPECT_FALSE(is_open(pipe->write_end.get()));
    EXPECT_FALSE(is_open(second.read_end.get()));
  }).join();
  for (const Pipe* pipe : {&first, &second, &third}) {
    EXPECT_TRUE(is_open(pipe->read_end.get()));
    EXPECT_TRUE(is_open(pipe->write_end.get()));
  }
}

TEST(PlatformThreadIdTest, TellsThreadsAndForkedChildrenApart) {
  const PlatformThreadId here = PlatformThreadIdentity::CurrentId();
  EXPECT_EQ(here, static_cast<PlatformThreadId>(gettid()));
  std::thread([&] { EXPECT_NE(PlatformThreadIdentity::CurrentId(), here); }).join();
  const pid_t child = fork();
  if (child == 0) {
    const bool right =
        PlatformThreadIdentity::CurrentId() == static_cast<PlatformThreadId>(getpid());
    _exit(right ? 0 : 1);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace base
