/*
 * Runs real shell scripts and copies small bundles below the fixture's directory, and judges the
 * installer by its result, its progress values, the files in "apps" and what the scripts have
 * appended to "log". `Run` calls `RunApplicationInstaller` directly, while `Install` goes through
 * the `Installer` class with a lock that is granted at once. Both read `app_`, so a test changes
 * it before the call. The log is kept between runs until a test empties it, so later runs add to
 * earlier output. Tests that need a special disk skip themselves where mounting is forbidden.
 */
#include "lumet/updater/installer/installer.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/process/launch.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"
#include "testing/flush_watcher.h"
#include "testing/output.h"
#include "testing/silent_disk.h"

// Atomic because a test changes it while another thread, which copies the bundle, waits for it in
// `mkdirat`.
static std::atomic<bool> g_is_disk_stopped = false;

// Replaces the C function `mkdirat`, to simulate a disk that stops responding. While
// `g_is_disk_stopped` is true, blocks if the new directory is called "bundle". The updater creates
// this directory when it begins to copy a bundle.
extern "C" int mkdirat(int parent, const char* name, mode_t mode) noexcept {
  // `wait(true)` returns at once while the flag is false. A blocked call goes on after the flag
  // has been cleared and `notify_all` has been called.
  if (name == std::string_view("bundle")) g_is_disk_stopped.wait(true);
  // Makes the system call directly, because a call of `mkdirat` would end up in this function
  // again.
  return static_cast<int>(syscall(SYS_mkdirat, parent, name, mode));
}

namespace updater {
namespace {

using testing::ElementsAre;
using testing::Eventually;
using testing::LinesOf;
using update_client::InstallParams;

const InstallerRunResult kSuccess;

// `extra` is the script's exit code if that is what failed, such as 42. The tests below show the
// negative values: -1 for a script ended by a signal, -2 for a time-out, -3 for an installer that
// can't be used, -4 for a broken disk image, -5 for an unsuitable bundle or destination, -6 for a
// full disk and -7 for a failed flush.
InstallerRunResult Failure(int extra) {
  return {{update_client::ErrorCategory::kInstall, 74103, extra}};
}

// The package has been unpacked to "source", and the application is installed at "apps/A.app".
class InstallerTest : public testing::FileFixture {
 protected:
  // There are two servers so that a test can check that scripts get the first one.
  static void SetUpTestSuite() {
    SetExternalConstantsForTests(
        {.update_server_urls = {GURL("https://first.test/"), GURL("https://second.test/")}});
  }

  InstallerTest() {
    base::SetMachineRootForTests(Path(""));
    // This scope follows the rights of the test process, whereas `app_` starts with the system
    // scope in either case.
    EXPECT_TRUE(
        CreateInstallDirectory(geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser));
    Reset();
  }

  // Also separates the cases within one test. It doesn't restore `app_`.
  void Reset() {
    for (const char* const name : {"source", "apps"})
      EXPECT_TRUE(base::DeletePathRecursively(Path(name)) && base::CreateDirectory(Path(name)));
    Write("log", "");
    progress_.clear();
  }

  // Adds a script that runs `commands` and appends its output to the file "log".
  void AddScript(const std::string& name, const std::string& commands) {
    // Redirects just the standard output. The error output still goes to the file that the updater
    // has opened for it, which some tests rely on. The path of the log is absolute because scripts
    // run in the directory of the package.
    Write("source/" + name, "#!/bin/sh\nexec >> '" + Path("log").value() + "'\n" + commands);
    EXPECT_TRUE(base::SetPosixFilePermissions(Path("source/" + name), 0700));
  }

  // The text "new" shows which bundle is in place. The mode 0600 is as narrow as that of files
  // from the update client, so tests can see whether the installer has widened it.
  void AddBundle(const std::string& name) {
    EXPECT_TRUE(base::CreateDirectory(Path("source/" + name)));
    Write("source/" + name + "/version", "new");
    EXPECT_TRUE(base::SetPosixFilePermissions(Path("source/" + name + "/version"), 0600));
  }

  // `path` can name the whole package, one script or bundle in it, or a disk image. `Unretained`
  // is enough because the installer reports its progress to a member of the fixture.
  InstallerRunResult Run(std::string_view path = "source",
                         base::TimeDelta timeout = kInstallerTimeout) {
    return RunApplicationInstaller(
        app_, Path(path), "", std::nullopt, false, timeout,
        base::BindRepeating([](std::vector<int>* all, int32_t percent) { all->push_back(percent); },
                            base::Unretained(&progress_)));
  }

  InstallerRunResult Install(std::optional<InstallParams> params, std::string client_data = "") {
    // No test expects 1000, so a callback that never runs makes the test fail.
    InstallerRunResult result = Failure(1000);
    // Answers within the same call. So `result` has its value when `Install` returns, and the
    // pointer to this local variable stays valid for long enough.
    const auto at_once = [](AppInstallInfo app,
                            base::OnceCallback<void(Installer::AppOrError)> go_on) {
      std::move(go_on).Run(std::move(app));
    };
    base::MakeRefCounted<Installer>(app_, client_data, base::BindRepeating([] { return true; }),
                                    base::BindRepeating(at_once))
        ->Install(Path("source"), "key", params, base::DoNothing(),
                  base::BindOnce([](InstallerRunResult* to, InstallerRunResult r) { *to = r; },
                                 base::Unretained(&result)));
    return result;
  }

  // Returns whether a process exits within `timeout_ms`. A script must have written the process's
  // ID to the file "log".
  bool HasEnded(int timeout_ms) {
    // `std::stoi` stops at the end of the first line, so the process's ID must come first in the
    // log.
    const base::ScopedFD process = base::OpenProcessDescriptor(std::stoi(Read("log")));
    pollfd ended = {process.get(), POLLIN, 0};
    // If no descriptor can be opened, the process is taken to be gone. Otherwise the descriptor
    // becomes readable when the process exits, and `poll` returns 0 if that takes too long.
    return !process.is_valid() || poll(&ended, 1, timeout_ms) == 1;
  }

  // Scripts get `existence_checker_path` as `$2` and `version`, the one installed before, as `$3`.
  AppInstallInfo app_ = {.scope = UpdaterScope::kSystem,
                         .app_id = "app",
                         .version = base::Version("1.2"),
                         .existence_checker_path = Path("apps/A.app")};
  std::vector<int> progress_;
};

TEST_F(InstallerTest, RunsTheScriptsInOrderAndLeavesTheBundleToThem) {
  const std::vector<std::string> names = {".preinstall",  ".vordell_preinstall",
                                          ".install",     ".vordell_install",
                                          ".postinstall", ".vordell_postinstall"};
  for (const std::string& name : names) AddScript(name, "echo " + name);
  AddBundle("A.app");
  // Although the path names one script, all six run, including those that come before it.
  EXPECT_EQ(Run("source/.vordell_install"), kSuccess);
  EXPECT_EQ(LinesOf(Read("log")), names);
  // The values are 100 * n / 6, rounded down: 100 / 6 is 16, 200 / 6 is 33 and 500 / 6 is 83.
  EXPECT_THAT(progress_, ElementsAre(16, 33, 50, 66, 83, 100));
  // An install script is responsible for the bundle, so the installer doesn't copy "A.app" itself.
  EXPECT_FALSE(base::PathExists(Path("apps/A.app")));
}

TEST_F(InstallerTest, FlushesWhatScriptsHaveWrittenBeforeItReportsSuccess) {
  AddScript(".install", "echo done");
  bool can_flush = true;
  std::vector<std::string> flushed;
  // Each entry joins the flushed path with the log at that moment, which proves that the script
  // had finished writing before the flush.
  const testing::FlushWatcher watcher([&](const std::string& path) {
    flushed.push_back(path + " when " + Read("log"));
    return can_flush;
  });
  app_.existence_checker_path = Path("apps");
  EXPECT_EQ(Run(), kSuccess);
  EXPECT_THAT(flushed, ElementsAre(Path("apps").value() + " when done\n"));
  // The script succeeds again, but a failed flush turns the whole run into a failure.
  can_flush = false;
  EXPECT_EQ(Run(), Failure(-7));

  // Without a path to check, the watcher gets an empty one. The log has three lines by now, one
  // from each run.
  flushed.clear();
  app_.existence_checker_path = base::FilePath();
  EXPECT_EQ(Run(), kSuccess);
  EXPECT_THAT(flushed, ElementsAre(" when done\ndone\ndone\n"));
}

// The first flush can't end before the second run has. If flushes waited for each other, the
// second run couldn't succeed.
TEST_F(InstallerTest, FirstInstallsAreFlushedSideBySide) {
  AddScript(".install", "");
  ASSERT_TRUE(base::CopyDirectory(Path("source"), Path("other"), /*recursive=*/true));
  app_.existence_checker_path = base::FilePath();
  std::atomic<int> flushes = 0;
  std::atomic<bool> has_second_ended = false;
  const testing::FlushWatcher watcher([&](const std::string&) {
    // Just the first flush waits. The second one sees a count of 2 and returns at once.
    if (++flushes == 1) has_second_ended.wait(false);
    return true;
  });
  std::thread first([this] { EXPECT_EQ(Run(), kSuccess); });
  // The second run must not start earlier. Otherwise its flush could be the first one, and this
  // thread would wait for a flag that it has to set itself.
  EXPECT_TRUE(Eventually([&] { return flushes > 0; }));
  EXPECT_EQ(Run("other"), kSuccess);
  has_second_ended = true;
  has_second_ended.notify_all();
  first.join();
}

TEST_F(InstallerTest, GivesScriptsTheirArgumentsAndNothingOfOurEnvironment) {
  app_.scope = UpdaterScope::kUser;
  app_.ap = "beta";
  // The `echo` ends the line after the install data, which has no line break. /proc/$$/environ
  // holds the variables that the script was started with, separated by null characters, without
  // those that the shell adds later.
  AddScript(".install", R"(pwd; printf '%s\n' $# "$1" "$2" "$3"; cat "$4"; echo
                           tr '\0' '\n' < /proc/$$/environ)");
  // The two spaces and the `$(exit)` must arrive unchanged, which shows that no shell expands the
  // arguments on their way.
  ASSERT_EQ(Install(InstallParams{".install", "a  b; $(exit)", "server's"}), kSuccess);
  const std::string source = Path("source").value(), app = Path("apps/A.app").value();
  // `ElementsAre` allows no further lines, so a variable inherited from the test process would be
  // noticed.
  EXPECT_THAT(
      LinesOf(Read("log")),
      ElementsAre(source, "4", source, app, "1.2", "server's", "PATH=/usr/bin:/bin:/usr/sbin:/sbin",
                  "HOME=" + base::GetHomeDir().value(), "VD_TICKET_AP=beta",
                  "VD_TICKET_SERVER_URL=https://first.test/", "VD_TICKET_XC_PATH=" + app,
                  "PREVIOUS_VERSION=1.2", "SERVER_ARGS=a  b; $(exit)", "UNPACK_DIR=" + source,
                  "UPDATE_IS_MACHINE=0", "TARVEL_USAGE_STATS_ENABLED=1"));
}

TEST_F(InstallerTest, AFirstInstallComesAfterTheNullVersion) {
  app_.version = base::Version();
  AddScript(".install", "echo \"$3 $PREVIOUS_VERSION\"");
  EXPECT_EQ(Run(), kSuccess);
  EXPECT_EQ(Read("log"), "0.0.0.0 0.0.0.0\n");
}

TEST_F(InstallerTest, PrefersTheClientsInstallData) {
  // Without install data there is no `$4`. Then `cat` reads the empty /dev/null, and just the
  // count 3 is printed.
  AddScript(".install", R"(echo $# $(cat "${4:-/dev/null}"))");
  EXPECT_EQ(Install(InstallParams{".install", "", "server's"}, "client's"), kSuccess);
  EXPECT_EQ(Install(std::nullopt), kSuccess);
  EXPECT_THAT(LinesOf(Read("log")), ElementsAre("4 client's", "3"));
}

TEST_F(InstallerTest, RunsNothingWithoutItsInstallData) {
  const testing::SmallDisk disk(Path("source"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  // Comes after the mount, which would hide files that were written to "source" before.
  AddScript(".install", "echo ran");
  // The data has 1 << 20 = 1048576 bytes, more than the disk can take. The run must fail before
  // the script starts, instead of giving it incomplete data.
  EXPECT_EQ(Install(std::nullopt, std::string(1 << 20, 'a')), Failure(-3));
  EXPECT_EQ(Read("log"), "");
}

TEST_F(InstallerTest, RunsNothingOutsideThePackage) {
  AddScript(".install", "echo ran");
  AddScript("other", "echo ran");
  // The first two paths lead to a real script, but by way of ".." or an absolute path. "other"
  // exists but isn't a name that the installer runs, and ".postinstall" is such a name but doesn't
  // exist.
  for (const std::string& run : {std::string("../source/.install"), Path("source/.install").value(),
                                 std::string("other"), std::string(".postinstall")})
    EXPECT_EQ(Install(InstallParams{run}), Failure(-3)) << run;
  EXPECT_EQ(Read("log"), "");
}

TEST_F(InstallerTest, TheFirstFailureEndsTheRun) {
  const struct {
    const char* commands;
    // The last script fails because without an execute bit not even root can start it.
    int mode, extra;
  } kCases[] = {{"exit 42", 0700, 42}, {"kill -9 $$", 0700, -1}, {"", 0600, -3}};
  for (const auto& [commands, mode, extra] : kCases) {
    AddScript(".preinstall", commands);
    ASSERT_TRUE(base::SetPosixFilePermissions(Path("source/.preinstall"), mode));
    AddBundle("A.app");
    AddScript(".postinstall", "echo ran");
    EXPECT_EQ(Run(), Failure(extra));
    // An empty log shows that ".postinstall" wasn't reached.
    EXPECT_EQ(Read("log"), "");
    EXPECT_FALSE(base::PathExists(Path("apps/A.app")));
  }
}

TEST_F(InstallerTest, PutsTheBundleInPlaceBetweenTheScripts) {
  // For the system scope the bundle's 0600 becomes 0644, so that all users can read it. For a
  // user's scope it stays as it is.
  for (const auto& [scope, mode] :
       {std::pair(UpdaterScope::kSystem, 0644), {UpdaterScope::kUser, 0600}}) {
    Reset();
    app_.scope = scope;
    // This script makes the old bundle itself, and `mkdir` would fail if one were there already.
    // So the final "new" proves that the bundle is copied after ".preinstall" and before
    // ".postinstall".
    AddScript(".preinstall", "mkdir \"$2\"; echo old > \"$2/version\"");
    // The installed name comes from `existence_checker_path`, so the name in the package doesn't
    // matter.
    AddBundle("Any name.app");
    AddScript(".postinstall", "cat \"$2/version\"");
    EXPECT_EQ(Run(), kSuccess);
    EXPECT_EQ(Read("log"), "new");
    int actual = 0;
    EXPECT_TRUE(base::GetPosixFilePermissions(Path("apps/A.app/version"), &actual));
    EXPECT_EQ(actual, mode);
  }
}

TEST_F(InstallerTest, NeedsSomethingToDoAndNoChoiceOfBundles) {
  // An empty package is a failure, not a success with nothing done.
  EXPECT_EQ(Run(), Failure(-3));
  AddBundle("A.app");
  AddBundle("B.app");
  AddScript(".preinstall", "echo ran");
  EXPECT_EQ(Run(), Failure(-3));
  // Naming one bundle settles the choice. Unlike the path of a script, it leaves out the package's
  // scripts, so the log stays empty.
  EXPECT_EQ(Run("source/B.app"), kSuccess);
  EXPECT_EQ(Read("apps/A.app/version"), "new");
  EXPECT_EQ(Read("log"), "");
}

TEST_F(InstallerTest, NeitherALinkNorAFileIsABundle) {
  AddScript(".preinstall", "echo ran");
  // A real directory, but without the extension ".app". The link below points to it, so being a
  // link is the one thing that rules "A.app" out.
  AddBundle("Versions");
  Write("source/A.app", "");
  EXPECT_EQ(Run(), Failure(-3));
  ASSERT_TRUE(base::DeleteFile(Path("source/A.app")));
  ASSERT_TRUE(base::CreateSymbolicLink(base::FilePath("Versions"), Path("source/A.app")));
  EXPECT_EQ(Run(), Failure(-3));
  // A search of the package passes over the link, but a link that is named directly gets an error
  // of its own.
  EXPECT_EQ(Run("source/A.app"), Failure(-5));
  EXPECT_EQ(Read("log"), "");

  // Links and files are ignored if there is a real bundle as well.
  AddBundle("Real.app");
  EXPECT_EQ(Run(), kSuccess);
  EXPECT_EQ(Read("apps/A.app/version"), "new");
}

TEST_F(InstallerTest, ReplacesNothingButABundle) {
  AddBundle("A.app");
  ASSERT_TRUE(base::CreateSymbolicLink(Path("source"), Path("apps/Link.app")));
  // In turn: no path, a relative path, a directory that isn't a bundle, a link, and a path whose
  // parent is missing. The slash after "Link.app" matters because the system would follow the link
  // there, which could hide that it is one.
  for (const base::FilePath& path : {base::FilePath(), base::FilePath("A.app"), Path("apps"),
                                     Path("apps/Link.app/"), Path("missing/A.app")}) {
    app_.existence_checker_path = path;
    EXPECT_EQ(Run(), Failure(-5)) << path;
  }
}

TEST_F(InstallerTest, TellsWhenThereIsNoRoomForTheBundle) {
  const testing::SmallDisk disk(Path("disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  AddBundle("A.app");
  Write("source/A.app/large", std::string(1 << 20, 'a'));
  app_.existence_checker_path = Path("disk/A.app");
  EXPECT_EQ(Run(), Failure(-6));
  // What was copied before the disk was full must be gone too.
  EXPECT_TRUE(base::IsDirectoryEmpty(Path("disk")));
}

TEST_F(InstallerTest, InstallsFromADiskImage) {
  AddBundle("A.app");
  AddScript(".postinstall", "echo \"$1\"");
  std::string output;
  // "-R" stores the POSIX names and modes, so ".postinstall" can still be found and started in the
  // image.
  ASSERT_TRUE(base::GetAppOutput(
      {"genisoimage", "-quiet", "-R", "-D", "-o", Path("a.dmg").value(), Path("source").value()},
      &output));
  EXPECT_EQ(Run("a.dmg"), kSuccess);
  EXPECT_EQ(Read("apps/A.app/version"), "new");
  // `$1` is the directory where the image's files were available during the run. It must not be
  // left behind.
  EXPECT_FALSE(base::PathExists(base::FilePath(LinesOf(Read("log")).at(0))));
  EXPECT_EQ(Run("a.dmg", base::TimeDelta()), Failure(-2));

  Write("a.dmg", "no image");
  EXPECT_EQ(Run("a.dmg"), Failure(-4));
}

TEST_F(InstallerTest, AUserCanReplaceWhatTheirScriptsInstallFromADiskImage) {
  AddScript(".install", "stat -c %a \"$1\" \"$1/.install\" \"$1/text\"");
  Write("source/text", "");
  std::string output;
  ASSERT_TRUE(base::GetAppOutput(  // "-r" makes all files read-only.
      {"genisoimage", "-quiet", "-r", "-o", Path("a.dmg").value(), Path("source").value()},
      &output));
  app_.scope = UpdaterScope::kUser;
  // The image holds the modes 0555 and 0444. The owner's write bit is added to them, which gives
  // 755 and 644.
  EXPECT_EQ(Run("a.dmg"), kSuccess);
  EXPECT_THAT(LinesOf(Read("log")), ElementsAre("755", "755", "644"));
}

TEST_F(InstallerTest, AllUsersCanRunWhatTheMachinesScriptsInstall) {
  const auto add_package = [this] {
    // `$4` has no quotes, so that it vanishes if there is no install data. Then `stat` prints
    // three lines instead of four.
    AddScript(".install", "stat -c %a \"$1\" \"$1/tool\" \"$1/text\" $4\n");
    Write("source/text", "");
    Write("source/tool", "");
    ASSERT_TRUE(base::SetPosixFilePermissions(Path("source"), 0700));
    ASSERT_TRUE(base::SetPosixFilePermissions(Path("source/text"), 0600));
    ASSERT_TRUE(base::SetPosixFilePermissions(Path("source/tool"), 0700));
  };
  add_package();
  std::string output;
  ASSERT_TRUE(base::GetAppOutput(
      {"genisoimage", "-quiet", "-R", "-o", Path("a.dmg").value(), Path("source").value()},
      &output));
  EXPECT_EQ(Run("a.dmg"), kSuccess);
  EXPECT_THAT(LinesOf(Read("log")), ElementsAre("755", "755", "644"));

  Write("log", "");
  EXPECT_EQ(Install({}, "a secret"), kSuccess);
  // Files in the package are opened to all users, 0700 to 755 and 0600 to 644, but the file with
  // the install data keeps 600.
  EXPECT_THAT(LinesOf(Read("log")), ElementsAre("755", "755", "644", "600"));

  // Removes the package with its widened modes, and the log of the runs before.
  Reset();
  add_package();
  app_.scope = UpdaterScope::kUser;
  EXPECT_EQ(Install({}), kSuccess);
  EXPECT_THAT(LinesOf(Read("log")), ElementsAre("700", "700", "600"));
}

TEST_F(InstallerTest, ATimeOutEndsTheScriptsWholeGroup) {
  // The child process of this script ignores SIGTERM and survives the script. Only SIGKILL ends it.
  AddScript(".install", "trap '' TERM; sleep 600 & trap - TERM; echo $!; wait");
  // On a slow machine the script may be ended before it has written anything. So the time doubles,
  // from 200 ms to 400 ms and so on, until there is an ID in the log.
  for (base::TimeDelta timeout = base::Milliseconds(200); Read("log").empty();
       timeout = timeout * 2)
    ASSERT_EQ(Run("source", timeout), Failure(-2));
  EXPECT_TRUE(HasEnded(60'000));
}

TEST_F(InstallerTest, AScriptThatIsOutOfTimeIsAskedToEndFirst) {
  // The sleep is short because a shell runs its trap after the current command has ended. "ready"
  // is written once the trap is set, so the loop can't stop before that.
  AddScript(".install", "trap 'echo asked; exit 0' TERM; echo ready; while :; do sleep 0.1; done");
  for (base::TimeDelta timeout = base::Milliseconds(200); Read("log").empty();
       timeout = timeout * 2)
    ASSERT_EQ(Run("source", timeout), Failure(-2));
  EXPECT_EQ(LinesOf(Read("log")).back(), "asked");
}

TEST_F(InstallerTest, AnApplicationsDiskThatStopsAnsweringTimesOut) {
  AddBundle("A.app");
  const testing::SilentDisk disk(Path("apps"), testing::SilentDisk::Requests::kTaken);
  if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
  SetInspectionTimeoutForTests(base::Milliseconds(500));
  const base::TimeTicks start = base::TimeTicks::Now();
  // Runs three times to show that a check that still hangs doesn't hold up the next run. With 500
  // ms for each, the limit of 10 seconds leaves plenty of room.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Run(), Failure(-2));
  EXPECT_LT(base::TimeTicks::Now() - start, base::Seconds(10));
}

// The disk responds again only after the installation has timed out and the new bundle has been
// deleted. So the new bundle must not replace the old one any more.
TEST_F(InstallerTest, ADiskThatAnswersTooLateKeepsItsOldBundle) {
  AddBundle("A.app");
  ASSERT_TRUE(base::CreateDirectory(Path("apps/A.app")));
  Write("apps/A.app/version", "old");
  // From here on, the copy stops when it creates its directory "bundle", before it can replace
  // anything.
  g_is_disk_stopped = true;
  EXPECT_EQ(Run("source", base::Milliseconds(500)), Failure(-2));
  EXPECT_TRUE(base::DeletePathRecursively(Path("source")));
  // Lets the blocked copy go on, although `Run` has returned long ago. The flag must change before
  // the notification, because a woken thread checks the value again.
  g_is_disk_stopped = false;
  g_is_disk_stopped.notify_all();
  // Waits until the staging directory beside the bundle has been deleted.
  EXPECT_TRUE(Eventually([this] {
    // The one entry left is "A.app".
    return std::ranges::distance(std::filesystem::directory_iterator(Path("apps").value())) == 1;
  }));
  EXPECT_EQ(Read("apps/A.app/version"), "old");
}

TEST_F(InstallerTest, BeginsNoStepWhenTheTimeIsUp) {
  AddBundle("A.app");
  // No time at all is left, so the bundle isn't copied even though that would be quick.
  EXPECT_EQ(Run("source", base::TimeDelta()), Failure(-2));
  EXPECT_FALSE(base::PathExists(Path("apps/A.app")));
}

TEST_F(InstallerTest, ALinkToNothingIsAScriptThatCannotBeStarted) {
  AddBundle("A.app");
  // The link still counts as an install script. If it were treated as missing, the bundle would be
  // copied and the run would succeed without the script.
  ASSERT_TRUE(base::CreateSymbolicLink(Path("missing"), Path("source/.install")));
  EXPECT_EQ(Run(), Failure(-3));
  EXPECT_FALSE(base::PathExists(Path("apps/A.app")));
}

TEST_F(InstallerTest, WhatAScriptLeavesRunningIsLeftAlone) {
  // The `sleep` keeps the output file open after the script has ended, and the run must not wait
  // for it. The million bytes are more than a pipe usually holds, so a script could get stuck on a
  // pipe that isn't read meanwhile.
  AddScript(".install", "sleep 600 >&2 & echo $!; head -c 1000000 /dev/zero >&2");
  ASSERT_EQ(Run(), kSuccess);
  ASSERT_FALSE(HasEnded(100));
  // Ends the process so that it doesn't outlive the test by ten minutes.
  kill(std::stoi(Read("log")), SIGKILL);
}

TEST_F(InstallerTest, AScriptsOutputStaysInNoFile) {
  AddScript(".install", "readlink /proc/$$/fd/2");
  EXPECT_EQ(Run(), kSuccess);
  // Linux adds " (deleted)" to the target if the open file has no name any more.
  EXPECT_THAT(LinesOf(Read("log")), ElementsAre(testing::EndsWith(" (deleted)")));
}

TEST_F(InstallerTest, LogsTheEndOfAScriptsOutput) {
  base::CommandLine::Init(0, nullptr);
  // Turns on `VLOG(1)` for install_script.cc, which logs the output.
  base::CommandLine::ForCurrentProcess()->AppendSwitchASCII("vmodule", "install_script=1");
  base::InitLogging({.destination = base::kLogToStderr});
  // The text grows to 65531 bytes, and "last" with its line break makes it 65536, exactly the 64
  // KiB that are logged. So the line "too early" before it must be cut off, but not one byte of
  // "first".
  std::string end = "first\n";
  while (end.size() < 64 * 1024 - 5) end += end.size() % 100 == 0 ? '\n' : '.';
  end += "last\n";
  Write("source/end", end);
  // Written without `AddScript`, which would send the output to the log file. The first five bytes
  // go to the standard output and the rest to the error output. They form one text because both
  // share a file position.
  Write("source/.install", "#!/bin/sh\necho too early; head -c 5 end; tail -c +6 end >&2; exit 7");
  ASSERT_TRUE(base::SetPosixFilePermissions(Path("source/.install"), 0700));
  const std::string log = testing::StderrOf([&] { EXPECT_EQ(Run(), Failure(7)); });
  const std::vector<std::string> lines = LinesOf(log);
  // There is a line break after about every 100 bytes, which gives some 650 lines.
  ASSERT_GT(lines.size(), 600u);
  EXPECT_THAT(lines[0], testing::EndsWith("ended with 7. Output:"));
  EXPECT_THAT(lines[1], testing::EndsWith("] first"));
  EXPECT_THAT(lines, testing::Contains(testing::EndsWith(".last")));
}

}  // namespace
}  // namespace updater
