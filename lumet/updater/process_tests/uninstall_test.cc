#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include <thread>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::Eventually;
using testing::IsEmpty;

class UninstallTest : public UpdaterFixture {
 protected:
  int Run(const std::string& role) {
    return machine->RunUpdater(machine->InstallPath("10.0"), {role}).exit_code;
  }
};
INSTANTIATE_IN_BOTH_SCOPES(UninstallTest);

TEST_P(UninstallTest, RemovesAllVersionsAndLeavesTheApplications) {
  InstallWithNotes();
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  Put(machine->InstallPath("1.2.3/without a program"), "");
  EXPECT_EQ(Run("--uninstall"), 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
  EXPECT_EQ(machine->AppVersion("notes"), "1.0");
}

TEST_P(UninstallTest, LeavesNoServerThatAnswersInPlaceOfTheNextInstallations) {
  // With this delay, the background process still runs when an uninstallation deletes its program.
  machine->settings().Set("task_completion_delay_ms", 10'000);
  const base::FilePath bundle = machine->MakeBundle("10.0");
  for (const char* const role : {"--install", "--uninstall", "--install", "--recover"}) {
    const ScratchMachine::Outcome outcome = machine->Run(machine->UpdaterCommand(bundle, {role}));
    EXPECT_EQ(outcome.exit_code, 0) << role << "\n" << outcome.errors;
  }
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
}

TEST_P(UninstallTest, TakesTheJobAwayBeforeAnyVersion) {
  InstallWithNotes();
  const ScratchMachine::Running uninstall = StartHeldUninstall(machine->Current(), {"--uninstall"});
  EXPECT_FALSE(base::PathExists(machine->WakeUnit(".timer")));
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(uninstall).exit_code, 0);
}

TEST_P(UninstallTest, SelfRemovesOnlyItsOwnVersion) {
  InstallWithNotes();
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  EXPECT_EQ(machine->RunUpdater(machine->InstallPath("11.0"), {"--uninstall-self"}).exit_code, 0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0"));
}

TEST_P(UninstallTest, SaysThatAnotherVersionHasStayedAndNotThatItsProgramFailed) {
  InstallWithNotes();
  PutOtherVersion("exit 127");
  EXPECT_EQ(Run("--uninstall"), 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());

  InstallWithNotes();
  PutCompanion();
  const testing::SmallDisk disk(machine->InstallPath("9.0/disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_EQ(Run("--uninstall"), 81);
  // The uninstaller has renamed the install directory, but couldn't delete it, because `disk` is
  // mounted in it. Restores the old name, so that the destructor of `disk` finds the mount point.
  const base::FilePath directory = machine->InstallPath("").StripTrailingSeparators();
  EXPECT_TRUE(base::Move(directory.DirName().Append(".TarvelBrowserUpdater.removed"), directory));
}

TEST_P(UninstallTest, DoesNotWaitForWhatAnotherUninstallerLeavesRunning) {
  InstallWithNotes();
  const base::FilePath hold = machine->Path("tmp/hold");
  Put(hold, "");
  PutOtherVersion("rm \"$0\"; while [ -e '" + hold.value() + "' ]; do sleep 0.05; done &");
  EXPECT_EQ(Run("--uninstall"), 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
  ASSERT_TRUE(base::DeleteFile(hold));
}

TEST_P(UninstallTest, TakesTheFilesOfAKilledUpdateAlong) {
  InstallWithNotes();
  machine->PublishApp("notes", "2.0");
  machine->server().SpoilNextDownload(testing::Fault::kHeldMidway);
  const auto update =
      machine->Start(machine->UpdaterCommand(machine->Current(), {"--update-apps"}));
  ASSERT_TRUE(Eventually([&] { return machine->server().downloads().size() == 2; }));
  machine->KillAll();
  ScratchMachine::Finish(update);
  ASSERT_FALSE(base::IsDirectoryEmpty(machine->LibraryPath("Caches/com.tarvel.TemporaryItems")));
  EXPECT_EQ(Run("--uninstall"), 0);
  EXPECT_TRUE(base::IsDirectoryEmpty(machine->LibraryPath("Caches/com.tarvel.TemporaryItems")));
}

TEST_P(UninstallTest, SaysWhatCouldNotBeRemoved) {
  InstallWithNotes();
  const base::FilePath bundle = machine->MakeBundle("10.0");
  if (const testing::SmallDisk disk(machine->InstallPath("10.0/disk")); disk.is_mounted()) {
    EXPECT_EQ(machine->RunUpdater(bundle, {"--uninstall-self"}).exit_code, 16);
    // The uninstaller deletes the program first. If the rest of the version can't be deleted, the
    // next clean-up sees that the program is missing, and deletes the rest.
    EXPECT_FALSE(
        base::PathExists(machine->InstallPath("10.0").Append(GetExecutableRelativePath())));
  }

  const base::FilePath unit = machine->WakeUnit(".service");
  ASSERT_TRUE(base::DeleteFile(unit));
  Put(unit.Append("no unit"), "");
  PutOtherVersion("exit 1");
  EXPECT_EQ(machine->RunUpdater(bundle, {"--uninstall"}).exit_code, 23);
  EXPECT_THAT(machine->InstalledVersions(), IsEmpty());
}

TEST_P(UninstallTest, LeavesNothingAlthoughCrashHandlersKeepStarting) {
  InstallWithNotes();
  const ScratchMachine::Running uninstall = StartHeldUninstall(machine->Current(), {"--uninstall"});
  const std::string metrics = machine->InstallPath("crash_metrics").value();
  // Does what a crash handler does first, but much more often than real ones could.
  const auto start_handlers = [&](std::stop_token stop) {
    setfsuid(machine->user());
    for (int handler = 0; !stop.stop_requested(); ++handler) {
      mkdir(metrics.c_str(), 0700);
      mknod((metrics + "/" + std::to_string(handler % 200)).c_str(), S_IFREG | 0600, 0);
    }
  };
  const std::jthread handlers(start_handlers);
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(uninstall).exit_code, 0);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(UninstallTest, ServerThatWaitedForItBringsNothingBack) {
  InstallWithNotes();
  const ScratchMachine::Running uninstall = StartHeldUninstall(machine->Current(), {"--uninstall"});
  const auto server = machine->Start(machine->UpdaterCommand(machine->Current(), {"--server"}));
  ASSERT_TRUE(Says(server, "ModeCheck"));
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(uninstall).exit_code, 0);
  EXPECT_EQ(ScratchMachine::Finish(server).exit_code, 1);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(UninstallTest, IfUnusedBringsNothingBackAfterAnotherUninstall) {
  InstallWithNotes();
  const base::FilePath bundle = machine->MakeBundle("11.0");
  const ScratchMachine::Running first = StartHeldUninstall(machine->Current(), {"--uninstall"});
  const auto second = machine->Start(machine->UpdaterCommand(bundle, {"--uninstall-if-unused"}));
  ASSERT_TRUE(Says(second, "CreateGlobalPrefsInternal"));
  // Simulates that the first uninstaller has deleted the program of the second one. In this test,
  // that program lies outside the install directory. Otherwise the first uninstaller would wait for
  // the second one.
  ASSERT_TRUE(base::DeleteFile(bundle.Append(GetExecutableRelativePath())));
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(first).exit_code, 0);
  EXPECT_EQ(ScratchMachine::Finish(second).exit_code, 1);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(UninstallTest, TakesTheCompanionAlongOnlyInTheSystemScope) {
  InstallWithNotes();
  const base::FilePath companion = PutCompanion();
  EXPECT_EQ(Run("--uninstall"), IsSystem() ? 80 : 0);
  EXPECT_NE(base::PathExists(companion), IsSystem());
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(UninstallTest, IfUnusedStaysForAnApplicationOrInTheHopeOfOne) {
  InstallWithNotes();
  SetPref("server_starts", 25);
  EXPECT_EQ(Run("--uninstall-if-unused"), 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));

  Put(machine->InstallPath("prefs.json"), R"({"active_version": "10.0", "server_starts": 23,
      "updateclientdata": {"apps": {"com.tarvel.vordell": {"pv": "1"}}}})");
  EXPECT_EQ(Run("--uninstall-if-unused"), 0);
  EXPECT_EQ(Pref("server_starts"), "24");

  if (IsSystem()) {
    const base::FilePath policies =
        machine->Path("Library/Managed Preferences/com.tarvel.Vordell.plist");
    Put(policies, R"(<plist><dict><key>updatePolicies</key><dict><key>application_settings</key>
        <dict><key>forced</key><dict><key>install</key><integer>5</integer></dict></dict></dict></dict>
        </plist>)");
    EXPECT_EQ(Run("--uninstall-if-unused"), 0);
    EXPECT_EQ(Pref("server_starts"), "25");
    ASSERT_TRUE(base::DeleteFile(policies));
  }
  EXPECT_EQ(Run("--uninstall-if-unused"), 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

}  // namespace
}  // namespace updater
