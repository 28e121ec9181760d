/*
 * Runs recoveries and a few related installations as real processes on a scratch machine, then
 * compares the prefs, the registered applications and the installed versions with what must
 * survive. A recovery starts an uninstaller, and the new version is installed after it, so the
 * applications' records have to outlive the old installation. Some tests interrupt this chain:
 * `StartHeldUninstall` returns while the uninstall is held up, the test kills a process or changes
 * a file or a pref, and `ReleaseUninstall` lets the chain go on. After that they call
 * `WaitUntilQuiet` before they look at the result, because other processes can outlive the one
 * that the test has started.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::Eventually;
using testing::IsEmpty;

using RecoverTest = UpdaterFixture;
INSTANTIATE_IN_BOTH_SCOPES(RecoverTest);

// The recovery runs from the same installed bundle that it replaces, so it must not depend on
// files that it deletes on the way.
TEST_P(RecoverTest, WorksFromTheInstalledBundle) {
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(
      machine
          ->RunUpdater(machine->MakeBundle("10.0"), {"--install=appguid=notes&ap=beta&brand=ACME"})
          .exit_code,
      0);
  Register("browser", "5.0");
  // The stray file and the stray pref show that the recovery really cleans up. Without them, a
  // recovery that did nothing to the old installation could pass most of the checks below.
  Put(machine->InstallPath("debris"), "");
  SetPref("debris", true);
  // Each key gets its own name as its value. The last one is a key that this version doesn't know.
  // It must survive too, so the recovery has to carry over the record as a whole instead of
  // copying the fields it knows.
  for (const char* const key : {"bp", "pv_path", "cohort", "of a later version"})
    SetPref("updateclientdata.apps.notes." + std::string(key), key);
  const std::string own_cohort = std::string("updateclientdata.apps.") + kUpdaterAppId + ".cohort";
  SetPref(own_cohort, "early");
  // Taken after the last change to the record and before the recovery, so the comparison below
  // covers the known and the unknown keys at once.
  const std::string record = Pref("updateclientdata.apps.notes");

  EXPECT_EQ(machine
                ->RunUpdater(machine->Current(),
                             {"--recover", "--appguid=browser", "--browser-version=6.0"})
                .exit_code,
            0);
  EXPECT_FALSE(base::PathExists(machine->InstallPath("debris")));
  EXPECT_EQ(Pref("debris"), "");
  // The version on the command line wins over the registered one: the browser goes from 5.0 to
  // 6.0. "notes" isn't named there, and keeps 1.0.
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 6.0", "notes 1.0"));
  EXPECT_EQ(UpdatersOwnVersion(), "\"10.0\"");
  EXPECT_EQ(Pref(own_cohort), "\"early\"");
  EXPECT_EQ(Pref("updateclientdata.apps.notes"), record);
  EXPECT_EQ(Pref("had_apps"), "true");
  EXPECT_EQ(Pref("updateclientdata.apps.browser.ecp"),
            "\"" + machine->AppPath("browser").value() + "\"");

  // The recovery has left nothing on the machine that an uninstallation doesn't delete.
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--uninstall"}).exit_code, 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(RecoverTest, KeepsWhatIsSoundInDamagedPrefs) {
  InstallWithNotes();
  // Damage of several kinds. The active version is a number, the record of "notes" isn't a
  // dictionary, and two records have an unusable ID: an empty one, and one that would lead out of
  // a folder if it became part of a path. "paint" has a sound version among fields of the wrong
  // type.
  Put(machine->InstallPath("prefs.json"), R"({"active_version": 7, "updateclientdata": {"apps": {
      "notes": 5, "": {"pv": "1"}, "../etc": {"pv": "1"},
      "paint": {"pv": "2.0", "dla": "x", "ecp": {"hex": "zz"}, "cohort": [{}]}}}})");
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--recover", "--appguid=browser"}).exit_code,
            0);
  EXPECT_EQ(Pref("active_version"), "\"10.0\"");
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 0.0.0.0", "paint 2.0"));
}

TEST_P(RecoverTest, KeepsTheLicencePendingAlsoWhenItFails) {
  ASSERT_EQ(
      machine->RunUpdater(machine->MakeBundle("10.0"), {"--install", "--eularequired"}).exit_code,
      0);
  // With this timeout, the recovery usually fails, but not always.
  machine->settings().Set("connection_timeout_ms", 1);
  // The exit code is ignored because both outcomes are possible. The licence must still be pending
  // after either of them.
  machine->RunUpdater(machine->MakeBundle("10.0"), {"--recover"});
  EXPECT_EQ(Pref("eula_required"), "true");
}

TEST_P(RecoverTest, PutsItsOwnVersionInPlaceOfANewerOne) {
  InstallWithNotes();
  // The older version 9.0 replaces the installed 10.0. An ordinary update would not go backwards,
  // but a recovery has to, since the newer version may be the broken one.
  EXPECT_EQ(
      machine->RunUpdater(machine->MakeBundle("9.0"), {"--recover", "--appguid=notes"}).exit_code,
      0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("9.0"));
  EXPECT_EQ(Pref("active_version"), "\"9.0\"");
  EXPECT_EQ(UpdatersOwnVersion(), "\"9.0\"");
  // "notes" is named without a version. As it is registered already, it keeps 1.0 and isn't reset
  // to 0.0.0.0.
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
}

// There is neither an installed updater nor "--recover" here. The ID and the version of the
// browser are enough to get an updater installed.
TEST_P(RecoverTest, RegistersTheBrowserOnAnEmptyMachine) {
  EXPECT_EQ(
      machine
          ->RunUpdater(machine->MakeBundle("10.0"), {"--appguid=browser", "--browser-version=6.0"})
          .exit_code,
      0);
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 6.0"));
}

TEST_P(RecoverTest, BrowserOfUnknownVersionCountsAsOutOfDate) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const auto recover = [&](const std::string& id) {
    return machine->RunUpdater(bundle, {"--recover", "--appguid=" + id}).exit_code;
  };
  EXPECT_EQ(recover("browser"), 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 0.0.0.0"));

  Register("browser", "5.0");
  EXPECT_EQ(recover("BROWSER"), 0);
  // An ID with a no-break space is refused with an exit code of its own, and leaves no
  // registration behind.
  EXPECT_EQ(recover("browser\u00A0"), 50);
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 5.0"));
}

TEST_P(RecoverTest, ReplacesALinkWithoutEmptyingItsTarget) {
  InstallWithNotes();
  const base::FilePath elsewhere = machine->LibraryPath("elsewhere");
  // First the folder of the version becomes a link, then the folder that contains it. The second
  // round needs a real folder again, which the successful recovery of the first round has left.
  for (const base::FilePath& directory :
       {machine->InstallPath("10.0"), machine->InstallPath("10.0").DirName()}) {
    SCOPED_TRACE(directory);
    Put(directory.Append("precious"), "");
    ASSERT_TRUE(base::Move(directory, elsewhere) && base::CreateSymbolicLink(elsewhere, directory));

    // The pipe can't be copied, so the recovery fails as it would on a full disk.
    const base::FilePath bundle = machine->MakeBundle("10.0");
    const base::FilePath pipe = bundle.Append("TarvelBrowserUpdater.app/pipe");
    ASSERT_EQ(mkfifo(pipe.value().c_str(), 0644), 0);
    EXPECT_EQ(machine->RunUpdater(bundle, {"--recover"}).exit_code, 101);
    // A failed copy must leave the old state as it was, so the link is still there and "notes" is
    // still registered.
    EXPECT_TRUE(base::IsLink(directory));
    EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));

    ASSERT_TRUE(base::DeleteFile(pipe));
    EXPECT_EQ(machine->RunUpdater(bundle, {"--recover"}).exit_code, 0);
    // The link itself is replaced by a real folder. Deleting through the link would have emptied
    // its target, and "precious" would be gone.
    EXPECT_FALSE(base::IsLink(directory));
    EXPECT_TRUE(base::PathExists(elsewhere.Append("precious")));
    EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
    // Frees the name, so that the next round can move its folder there.
    ASSERT_TRUE(base::DeletePathRecursively(elsewhere));
  }
}

// An administrator may change the owner of too many folders by accident. The launcher then refuses
// to start the updater, until "--update" or "--recover" repairs the owners.
TEST_P(RecoverTest, TakesBackWhatHasBecomeSomebodyElses) {
  if (!IsSystem()) GTEST_SKIP() << "Only root can take files back";
  InstallWithNotes();
  const base::FilePath company = machine->LibraryPath("Application Support/Tarvel");
  // "notes" is installed as 1.0, so the four rounds publish versions 2 to 5. Each round needs a
  // higher version, or the hourly job would have nothing to install and would prove nothing.
  int version = 1;
  for (const base::FilePath& place : {company, machine->InstallPath("10.0")}) {
    for (const base::FilePath& bundle : {machine->MakeBundle("10.0"), machine->Current()}) {
      SCOPED_TRACE(place.value() + " by " + bundle.value());
      const std::string nobody = std::to_string(ScratchMachine::kNobody);
      for (const char* const role : {"--update", "--recover"}) {
        // The owner is changed again before each role, so neither can profit from the repair by
        // the other. With "-h", chown changes a link itself and not the file it points to.
        ASSERT_EQ(machine->Run({"/bin/chown", "-hR", nobody, place.value()}).exit_code, 0);
        EXPECT_EQ(machine->RunUpdater(bundle, {role}).exit_code, 0) << role;
      }
      const std::string next = std::to_string(++version);
      machine->PublishApp("notes", next);
      // The hourly job has to get past the launcher's check of the owners, so an installed update
      // shows that the repair was complete.
      EXPECT_EQ(machine->Wake().exit_code, 0);
      EXPECT_EQ(machine->AppVersion("notes"), next);
    }
  }
}

TEST_P(RecoverTest, KeepsAnApplicationWhoseDiskIsReadOnlyForNow) {
  InstallWithNotes();
  const base::FilePath path = machine->AppPath("paint");
  const testing::SmallDisk disk(path);
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Register("paint", "3.0");
  // With MS_REMOUNT, mount() changes the flags of the existing mount and ignores the source and
  // the type, so both can be empty.
  ASSERT_EQ(mount("", path.value().c_str(), "", MS_REMOUNT | MS_RDONLY, nullptr), 0);

  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--recover"}).exit_code, 0);
  // The application can't be changed at the moment, but it still exists. If the recovery took it
  // for deleted, it would get no updates once the disk is writable again.
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0", "paint 3.0"));
}

TEST_P(RecoverTest, LeavesAnUpdaterWithAllApplicationsWhenItIsKilled) {
  // In the first round only the recovery dies, and its uninstaller goes on after the release. In
  // the second round the uninstaller dies as well, so no process is left that could finish the
  // work.
  for (const bool kills_children : {false, true}) {
    SCOPED_TRACE(kills_children);
    InstallWithNotes();
    const ScratchMachine::Running recover =
        StartHeldUninstall(machine->MakeBundle("11.0"), {"--recover"});
    kill(recover.process.Pid(), SIGKILL);
    ScratchMachine::Finish(recover);
    if (kills_children) {
      machine->KillAll();
      // Simulates an uninstaller that was killed after it had deleted the other versions.
      for (const char* const version : {"9.0", "10.0"})
        ASSERT_TRUE(base::DeletePathRecursively(machine->InstallPath(version)));
    }
    ReleaseUninstall();
    ASSERT_TRUE(machine->WaitUntilQuiet());

    machine->PublishApp("notes", "2.0");
    // Whatever was killed, an updater must be left that runs, still knows "notes" and can update
    // it.
    EXPECT_EQ(machine->Wake().exit_code, 0);
    EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));
    // Clears the machine, so that the next round can install 10.0 afresh.
    EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--uninstall"}).exit_code, 0);
  }
}

// The recovery is killed, but the uninstaller that it has started goes on, and installs the new
// version. The recovery can't write the applications' records back any more. So the uninstaller
// must not delete them from the prefs file.
TEST_P(RecoverTest, KeepsAllApplicationsWhenOnlyItsUninstallerLivesOn) {
  InstallWithNotes();
  const base::FilePath directory = machine->InstallPath("10.0").DirName();
  for (const bool is_link : {false, true}) {
    SCOPED_TRACE(is_link);
    const base::FilePath elsewhere = machine->LibraryPath("elsewhere");
    if (is_link) {
      ASSERT_TRUE(base::Move(directory, elsewhere) &&
                  base::CreateSymbolicLink(elsewhere, directory));
    }
    // The timer is deleted first, so that finding it below proves that the installation has
    // created it anew.
    ASSERT_TRUE(base::DeleteFile(machine->WakeUnit(".timer")));
    const auto recover =
        machine->Start(machine->UpdaterCommand(machine->MakeBundle("11.0"), {"--recover"}));
    // The recovery may only be killed once it has started its uninstaller. If it died earlier,
    // nothing would go on, and the test would check a different case.
    ASSERT_TRUE(Says(recover, "--for-recovery"));
    kill(recover.process.Pid(), SIGKILL);
    ScratchMachine::Finish(recover);
    ASSERT_TRUE(machine->WaitUntilQuiet());
    EXPECT_THAT(machine->InstalledVersions(), ElementsAre("11.0"));
    EXPECT_EQ(machine->CurrentVersion(), "11.0");
    EXPECT_TRUE(base::PathExists(machine->WakeUnit(".timer")));
    EXPECT_FALSE(base::IsLink(directory));
    EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
  }
}

// Until the uninstaller has opened the prefs, a background process can still register applications.
// The recovery must keep these registrations.
TEST_P(RecoverTest, KeepsWhatWasRegisteredAfterItHadBegun) {
  InstallWithNotes();
  const ScratchMachine::Running recover =
      StartHeldUninstall(machine->MakeBundle("10.0"), {"--recover"});
  // Both changes come while the uninstall is held up: a new application, and a higher version of a
  // known one. If the recovery wrote back a copy of the records from its start, "browser" would be
  // missing and "notes" would be back at 1.0.
  SetPref("updateclientdata.apps.browser.pv", "5.0");
  SetPref("updateclientdata.apps.notes.pv", "2.0");
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(recover).exit_code, 0);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 5.0", "notes 2.0"));
}

TEST_P(RecoverTest, SaysWhatFailedAfterTheUninstall) {
  constexpr struct {
    const char* what;
    int mode_of_installer;
    int exit_code;
  } kCases[] = {{"the installer can't be run", 0644, 6}, {"the installer fails", 0755, 104}};
  InstallWithNotes();
  const base::FilePath program = machine->InstallPath("10.0").Append(GetExecutableRelativePath());
  for (const auto& [what, mode, exit_code] : kCases) {
    const ScratchMachine::Running recover =
        StartHeldUninstall(machine->MakeBundle("10.0"), {"--recover"});
    // The file is deleted and created anew, because Linux refuses to write to a program that is
    // being run. This happens during the held uninstall, when the recovery no longer replaces the
    // program but has yet to run it as the installer.
    ASSERT_TRUE(base::DeleteFile(program));
    Put(program, "#!/bin/sh\nexit 104\n", mode);
    ReleaseUninstall();
    EXPECT_EQ(ScratchMachine::Finish(recover).exit_code, exit_code) << what;
    ASSERT_TRUE(machine->WaitUntilQuiet());
    // The records must be back although no installer has succeeded, so the recovery can't make
    // their return depend on its success.
    EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0")) << what;
  }
}

TEST_P(RecoverTest, RemovesNothingWhenItCannotTakeItsPlace) {
  InstallWithNotes();
  // Ten minutes, so that the server started below doesn't end by itself and release the prefs too
  // early.
  machine->settings().Set("idle_timeout_ms", 600'000);
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const base::FilePath pipe = bundle.Append("TarvelBrowserUpdater.app/pipe");
  ASSERT_EQ(mkfifo(pipe.value().c_str(), 0644), 0);
  EXPECT_EQ(machine->RunUpdater(bundle, {"--recover"}).exit_code, 101) << "It can't be copied.";

  // A background process has the prefs open, so the recovery has to wait for them. In the meantime,
  // the test makes the program of the recovery unusable. So the recovery can't start the
  // uninstaller.
  const auto server = machine->Start(machine->UpdaterCommand(bundle, {"--server"}));
  // The order matters. The server must have the prefs open before the recovery starts, and the
  // recovery must be running before its program loses the execute bit, or it couldn't be started
  // at all. Killing the server then releases the prefs.
  ASSERT_TRUE(Says(server, "UpdaterPrefsImpl (global)"));
  const auto recover = machine->Start(machine->UpdaterCommand(bundle, {"--recover"}));
  ASSERT_TRUE(Says(recover, "CreateGlobalPrefsInternal"));
  ASSERT_TRUE(base::SetPosixFilePermissions(bundle.Append(GetExecutableRelativePath()), 0644));
  kill(server.process.Pid(), SIGKILL);
  ScratchMachine::Finish(server);
  // The code is 5 and not 101 as above, so it was the unusable program that stopped the recovery,
  // and not the pipe.
  EXPECT_EQ(ScratchMachine::Finish(recover).exit_code, 5);

  EXPECT_EQ(Pref("active_version"), "\"10.0\"");
  // The call needs a working updater, so it shows that the old installation still runs and not
  // only that its prefs are intact.
  EXPECT_THAT(Call({"GetAppStates"}), testing::StartsWith("notes 1.0;"));
}

TEST_P(RecoverTest, InstallsThoughOtherVersionsAndTheCompanionResist) {
  InstallWithNotes();
  PutOtherVersion("exit 1");
  PutCompanion();
  machine->PublishApp("paint", "1.0");
  EXPECT_EQ(
      machine
          ->RunUpdater(machine->MakeBundle("10.0"), {"--force-install", "--install=appguid=paint"})
          .exit_code,
      0);
  // The other version fails to uninstall itself, but must be gone all the same.
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0"));
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0", "paint 1.0"));
}

TEST_P(RecoverTest, LetsNoInstallerInBesideOneThatAKilledServerHasLeft) {
  const base::FilePath log = machine->Path("tmp/installers"), hold = machine->Path("tmp/installer");
  InstallWithNotes();
  Put(hold, "");
  // The installer notes its begin, waits as long as the file `hold` exists, and notes its end. So
  // the log shows whether two installers ran at the same time.
  machine->PublishApp("notes", "2.0",
                      "echo begin >> '" + log.value() + "'; while [ -e '" + hold.value() +
                          "' ]; do sleep 0.05; done; echo end >> '" + log.value() + "'");
  const Texts update = machine->UpdaterCommand(machine->Current(), {"--update-apps"});
  const ScratchMachine::Running killed = machine->Start(update);
  ASSERT_TRUE(Eventually([&] { return Read(log) == "begin\n"; }));
  kill(killed.process.Pid(), SIGKILL);
  ScratchMachine::Finish(killed);
  // The client and the servers are dead now, but the installer still waits for `hold`. No process
  // is left that could remember it, so the next updater has to notice it in another way.
  KillServers();

  EXPECT_EQ(machine->Run(machine->UpdaterCommand(machine->Current(), {"--recover"})).exit_code, 0);
  const ScratchMachine::Running next = machine->Start(update);
  // Waits until the second updater either says that it waits or has started its installer too
  // early. The second condition ends the wait at once if the rule is broken, and the last check
  // then reports it.
  EXPECT_TRUE(Eventually([&] {
    return machine->Log().find("has to wait for another installer") != std::string::npos ||
           Read(log) != "begin\n";
  }));
  ASSERT_TRUE(base::DeleteFile(hold));
  EXPECT_EQ(ScratchMachine::Finish(next).exit_code, 0);
  // The second installer begins only after the first has ended. If they overlapped, two begins
  // would follow each other. It runs at all because the killed server couldn't record version 2.0.
  EXPECT_EQ(Read(log), "begin\nend\nbegin\nend\n");
}

}  // namespace
}  // namespace updater
