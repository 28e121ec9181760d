#include "base/files/users_disks.h"

#include <fcntl.h>
#include <stdarg.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <functional>
#include <utility>

#include "testing/eventually.h"
#include "testing/file_fixture.h"
#include "testing/silent_disk.h"

// If set, this function is called once, just before the program opens `g_awaited_path`.
static std::function<void()> g_before_opening;
static std::string g_awaited_path;

// Replaces the function `open` of the C library in this test program. In C++ it is called
// `OpenForTests`, since the C library's header may define `open` as well.
extern "C" int OpenForTests(const char* path, int flags, ...) __asm__("open");
extern "C" int OpenForTests(const char* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  const bool has_mode = (flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE;
  const mode_t mode = has_mode ? va_arg(rest, mode_t) : 0;
  va_end(rest);
  if (g_before_opening && path == g_awaited_path) std::exchange(g_before_opening, nullptr)();
  return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

namespace base {
namespace {

using testing::SilentDisk;

uint64_t MountNumberOf(const FilePath& path) {
  struct statx info = {};
  EXPECT_EQ(statx(AT_FDCWD, path.value().c_str(), AT_STATX_DONT_SYNC, 0, &info), 0) << path;
  return info.stx_mnt_id;
}

class UsersDisksTest : public testing::FileFixture {
 protected:
  void SetUp() override {
    ASSERT_TRUE(CreateDirectory(disk_));
    served_.emplace(disk_, SilentDisk::Requests::kAllButClosing);
    if (!served_->is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  }

  const FilePath disk_ = Path("library/folder/disk");
  std::optional<SilentDisk> served_;
};

TEST_F(UsersDisksTest, AreKnownByTheKernelsTable) {
  const ScopedFD opened(open(disk_.value().c_str(), O_PATH | O_CLOEXEC));
  std::string table;
  ASSERT_TRUE(ReadFileToString(FilePath("/proc/thread-self/mountinfo"), &table));
  const std::string place = " " + disk_.value() + " ";
  const size_t begin = table.rfind('\n', table.find(place)) + 1;
  const std::string line = table.substr(begin, table.find('\n', begin) + 1 - begin);
  const std::string user = ",user_id=65534,group_id=65534";
  ASSERT_NE(line.find(user), std::string::npos);
  const auto with_options = [&](const std::string& options) {
    return std::string(line).replace(line.find(user), user.size(), options);
  };

  Write("table", "");
  const char* const read_table = "/proc/thread-self/mountinfo";
  ASSERT_EQ(mount(Path("table").value().c_str(), read_table, nullptr, MS_BIND, nullptr), 0);
  const struct {
    const char* what;
    std::string line;
    bool is_users;
  } kCases[] = {{"a user's", line, true},
                {"root's", with_options(",user_id=0,group_id=0"), false},
                {"served by a virtual machine's host", with_options(""), false},
                {"unmounted since it was opened", "", true}};
  for (const auto& [what, text, is_users] : kCases) {
    Write("table", text);
    EXPECT_EQ(IsOnUsersDisk(opened.get()), is_users) << what;
  }
  EXPECT_EQ(umount(read_table), 0);
}

// After `UnmountUsersDisks` has read the table of mounts, the user unmounts `disk_`. Then the user
// makes the path of `disk_` lead to another file system, to which the kernel has given the same
// mount number. This file system isn't a user's disk, and must stay mounted.
TEST_F(UsersDisksTest, UnmountingThemLeavesAnotherDiskWithTheSameNumber) {
  const FilePath other = Path("elsewhere/disk");
  ASSERT_TRUE(CreateDirectory(other));
  const uint64_t number = MountNumberOf(disk_);
  g_awaited_path = "/";
  g_before_opening = [&] {
    served_.reset();
    // Mounts file systems at `other` until one gets the number that `disk_` had. The kernel gives
    // each new mount the lowest free number. So a mount with a lower number stays, and the next one
    // gets a higher number. If a mount gets a higher number than `disk_` had, another process is
    // using that number. Then this unmounts the file system, and tries again.
    EXPECT_TRUE(testing::Eventually([&] {
      EXPECT_EQ(mount("none", other.value().c_str(), "tmpfs", 0, ""), 0);
      const uint64_t found = MountNumberOf(other);
      if (found > number) umount(other.value().c_str());
      return found == number;
    }));
    ASSERT_TRUE(Move(disk_.DirName(), Path("moved")) &&
                CreateSymbolicLink(other.DirName(), disk_.DirName()));
  };
  EXPECT_EQ(UnmountUsersDisks(Path("library")), std::vector<FilePath>());
  EXPECT_FALSE(g_before_opening);
  EXPECT_EQ(MountNumberOf(other), number);
  while (umount(other.value().c_str()) == 0) continue;
}

// After `UnmountUsersDisks` has read the table of mounts, the user mounts another disk at the
// folder that contains `disk_`. A lookup on that other disk would never return.
TEST_F(UsersDisksTest, UnmountingThemLooksUpNothingOnThem) {
  std::optional<SilentDisk> above;
  g_awaited_path = "/";
  g_before_opening = [&] { above.emplace(disk_.DirName(), SilentDisk::Requests::kIgnored); };
  EXPECT_FALSE(UnmountUsersDisks(Path("library")).empty());
  EXPECT_FALSE(g_before_opening);
}

}  // namespace
}  // namespace base
