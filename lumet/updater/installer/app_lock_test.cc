#include "lumet/updater/installer/app_lock.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <vector>

#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/callback_helpers.h"
#include "lumet/updater/installer/application_installer.h"
#include "lumet/updater/util/paths.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

using testing::Eventually;

UpdaterScope Scope() { return geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser; }

std::unique_ptr<AppLock> TryTake(std::string_view app_id) {
  return AppLock::TryTake(Scope(), app_id);
}

InstallerRunResult RunScriptIn(const base::FilePath& directory) {
  return RunApplicationInstaller({.scope = Scope(),
                                  .app_id = "notes",
                                  .existence_checker_path = directory,
                                  .lock = TryTake("notes")},
                                 directory, "", std::nullopt, false, kInstallerTimeout,
                                 base::DoNothing());
}

// A background process that installs the application "notes". argv[0] is the root directory of the
// test's machine, and argv[1] the directory with the installer's script.
TEST_CHILD(Server) {
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  RunScriptIn(base::FilePath(argv[1]));
  return 0;
}

class AppLockTest : public testing::FileFixture {
 protected:
  AppLockTest() {
    base::SetMachineRootForTests(Path(""));
    CreateInstallDirectory(Scope());
  }

  void SetScript(const std::string& commands) {
    ASSERT_TRUE(base::CreateDirectory(Path("source")));
    Write("source/.install", "#!/bin/sh\n" + commands + "\n");
    ASSERT_TRUE(base::SetPosixFilePermissions(Path("source/.install"), 0700));
  }

  // Waits until the script has written its process ID to the file "pid", and returns the ID.
  pid_t WaitForScript() {
    std::string text;
    CHECK(Eventually(
        [&] { return base::ReadFileToString(Path("pid"), &text) && text.ends_with('\n'); }));
    return std::stoi(text);
  }

  base::FilePath Folder() { return *GetAppLocksDirectory(Scope()); }
};

TEST_F(AppLockTest, IsForOneAtATimeHoweverTheApplicationIsSpelt) {
  const std::string longest(256, 'n');
  for (const std::string& id : {std::string("notes"), longest}) {
    std::unique_ptr<AppLock> lock = TryTake(id);
    ASSERT_TRUE(lock && lock->descriptor() >= 0);
    std::string capitals = id;
    capitals[0] = 'N';
    EXPECT_FALSE(TryTake(capitals));
    EXPECT_TRUE(TryTake(id.substr(1)));
    lock = nullptr;
    EXPECT_TRUE(TryTake(capitals));
  }
  EXPECT_TRUE(base::IsDirectoryEmpty(Folder()));
}

TEST_F(AppLockTest, LastsAsLongAsTheScriptOfAKilledServer) {
  SetScript("sleep 600 & echo $$ > '" + Path("pid").value() + "'; wait");
  testing::Child server("Server", {Path("").value(), Path("source").value()});
  const pid_t script = WaitForScript();
  server.Kill();
  server.Wait();
  EXPECT_FALSE(TryTake("notes"));
  kill(script, SIGKILL);
  // The script has started another process, which still holds the lock.
  usleep(50'000);
  EXPECT_FALSE(TryTake("notes"));
  kill(-script, SIGKILL);
  EXPECT_TRUE(Eventually([] { return TryTake("notes"); }));
}

// An installer of root can start a program as another user, for example to ask a running
// application to quit. That program inherits the descriptor of the lock's second file, and can
// unlock this file. The application must stay locked.
TEST_F(AppLockTest, IsNotEndedByAProgramOfTheInstaller) {
  SetScript("flock --unlock 63; echo $$ > '" + Path("pid").value() + "'; exec sleep 600");
  testing::Child server("Server", {Path("").value(), Path("source").value()});
  const pid_t script = WaitForScript();
  EXPECT_FALSE(TryTake("notes"));
  kill(script, SIGKILL);
  EXPECT_EQ(server.Wait(), 0);
  EXPECT_TRUE(TryTake("notes"));
}

TEST_F(AppLockTest, IsNotThatOfWhatAnInstallerLeavesRunning) {
  SetScript("sleep 600 & echo $! > '" + Path("pid").value() + "'");
  ASSERT_FALSE(RunScriptIn(Path("source")).error.is_error());
  const pid_t left = WaitForScript();
  // The process that is left running may belong to a user who wants to prevent all updates. It can
  // lock the inherited file again, but this must not keep other installers waiting.
  const std::string inherited = "/proc/" + std::to_string(left) + "/fd/63";
  const base::ScopedFD file(open(inherited.c_str(), O_RDWR | O_CLOEXEC));
  ASSERT_EQ(flock(file.get(), LOCK_EX | LOCK_NB), 0);
  EXPECT_TRUE(TryTake("notes"));
  kill(left, SIGKILL);
}

TEST_F(AppLockTest, EndsWhenNoInstallerCanStillBeAtWork) {
  const std::unique_ptr<AppLock> left_behind = TryTake("notes");
  const auto set_age = [&](time_t seconds, bool is_asleep = false) {
    const timespec time = {::time(nullptr) - seconds, 0};
    const timespec times[] = {is_asleep ? timespec{0, UTIME_OMIT} : time, time};
    base::FileEnumerator(Folder(), false, base::FileEnumerator::NAMES_ONLY)
        .ForEach([&](const base::FilePath& file) {
          ASSERT_EQ(utimensat(AT_FDCWD, file.value().c_str(), times, 0), 0);
        });
  };
  // Another user's program that inherits the descriptor from root must not be able to write to the
  // file. Otherwise it could update the file's timestamp, and the lock would never become too old.
  EXPECT_TRUE(geteuid() != 0 || write(left_behind->descriptor(), "", 1) == -1);
  set_age(48 * 60 * 60, /*is_asleep=*/true);
  EXPECT_FALSE(TryTake("notes"));
  set_age(16 * 60);
  EXPECT_FALSE(TryTake("notes"));
  set_age(31 * 60);
  std::unique_ptr<AppLock> next = TryTake("notes");
  EXPECT_TRUE(next);
  EXPECT_FALSE(TryTake("notes"));

  // A killed background process may have left lock files behind long ago. `TryTake` then uses these
  // files again, and gives them new timestamps.
  std::vector<base::FilePath> files;
  base::FileEnumerator(Folder(), false, base::FileEnumerator::NAMES_ONLY)
      .ForEach([&](const base::FilePath& file) { files.push_back(file); });
  next = nullptr;
  for (const base::FilePath& file : files) ASSERT_TRUE(base::WriteFile(file, ""));
  set_age(31 * 60);
  next = TryTake("notes");
  EXPECT_FALSE(TryTake("notes"));
}

TEST_F(AppLockTest, IsOutOfOthersReach) {
  const std::unique_ptr<AppLock> lock = TryTake("notes");
  int files = 0;
  base::FileEnumerator(Folder(), false, base::FileEnumerator::NAMES_ONLY)
      .ForEach([&](const base::FilePath& file) {
        int mode = 0;
        EXPECT_TRUE(base::GetPosixFilePermissions(file, &mode));
        EXPECT_EQ(mode, 0600);  // Every process that can open the file can lock it.
        ++files;
      });
  EXPECT_EQ(files, 2);
  // The lock files must be outside of "Library". Administrators may replace that folder while an
  // installer runs, for example when they restore a backup.
  if (geteuid() == 0) {
    ASSERT_TRUE(base::DeletePathRecursively(*GetLibraryDirectory(Scope())));
    EXPECT_FALSE(TryTake("notes"));
  }

  // Applications can be updated even if the folder for the lock files can't be created.
  ASSERT_TRUE(base::DeletePathRecursively(Folder()) && base::WriteFile(Folder(), ""));
  EXPECT_TRUE(TryTake("paint"));
}

TEST_F(AppLockTest, BringsNoUninstalledUpdaterBack) {
  const base::FilePath directory = *GetInstallDirectory(UpdaterScope::kUser);
  ASSERT_TRUE(base::DeletePathRecursively(directory));
  EXPECT_TRUE(AppLock::TryTake(UpdaterScope::kUser, "notes"));
  EXPECT_FALSE(base::PathExists(directory));
}

}  // namespace
}  // namespace updater
