#include "lumet/updater/bundle/path_walk.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"

namespace updater {
namespace {

using base::FilePath;

constexpr uid_t kUser = 501;

TEST(PathWalkTest, LeavesTheWayToRootAlone) {
  if (geteuid() != 0) GTEST_SKIP() << "Another user follows his own links.";
  base::ScopedTempDir tree;  // Where only root writes, unlike in /tmp.
  ASSERT_TRUE(tree.CreateUniqueTempDirUnderPath(FilePath("/var/lib")));
  ASSERT_EQ(chmod(tree.GetPath().value().c_str(), 0755), 0);
  const auto path = [&](const char* relative) { return tree.GetPath().Append(relative); };
  for (const char* name : {"roots", "victim/app", "home/apps", "sticky", "group", "home/roots"})
    ASSERT_TRUE(base::CreateReadableDirectory(path(name)));
  ASSERT_EQ(chmod(path("sticky").value().c_str(), 01777), 0);
  ASSERT_EQ(chmod(path("group").value().c_str(), 0775), 0);
  for (const char* name : {"home", "home/apps"})
    ASSERT_EQ(chown(path(name).value().c_str(), kUser, kUser), 0);
  const struct {
    const char* target;
    const char* name;
  } kLinks[] = {{"../victim", "roots/link"},         {"/proc/self/root", "roots/process"},
                {"../../victim", "home/roots/link"}, {"../victim", "sticky/link"},
                {"../victim", "group/link"},         {"loop", "loop"}};
  for (const auto& [target, name] : kLinks)
    ASSERT_TRUE(base::CreateSymbolicLink(FilePath(target), path(name)));
  ASSERT_EQ(symlink("victim", path("users").value().c_str()), 0);
  ASSERT_EQ(lchown(path("users").value().c_str(), kUser, kUser), 0);

  const struct {
    const char* path;
    int error;  // 0 if it is reached.
    mode_t type = S_IFDIR;
  } kCases[] = {{"victim/app", 0},
                {"roots/link/app", 0},
                {"roots/../victim/app/", 0},
                {"roots/link", 0, S_IFLNK},
                {"roots/link/", 0, S_IFLNK},
                {"home/apps", 0},
                {"home/./apps", 0},
                {"missing/app", ENOENT},
                {"home/apps/../../victim/app", ELOOP},
                {"home/apps/..", ELOOP},
                {"home/roots/link/app", ELOOP},
                {"sticky/link/app", ELOOP},
                {"group/link/app", ELOOP},
                {"users/app", ELOOP},
                {"loop/app", ELOOP},
                {"roots/process/etc", ELOOP}};
  for (const auto& [relative, error, type] : kCases) {
    const std::optional<TreeEntry> entry = WalkTo(path(relative));
    EXPECT_EQ(entry ? 0 : errno, error) << relative;
    if (entry) {
      EXPECT_EQ(entry->mode & S_IFMT, type) << relative;
    }
  }
  EXPECT_FALSE(WalkTo(FilePath("/proc/self/root/etc")));
  EXPECT_FALSE(WalkTo(FilePath("etc")));

  // A disk that a user has brought, or an image that he has made, has links of root's if he likes.
  const std::string disk = path("disk").value();
  ASSERT_TRUE(base::CreateReadableDirectory(path("disk")));
  if (mount("none", disk.c_str(), "tmpfs", MS_NOSUID | MS_NODEV, "mode=755") != 0) return;
  EXPECT_TRUE(base::CreateReadableDirectory(path("disk/app")));
  EXPECT_TRUE(base::CreateSymbolicLink(path("victim"), path("disk/link")));
  EXPECT_TRUE(WalkTo(path("disk/app")));
  for (const char* way : {"disk/link/app", "disk/../victim"}) {
    EXPECT_FALSE(WalkTo(path(way))) << way;
    EXPECT_EQ(errno, ELOOP) << way;
  }
  EXPECT_EQ(umount(disk.c_str()), 0);
}

}  // namespace
}  // namespace updater
