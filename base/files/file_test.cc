#include "base/files/file.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

#include "testing/file_fixture.h"

namespace base {
namespace {

using FileTest = testing::FileFixture;

TEST_F(FileTest, OpensAsTheFlagsSay) {
  const struct {
    const char* name;
    uint32_t flags;
    File::Error error;
    bool created;
  } cases[] = {
      {"old", File::FLAG_CREATE | File::FLAG_WRITE, File::FILE_ERROR_EXISTS, false},
      {"new", File::FLAG_OPEN | File::FLAG_READ, File::FILE_ERROR_NOT_FOUND, false},
      {"new", File::FLAG_OPEN_TRUNCATED | File::FLAG_WRITE, File::FILE_ERROR_NOT_FOUND, false},
      {"a/../old", File::FLAG_OPEN | File::FLAG_READ, File::FILE_ERROR_ACCESS_DENIED, false},
      {"old/x", File::FLAG_OPEN | File::FLAG_READ, File::FILE_ERROR_NOT_A_DIRECTORY, false},
      {"link", File::FLAG_OPEN | File::FLAG_READ | File::FLAG_NO_FOLLOW, File::FILE_ERROR_FAILED,
       false},
      {"broken", File::FLAG_OPEN_ALWAYS | File::FLAG_READ, File::FILE_ERROR_EXISTS, false},
      {"link", File::FLAG_OPEN | File::FLAG_READ, File::FILE_OK, false},
      {"old", File::FLAG_OPEN_ALWAYS | File::FLAG_APPEND, File::FILE_OK, false},
      {"new", File::FLAG_OPEN_ALWAYS | File::FLAG_APPEND, File::FILE_OK, true},
      {"new2", File::FLAG_CREATE | File::FLAG_WRITE, File::FILE_OK, true},
  };
  Write("old", "text");
  ASSERT_EQ(symlink("old", Path("link").value().c_str()), 0);
  ASSERT_EQ(symlink("nothing", Path("broken").value().c_str()), 0);
  for (const auto& [name, flags, error, created] : cases) {
    File file(Path("other"), File::FLAG_CREATE_ALWAYS | File::FLAG_WRITE);
    EXPECT_TRUE(file.created());
    file.Initialize(Path(name), flags);
    EXPECT_EQ(file.error_details(), error) << name << " " << flags;
    EXPECT_EQ(file.IsValid(), error == File::FILE_OK) << name << " " << flags;
    EXPECT_EQ(file.created(), created) << name << " " << flags;
  }
  EXPECT_EQ(Read("old"), "text");
  EXPECT_FALSE(PathExists(Path("nothing")));
}

TEST(FileFlagsTest, MustSayHowToOpenAndWhatFor) {
  EXPECT_DEATH(File(FilePath("/dev/null"), File::FLAG_READ), "");
  EXPECT_DEATH(File(FilePath("/dev/null"), File::FLAG_OPEN), "");
}

TEST_F(FileTest, TellsOneOpenerThatItMadeTheFile) {
  for (int round = 0; round < 50; ++round) {
    const FilePath path = Path(std::to_string(round));
    std::atomic<int> created = 0;
    std::vector<std::thread> openers;
    for (int i = 0; i < 4; ++i)
      openers.emplace_back([&] {
        const File file(path, File::FLAG_OPEN_ALWAYS | File::FLAG_WRITE);
        EXPECT_TRUE(file.IsValid());
        created += file.created();
      });
    for (std::thread& opener : openers) opener.join();
    EXPECT_EQ(created, 1);
  }
}

TEST_F(FileTest, ReadsAndWritesWithAndWithoutOffsets) {
  File file(Path("f"), File::FLAG_CREATE | File::FLAG_READ | File::FLAG_WRITE);
  EXPECT_EQ(file.WriteAtCurrentPos("hello", 5), 5);
  EXPECT_EQ(file.Write(1, "a", 1), 1);
  EXPECT_EQ(file.Write(INT64_MAX, "ab", 2), -1);
  EXPECT_EQ(file.Seek(File::FROM_BEGIN, 0), 0);
  char text[8] = {};
  EXPECT_EQ(file.ReadAtCurrentPos(text, 8), 5);
  EXPECT_STREQ(text, "hallo");
  EXPECT_EQ(file.ReadAtCurrentPos(text, 8), 0);
  EXPECT_TRUE(file.ReadAtCurrentPosAndCheck(std::span<uint8_t>()));
  EXPECT_EQ(file.ReadAtCurrentPos(text, -1), -1);

  File appending(Path("f"), File::FLAG_OPEN | File::FLAG_APPEND);
  EXPECT_EQ(appending.Write(0, "!", 1), 1);
  EXPECT_EQ(Read("f"), "hallo!");
  EXPECT_TRUE(file.SetLength(2));
  EXPECT_EQ(file.GetLength(), 2);
  EXPECT_EQ(File().GetLength(), -1);
}

TEST_F(FileTest, DeletesTheNameAtOnceAndTheContentOnClosing) {
  File file(Path("f"),
            File::FLAG_CREATE | File::FLAG_READ | File::FLAG_WRITE | File::FLAG_DELETE_ON_CLOSE);
  EXPECT_FALSE(PathExists(Path("f")));
  EXPECT_EQ(file.WriteAtCurrentPos("x", 1), 1);
  EXPECT_EQ(file.GetLength(), 1);
}

TEST_F(FileTest, FlushesAsFarAsTheFileSystemCan) {
  EXPECT_TRUE(File(FilePath("/proc/self"), File::FLAG_OPEN | File::FLAG_READ).Flush());
  EXPECT_FALSE(File().Flush());
}

TEST_F(FileTest, DescribesTheFile) {
  const Time before = Time::Now() - Seconds(1);
  File file(Path("f"), File::FLAG_CREATE | File::FLAG_WRITE);
  const Time accessed = Time::UnixEpoch() + Seconds(1000), modified = accessed + Milliseconds(1500);
  EXPECT_TRUE(file.SetTimes(accessed, modified));
  File::Info info;
  ASSERT_TRUE(file.GetInfo(&info));
  struct stat record;
  ASSERT_EQ(File::Fstat(file.GetPlatformFile(), &record), 0);
  for (const File::Info& each : {info, File::Info::FromStat(record)}) {
    EXPECT_EQ(each.size, 0);
    EXPECT_EQ(each.last_accessed, accessed);
    EXPECT_EQ(each.last_modified, modified);
    EXPECT_GE(each.creation_time, before);
    EXPECT_FALSE(each.is_directory);
  }
  ASSERT_TRUE(File(Path(""), File::FLAG_OPEN | File::FLAG_READ).GetInfo(&info));
  EXPECT_TRUE(info.is_directory);
}

}  // namespace
}  // namespace base
