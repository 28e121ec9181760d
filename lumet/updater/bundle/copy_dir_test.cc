/*
 * Runs the copying and permission functions on a small real tree and looks at what is on the disk
 * afterwards. The fixture builds this tree anew for each test, with a link to a directory outside
 * it. Tests that need a pipe, a mount or known times add them before the call.
 */
#include "lumet/updater/bundle/copy_dir.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <filesystem>

#include "lumet/updater/bundle/tree_entry.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

class CopyDirTest : public testing::FileFixture {
 protected:
  CopyDirTest() {
    for (const char* const name : {"tree/sub", "to", "foreign"})
      EXPECT_TRUE(base::CreateDirectory(Path(name)));
    // 06777 includes the set-user-ID and set-group-ID bits, which a copy must lose. 0401 lets
    // others execute the file but not its owner, so `CopyDir` treats it as a plain file, while
    // `SetPermissionsRecursive` gives it 0755.
    for (const auto& [name, mode] : {std::pair("tree/sub/run", 06777),
                                     {"tree/data", 0666},
                                     {"tree/odd", 0401},
                                     {"foreign/secret", 0600}}) {
      Write(name, name);
      EXPECT_EQ(chmod(Path(name).value().c_str(), mode), 0);
    }
    EXPECT_TRUE(base::CreateSymbolicLink(Path("foreign"), Path("tree/link")));
  }

  int ModeOf(const std::string& name) {
    struct stat info;
    return base::File::Lstat(Path(name), &info) == 0 ? info.st_mode & 07777 : -1;
  }
};

TEST_F(CopyDirTest, GivesModesOfItsOwnWhateverTheUmask) {
  for (const auto& [world_readable, executable, plain] :
       {std::tuple(true, 0755, 0644), {false, 0700, 0600}}) {
    // A mask of 077 would cut 0755 down to 0700 if the copy relied on modes given at creation.
    // `fchmod` ignores the mask.
    const mode_t old_mask = umask(world_readable ? 077 : 0);
    EXPECT_TRUE(CopyDir(Path("tree/"), Path("to"), world_readable));
    umask(old_mask);
    for (const char* const name : {"to/tree", "to/tree/sub", "to/tree/sub/run"})
      EXPECT_EQ(ModeOf(name), executable) << name;
    for (const char* const name : {"to/tree/data", "to/tree/odd"})
      EXPECT_EQ(ModeOf(name), plain) << name;
    EXPECT_EQ(Read("to/tree/sub/run"), "tree/sub/run");
    EXPECT_EQ(std::filesystem::read_symlink(Path("to/tree/link").value()), Path("foreign").value());
    EXPECT_TRUE(base::DeletePathRecursively(Path("to/tree")));
  }
}

// Some programs keep a cache for a file, and need a new cache if the file's modification time has
// changed. In an installed bundle, the program may not be allowed to write a new cache. So copies
// must keep the modification times.
TEST_F(CopyDirTest, KeepsTheTimeOfTheLastChange) {
  int64_t seconds = 1'600'000'000;
  const char* const kNames[] = {"tree/data", "tree/link", "tree/sub/run", "tree/sub", "tree"};
  for (const char* const name : kNames) {
    // Each entry gets a second of its own, from 1'600'000'001 to 1'600'000'005, so a time taken
    // from the wrong entry is noticed.
    const timespec times[] = {{}, {++seconds, 123'000'000}};
    ASSERT_EQ(utimensat(AT_FDCWD, Path(name).value().c_str(), times, AT_SYMLINK_NOFOLLOW), 0);
  }
  ASSERT_TRUE(CopyDir(Path("tree"), Path("to"), true));
  for (const std::string name : kNames) {
    struct stat original, copy;
    ASSERT_EQ(base::File::Lstat(Path(name), &original), 0);
    ASSERT_EQ(base::File::Lstat(Path("to/" + name), &copy), 0);
    EXPECT_EQ(copy.st_mtim.tv_sec, original.st_mtim.tv_sec) << name;
    EXPECT_EQ(copy.st_mtim.tv_nsec, original.st_mtim.tv_nsec) << name;
  }
}

TEST_F(CopyDirTest, FollowsNoLinkAtEitherEnd) {
  // In an ordinary lookup, the slash at the end would make the kernel follow the link.
  EXPECT_FALSE(CopyDir(Path("tree/link/"), Path("to"), true));
  ASSERT_TRUE(base::CreateSymbolicLink(Path("foreign"), Path("to/tree")));
  EXPECT_FALSE(CopyDir(Path("tree"), Path("to"), true));
  EXPECT_FALSE(base::PathExists(Path("foreign/data")));
}

TEST_F(CopyDirTest, FailsAtANamedPipeWithoutWaiting) {
  // Nothing ever writes to this pipe, so a plain blocking open for reading would hang the test.
  ASSERT_EQ(mkfifo(Path("tree/sub/pipe").value().c_str(), 0600), 0);
  EXPECT_FALSE(CopyDir(Path("tree"), Path("to"), true));
}

TEST_F(CopyDirTest, CountsAllEntriesAndTheirContentAgainstItsLimit) {
  // The contents of the three files in the tree, one after the other. Each file contains its own
  // path.
  constexpr std::string_view kContent = "tree/sub/runtree/datatree/odd";
  // The five entries are "sub", "run", "data", "odd" and "link"; the top directory itself isn't
  // counted. With 29 bytes of content, the limit is 20480 + 29 = 20509, and one byte less must
  // fail.
  constexpr int64_t kSize = 5 * 4096 + kContent.size();
  const TreeEntry from = TreeEntry::Open(Path("tree")).value();
  const TreeEntry to = TreeEntry::Open(Path("to")).value();
  EXPECT_TRUE(CopyDirAt(from.fd.get(), to.fd.get(), "fits", true, kSize));
  EXPECT_FALSE(CopyDirAt(from.fd.get(), to.fd.get(), "too big", true, kSize - 1));
}

TEST_F(CopyDirTest, EntersNoOtherMount) {
  const testing::SmallDisk disk(Path("tree/disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Write("tree/disk/secret", "");
  // 0600 differs from the 0644 that `SetPermissionsRecursive` would set, so the check below shows
  // whether the mount was entered.
  ASSERT_TRUE(base::SetPosixFilePermissions(Path("tree/disk/secret"), 0600));
  EXPECT_FALSE(CopyDir(Path("tree"), Path("to"), true));
  EXPECT_FALSE(SetPermissionsRecursive(Path("tree")));
  EXPECT_EQ(ModeOf("tree/disk/secret"), 0600);
}

TEST_F(CopyDirTest, SetsPermissionsButNotThroughLinks) {
  EXPECT_TRUE(SetPermissionsRecursive(Path("tree")));
  // A link counts as a success although nothing is changed. The modes of "foreign" below show that
  // it wasn't followed.
  EXPECT_TRUE(SetPermissionsRecursive(Path("tree/link/")));
  for (const char* const name : {"tree", "tree/sub", "tree/sub/run", "tree/odd"})
    EXPECT_EQ(ModeOf(name), 0755) << name;
  EXPECT_EQ(ModeOf("tree/data"), 0644);
  EXPECT_EQ(ModeOf("foreign"), 0700);
  EXPECT_EQ(ModeOf("foreign/secret"), 0600);
  EXPECT_FALSE(SetPermissionsRecursive(Path("missing")));
}

}  // namespace
}  // namespace updater
