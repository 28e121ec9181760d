/*
 * Installs updater bundles on a scratch machine and checks what is left there: exit codes,
 * installed and active versions, registered applications, prefs and the log. A typical test
 * publishes applications on the machine's update server, makes a bundle of some version, runs it
 * with a role such as "--install", and then lets the hourly job run with Wake(). Where the order
 * of two processes matters, a DiskStepper holds one of them before a change of the disk, or the
 * server holds a download back. Version 10.0 is usually the first one installed, and other
 * versions meet it as rivals or repairers.
 */
#include <gmock/gmock.h>

#include <set>

#include "base/files/file_util.h"
#include "base/values/json_writer.h"
#include "lumet/updater/process_tests/disk_stepper.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"
#include "testing/output.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::Eventually;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

using InstallTest = UpdaterFixture;
// The tests run in the System scope and in the User scope. IsSystem() tells which one it is, and
// tests that make sense in only one of them skip themselves.
INSTANTIATE_IN_BOTH_SCOPES(InstallTest);

// The tag names two applications, and both are published, so "paint" could be installed too. Only
// "notes" may be registered, with the values that stand between its own "appguid" and the next
// one: its "ap" is "beta", not "stable".
TEST_P(InstallTest, InstallsTheFirstApplicationAsTheTagSays) {
  // The installer keeps a copy of the file that its fourth argument names, so that the test can
  // read the installer data afterwards.
  machine->PublishApp("notes", "1.0", "cp \"$4\" \"$app/data\"");
  machine->PublishApp("paint", "1.0");
  EXPECT_EQ(machine
                ->RunUpdater(machine->MakeBundle("10.0"),
                             {"--handoff=appguid=notes&ap=beta&installerdata=a%20b&brand=ACME&"
                              "appguid=paint&ap=stable"})
                .exit_code,
            0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
  EXPECT_EQ(Pref("updateclientdata.apps.notes.ap"), "\"beta\"");
  EXPECT_EQ(Pref("updateclientdata.apps.notes.bc"), "\"ACME\"");
  // The tag's "a%20b" has to arrive decoded, as "a b".
  EXPECT_THAT(Read(machine->AppPath("notes").Append("data")), testing::EndsWith("a b"));
  EXPECT_EQ(Pref("active_version"), "\"10.0\"");
  EXPECT_EQ(UpdatersOwnVersion(), "\"10.0\"");
  EXPECT_NE(Pref("swapping"), "true");
}

// The values go different ways: the data index and the language into the update check, the "iid"
// into the prefs. Looking for the language in the log as well proves that the request was logged
// at all. Without that, a missing "secret" would prove nothing.
TEST_P(InstallTest, PassesOnWhatElseTheTagSays) {
  machine->PublishApp("notes", "1.0");
  EXPECT_EQ(machine
                ->RunUpdater(machine->MakeBundle("10.0"),
                             {"--install=appguid=notes&installdataindex=secret&iid=J&lang=de"})
                .exit_code,
            0);
  EXPECT_THAT(*base::WriteJson(machine->server().checks().front()),
              testing::AllOf(HasSubstr(R"("index":"secret")"), HasSubstr(R"("lang":"de")"),
                             HasSubstr(R"("installsource":"taggedmi")")));
  EXPECT_EQ(Pref("updateclientdata.apps.notes.iid"), "\"J\"");
  // All users can read the log and the history, so they must not contain the secret.
  EXPECT_THAT(machine->Log() + Read(machine->InstallPath("updater_history.jsonl")),
              testing::AllOf(HasSubstr(R"(\"lang\":\"de\")"), testing::Not(HasSubstr("secret"))));
}

TEST_P(InstallTest, TrustsTheAuthorityThatItsSettingsName) {
  testing::UpdateServer secure({.https = true});
  secure.Publish("notes", "1.0", testing::MakePackage({{".install", "#!/bin/sh\n", 0755}}));
  // These settings replace the ones that lead to the machine's own server. "notes" is published
  // only on the HTTPS server, so the installation can't succeed without it.
  for (const auto& [key, value] : secure.SettingsForTestUpdater())
    machine->settings().Set(key, value.Clone());
  EXPECT_EQ(machine->RunUpdater(machine->MakeBundle("10.0"), {"--install=appguid=notes"}).exit_code,
            0);
}

// An older and a newer installer both get their application installed, but neither takes over from
// 10.0. The older version doesn't stay on the disk, while the newer one stays beside the active
// version.
TEST_P(InstallTest, LeavesTheActiveVersionInCharge) {
  InstallWithNotes();
  machine->PublishApp("paint", "1.0");
  machine->PublishApp("mail", "1.0");
  EXPECT_EQ(
      machine->RunUpdater(machine->MakeBundle("9.0"), {"--install", "--app-id=paint"}).exit_code,
      0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0"));
  EXPECT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--install=appguid=mail"}).exit_code,
            0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0", "11.0"));
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_THAT(RegisteredApps(), ElementsAre("mail 1.0", "notes 1.0", "paint 1.0"));
}

// Each round installs a lower version than the one before, first 9.0 over 10.0 and then 8.0 over
// 9.0. An older version normally leaves the active one in charge, so it can win here only because
// the active one doesn't start.
TEST_P(InstallTest, TakesThePlaceOfAVersionThatCannotBeStarted) {
  InstallWithNotes();
  // This is a function because the active version changes: the first round overwrites the program
  // of 10.0, the second that of 9.0.
  const auto program = [this] { return machine->Current().Append(GetExecutableRelativePath()); };
  // The table is filled before the first round, while the program of 10.0 is still intact. The
  // damaged program consists of its first 1 << 20 = 1,048,576 bytes.
  const struct {
    const char* what;
    std::string content;  // Replaces the program of the active version.
    const char* next;     // The version that is installed after that.
  } kCases[] = {
      // An upgrade of the distribution may remove a library that the program needs. Then the
      // dynamic linker ends the program with this exit code.
      {"a library is missing", "#!/bin/sh\nexit 127", "9.0"},
      {"the program is damaged", Read(program()).substr(0, 1 << 20), "8.0"}};
  // The test fails if anything waits for this timeout.
  machine->settings().Set("connection_timeout_ms", 600'000);
  for (const auto& [what, content, next] : kCases) {
    SCOPED_TRACE(what);
    Put(program(), content, 0755);
    EXPECT_EQ(machine->RunUpdater(machine->MakeBundle(next), {"--install"}).exit_code, 0);
    EXPECT_EQ(machine->CurrentVersion(), next);
    EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
  }
}

TEST_P(InstallTest, WaitsForAnUninstallerThatWouldDeleteItsVersionToo) {
  if (!DiskStepper::IsAvailable()) GTEST_SKIP() << "System calls can't be held here";
  InstallWithNotes();
  const Texts install = machine->UpdaterCommand(machine->MakeBundle("11.0"), {"--install"});
  const base::FilePath old = machine->InstallPath("10.0").Append(GetExecutableRelativePath());
  DiskStepper uninstall(*machine, machine->UpdaterCommand(machine->Current(), {"--uninstall"}));
  while (base::PathExists(old)) ASSERT_TRUE(uninstall.Next());
  const ScratchMachine::Running running = machine->Start(install);
  // The uninstaller may go on only after the installer has come this far. Otherwise the two might
  // not overlap, and the test would prove nothing.
  EXPECT_TRUE(Says(running, "CreateGlobalPrefsInternal"));
  while (uninstall.Next()) continue;
  // The loop above ends when no process is left on the machine, so the installer has ended too,
  // and this only collects its exit code.
  EXPECT_EQ(ScratchMachine::Finish(running).exit_code, 0);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
}

TEST_P(InstallTest, DoesNotMindIfTheActiveVersionIsUninstalledWhileItIsRepaired) {
  if (!IsSystem()) GTEST_SKIP() << "Only bundles of the System scope are repaired";
  if (!DiskStepper::IsAvailable()) GTEST_SKIP() << "System calls can't be held here";
  InstallWithNotes();
  const base::FilePath old = machine->InstallPath("10.0");
  const std::string launcher = old.Append(GetLauncherRelativePath()).value();
  // Mode 0755 has no setuid bit, so the installer of 11.0 finds something to repair in 10.0.
  ASSERT_EQ(machine->Run({"/bin/chmod", "0755", launcher}).exit_code, 0);
  DiskStepper install(*machine,
                      machine->UpdaterCommand(machine->MakeBundle("11.0"), {"--install"}));
  // The installer is stopped just before it changes something inside the folder of 10.0, and the
  // test deletes that folder before the change goes on. The slash keeps out other folders whose
  // names merely begin with "10.0".
  while (const std::optional<DiskStepper::Step> step = install.Next())
    if (step->place.starts_with(old.value() + "/")) base::DeletePathRecursively(old);
  EXPECT_EQ(ScratchMachine::Finish(install.program()).exit_code, 0);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
}

// An installation, two runs of the hourly job, a recovery and an update to 11.0 all have to leave
// the server alone while "eula_required" is true.
TEST_P(InstallTest, AsksNoServerOfflineOrBeforeTheLicenceIsAccepted) {
  machine->PublishApp("notes", "1.0");
  EXPECT_EQ(machine
                ->RunUpdater(machine->MakeBundle("10.0"),
                             {"--install=appguid=notes", "--offlinedir=x", "--eularequired"})
                .exit_code,
            0);
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--recover"}).exit_code, 0);
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(Pref("eula_required"), "true");
  EXPECT_THAT(machine->server().http().requests(), IsEmpty());

  // Once the licence is accepted, the new version is tested, and becomes the active one.
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--install=appguid=notes"}).exit_code, 0);
  machine->PublishApp(kQualificationAppId, "0.2");
  // Two runs of the hourly job have to be enough to test 11.0 and to make it the active version.
  for (int wake = 0; wake < 2; ++wake) EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
}

// The installer is killed as soon as the timer's unit exists. From then on the hourly job could
// run and ask the server, so the installer has to record the missing licence before it creates the
// timer.
TEST_P(InstallTest, KilledInstallationDoesNotForgetTheLicence) {
  if (!DiskStepper::IsAvailable()) GTEST_SKIP() << "System calls can't be held here";
  DiskStepper install(*machine, machine->UpdaterCommand(machine->MakeBundle("10.0"),
                                                        {"--install", "--eularequired"}));
  while (!base::PathExists(machine->WakeUnit(".timer"))) ASSERT_TRUE(install.Next());
  machine->KillAll();
  ScratchMachine::Finish(install.program());
  // The hourly job's command completes the interrupted installation: 10.0 becomes active, still
  // without a request to the server.
  EXPECT_EQ(machine->RunUpdater(machine->InstallPath("10.0"), {"--wake-all"}).exit_code, 0);
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_THAT(machine->server().http().requests(), IsEmpty());
}

TEST_P(InstallTest, FailedInstallationLeavesNoLicenceToTheNextOne) {
  // The hourly job can't be installed, since there is a file in the place of the units' folder.
  const std::string units = machine->WakeUnit("").DirName().value();
  const auto run = [&](const char* script) {
    ASSERT_EQ(machine->Run({"/bin/sh", "-ec", script, units}).exit_code, 0);
  };
  run("rm -rf \"$0\"; mkdir -p \"${0%/*}\"; : >\"$0\"");
  const base::FilePath bundle = machine->MakeBundle("10.0");
  EXPECT_EQ(machine->RunUpdater(bundle, {"--install", "--eularequired"}).exit_code, 103);
  EXPECT_EQ(Pref("eula_required"), "true");
  run("rm \"$0\"");
  EXPECT_EQ(machine->RunUpdater(bundle, {"--install"}).exit_code, 0);
  // The second installation wasn't told to wait for a licence, so it has to clear what the failed
  // one had recorded.
  EXPECT_EQ(Pref("eula_required"), "false");
}

TEST_P(InstallTest, FailedInstallerIsNoSuccessAndTheUpdaterLeaves) {
  // An exit code other than zero tells the updater that the installer has failed.
  machine->PublishApp("notes", "1.0", "exit 3");
  const ScratchMachine::Outcome outcome =
      machine->RunUpdater(machine->MakeBundle("10.0"), {"--install=appguid=notes"});
  EXPECT_EQ(outcome.exit_code, 10);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
  // After the failure, the updater has uninstalled itself and deleted its log. So it has to print
  // the reason.
  EXPECT_THAT(outcome.errors,
              HasSubstr("Installing \"notes\" failed: kInstallFailed, error category "
                        "3, error code 74103, extra code 3."));
}

TEST_P(InstallTest, UpdateAppsTellsADeadMachineFromAHealthyOne) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const ScratchMachine::Outcome dead = machine->RunUpdater(bundle, {"--update-apps"});
  EXPECT_EQ(dead.exit_code, 82);
  EXPECT_EQ(dead.output, "No updater answers.\n");
  ASSERT_EQ(machine->RunUpdater(bundle, {"--install"}).exit_code, 0);
  // This removes all registrations. A working updater without applications has nothing to update,
  // which still counts as success, unlike a machine where no updater answers.
  SetPref("updateclientdata", base::Value::Dict());
  EXPECT_EQ(machine->RunUpdater(bundle, {"--update-apps"}).exit_code, 0);
}

// If the installation succeeded without the hourly job, nobody would notice that there are no
// updates any more.
TEST_P(InstallTest, FailsWhereALostHourlyJobCannotComeBack) {
  // The installation works at first. Then a file takes the place of the units' folder, and
  // installing the same version again must report that the hourly job can't be restored.
  InstallWithNotes();
  const base::FilePath units = machine->WakeUnit("").DirName();
  ASSERT_TRUE(base::DeletePathRecursively(units) && base::WriteFile(units, ""));
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--install"}).exit_code, 103);
}

TEST_P(InstallTest, RefusesWhatCannotWork) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  // An unknown key in the tag is refused, and so is an application's id that ends with a no-break
  // space.
  EXPECT_EQ(machine->RunUpdater(bundle, {"--install=colour=red", "--server"}).exit_code, 50);
  EXPECT_EQ(machine->RunUpdater(bundle, {"--install", "--app-id=notes\u00A0"}).exit_code, 50);

  // Runs the roles as the wrong user for their scope.
  for (const char* const role : {"--install", "--update", "--uninstall", "--uninstall-self"}) {
    // The command names the scope that doesn't fit: in the System scope's tests root asks for the
    // User scope, and in the User scope's tests an ordinary user asks for the System scope.
    Texts command = {bundle.Append(GetExecutableRelativePath()).value(), role};
    if (!IsSystem()) command.push_back("--system");
    const ScratchMachine::Outcome outcome = machine->Run(command);
    EXPECT_EQ(outcome.exit_code, 42) << role;
    EXPECT_THAT(outcome.errors, HasSubstr("not compatible with the current scope")) << role;
  }
  // As the wrong user, a recovery fails because it can't open the global prefs.
  Texts recover = {bundle.Append(GetExecutableRelativePath()).value(), "--recover"};
  if (!IsSystem()) recover.push_back("--system");
  EXPECT_EQ(machine->Run(recover).exit_code, 1);
  EXPECT_THAT(machine->InstalledVersions(), IsEmpty());

  // Any user may run "--update-apps" in the System scope, but root may not run it in the User
  // scope.
  if (!IsSystem()) return;
  const ScratchMachine::Outcome outcome =
      machine->Run({bundle.Append(GetExecutableRelativePath()).value(), "--update-apps"});
  EXPECT_EQ(outcome.exit_code, 42);
  EXPECT_EQ(outcome.output, "The current user is not compatible with the current scope.\n");
}

TEST_P(InstallTest, ReportsAPolicyFileThatOthersCanWriteOnce) {
  const std::string file = "Library/Managed Preferences/com.tarvel.Vordell.plist";
  Put(machine->Path(file), "<plist/>", 0666);
  InstallWithNotes();
  // Each process reports the file once. Several background processes may have served the client,
  // one after the other.
  std::vector<std::string> reporters;
  // The text before a line's first colon stands for the process that wrote it. If the same text
  // comes twice, the set is smaller than the list: "a", "b", "a" give 2 and 3.
  for (const std::string& line : testing::LinesOf(machine->Log()))
    if (line.find(file + ": ") != line.npos) reporters.push_back(line.substr(0, line.find(':')));
  EXPECT_THAT(reporters, Not(IsEmpty()));
  EXPECT_EQ(std::set(reporters.begin(), reporters.end()).size(), reporters.size());
}

TEST_P(InstallTest, SecondSetupOfAVersionGivesUp) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  machine->PublishApp("notes", "1.0");
  machine->server().SpoilNextDownload(testing::Fault::kHeld);
  const auto first = machine->Start(machine->UpdaterCommand(bundle, {"--install=appguid=notes"}));
  // Once the download has begun, the first setup is certainly under way, and it can't finish
  // before Release().
  ASSERT_TRUE(Eventually([&] { return !machine->server().downloads().empty(); }));

  const auto update = machine->Start(machine->UpdaterCommand(bundle, {"--update"}));
  EXPECT_EQ(machine->Run(machine->UpdaterCommand(bundle, {"--uninstall"})).exit_code, 75);
  // Both rivals have to end before the download is released, so they can't simply have waited for
  // the first setup.
  EXPECT_EQ(ScratchMachine::Finish(update).exit_code, 75);
  machine->server().http().Release();
  EXPECT_EQ(ScratchMachine::Finish(first).exit_code, 0);
}

TEST_P(InstallTest, LetsEverybodyReachTheUpdaterAgain) {
  if (!IsSystem()) GTEST_SKIP() << "Only the machine's updater serves others";
  InstallWithNotes();
  const base::FilePath same = machine->MakeBundle("10.0");
  const base::FilePath older = machine->MakeBundle("9.0");
  const struct {
    const char* change;
    base::FilePath installer;
    bool is_updated = true;  // Whether the hourly job still updates.
    // What `GetVersion` returns to another user after the hourly job has run. If other users can't
    // enter the updater's folders any more, the result is "invalid". The hourly job doesn't change
    // that, because an administrator may have closed the folders on purpose.
    const char* answer = "invalid";
  } kCases[] = {{"chmod -R 777 Library", same, true, "10.0"},
                {"chmod -R go-rwx Library", older},
                {"chown -R root:root Library", machine->Current()},
                {"cp -r Library copy && rm -r Library && mv copy Library", older},
                {"find Library -perm -4000 -delete", same, false}};
  int version = 1;
  // Each round spoils the files in its own way, lets the hourly job try to update "notes", and
  // then has an installer repair the rest. A new version is published each time, "2" in the first
  // round, so that an update by an earlier round can't be mistaken for a new one.
  for (const auto& [change, installer, is_updated, answer] : kCases) {
    SCOPED_TRACE(change);
    ASSERT_EQ(machine->Run({"/bin/sh", "-c", change}).exit_code, 0);
    const std::string next = std::to_string(++version);
    machine->PublishApp("notes", next);
    EXPECT_EQ(machine->Wake().exit_code, 0);
    EXPECT_EQ(machine->AppVersion("notes") == next, is_updated);
    // The message may stay in the log, so the only case that expects it comes last.
    EXPECT_EQ(machine->Log().find("launcher is missing") == std::string::npos, is_updated);
    EXPECT_EQ(Call({"GetVersion"}, ScratchMachine::kNobody), answer);

    EXPECT_EQ(machine->RunUpdater(installer, {"--install"}).exit_code, 0);
    EXPECT_EQ(Call({"GetVersion"}, ScratchMachine::kNobody), "10.0");
    // Background processes of this round must not run into the next change.
    ASSERT_TRUE(machine->WaitUntilQuiet());
  }
}

// Each command gives files of the updater to another user. The first program that root runs after
// that is the installer of an older version, which has to repair everything.
TEST_P(InstallTest, LeavesRootNothingToRunThatOthersOwn) {
  if (!IsSystem()) GTEST_SKIP() << "A user's updater lies where only they can write";
  InstallWithNotes();
  const base::FilePath older = machine->MakeBundle("9.0");
  for (const char* const change :
       {"chown -R nobody .", "cd */Tarvel/*/10.0/*/*/MacOS; install -o nobody *r own; mv own *r",
        "cd Tarvel/*; b=$(echo *e); rm $b; install -o nobody -D /bin/true $b/Contents/Helpers/"
        "vdadmin"}) {
    SCOPED_TRACE(change);
    // With "-e" the script stops at the first command that fails, for example if a pattern for
    // "cd" matches nothing.
    const std::string script = std::string("cd Library; ") + change;
    ASSERT_EQ(machine->Run({"/bin/sh", "-ec", script}).exit_code, 0);
    EXPECT_EQ(machine->RunUpdater(older, {"--install"}).exit_code, 0);
    EXPECT_EQ(machine->Wake().exit_code, 0);
    EXPECT_EQ(Call({"GetVersion"}, ScratchMachine::kNobody), "10.0");
    ASSERT_TRUE(machine->WaitUntilQuiet());
    // "-perm /111" matches files that at least one class of users may execute. Files that can't be
    // executed may still belong to the other user.
    EXPECT_EQ(
        machine->Run({"/bin/sh", "-c", "find Library -type f -user nobody -perm /111"}).output, "");
  }
}

TEST_P(InstallTest, DamagedBundleNeverServesTheMachine) {
  if (!IsSystem()) GTEST_SKIP() << "Only the System scope's launcher checks signatures";
  // The test fails if anything waits for this timeout.
  machine->settings().Set("connection_timeout_ms", 600'000);
  const base::FilePath bundle = machine->MakeBundle("10.0");
  // The file is added after the bundle was made, so the signature doesn't cover it. The installer
  // has to fail and leave no version behind.
  Put(bundle.Append("TarvelBrowserUpdater.app/Contents/Resources/added"), "x");
  EXPECT_EQ(machine->RunUpdater(bundle, {"--install"}).exit_code, 102);
  EXPECT_THAT(machine->InstalledVersions(), IsEmpty());
}

}  // namespace
}  // namespace updater
