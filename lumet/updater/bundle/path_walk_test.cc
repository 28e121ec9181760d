/*
 * Checks, as root, which paths `WalkTo` opens, which errno it leaves for the others, and what it
 * reports in `is_fixed`. Each test builds its own tree of directories and links under /var/lib.
 * The tests about disks also redirect the machine root to that tree, so that they can rewrite
 * etc/fstab between two walks. They mount real file systems in the tree, and skip those checks
 * where mounting is forbidden.
 */
#include "lumet/updater/bundle/path_walk.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/scoped_temp_dir.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

using base::FilePath;

// Needs no account on the machine, since `chown` and `seteuid` take bare numbers. It only has to
// differ from 0.
constexpr uid_t kUser = 501;

class PathWalkTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "Other users follow their own links.";
    // A directory that everybody can write to, such as /tmp, wouldn't do: `WalkTo` would then
    // refuse every link in the tree, as it does for "sticky/link/app" below.
    ASSERT_TRUE(tree_.CreateUniqueTempDirUnderPath(FilePath("/var/lib")));
    // Nobody but root may write here, or no link would be followed. Others need to pass through,
    // because one test walks as `kUser`.
    ASSERT_EQ(chmod(tree_.GetPath().value().c_str(), 0755), 0);
  }
  // The machine root outlives a test, so it is reset even if an assertion has ended the test
  // early.
  void TearDown() override { base::SetMachineRootForTests(FilePath("/")); }

  FilePath path(const char* relative) const { return tree_.GetPath().Append(relative); }

  base::ScopedTempDir tree_;  // Lies where only root can write.
};

TEST_F(PathWalkTest, LeavesTheWayToRootAlone) {
  for (const char* name : {"roots", "victim/app", "home/apps", "sticky", "group", "home/roots"})
    ASSERT_TRUE(base::CreateReadableDirectory(path(name)));
  // Root owns both "sticky" and "group", but others may add entries there. That alone must be
  // enough for `WalkTo` to refuse their links.
  ASSERT_EQ(chmod(path("sticky").value().c_str(), 01777), 0);
  ASSERT_EQ(chmod(path("group").value().c_str(), 0775), 0);
  // "home/roots" still belongs to root. Its link must be refused all the same, since the owner of
  // "home" can put another directory in its place.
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
  // `lchown` changes the link and not "victim". So "users" is a user's link in a directory of
  // root's.
  ASSERT_EQ(lchown(path("users").value().c_str(), kUser, kUser), 0);

  // A slash at the end doesn't make `WalkTo` follow the last link: "roots/link/" still yields the
  // link. "home/apps/.." is refused although it seems to lead just to "home", because the user can
  // move "apps" and so choose its parent.
  const struct {
    const char* path;
    int error;  // The expected errno value, or 0 if the path can be opened.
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
  // What counts is who can replace the entry, not who owns it: "home" and "users" belong to the
  // user, but lie in a directory of root's.
  for (const char* fixed : {"roots", "home", "users", "roots/link/app"})
    EXPECT_TRUE(WalkTo(path(fixed))->is_fixed) << fixed;
  for (const char* movable : {"home/apps", "home/roots/link", "sticky/link", "group/link"})
    EXPECT_FALSE(WalkTo(path(movable))->is_fixed) << movable;
  EXPECT_FALSE(WalkTo(FilePath("/proc/self/root/etc")));
  EXPECT_FALSE(WalkTo(FilePath("etc")));
}

// A user can bring a disk, or make a disk image, on which links belong to root. So root must not
// follow these links, unless /etc/fstab shows that only root can mount the disk.
TEST_F(PathWalkTest, LeavesADiskOnlyIfRootHasItMounted) {
  const FilePath disk = path("a disk");
  for (const char* name : {"victim/app", "a disk", "etc"})
    ASSERT_TRUE(base::CreateReadableDirectory(path(name)));
  // The mode leaves write permission to root alone, so that only "nosuid" can be the reason for
  // ELOOP.
  if (mount("none", disk.value().c_str(), "tmpfs", MS_NOSUID | MS_NODEV, "mode=755") != 0)
    GTEST_SKIP() << "mounting is forbidden here";
  // These entries have to be made after mounting, or the disk would hide them.
  EXPECT_TRUE(base::CreateReadableDirectory(disk.Append("app")));
  EXPECT_TRUE(base::CreateSymbolicLink(path("victim"), disk.Append("link")));

  base::SetMachineRootForTests(tree_.GetPath());
  // The table separates fields by spaces, so a space in a path is written as the octal code \040.
  const std::string place = path("a\\040disk").value();
  // "nouser" must not be taken for "user", nor the mount point "a" for "a disk". In the last case,
  // one of two lines lets a group mount the disk, which is enough to refuse.
  const struct {
    std::string table;  // The content of /etc/fstab.
    int error;
  } kCases[] = {
      {"", ELOOP},
      {"UUID=1-2 " + place + " ext4 defaults,nosuid 0 2\n", 0},
      {"# disks\n\n/dev/sda1 / ext4 defaults 0 1\n/srv " + place + "/ none bind,nouser\n", 0},
      {"# UUID=1-2 " + place + " ext4 nosuid 0 2\n", ELOOP},
      {"UUID=1-2 " + path("a").value() + " ext4 nosuid 0 2\n", ELOOP},
      {"/dev/sdb1 " + place + " auto noauto,user 0 0\n", ELOOP},
      {"/dev/sdb1 " + place + " auto users,noauto 0 0\n", ELOOP},
      {"/dev/sdb1 " + place + " auto owner 0 0\n", ELOOP},
      {"/dev/sda1 " + place + " ext4 nosuid 0 2\n/dev/sdb1 " + place + " auto group 0 0\n", ELOOP}};
  for (const auto& [table, error] : kCases) {
    ASSERT_TRUE(base::WriteFile(path("etc/fstab"), table));
    EXPECT_EQ(WalkTo(disk.Append("app"))->is_fixed, error == 0) << table;
    for (const char* way : {"link/app", "../victim"})
      EXPECT_EQ(WalkTo(disk.Append(way)) ? 0 : errno, error) << way << " with " << table;
  }

  ASSERT_TRUE(base::WriteFile(path("etc/fstab"), kCases[1].table));
  {
    // The table is one that allows ".." on the disk. The first silent disk hides the listed one
    // and is refused nevertheless, so a matching line isn't sufficient. The second one, created
    // with 0 as its last argument, is accepted under the same line.
    const testing::SilentDisk over_it(disk, testing::SilentDisk::Requests::kAllButClosing);
    if (over_it.is_mounted()) {
      EXPECT_FALSE(WalkTo(disk.Append("../victim")));
      EXPECT_EQ(errno, ELOOP);
      const testing::SilentDisk of_root(disk, testing::SilentDisk::Requests::kAllButClosing, 0);
      EXPECT_TRUE(WalkTo(disk.Append("../victim")));
    }
  }
  EXPECT_TRUE(WalkTo(disk.Append("../victim")));
  // A mount point can't be removed, so this must happen before `tree_` is destroyed.
  EXPECT_EQ(umount(disk.value().c_str()), 0);
}

TEST_F(PathWalkTest, TellsWhatIsGoneFromWhatLiesOnADiskThatIsNotMounted) {
  for (const char* name : {"a disk", "etc"}) ASSERT_TRUE(base::CreateReadableDirectory(path(name)));
  ASSERT_TRUE(base::CreateSymbolicLink(FilePath("a disk/apps"), path("link")));
  ASSERT_TRUE(base::CreateSymbolicLink(FilePath("a disk"), path("alias")));
  base::SetMachineRootForTests(tree_.GetPath());
  const FilePath table = path("etc/fstab");
  const std::string place = path("a\\040disk").value();
  // "link/deep/app" leads to "a disk/apps/deep/app", which is below the listed directory, so
  // ENOMEDIUM is expected. "link/app" leads to "a disk/apps/app", which isn't, so ENOENT is.
  const struct {
    std::string table;
    const char* missing;
    int error;
  } kCases[] = {
      {"", "a disk/app", ENOENT},
      {"UUID=1-2 " + place + " ext4 defaults 0 2\n", "a disk/app", ENOMEDIUM},
      {"UUID=1-2 " + place + "/ ext4 noauto,nofail 0 2\n", "link/app", ENOMEDIUM},
      {"/srv " + place + "/apps/deep none bind\n", "link/deep/app", ENOMEDIUM},
      {"/srv " + place + "/apps/deep none bind\n", "link/deep", ENOMEDIUM},
      {"/srv " + place + "/apps/deep none bind\n", "link/app", ENOENT},
      {"UUID=1-2 " + path("a").value() + " ext4 defaults 0 2\n", "a disk/app", ENOENT},
      {"UUID=1-2 " + path("alias").value() + " ext4 defaults 0 2\n", "alias/app", ENOMEDIUM},
      {"UUID=1-2 " + path("alias").value() + " ext4 defaults 0 2\n", "./etc/../alias/app",
       ENOMEDIUM},
      {"/dev/sda1 / ext4 defaults 0 1\n/dev/sda2 none swap sw 0 0\n", "a disk/app", ENOENT}};
  for (const uid_t user : {uid_t{0}, kUser}) {
    for (const auto& [text, missing, error] : kCases) {
      // Only root can write the table, so the effective user is set back to 0 at the end of each
      // round. Mode 0644 lets `kUser` read it.
      ASSERT_TRUE(base::WriteFile(table, text) && base::SetPosixFilePermissions(table, 0644));
      ASSERT_EQ(seteuid(user), 0);
      // `path` is absolute already, so "/" yields a path with two leading slashes, which must make
      // no difference.
      for (const std::string start : {"", "/"}) {
        EXPECT_FALSE(WalkTo(FilePath(start + path(missing).value())));
        EXPECT_EQ(errno, error) << start << missing << " for " << user << " with " << text;
      }
      ASSERT_EQ(seteuid(0), 0);
    }
  }

  if (mount("none", path("a disk").value().c_str(), "tmpfs", 0, nullptr) == 0) {
    // Now the disk is mounted, so "app" is really missing, whether the table names the mount point
    // directly or through a link.
    for (const char* name : {"a\\040disk", "alias"}) {
      ASSERT_TRUE(base::WriteFile(table, "UUID=1-2 " + path(name).value() + " ext4\n"));
      EXPECT_FALSE(WalkTo(path("alias/app")));
      EXPECT_EQ(errno, ENOENT) << name;
    }
    EXPECT_EQ(umount(path("a disk").value().c_str()), 0);
  }
  // Root can read any file whatever its mode, so a directory takes the place of the table to make
  // reading fail.
  ASSERT_TRUE(base::DeleteFile(table) && base::CreateDirectory(table));
  EXPECT_FALSE(WalkTo(path("missing")));
  EXPECT_EQ(errno, ENOMEDIUM) << "The table can't be read.";
}

// A bind mount shows a folder of a disk at another place. If the disk isn't mounted when the bind
// mount is made, the bind mount shows a folder in the disk's empty mount point instead. Mounting
// the disk later doesn't change that.
TEST_F(PathWalkTest, ABindMountLacksWhatItsSourceLacks) {
  for (const char* name : {"disk/apps", "bound", "etc"})
    ASSERT_TRUE(base::CreateReadableDirectory(path(name)));
  ASSERT_EQ(symlink("disk/apps", path("link").value().c_str()), 0);
  const FilePath disk = path("disk");
  const FilePath bound = path("bound");
  // "disk" is still an empty mount point here, so "bound" shows the folder beneath the later disk.
  if (mount(disk.Append("apps").value().c_str(), bound.value().c_str(), nullptr, MS_BIND,
            nullptr) != 0)
    GTEST_SKIP() << "mounting is forbidden here";
  base::SetMachineRootForTests(tree_.GetPath());
  const auto bind = [&](const char* from, const char* to, const char* option) {
    return path(from).value() + " " + path(to).value() + " none " + option + " 0 0\n";
  };
  const std::string listed = "UUID=1-2 " + disk.value() + " ext4 nofail 0 2\n";
  // The order of the lines must not matter, nor whether the source is given through a link. In the
  // cases with "bound" or "bound/a" as the source, the source lies in the bind mount itself, and
  // the search for a missing disk must still come to an end.
  const struct {
    std::string table;
    int error;  // The expected errno value while the disk is absent.
  } kCases[] = {
      {bind("disk/apps", "bound", "bind") + listed, ENOMEDIUM},
      {listed + bind("disk", "bound", "defaults,rbind"), ENOMEDIUM},
      {listed + bind("link", "bound", "bind"), ENOMEDIUM},
      {bind("bound", "bound", "bind") + bind("bound", "bound", "remount,ro,bind"), ENOENT},
      {bind("bound/a", "bound", "bind") + listed, ENOENT},
      {listed + bind("other", "bound", "bind"), ENOENT}};
  const auto error_with = [&](const std::string& table) {
    EXPECT_TRUE(base::WriteFile(path("etc/fstab"), table));
    return WalkTo(bound.Append("app")) ? 0 : errno;
  };
  for (const auto& [table, error] : kCases) EXPECT_EQ(error_with(table), error) << table;

  ASSERT_EQ(mount("none", disk.value().c_str(), "tmpfs", 0, nullptr), 0);
  // The new disk is empty, so "app" is missing from the source as well, and no disk is to blame.
  EXPECT_EQ(error_with(kCases[0].table), ENOENT);
  // Now the source has "app" but "bound" doesn't, which shows that the bind mount was made too
  // early.
  EXPECT_TRUE(base::CreateReadableDirectory(disk.Append("apps/app")));
  EXPECT_EQ(error_with(kCases[0].table), ENOMEDIUM) << "What was bound still hides the disk.";
  EXPECT_EQ(umount(disk.value().c_str()), 0);
  EXPECT_EQ(umount(bound.value().c_str()), 0);
}

}  // namespace
}  // namespace updater
