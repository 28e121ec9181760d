#include "lumet/updater/privileged_helper/system_setup.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdio.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "base/files/scoped_temp_dir.h"
#include "lumet/updater/bundle/copy_dir.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/privileged_helper/protocol.h"
#include "lumet/updater/privileged_helper/test_bundles.h"
#include "lumet/updater/util/app_id.h"
#include "testing/file_fixture.h"
#include "testing/scoped_dir.h"

namespace updater {
namespace {

namespace fs = std::filesystem;

constexpr uid_t kOtherUser = 1234;

void Make(const fs::path& file, uid_t owner, mode_t mode) {
  testing::WriteFile(file, "content");
  ASSERT_EQ(chown(file.c_str(), owner, owner), 0);
  ASSERT_EQ(chmod(file.c_str(), mode), 0);
}

class SystemSetupTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "Only root changes owners";
    fs::create_directory(temporary);
    setenv("MAC_LUMORA_TMPDIR", temporary.c_str(), 1);
  }
  // Restores the folder for temporary files that was set when this test program started.
  void TearDown() override { setenv("MAC_LUMORA_TMPDIR", usual_temporary.c_str(), 1); }

  // Makes a browser whose updater and `vdadmin` are scripts that append their arguments to the file
  // `calls`.
  TestBrowserBundle NewBrowser() { return NewBrowser(directory / ""); }
  TestBrowserBundle NewBrowser(const fs::path& folder) {
    const TestBrowserBundle browser(folder / ("Browser " + std::to_string(++browsers) + ".app"));
    const std::string script = "printf '[%s]' \"$@\" >> " + calls + "; echo >> " + calls;
    browser.CarryScripts(script, script);
    return browser;
  }

  static int Setup(const std::string& path) {
    return SetupSystemUpdater(base::FilePath(path), kBrowserUser);
  }
  static int HandOver(const fs::path& path) {
    const base::FilePath bundle(path.string());
    return HandOverToRoot(WalkTo(bundle).value(), bundle, kBrowserUser);
  }

  // Returns a folder whose contents only root can move. `directory` isn't such a folder: it lies
  // below /tmp, where everybody may write.
  fs::path RootsFolder() {
    if (!roots.IsValid()) {
      CHECK(roots.CreateUniqueTempDirUnderPath(base::FilePath("/var/lib")));
      fs::permissions(roots.GetPath().value(), fs::perms(0755));
    }
    return roots.GetPath().value();
  }

  const testing::ScopedDir directory;
  const std::string temporary = directory / "temporary";
  const std::string usual_temporary = getenv("MAC_LUMORA_TMPDIR");
  const std::string calls = directory / "calls";
  base::ScopedTempDir roots;
  int browsers = 0;
};

TEST_F(SystemSetupTest, InstallsRegistersAndHandsOver) {
  const TestBrowserBundle browser = NewBrowser(RootsFolder());
  fs::create_symlink("Info.plist", browser.path() / "Contents/link");
  browser.GiveToUser();
  Make(browser.path() / "set-user-id", kBrowserUser, 06777);
  Make(browser.path() / "group's program", kBrowserUser, 0610);
  Make(browser.path() / "root's", 0, 0600);
  Make(browser.path() / "Contents" / kSpareCopyName, 0, 0600);  // As a killed helper leaves it.
  ASSERT_TRUE(testing::LetEverybodyWriteNewFiles(browser.path()));
  fs::permissions(browser.path(), fs::perms(0777));

  ASSERT_EQ(Setup(browser.path()), 0);

  const std::string info = browser.info();
  EXPECT_EQ(testing::ReadFile(calls),
            "[--install][--system][--vmodule=*/components/update_client/*=2,"
            "*/lumet/enterprise_companion/*=2,*/lumet/updater/*=2]\n"
            "[--register][--productid][com.tarvel.browser][--tag-key][VDChannelID][--tag-path][" +
                info + "][--version][1.0][--version-key][VDVersion][--version-path][" + info +
                "][--brand-path][/Library/Tarvel/Tarvel Secure Browser Brand.plist]"
                "[--brand-key][VDBrandID][--xcpath][" +
                browser.path().string() + "][--system-store][--keep-place]\n");
  const std::pair<fs::path, const char*> kEntries[] = {
      {browser.path(), "0 755"},
      {browser.path() / "Contents", "0 755"},
      {browser.path() / "Contents/link", "65534 777"},
      {browser.info(), "0 644"},
      {browser.admin_tool(), "0 755"},
      {browser.path() / "set-user-id", "0 755"},
      {browser.path() / "group's program", "0 755"},
      {browser.path() / "root's", "0 600"},
  };
  for (const auto& [path, expected] : kEntries) EXPECT_EQ(OwnerAndMode(path), expected) << path;
  struct stat status;
  ASSERT_EQ(lstat(browser.info().c_str(), &status), 0);
  EXPECT_EQ(status.st_gid, 0u);
  ASSERT_TRUE(fs::create_directory(browser.path() / "new"));
  EXPECT_EQ(OwnerAndMode(browser.path() / "new"), "0 755");
  EXPECT_TRUE(fs::is_empty(temporary));
}

// If root became the owner of files that the caller can still move, the caller could put them in a
// place where root's programs trust all files that belong to root.
TEST_F(SystemSetupTest, WhatTheCallerCouldMoveStaysTheirs) {
  const fs::path users = RootsFolder() / "users";
  fs::create_directories(users / "roots");
  ASSERT_EQ(chown(users.c_str(), kBrowserUser, kBrowserUser), 0);
  for (const fs::path& folder : {users / "roots", directory.path()}) {
    const TestBrowserBundle browser = NewBrowser(folder);
    browser.GiveToUser();
    EXPECT_EQ(Setup(browser.path()), 0);
    EXPECT_EQ(OwnerAndMode(browser.path()), "65534 755");
    EXPECT_EQ(OwnerAndMode(browser.info()), "65534 644");
  }

  const TestBrowserBundle browser = NewBrowser(RootsFolder());
  const fs::path other_name = users / "Info.plist";
  fs::create_hard_link(browser.info(), other_name);
  browser.GiveToUser();
  const std::string info = testing::ReadFile(browser.info());
  EXPECT_EQ(HandOver(browser.path()), 0);
  EXPECT_EQ(OwnerAndMode(browser.info()), "0 644");
  EXPECT_EQ(OwnerAndMode(other_name), "65534 600");
  EXPECT_EQ(testing::ReadFile(browser.info()), info);
}

// `vdadmin` accepts an empty version for a browser that is registered already. So the helper must
// call `vdadmin` even if the version is empty.
TEST_F(SystemSetupTest, LeavesAnEmptyVersionToTheAdminTool) {
  const TestBrowserBundle browser = NewBrowser();
  browser.WriteInfoFor("a", "");
  browser.GiveToUser();
  EXPECT_EQ(Setup(browser.path()), 0);
  EXPECT_NE(testing::ReadFile(calls).find("[--version][][--version-key]"), std::string::npos);
}

// Moves `entry` to a place outside of the bundle, and leaves a symbolic link to it in the bundle.
void MoveOutOfBundle(const TestBrowserBundle& browser, const fs::path& entry) {
  const fs::path outside = browser.path().string() + " moved";
  fs::rename(entry, outside);
  fs::create_symlink(outside, entry);
}

TEST_F(SystemSetupTest, AFailureEndsItWithOwnersUnchanged) {
  using Browser = const TestBrowserBundle&;
  constexpr struct {
    const char* what;
    void (*spoil)(Browser);
    int result;
    int programs_run = 0;
  } kCases[] = {
      {"no version", [](Browser b) { b.WriteInfo("<key>VDProductID</key><string>a</string>"); },
       -7},
      {"no product", [](Browser b) { b.WriteInfo("<key>VDVersion</key><string>1</string>"); }, -7},
      {"the updater's id", [](Browser b) { b.WriteInfoFor(kUpdaterAppId); }, -7},
      {"the qualification's id", [](Browser b) { b.WriteInfoFor(kQualificationAppId); }, -7},
      {"the legacy id", [](Browser b) { b.WriteInfoFor("COM.TARVEL.VORDELL"); }, -7},
      {"the companion's id", [](Browser b) { b.WriteInfoFor(kCompanionAppId); }, -7},
      {"a helper's id", [](Browser b) { b.WriteInfoFor(kPlatformExperienceHelperAppId); }, -7},
      {"the updater's id before a NUL",
       [](Browser b) { b.WriteInfoFor(std::string(kUpdaterAppId) + '\0' + "x"); }, -7},
      {"linked information", [](Browser b) { MoveOutOfBundle(b, b.info()); }, -7},
      {"linked contents", [](Browser b) { MoveOutOfBundle(b, b.info().parent_path()); }, -7},
      {"linked bundle", [](Browser b) { MoveOutOfBundle(b, b.path()); }, -7},
      {"a pipe for information",
       [](Browser b) {
         fs::remove(b.info());
         mkfifo(b.info().c_str(), 0600);
       },
       -7},
      {"no updater", [](Browser b) { fs::remove_all(b.updater()); }, -5},
      {"linked updater", [](Browser b) { MoveOutOfBundle(b, b.updater()); }, -5},
      {"linked folder", [](Browser b) { MoveOutOfBundle(b, b.updater().parent_path()); }, -5},
      {"a pipe in the updater", [](Browser b) { mkfifo((b.updater() / "pipe").c_str(), 0600); },
       -5},
      {"an updater that would fill the disk",
       [](Browser b) { fs::resize_file(b.admin_tool(), uintmax_t{2} << 30); }, -5},
      {"changed", [](Browser b) { testing::WriteFile(b.admin_tool(), "#!/bin/sh\n"); }, -6},
      {"another team", [](Browser b) { SignAs(b.updater(), "com.tarvel.Vordell", "EVIL"); }, -6},
      {"another program", [](Browser b) { SignAs(b.updater(), "com.tarvel.browser"); }, -6},
      {"no program",
       [](Browser b) {
         fs::remove(b.updater_program());
         SignAs(b.updater(), "com.tarvel.Vordell");
       },
       -1},
      {"no admin tool",
       [](Browser b) {
         fs::remove(b.admin_tool());
         SignAs(b.updater(), "com.tarvel.Vordell.Agent");
       },
       -8, 1},
      {"install fails", [](Browser b) { b.CarryScripts("exit 3", "exit 4"); }, 3},
      {"registration fails", [](Browser b) { b.CarryScripts("exit 0", "exit 4"); }, 4},
  };
  for (const auto& [what, spoil, result, programs_run] : kCases) {
    SCOPED_TRACE(what);
    const TestBrowserBundle browser = NewBrowser();
    spoil(browser);
    browser.GiveToUser();
    EXPECT_EQ(Setup(browser.path()), result);
    EXPECT_EQ(std::ranges::count(testing::ReadFile(calls), '\n'), programs_run);
    EXPECT_TRUE(OwnerAndMode(browser.path() / "Contents").starts_with("65534 "));
    EXPECT_TRUE(fs::is_empty(temporary));
    fs::remove(calls);
  }

  const fs::path good = NewBrowser().path();
  EXPECT_EQ(Setup(fs::relative(good)), kFailedToReadBrowserInfo);
  setenv("MAC_LUMORA_TMPDIR", "/dev/null/none", 1);
  EXPECT_EQ(Setup(good), kFailedToCreateTempDir);
}

TEST_F(SystemSetupTest, WhatIsAnotherUsersIsNotTaken) {
  const TestBrowserBundle browser = NewBrowser(RootsFolder());
  browser.GiveToUser();
  const fs::path secret = RootsFolder() / "secret";
  Make(secret, kOtherUser, 0600);
  fs::create_hard_link(secret, browser.path() / "Contents/secret");

  EXPECT_EQ(HandOver(browser.path()), kFailedToChangeOwner);
  for (const fs::path& name : {secret, browser.path() / "Contents/secret"})
    EXPECT_EQ(OwnerAndMode(name), "1234 600");
}

TEST_F(SystemSetupTest, TakesOnlyTheCallersBundleOrRoots) {
  constexpr struct {
    uid_t owner;
    mode_t mode;
    int result;
    const char* after;
    const char* info_after;
  } kCases[] = {{kBrowserUser, 0777, kSystemSetupSucceeded, "0 755", "0 644"},
                {0, 0755, kSystemSetupSucceeded, "0 755", "0 644"},
                {0, 0775, kSystemSetupSucceeded, "0 775", "65534 644"},
                {0, 01777, kFailedToChangeOwner, "0 1777", "65534 600"},
                {kOtherUser, 0700, kFailedToChangeOwner, "1234 700", "65534 600"}};
  for (const auto& [owner, mode, result, after, info_after] : kCases) {
    SCOPED_TRACE(after);
    const TestBrowserBundle browser = NewBrowser(RootsFolder());
    browser.GiveToUser();
    ASSERT_EQ(chown(browser.path().c_str(), owner, owner), 0);
    fs::permissions(browser.path(), fs::perms(mode));
    EXPECT_EQ(Setup(browser.path()), result);
    EXPECT_EQ(OwnerAndMode(browser.path()), after);
    EXPECT_EQ(OwnerAndMode(browser.info()), info_after);
    EXPECT_EQ(fs::remove(calls), result == 0);
  }
}

TEST_F(SystemSetupTest, RegistersWhereTheBundleReallyLies) {
  const fs::path folder = RootsFolder();
  const TestBrowserBundle browser = NewBrowser(folder / "apps");
  browser.GiveToUser();
  fs::create_symlink("apps", folder / "link");
  fs::create_symlink("link" / browser.path().filename(), folder / "current");
  EXPECT_EQ(Setup(folder / "current"), 0);
  EXPECT_NE(testing::ReadFile(calls).find("[--xcpath][" + browser.path().string() + "]"),
            std::string::npos);

  // A link that belongs to the caller is refused: the caller could make it lead elsewhere later.
  ASSERT_EQ(lchown((folder / "link").c_str(), kBrowserUser, kBrowserUser), 0);
  EXPECT_EQ(Setup(folder / "current"), kFailedToReadBrowserInfo);
}

TEST_F(SystemSetupTest, ChecksTheCopyThatItRuns) {
  const TestBrowserBundle opened = NewBrowser(), in_its_place = NewBrowser();
  testing::WriteFile(opened.admin_tool(), "#!/bin/sh\n");
  EXPECT_EQ(
      InstallUpdaterFromBrowser(TreeEntry::Open(base::FilePath(opened.path().string())).value(),
                                base::FilePath(in_its_place.path().string())),
      kFailedToVerifyUpdater);
  EXPECT_FALSE(fs::exists(calls));
}

TEST_F(SystemSetupTest, AModeThatCannotBeSetIsAFailureOfItsOwn) {
  const fs::path path = directory / "disk";
  const testing::SmallDisk disk(base::FilePath(path.string()));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  const TestBrowserBundle browser(path / "Browser.app");
  browser.CarryScripts("exit 0", "exit 0");
  browser.GiveToUser();
  ASSERT_EQ(mount("", path.c_str(), "", MS_REMOUNT | MS_RDONLY, nullptr), 0);

  // Others could move this bundle, because it lies below /tmp. So its owner isn't changed, and
  // setting its mode is the first step that fails on the read-only disk.
  EXPECT_EQ(Setup(browser.path()), -3);
}

TEST_F(SystemSetupTest, AnotherMountIsNotEntered) {
  const TestBrowserBundle browser = NewBrowser();
  browser.GiveToUser();
  const testing::SmallDisk disk(base::FilePath((browser.path() / "disk").string()));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Make(browser.path() / "disk/file", kBrowserUser, 0600);

  EXPECT_EQ(HandOver(browser.path()), kFailedToChangeOwner);
  EXPECT_EQ(OwnerAndMode(browser.path() / "disk/file"), "65534 600");
}

// While `HandOverToRoot` walks through the bundle, one thread keeps exchanging a folder of the
// bundle with a link to `outside`, and another thread keeps changing the bundle's mode. `outside`
// belongs to the caller, like the bundle. If it belonged to another user, `HandOverToRoot` would
// refuse to change it anyway, and the test would show nothing.
TEST_F(SystemSetupTest, LinksLeadNowhereAndModesHoldWhateverIsDoneDuringTheWalk) {
  const fs::path outside = directory / "outside";
  Make(outside / "file", kBrowserUser, 0600);
  ASSERT_EQ(chown(outside.c_str(), kBrowserUser, kBrowserUser), 0);
  fs::permissions(outside, fs::perms(0700));
  const TestBrowserBundle browser(RootsFolder() / "Browser.app");
  const fs::path link = browser.path() / "link", folder = browser.path() / "folder";
  fs::create_symlink(outside / "file", browser.path() / "link to a file");
  fs::create_symlink(outside, link);
  testing::WriteFile(folder / "file", "content");

  for (int round = 0; round < 300; ++round) {
    browser.GiveToUser();
    const std::jthread exchanger([&](std::stop_token token) {
      while (!token.stop_requested())
        renameat2(AT_FDCWD, link.c_str(), AT_FDCWD, folder.c_str(), RENAME_EXCHANGE);
    });
    const std::jthread caller([&](std::stop_token token) {
      setfsuid(kBrowserUser);  // Changes the user of this thread only.
      while (!token.stop_requested()) chmod(browser.path().c_str(), 0777);
    });
    ASSERT_EQ(HandOver(browser.path()), 0);
    ASSERT_EQ(OwnerAndMode(browser.path()), "0 755");
    ASSERT_EQ(OwnerAndMode(outside), "65534 700");
    ASSERT_EQ(OwnerAndMode(outside / "file"), "65534 600");
  }
}

}  // namespace
}  // namespace updater
