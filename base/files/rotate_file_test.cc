#include <sys/file.h>

#include <algorithm>
#include <barrier>
#include <thread>
#include <vector>

#include "base/strings/string_util.h"
#include "testing/file_fixture.h"

namespace base {
namespace {

using RotateFileTest = testing::FileFixture;

TEST_F(RotateFileTest, RenamesOnlyWhatIsTooLarge) {
  EXPECT_TRUE(RotateFile(Path("log"), 0));
  Write("log", "1234");
  Write("log.old", "older");
  EXPECT_TRUE(RotateFile(Path("log"), 4));
  EXPECT_EQ(Read("log.old"), "older");
  EXPECT_TRUE(RotateFile(Path("log"), 3));
  EXPECT_EQ(Read("log.old"), "1234");
  EXPECT_FALSE(PathExists(Path("log")));
}

TEST_F(RotateFileTest, KeepsTheFileWhenItCanNotBeRenamed) {
  Write("log", "1234");
  ASSERT_TRUE(CreateDirectory(Path("log.old")));
  EXPECT_FALSE(RotateFile(Path("log"), 3));
  EXPECT_EQ(errno, EISDIR);
  EXPECT_EQ(Read("log"), "1234");
}

TEST_F(RotateFileTest, IsNotHeldUpForLongByWhoeverLocksTheFile) {
  Write("log", "1234");
  const File locked(Path("log"), File::FLAG_OPEN | File::FLAG_READ);
  ASSERT_EQ(flock(locked.GetPlatformFile(), LOCK_SH), 0);
  EXPECT_TRUE(RotateFile(Path("log"), 3));
  EXPECT_EQ(Read("log.old"), "1234");
}

TEST_F(RotateFileTest, RenamesAFullFileOnceWhenManyAskAtTheSameTime) {
  constexpr int kWriters = 8;
  constexpr int kRounds = 300;
  const std::string full(100, 'x');
  std::barrier together(kWriters, [&, round = 0]() mutable noexcept {
    if (round++ > 0) {
      const std::string all = Read("log.old") + Read("log");
      EXPECT_TRUE(all.starts_with(full));
      EXPECT_EQ(std::ranges::count(all, 'l'), kWriters);
    }
    Write("log", full);
  });
  std::vector<std::jthread> writers;
  for (int i = 0; i < kWriters; ++i) {
    writers.emplace_back([&] {
      for (int round = 0; round < kRounds; ++round) {
        together.arrive_and_wait();
        EXPECT_TRUE(RotateFile(Path("log"), 50));
        File log(Path("log"), File::FLAG_OPEN_ALWAYS | File::FLAG_APPEND);
        EXPECT_TRUE(log.WriteAtCurrentPosAndCheck(AsByteSpan("l")));
      }
    });
  }
}

}  // namespace
}  // namespace base
