/*
 * Tests moving and copying with real files, links and permissions. The move tests build a tree in
 * memory and move it to the disk. There `rename` fails with EXDEV, so `Move` has to copy the tree
 * into a staging directory, rename the copy and then delete the original. The tests then look at
 * both ends for lost attributes, a lost source or remains of the staging directory. Child
 * processes do what has to happen as an ordinary user.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <set>

#include "base/files/file_enumerator.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/flush_watcher.h"

namespace base {
namespace {

// Gives each test directories on two file systems: `Path("")` on the disk, and `Memory("")` in
// memory.
class MoveTest : public testing::FileFixture {
 protected:
  void SetUp() override {
    // On a single file system `rename` would succeed, and the copying that these tests are about
    // would never run.
    if (!memory_.CreateUniqueTempDirUnderPath(FilePath("/dev/shm")) ||
        DeviceOf(memory_.GetPath()) == DeviceOf(Path("")))
      GTEST_SKIP() << "There is only one file system.";
    ASSERT_TRUE(CreateDirectory(Memory("tree/sub")));
    ASSERT_TRUE(WriteFile(Memory("tree/sub/file"), "content"));
    ASSERT_TRUE(SetPosixFilePermissions(Memory("tree/sub/file"), 0751));
    ASSERT_TRUE(CreateSymbolicLink(FilePath("sub/file"), Memory("tree/link")));
    ASSERT_TRUE(CreateSymbolicLink(FilePath("/nothing"), Memory("tree/broken")));
  }

  FilePath Memory(std::string_view name) const { return memory_.GetPath().Append(name); }

  static dev_t DeviceOf(const FilePath& path) {
    struct stat info = {};
    EXPECT_EQ(File::Stat(path, &info), 0);
    return info.st_dev;
  }

  // Finds unexpected entries, such as a forgotten staging directory, but doesn't notice when one
  // of `names` is missing.
  void ExpectNothingElseIn(const FilePath& directory, const std::set<std::string>& names) {
    FileEnumerator entries(directory, false, FileEnumerator::NAMES_ONLY);
    entries.ForEach([&](const FilePath& path) {
      EXPECT_TRUE(names.contains(path.BaseName().value())) << path;
    });
  }

 private:
  ScopedTempDir memory_;
};

TEST_F(MoveTest, TakesTreesToOtherFileSystemsWhole) {
  struct stat before, after;
  ASSERT_EQ(File::Stat(Memory("tree/sub/file"), &before), 0);
  ASSERT_TRUE(CreateDirectory(Path("tree")));  // Is replaced, since it is empty.
  ASSERT_TRUE(Move(Memory("tree"), Path("tree")));
  EXPECT_FALSE(PathExists(Memory("tree")));
  EXPECT_EQ(Read("tree/link"), "content");
  EXPECT_TRUE(IsLink(Path("tree/link")));
  EXPECT_TRUE(IsLink(Path("tree/broken")));
  ASSERT_EQ(File::Stat(Path("tree/sub/file"), &after), 0);
  EXPECT_EQ(after.st_mode, before.st_mode);
  EXPECT_EQ(after.st_mtim.tv_sec, before.st_mtim.tv_sec);
  ExpectNothingElseIn(Path(""), {"tree"});
}

TEST_F(MoveTest, ReplacesOnlyItsLike) {
  Write("file", "old");
  ASSERT_TRUE(CreateDirectory(Path("full")));
  Write("full/file", "old");
  // `full` isn't empty, so this fails only at the final rename, after the tree was copied. The
  // next call fails before any copying, since a directory can't replace a file.
  EXPECT_FALSE(Move(Memory("tree"), Path("full")));
  EXPECT_FALSE(Move(Memory("tree"), Path("file")));
  ASSERT_TRUE(CreateSymbolicLink(FilePath("full"), Path("way")));
  // `rename` doesn't follow `way`, a link to a directory, and would replace the link itself, so
  // `Move` has to refuse first.
  for (const char* directory : {"full", "way"})
    EXPECT_FALSE(Move(Memory("tree/sub/file"), Path(directory)));
  EXPECT_FALSE(Move(Memory("none"), Path("file")));
  EXPECT_FALSE(Move(Memory("none"), Path("new")));
  EXPECT_FALSE(Move(Memory("tree/../tree"), Path("new")));
  EXPECT_TRUE(PathExists(Memory("tree/sub/file")));
  EXPECT_TRUE(IsLink(Path("way")));
  ExpectNothingElseIn(Path(""), {"file", "full", "way"});
  ExpectNothingElseIn(Path("full"), {"file"});
  EXPECT_EQ(Read("file") + Read("full/file"), "oldold");

  EXPECT_TRUE(Move(Memory("tree/sub/file"), Path("file")));
  EXPECT_TRUE(Move(Path("file"), Path("full/file")));
  EXPECT_EQ(Read("full/file"), "content");
}

TEST_F(MoveTest, KeepsTheSourceWhenSomethingCanNotBeCopied) {
  // `CopyExactly` refuses a pipe. What it copied before that lies in the staging directory and is
  // deleted with it.
  ASSERT_EQ(mkfifo(Memory("tree/pipe").value().c_str(), 0600), 0);
  EXPECT_FALSE(Move(Memory("tree"), Path("tree")));
  EXPECT_TRUE(PathExists(Memory("tree/sub/file")));
  ExpectNothingElseIn(Path(""), {});
}

TEST_F(MoveTest, KeepsTheSourceWhenThereIsNoSpace) {
  const testing::SmallDisk disk(Path("small"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  ASSERT_TRUE(WriteFile(Memory("tree/large"), std::string(100000, 'x')));
  EXPECT_FALSE(Move(Memory("tree"), Path("small/tree")));
  EXPECT_EQ(GetFileSize(Memory("tree/large")), 100000);
  EXPECT_TRUE(IsDirectoryEmpty(Path("small")));
  EXPECT_FALSE(CopyFile(Memory("tree/large"), Path("small/copy")));
}

TEST_F(MoveTest, KeepsOwnersWithTheirRights) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  const FilePath file = Memory("tree/sub/file");
  ASSERT_EQ(chown(file.value().c_str(), 1234, 1234), 0);
  // Has to come after `chown`, which clears the set-user-ID bit of an executable file on Linux.
  ASSERT_EQ(chmod(file.value().c_str(), 04755), 0);
  ASSERT_TRUE(Move(file, Path("file")));
  struct stat info;
  ASSERT_EQ(File::Stat(Path("file"), &info), 0);
  EXPECT_EQ(info.st_uid, 1234u);
  EXPECT_EQ(info.st_mode & 07777, 04755u);
}

TEST_F(MoveTest, FlushesTheWholeCopyWhileTheOriginalIsStillThere) {
  std::set<std::string> flushed;
  const testing::FlushWatcher watcher([&](const std::string& path) {
    // Records a flush only if the original still exists, so a flush that comes too late is missing
    // from the set as well.
    if (PathExists(Memory("tree/sub/file"))) flushed.insert(FilePath(path).BaseName().value());
    return true;
  });
  ASSERT_TRUE(Move(Memory("tree"), Path("tree")));
  // The tree is called "copy" while it lies in the staging directory. The last name is that of the
  // target's parent, which is flushed after the rename.
  EXPECT_EQ(flushed, (std::set<std::string>{"file", "sub", "copy", Path("").BaseName().value()}));
}

TEST_CHILD(Move) { return Move(FilePath(argv[0]), FilePath(argv[1])) ? 0 : 1; }

TEST_F(MoveTest, GivesAnOrdinaryUserNoRightsOfOthersAndLeavesThemNoRemains) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can be several users.";
  for (const FilePath& open : {Path(""), Memory(""), Memory("tree")})
    ASSERT_TRUE(SetPosixFilePermissions(open, 0777));
  // The copy of `sub` gets mode 0555 too, so cleaning up after the failed move means emptying a
  // directory that its owner can't write to.
  ASSERT_TRUE(SetPosixFilePermissions(Memory("tree/sub"), 0555));
  ASSERT_EQ(chmod(Memory("tree/sub/file").value().c_str(), 04755), 0);
  const auto move_to = [&](const char* name) {
    return testing::Child("Move", {Memory("tree").value(), Path(name).value()}, {.uid = 65534})
        .Wait();
  };

  ASSERT_TRUE(CreateReadableDirectory(Path("full/inner")));
  EXPECT_EQ(move_to("full"), 1);
  ExpectNothingElseIn(Path(""), {"full"});

  // Succeeds although the user can't delete `sub/file` from root's directory: the result of `Move`
  // doesn't depend on deleting the original.
  EXPECT_EQ(move_to("tree"), 0);
  struct stat info;
  ASSERT_EQ(File::Stat(Path("tree/sub/file"), &info), 0);
  // An ordinary user can't give the copy to root, so `CopyAttributes` keeps only 04755 & 0777 =
  // 0755.
  EXPECT_EQ(info.st_mode & 07777, 0755u);
}

using CopyTest = testing::FileFixture;

TEST_F(CopyTest, LeavesAFileAloneThatIsItsOwnCopy) {
  Write("f", "content");
  ASSERT_TRUE(CreateSymbolicLink(FilePath("f"), Path("link")));
  // `link` leads to `f` itself. `CopyOpenFile` compares device and inode before it truncates the
  // target, or the content would be lost.
  EXPECT_TRUE(CopyFile(Path("f"), Path("link")));
  EXPECT_EQ(Read("f"), "content");
  Write("longer", "longer content");
  // Without the truncation, the 7 new bytes would leave the old tail, giving "contentcontent".
  EXPECT_TRUE(CopyFile(Path("f"), Path("longer")));
  EXPECT_EQ(Read("longer"), "content");
  EXPECT_FALSE(CopyFile(Path("none"), Path("f")));
  EXPECT_FALSE(CopyFile(Path(""), Path("f")));
  EXPECT_EQ(Read("f"), "content");
  EXPECT_FALSE(CopyFile(Path("f"), Path("none/f")));
}

TEST_F(CopyTest, CopiesDirectoriesButNeverIntoThemselves) {
  ASSERT_TRUE(CreateDirectory(Path("a/sub")));
  Write("a/f", "1");
  Write("a/sub/f", "2");
  ASSERT_TRUE(CreateSymbolicLink(FilePath("f"), Path("a/link")));
  EXPECT_TRUE(CopyDirectory(Path("a"), Path("flat"), /*recursive=*/false));
  EXPECT_FALSE(PathExists(Path("flat/sub")));
  EXPECT_FALSE(IsLink(Path("flat/link")));
  EXPECT_TRUE(CopyDirectory(Path("a"), Path("new"), /*recursive=*/true));
  EXPECT_TRUE(CopyDirectory(Path("a"), Path("new"), /*recursive=*/true));
  EXPECT_EQ(Read("new/f") + Read("new/sub/f") + Read("new/a/f") + Read("new/a/sub/f"), "1212");
  // The target doesn't exist, so its parent `a/sub` is compared with the source, and it lies
  // inside `a`.
  EXPECT_FALSE(CopyDirectory(Path("a"), Path("a/sub/copy"), /*recursive=*/true));
  EXPECT_FALSE(CopyDirectory(Path("a"), Path("a"), /*recursive=*/true));

  ASSERT_TRUE(CreateSymbolicLink(Path("a"), Path("alias")));
  EXPECT_TRUE(CopyDirectory(Path("alias"), Path("new/../flat"), /*recursive=*/true));
  EXPECT_TRUE(CopyDirectory(Path("a/sub/.."), Path("flat"), /*recursive=*/true));
  EXPECT_EQ(Read("flat/alias/sub/f") + Read("flat/a/f"), "21");

  EXPECT_TRUE(DoCopyDirectory(Path("a"), Path("only"), true, /*open_exclusive=*/true));
  // Not recursive, because a recursive copy would go to `only/a`, which doesn't exist yet, and
  // succeed.
  EXPECT_FALSE(DoCopyDirectory(Path("a"), Path("only"), false, /*open_exclusive=*/true));
  EXPECT_FALSE(DoCopyDirectory(Path("a/sub/f"), Path("only/f"), false, /*open_exclusive=*/true));
  ASSERT_TRUE(CreateDirectory(Path("empty")));
  EXPECT_FALSE(DoCopyDirectory(Path("a"), Path("empty"), false, /*open_exclusive=*/true));
  EXPECT_EQ(Read("only/f"), "1");
}

TEST_CHILD(CopyTree) { return CopyDirectory(FilePath(argv[0]), FilePath(argv[1]), true) ? 0 : 1; }

TEST_F(CopyTest, FailsWhenItCannotSeeIntoADirectory) {
  ASSERT_TRUE(CreateReadableDirectory(Path("a/sub/inner")));
  ASSERT_TRUE(SetPosixFilePermissions(Path(""), 0777));
  // Mode bits don't hold root back, so root hands the work to user 65534.
  testing::Child::Options options;
  if (geteuid() == 0) options.uid = 65534;
  // With mode 0111 the directory can't be listed. With 0444 its entries can't be accessed. Only
  // with 0755 can it be copied.
  for (const auto& [mode, exit_code] : {std::pair(0111, 1), {0444, 1}, {0755, 0}}) {
    ASSERT_TRUE(SetPosixFilePermissions(Path("a/sub"), mode));
    // From the second round on `copy` exists, and the tree goes to `copy/a`. Directories left by
    // an earlier round do no harm, since `CopyItem` accepts them unless `exclusive` is set.
    testing::Child child("CopyTree", {Path("a").value(), Path("copy").value()}, options);
    EXPECT_EQ(child.Wait(), exit_code) << std::oct << mode;
  }
  Write("file", "has nothing to list");
  EXPECT_TRUE(CopyDirectory(Path("file"), Path("second"), /*recursive=*/true));
}

}  // namespace
}  // namespace base
