#include "base/files/places.h"

#include <gnu/libc-version.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/path_service.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/silent_disk.h"

namespace base {
namespace {

using PlacesTest = testing::FileFixture;

// Returns 0 if `GetTempDir` returns a directory below the root argv[0] that nobody else can enter,
// also after another user has changed or replaced that directory.
TEST_CHILD(TempDirBelowMachineRoot) {
  umask(077);
  const FilePath root(argv[0]);
  SetMachineRootForTests(root);
  unsetenv("MAC_LUMORA_TMPDIR");
  FilePath path;
  struct stat info;
  int mode = 0;
  const auto is_private = [&] {
    return GetTempDir(&path) && File::Lstat(path, &info) == 0 && (info.st_mode & 0777) == 0700;
  };
  const bool works = is_private() && is_private() &&
                     path == root.Append("Library/Caches/com.tarvel.TemporaryItems") &&
                     GetPosixFilePermissions(root.Append("Library"), &mode) && mode == 0755;
  const auto is_mended = [&](mode_t changed) {
    return chmod(path.value().c_str(), changed) == 0 && is_private();
  };
  // A directory that belongs to another user must be replaced, since that user could read what is
  // put into it.
  const auto makes_room = [&] {
    return lchown(path.value().c_str(), 1, 1) == 0 && is_private() && info.st_uid == 0;
  };
  const auto put_link = [&] {
    return rmdir(path.value().c_str()) == 0 && symlink("/", path.value().c_str()) == 0;
  };
  const auto put_mount = [&] {
    return mount("none", path.value().c_str(), "tmpfs", 0, "") != 0 || makes_room();
  };
  using Requests = testing::SilentDisk::Requests;
  const auto serve = [&](Requests requests) {
    const FilePath place = path;
    const testing::SilentDisk disk(place, requests);
    return !disk.is_mounted() || (is_private() && path == place);
  };
  // On an overlay file system, a directory of the lower file system can't be renamed.
  const auto put_overlay = [&] {
    const FilePath caches = path.DirName(), upper = root.Append("upper"),
                   work = root.Append("work");
    const std::string options =
        "lowerdir=" + caches.value() + ",upperdir=" + upper.value() + ",workdir=" + work.value();
    if (lchown(path.value().c_str(), 1, 1) != 0 || !CreateDirectory(upper) ||
        !CreateDirectory(work) ||
        mount("overlay", caches.value().c_str(), "overlay", 0, options.c_str()) != 0) {
      return true;
    }
    const bool is_roots = is_private() && info.st_uid == 0 && is_private();
    return umount2(caches.value().c_str(), MNT_DETACH) == 0 && is_roots;
  };
  return works && is_mended(0775) && is_mended(0500) && makes_room() && put_mount() &&
                 serve(Requests::kAllButClosing) && serve(Requests::kIgnored) && put_link() &&
                 is_private() && put_overlay()
             ? 0
             : 1;
}

TEST_CHILD(TempDirOfUserWithoutHome) {
  unsetenv("MAC_LUMORA_TMPDIR");
  setenv("HOME", "/tmp", 1);
  FilePath path;
  return !GetTempDir(&path) && GetHomeDir() != FilePath("/tmp") ? 0 : 1;
}

TEST_F(PlacesTest, KeepTemporaryFilesPrivate) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root uses the machine's directories.";
  EXPECT_EQ(testing::Child("TempDirBelowMachineRoot", {Path("").value()}).Wait(), 0);
  constexpr uid_t kNobody = 65534;
  EXPECT_EQ(testing::Child("TempDirOfUserWithoutHome", {}, {.uid = kNobody}).Wait(), 0);
}

TEST_F(PlacesTest, AreBelowTwoRoots) {
  EXPECT_EQ(GetLocalDirectory(StandardDirectory::kApplicationSupport),
            FilePath("/Library/Application Support"));
  EXPECT_EQ(GetUserDirectory(StandardDirectory::kCaches), GetHomeDir().Append("Library/Caches"));
}

TEST_CHILD(HomeBelowMachineRoot) {
  const FilePath home = GetHomeDir();
  SetMachineRootForTests(FilePath("/root of tests"));
  return GetHomeDir().value() == "/root of tests" + home.value() ? 0 : 1;
}

TEST_F(PlacesTest, MoveWithTheMachineRoot) {
  EXPECT_EQ(testing::Child("HomeBelowMachineRoot").Wait(), 0);
}

TEST_CHILD(PrintBundle) {
  return MainBundlePath() == FilePath(argv[0]) && IsRunningFromBundle() == (argv[1] == "bundle")
             ? 0
             : 1;
}

TEST_F(PlacesTest, KnowTheBundleOfTheProgram) {
  constexpr struct {
    const char* program;
    const char* bundle;
    const char* kind;
  } kCases[] = {{"X.app/Contents/MacOS/X", "X.app", "bundle"},
                {"X.app/Contents/Helpers/X", "X.app/Contents/Helpers", "none"},
                {"bin/X", "bin", "none"}};
  for (const auto& [program, bundle, kind] : kCases) {
    ASSERT_TRUE(CreateDirectory(Path(program).DirName()));
    ASSERT_TRUE(CopyFile(GetExecutablePath(), Path(program)));
    ASSERT_TRUE(SetPosixFilePermissions(Path(program), 0700));
    const std::string command = Path(program).value() + " --test-child=PrintBundle " +
                                MakeAbsoluteFilePath(Path(bundle)).value() + " " + kind;
    EXPECT_EQ(system(command.c_str()), 0) << program;
  }
}

TEST(PathServiceTest, FindsPlacesByNumber) {
  FilePath program, path("unchanged");
  ASSERT_TRUE(PathService::Get(FILE_EXE, &program));
  EXPECT_EQ(program, MakeAbsoluteFilePath(FilePath("/proc/self/exe")));
  EXPECT_FALSE(PathService::Get(0, &path));
  EXPECT_EQ(path, FilePath("unchanged"));
  for (const int key : {DIR_EXE, DIR_MODULE, DIR_ASSETS}) {
    EXPECT_TRUE(PathService::Get(key, &path));
    EXPECT_EQ(path, program.DirName()) << key;
  }
  EXPECT_TRUE(PathService::Get(DIR_HOME, &path));
  EXPECT_EQ(path, GetHomeDir());

  FilePath before;
  ASSERT_TRUE(PathService::Get(DIR_CURRENT, &before));
  ASSERT_EQ(chdir("/"), 0);
  EXPECT_TRUE(PathService::Get(DIR_CURRENT, &path));
  EXPECT_EQ(path, FilePath("/"));
  ASSERT_EQ(chdir(before.value().c_str()), 0);
}

TEST(ModulePathTest, NamesTheFileThatHoldsAnAddress) {
  FilePath path;
  ASSERT_TRUE(GetModulePathForAddress(&path, "a constant of this program"));
  EXPECT_EQ(path, GetExecutablePath());
  ASSERT_TRUE(GetModulePathForAddress(&path, gnu_get_libc_version()));
  EXPECT_EQ(path.BaseName().value(), "libc.so.6");
  EXPECT_FALSE(GetModulePathForAddress(&path, &path));
}

}  // namespace
}  // namespace base
