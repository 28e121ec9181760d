#include "base/files/file_util.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "base/files/places.h"
#include "testing/child.h"
#include "testing/file_fixture.h"

namespace base {
namespace {

using FileUtilTest = testing::FileFixture;

int ModeOf(const FilePath& path) {
  int mode = -1;
  EXPECT_TRUE(GetPosixFilePermissions(path, &mode));
  return mode;
}

TEST_F(FileUtilTest, DeletesLinksAndNotWhatTheyPointTo) {
  ASSERT_TRUE(CreateDirectory(Path("kept")));
  Write("kept/file", "x");
  ASSERT_TRUE(CreateDirectory(Path("tree/a/b")));
  Write("tree/a/b/file", "x");
  ASSERT_TRUE(CreateSymbolicLink(Path("kept"), Path("tree/a/link")));
  ASSERT_TRUE(CreateSymbolicLink(Path("kept"), Path("link")));
  ASSERT_TRUE(CreateSymbolicLink(Path("nothing"), Path("tree/broken")));

  EXPECT_FALSE(DeleteFile(Path("tree")));
  EXPECT_TRUE(DeletePathRecursively(Path("tree")));
  EXPECT_FALSE(PathExists(Path("tree")));
  EXPECT_TRUE(DeletePathRecursively(FilePath(Path("link").value() + "/")));
  EXPECT_FALSE(IsLink(Path("link")));
  EXPECT_EQ(Read("kept/file"), "x");
  EXPECT_TRUE(DeleteFile(Path("nothing/at/all")));
}

TEST_F(FileUtilTest, DeletesNothingOutsideATreeThatItsOwnerKeepsChanging) {
  ASSERT_TRUE(CreateDirectory(Path("kept")));
  Write("kept/file", "x");
  const FilePath inside = Path("tree/a"), outside = Path("kept/a"), link = Path("link");
  const auto exchange_with = [&](const FilePath& other) {
    renameat2(AT_FDCWD, inside.value().c_str(), AT_FDCWD, other.value().c_str(), RENAME_EXCHANGE);
  };
  // While "tree" is being deleted, its owner again and again exchanges "tree/a" with a symbolic
  // link to "kept", or with the directory "kept/a". "kept/file" must survive this.
  const std::jthread owner([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      CreateSymbolicLink(Path("kept"), link);
      mkdir(outside.value().c_str(), 0700);
      for (const FilePath* other : {&link, &link, &outside, &outside}) exchange_with(*other);
      rmdir(link.value().c_str());
    }
  });
  for (int round = 0; round < 1000; ++round) {
    CreateDirectory(inside);
    DeletePathRecursively(Path("tree"));
  }
  EXPECT_EQ(Read("kept/file"), "x");
}

TEST_F(FileUtilTest, KeepsDirectoriesAboveWhatCanNotBeDeleted) {
  std::optional<testing::SmallDisk> disk(Path("tree/busy"));
  if (!disk->is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Write("tree/busy/file", "x");
  ASSERT_TRUE(SetPosixFilePermissions(Path("tree/busy"), 0555));
  EXPECT_FALSE(DeletePathRecursively(Path("tree")));
  EXPECT_EQ(Read("tree/busy/file"), "x");
  EXPECT_EQ(ModeOf(Path("tree/busy")), 0555);
  // If the path itself is a mount point, the content of the mounted disk is deleted.
  EXPECT_FALSE(DeletePathRecursively(Path("tree/busy")));
  EXPECT_TRUE(IsDirectoryEmpty(Path("tree/busy")));
  disk.reset();
  EXPECT_TRUE(DeletePathRecursively(Path("tree")));
}

TEST_CHILD(DeleteTree) { return DeletePathRecursively(FilePath(argv[0])) ? 0 : 1; }

TEST_F(FileUtilTest, DeletesWhatItsOwnerHasMadeReadOnly) {
  constexpr uid_t kNobody = 65534;
  const bool is_root = geteuid() == 0;
  ASSERT_TRUE(CreateDirectory(Path("tree/read-only/closed")));
  Write("tree/read-only/file", "x");
  for (const auto& [name, mode] : {std::pair("tree/read-only/closed", 0), {"tree/read-only", 0555}})
    ASSERT_TRUE(SetPosixFilePermissions(Path(name), mode));
  if (is_root) {
    ASSERT_TRUE(SetPosixFilePermissions(Path(""), 0777));
    for (const char* name : {"tree/read-only/closed", "tree/read-only", "tree"})
      ASSERT_EQ(chown(Path(name).value().c_str(), kNobody, kNobody), 0);
  }
  testing::Child::Options options;
  if (is_root) options.uid = kNobody;
  EXPECT_EQ(testing::Child("DeleteTree", {Path("tree").value()}, options).Wait(), 0);
  EXPECT_FALSE(PathExists(Path("tree")));
}

TEST_F(FileUtilTest, CreatesDirectoriesWithTheirParents) {
  File::Error error = File::FILE_OK;
  EXPECT_TRUE(CreateDirectoryAndGetError(Path("a/b/c/"), &error));
  EXPECT_TRUE(CreateDirectoryAndGetError(Path("a/b/c"), &error));
  EXPECT_EQ(ModeOf(Path("a")), 0700);
  EXPECT_EQ(error, File::FILE_OK);
  Write("file", "x");
  EXPECT_FALSE(CreateDirectoryAndGetError(Path("file"), &error));
  EXPECT_EQ(error, File::FILE_ERROR_EXISTS);
  EXPECT_FALSE(CreateDirectoryAndGetError(Path("file/a/b"), &error));
  EXPECT_EQ(error, File::FILE_ERROR_EXISTS);
  EXPECT_FALSE(CreateDirectory(FilePath()));
}

TEST_F(FileUtilTest, TellsWhyItCreatesNoDirectory) {
  ASSERT_TRUE(CreateSymbolicLink(FilePath("nothing"), Path("broken")));
  std::string deep;
  for (int i = 0; i < 100000; ++i) deep += "a/";
  for (const auto create : {&CreateDirectory, &CreateReadableDirectory}) {
    EXPECT_FALSE(create(Path("broken")));
    EXPECT_EQ(errno, EEXIST);
    EXPECT_FALSE(create(Path(deep)));
    EXPECT_EQ(errno, ENAMETOOLONG);
  }
  EXPECT_FALSE(PathExists(Path("a")));
}

TEST_F(FileUtilTest, AnswersQuestionsAboutPaths) {
  Write("file", "four");
  ASSERT_TRUE(CreateDirectory(Path("dir")));
  ASSERT_TRUE(CreateSymbolicLink(FilePath("dir"), Path("link")));
  EXPECT_TRUE(DirectoryExists(Path("link")));
  EXPECT_FALSE(DirectoryExists(Path("file")));
  EXPECT_TRUE(IsLink(Path("link")));
  EXPECT_TRUE(IsDirectoryEmpty(Path("dir")));
  EXPECT_FALSE(IsDirectoryEmpty(Path("")));
  EXPECT_EQ(GetFileSize(Path("file")), 4);
  EXPECT_EQ(GetFileSize(Path("none")), std::nullopt);
  EXPECT_EQ(GetFileSize(FilePath()), std::nullopt);
  File::Info info;
  EXPECT_TRUE(GetFileInfo(Path("link"), &info));
  EXPECT_TRUE(info.is_directory);

  ASSERT_EQ(chmod(Path("file").value().c_str(), 01640), 0);
  EXPECT_TRUE(SetPosixFilePermissions(Path("file"), 07444));
  struct stat stat;
  ASSERT_EQ(File::Stat(Path("file"), &stat), 0);
  EXPECT_EQ(stat.st_mode & 07777, 01444u);
}

TEST_F(FileUtilTest, MakesPathsAbsolute) {
  ASSERT_TRUE(CreateDirectory(Path("dir")));
  ASSERT_TRUE(CreateSymbolicLink(FilePath("dir"), Path("link")));
  EXPECT_EQ(MakeAbsoluteFilePath(Path("link/../link")), MakeAbsoluteFilePath(Path("dir")));
  EXPECT_EQ(MakeAbsoluteFilePath(Path("none")), FilePath());

  FilePath current;
  ASSERT_TRUE(GetCurrentDirectory(&current));
  const struct {
    const char* path;
    std::optional<FilePath> absolute;
  } cases[] = {
      {"/a/./b/../c", FilePath("/a/c")},
      {"/../a/", FilePath("/a")},
      {"//a", FilePath("//a")},
      {"a/../b", current.Append("b")},
      {".", current},
      {"", std::nullopt},
  };
  for (const auto& [path, absolute] : cases)
    EXPECT_EQ(MakeAbsoluteFilePathLexically(FilePath(path)), absolute) << path;
}

TEST_F(FileUtilTest, NamesTemporaryFilesAfterTheProgram) {
  const std::string id = BaseBundleID();
  FilePath path;
  const File file = CreateAndOpenTemporaryFileInDir(Path(""), &path);
  EXPECT_TRUE(file.IsValid());
  EXPECT_TRUE(path.BaseName().value().starts_with("." + id + ".")) << path;
  EXPECT_EQ(ModeOf(path), 0600);
  EXPECT_EQ(fcntl(file.GetPlatformFile(), F_GETFD), FD_CLOEXEC);
  EXPECT_EQ(CreateAndOpenTemporaryFileInDir(Path("none"), &path).error_details(),
            File::FILE_ERROR_NOT_FOUND);

  EXPECT_TRUE(CreateTemporaryDirInDir(Path(""), "prefix", &path));
  EXPECT_TRUE(path.BaseName().value().starts_with("prefix")) << path;
  EXPECT_EQ(ModeOf(path), 0700);

  FilePath temp_dir;
  ASSERT_TRUE(GetTempDir(&temp_dir));
  EXPECT_TRUE(CreateNewTempDirectory("prefix", &path));
  EXPECT_EQ(path.DirName(), temp_dir.StripTrailingSeparators());
  EXPECT_TRUE(path.BaseName().value().starts_with(id + ".prefix.")) << path;
  EXPECT_TRUE(DeleteFile(path));
}

TEST_F(FileUtilTest, OwnsOneTemporaryDirectory) {
  FilePath path;
  {
    ScopedTempDir directory;
    EXPECT_TRUE(directory.CreateUniqueTempDirUnderPath(Path("new/parent")));
    EXPECT_FALSE(directory.CreateUniqueTempDir());
    path = directory.GetPath();
    EXPECT_TRUE(WriteFile(path.Append("file"), "x"));
  }
  EXPECT_FALSE(PathExists(path));
  EXPECT_TRUE(PathExists(Path("new/parent")));
}

TEST_F(FileUtilTest, ReadsWholeFilesUpToALimit) {
  const std::string long_text(200000, 'x');
  Write("f", long_text + "x");
  Write("f", long_text);
  EXPECT_EQ(Read("f"), long_text);
  std::string text = "old";
  EXPECT_FALSE(ReadFileToStringWithMaxSize(Path("f"), &text, 5));
  EXPECT_EQ(text, "xxxxx");
  EXPECT_TRUE(ReadFileToStringWithMaxSize(Path("f"), &text, long_text.size()));
  EXPECT_FALSE(ReadFileToString(Path("none"), &text));
  EXPECT_EQ(text, "");
  EXPECT_FALSE(ReadFileToString(Path(""), nullptr));
  ASSERT_TRUE(CreateDirectory(Path("a")));
  EXPECT_FALSE(ReadFileToString(Path("a/../f"), nullptr));
  EXPECT_FALSE(ReadRegularFileToString(Path("a/../f"), &text, long_text.size()));
  ASSERT_EQ(mkfifo(Path("pipe").value().c_str(), 0600), 0);
  EXPECT_FALSE(ReadRegularFileToString(Path("pipe"), &text, long_text.size()));
  EXPECT_TRUE(ReadRegularFileToString(Path("f"), &text, long_text.size()));
  EXPECT_EQ(text, long_text);
  // Files in /proc report a length of 0.
  EXPECT_TRUE(ReadFileToString(FilePath("/proc/self/maps"), &text));
  EXPECT_TRUE(text.ends_with('\n'));
  EXPECT_FALSE(WriteFile(FilePath("/dev/full"), "x"));
}

}  // namespace
}  // namespace base
