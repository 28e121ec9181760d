// Setup as the updater's real processes do it.

#include "lumet/updater/setup/setup.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <list>

#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "lumet/updater/testing/scratch_machine_fixture.h"
#include "testing/file_fixture.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

constexpr char kLauncher[] = "TarvelBrowserUpdater.app/Contents/Helpers/launcher";
constexpr char kProgram[] = "TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater";
using Versions = std::vector<std::string>;

struct stat StatusOf(const base::FilePath& path) {
  struct stat status = {};
  EXPECT_EQ(lstat(path.value().c_str(), &status), 0) << path;
  return status;
}

mode_t ModeOf(const base::FilePath& path) { return StatusOf(path).st_mode & 07777; }

class SetupTest : public ScratchMachineFixture {
 protected:
  int Run(const base::FilePath& bundle, const std::string& role) {
    return machine->RunUpdater(bundle, {role}).exit_code;
  }
};
INSTANTIATE_IN_BOTH_SCOPES(SetupTest);

TEST_P(SetupTest, ThePackagesScriptInstallsACandidateWhateverTheUmask) {
  const base::FilePath package = machine->MakeBundle("10.0");
  constexpr struct {
    const char* mask;
    mode_t old_folders;
  } kCases[] = {{"077", 0700}, {"000", 0777}};
  for (const auto& [mask, old_folders] : kCases) {
    SCOPED_TRACE(mask);
    ASSERT_TRUE(base::DeletePathRecursively(machine->InstallPath("10.0")));
    if (IsSystem()) {  // Whose launcher is for everybody, and refuses a way on which others write.
      const base::FilePath folder = machine->InstallPath();
      ASSERT_TRUE(base::CreateReadableDirectory(folder) &&
                  base::SetPosixFilePermissions(folder, old_folders) &&
                  base::SetPosixFilePermissions(folder.DirName().DirName(), old_folders));
    }
    const ScratchMachine::Outcome outcome =
        machine->Run({"/bin/sh", "-c", "umask $0; UPDATE_IS_MACHINE=$1 \"$2\"", mask,
                      IsSystem() ? "1" : "0", package.Append(".install").value()});
    ASSERT_EQ(outcome.exit_code, 0) << outcome.errors;
    EXPECT_NE(outcome.errors.find("nothing wakes"), std::string::npos);

    const base::FilePath version = machine->InstallPath("10.0");
    const mode_t open = IsSystem() ? 0755 : 0700;
    EXPECT_EQ(ModeOf(version), open);
    EXPECT_EQ(ModeOf(version.Append(kProgram)), open);
    EXPECT_EQ(ModeOf(version.Append(kProgram).DirName().Append("test_settings.json")), open & 0666);
    EXPECT_EQ(ModeOf(version.Append(kLauncher)), IsSystem() ? 04755u : 0700u);
    if (IsSystem()) {
      EXPECT_EQ(ModeOf(machine->Path("var/lib/com.tarvel.BrowserUpdater.wake.system")
                           .Append(base::FilePath(kProgram).BaseName())),
                0755u);
    }
    const uid_t client = IsSystem() ? ScratchMachine::kNobody : machine->user();
    // The program that changes the user can still start everything itself.
    const std::vector<std::string> launch = {"/usr/bin/env", version.Append(kLauncher).value(),
                                             "--test"};
    EXPECT_EQ(machine->Run(launch, client).exit_code, 0);
    EXPECT_TRUE(machine->WaitUntilQuiet());
  }
  EXPECT_EQ(machine->CurrentVersion(), "");
  std::string unit;
  EXPECT_TRUE(base::ReadFileToString(machine->WakeUnit(".service"), &unit));
  EXPECT_NE(unit.find("\"" + machine->InstallPath().value() + "\" \"" + kProgram + "\"" +
                      (IsSystem() ? " --system \"" : "\n")),
            std::string::npos)
      << unit;
}

TEST_P(SetupTest, ReplacesTheSameVersionUnlessItRunsFromThere) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const base::FilePath installed = machine->InstallPath("10.0");
  const base::FilePath stray = installed.Append("TarvelBrowserUpdater.app/stray");
  ASSERT_EQ(Run(bundle, "--update"), 0);
  const ino_t program = StatusOf(installed.Append(kProgram)).st_ino;
  EXPECT_EQ(Run(installed, "--update"), 0);
  EXPECT_EQ(StatusOf(installed.Append(kProgram)).st_ino, program);
  ASSERT_TRUE(base::WriteFile(stray, ""));
  EXPECT_EQ(Run(bundle, "--update"), 0);
  EXPECT_FALSE(base::PathExists(stray));
}

TEST_P(SetupTest, SaysWhichStepFailed) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const base::FilePath pipe = bundle.Append("TarvelBrowserUpdater.app/pipe");
  ASSERT_EQ(mkfifo(pipe.value().c_str(), 0644), 0);
  EXPECT_EQ(Run(bundle, "--update"), 101);
  EXPECT_EQ(machine->InstalledVersions(), Versions());
  ASSERT_TRUE(base::DeleteFile(pipe));

  // Whatever lies around a program outside its bundle isn't the updater's to copy.
  const base::FilePath loose = bundle.Append("loose");
  ASSERT_TRUE(base::Move(bundle.Append("TarvelBrowserUpdater.app"), loose));
  std::vector<std::string> command = machine->UpdaterCommand(bundle, {"--update"});
  command.front() = loose.Append("Contents/MacOS/TarvelBrowserUpdater").value();
  EXPECT_EQ(machine->Run(command).exit_code, 101);

  const base::FilePath units = machine->WakeUnit("").DirName();
  ASSERT_TRUE(base::CreateReadableDirectory(units.DirName()) && base::WriteFile(units, ""));
  EXPECT_EQ(Run(machine->MakeBundle("10.0"), "--update"), 103);
}

TEST_P(SetupTest, MakesNothingSetUserIdButTheMakersLauncher) {
  if (!IsSystem()) return;  // A user's launcher has no rights to give.
  const base::FilePath victim = machine->Path("elsewhere/launcher");
  ASSERT_TRUE(base::CreateDirectory(victim.DirName()) && base::WriteFile(victim, ""));
  for (const char* const change : {"cp /bin/true \"$1\"", "ln -sf \"$0\" \"$1\"",
                                   "cd \"${1%/*}/..\"; rm -r Helpers; ln -s \"${0%/*}\" Helpers"}) {
    SCOPED_TRACE(change);
    const base::FilePath bundle = machine->MakeBundle("10.0");
    const std::string launcher = bundle.Append(kLauncher).value();
    ASSERT_EQ(machine->Run({"/bin/sh", "-c", change, victim.value(), launcher}).exit_code, 0);
    EXPECT_EQ(Run(bundle, "--update"), 102);
    EXPECT_EQ(ModeOf(victim) & S_ISUID, 0u);
    EXPECT_EQ(machine->InstalledVersions(), Versions());
  }
}

TEST_P(SetupTest, ClosesWhatOthersMayWrite) {
  if (!IsSystem()) return;  // A user's launcher doesn't mind.
  const base::FilePath bundle = machine->MakeBundle("10.0");
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(bundle, "--install=appguid=notes"), 0);
  const base::FilePath victim = machine->Path("elsewhere");
  ASSERT_TRUE(base::CreateDirectory(victim) && base::SetPosixFilePermissions(victim, 0777) &&
              base::CreateSymbolicLink(victim, machine->InstallPath("link")));
  constexpr char kHelper[] =
      "PrivilegedHelperTools/com.tarvel.TarvelBrowser.UpdaterPrivilegedHelper";
  constexpr char kCompanion[] = "Application Support/Tarvel/EnterpriseCompanion";
  ASSERT_TRUE(base::CreateReadableDirectory(machine->LibraryPath(kCompanion)) &&
              base::CreateReadableDirectory(machine->LibraryPath(kHelper).DirName()) &&
              base::WriteFile(machine->LibraryPath(kHelper), ""));
  const auto open_all = [&] {
    const std::string library = machine->LibraryPath("x").DirName().value();
    ASSERT_EQ(machine->Run({"/bin/chmod", "-R", "g+w", library}).exit_code, 0);
  };

  open_all();
  // Somebody has made use of that, and mounted file systems of their own, which stay theirs.
  std::list<testing::SmallDisk> disks;
  for (const char* const name : {"a", "b", "c", "d", "e", "f"}) {
    const base::FilePath disk = machine->InstallPath(name);
    ASSERT_TRUE(disks.emplace_back(disk).is_mounted() && base::SetPosixFilePermissions(disk, 0755));
  }
  const base::FilePath shim =
      machine->LibraryPath("Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle");
  const base::FilePath caches = machine->LibraryPath("Caches");
  const base::FilePath exchanged[] = {shim, shim.DirName(), caches, machine->Current()};
  for (const base::FilePath& place : {shim, caches})
    ASSERT_TRUE(base::DeletePathRecursively(place) && base::CreateSymbolicLink(victim, place));
  for (const base::FilePath& place : exchanged)
    ASSERT_EQ(lchown(place.value().c_str(), ScratchMachine::kNobody, 0), 0) << place;
  // Every process would wait at the one, and write where the other leads.
  const base::FilePath pipe = machine->InstallPath("updater.log");
  const base::FilePath link = machine->InstallPath("updater_history.jsonl");
  ASSERT_TRUE(base::DeleteFile(pipe) && mkfifo(pipe.value().c_str(), 0666) == 0 &&
              base::DeleteFile(link) && base::CreateSymbolicLink(victim.Append("x"), link));
  for (const base::FilePath& trap : {pipe, link})
    ASSERT_EQ(lchown(trap.value().c_str(), ScratchMachine::kNobody, 0), 0) << trap;
  machine->PublishApp("notes", "2.0");
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_TRUE(base::PathExists(shim.Append("Contents/Helpers/vdadmin")));
  for (const base::FilePath& place : exchanged) {
    struct stat info;
    ASSERT_EQ(lstat(place.value().c_str(), &info), 0) << place;
    EXPECT_EQ(info.st_uid, 0u) << place;
  }
  EXPECT_EQ(machine
                ->Run({"/usr/bin/find", machine->InstallPath().value(), "-perm", "/022", "!",
                       "-type", "l"})
                .output,
            "");
  for (const char* const place : {"", "Tarvel", "Tarvel/TarvelBrowserUpdate", kCompanion, "Caches",
                                  "PrivilegedHelperTools", kHelper})
    EXPECT_EQ(ModeOf(machine->LibraryPath(place)) & 022, 0u) << place;
  EXPECT_EQ(ModeOf(victim), 0777u);
  EXPECT_TRUE(base::IsDirectoryEmpty(victim));

  // It asks the version that is there, and puts no other in its place.
  open_all();
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install=appguid=notes"), 0);
  EXPECT_EQ(machine->InstalledVersions(), Versions{"10.0"});
  EXPECT_EQ(ModeOf(machine->InstallPath("10.0").Append(kLauncher)), 04755u);

  // A version whose program they have changed goes, though that is root's.
  open_all();
  ChangeProgram(machine->InstallPath("10.0").Append(kProgram), "#!/bin/sh");
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install=appguid=notes"), 0);
  EXPECT_EQ(machine->InstalledVersions(), Versions{"9.0"});

  // One that is mounted may be theirs, whatever it says of owners.
  const testing::SmallDisk version(machine->InstallPath("11.0"));
  ASSERT_TRUE(version.is_mounted() &&
              base::CreateDirectory(machine->InstallPath("11.0/TarvelBrowserUpdater.app")));
  EXPECT_EQ(Run(machine->Current(), "--wake-all"), kErrorFailedToDeleteFolder);
}

TEST_P(SetupTest, GivesBackToRootWhatBecameSomebodyElses) {
  if (!IsSystem()) return;  // A user's files are that user's.
  const auto give_away = [&] {
    const std::string owner = base::NumberToString(ScratchMachine::kNobody);
    const std::string library = machine->LibraryPath("").value();
    ASSERT_EQ(machine->Run({"/bin/chown", "-R", owner + ":" + owner, library}).exit_code, 0);
  };
  const auto find_others = [&] {
    return machine
        ->Run({"/usr/bin/find", machine->LibraryPath("").value(), "-name", "Caches", "-prune", "-o",
               "!", "(", "-user", "root", "-group", "root", ")", "-print"})
        .output;
  };
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install=appguid=notes"), 0);
  const base::FilePath report = machine->InstallPath("crash_reports/report");
  const base::FilePath policies = machine->InstallPath("DeviceManagement/some/policies");
  for (const base::FilePath& file : {report, policies})
    ASSERT_TRUE(base::CreateDirectory(file.DirName()) && base::WriteFile(file, "secret") &&
                base::SetPosixFilePermissions(file, 0600));
  give_away();
  // They have files open, and have left what no process should read.
  const base::FilePath program = machine->InstallPath("10.0").Append(kProgram);
  const ino_t old_files[] = {StatusOf(report).st_ino, StatusOf(program).st_ino};
  const base::FilePath endless = machine->InstallPath("endless");
  ASSERT_TRUE(base::WriteFile(endless, "") && truncate(endless.value().c_str(), 1LL << 40) == 0 &&
              chown(endless.value().c_str(), ScratchMachine::kNobody, 0) == 0);

  // The installer finds the way to "vdadmin", and asks the version that is there.
  const std::string admin =
      machine->LibraryPath("Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle").value() +
      "/Contents/Helpers/vdadmin";
  machine->PublishApp("notes", "2.0", "test -x '" + admin + "'");
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install=appguid=notes"), 0);
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_EQ(machine->InstalledVersions(), Versions{"10.0"});
  EXPECT_EQ(find_others(), "");
  EXPECT_EQ(ModeOf(program.DirName().DirName().Append("Helpers/launcher")), 04755u);
  EXPECT_NE(StatusOf(report).st_ino, old_files[0]);
  EXPECT_NE(StatusOf(program).st_ino, old_files[1]);
  EXPECT_EQ(ModeOf(report), 0600u);
  EXPECT_EQ(ModeOf(report.DirName()), 0700u);
  EXPECT_FALSE(base::PathExists(endless) || base::PathExists(policies));

  // What they have changed doesn't run, nor does it become root's. Neither does all that they add.
  const std::string many = machine->InstallPath("many").value();
  const std::string add_many = "mkdir \"$0\" && cd \"$0\" && touch $(seq 1100)";
  ASSERT_EQ(machine->Run({"/bin/sh", "-c", add_many, many}).exit_code, 0);
  give_away();
  const base::FilePath proof = machine->Path("proof");
  ChangeProgram(program, "#!/bin/sh\ntouch '" + proof.value() + "'");
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install=appguid=notes"), 0);
  EXPECT_FALSE(base::PathExists(proof));
  EXPECT_EQ(machine->InstalledVersions(), Versions{"9.0"});
  EXPECT_NE(machine->Log().find("so it is deleted. Install the updater"), std::string::npos);
  EXPECT_TRUE(machine->Prefs().FindByDottedPath("updateclientdata.apps.notes.pv"));
  const std::string kept = machine->Run({"/usr/bin/find", many, "-type", "f"}).output;
  EXPECT_LE(std::ranges::count(kept, '\n'), 1024);

  // Nor do they choose where root makes a folder.
  const base::FilePath company = machine->InstallPath().DirName();
  const base::FilePath elsewhere = machine->Path("elsewhere");
  ASSERT_TRUE(base::DeletePathRecursively(company) && base::CreateDirectory(elsewhere) &&
              base::CreateSymbolicLink(elsewhere, company) &&
              lchown(company.value().c_str(), ScratchMachine::kNobody, 0) == 0);
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install"), 0);
  EXPECT_TRUE(base::IsDirectoryEmpty(elsewhere));

  // Where they own the way there as well, it can't be given back for good.
  const std::string tree = machine->root().value();
  const std::string owner = base::NumberToString(ScratchMachine::kNobody);
  ASSERT_EQ(machine->Run({"/bin/chown", "-R", owner, tree}).exit_code, 0);
  EXPECT_EQ(machine->Run(machine->UpdaterCommand(machine->Current(), {"--wake-all"})).exit_code,
            kErrorFailedToCopyBundle);
}

// A user can mount a disk on a file of theirs, and then everybody who opens it waits for that user.
TEST_P(SetupTest, TakesOverTheGlobalPrefsBeforeTheyAreNextOpened) {
  if (!IsSystem()) return;  // A user's files are that user's.
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install"), 0);
  const base::FilePath prefs = machine->InstallPath("prefs.json");
  ASSERT_EQ(chown(prefs.value().c_str(), ScratchMachine::kNobody, ScratchMachine::kNobody), 0);
  const struct stat old = StatusOf(prefs);
  EXPECT_EQ(Run(machine->Current(), "--test"), 0);
  EXPECT_EQ(StatusOf(prefs).st_ino, old.st_ino);
  EXPECT_EQ(StatusOf(prefs).st_uid, 0u);
  EXPECT_EQ(StatusOf(prefs).st_gid, 0u);
  EXPECT_EQ(ModeOf(prefs), 01644u);
  // The user may still have the old file open.
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_NE(StatusOf(prefs).st_ino, old.st_ino);
  EXPECT_EQ(ModeOf(prefs), 0644u);
}

// As whoever owned a folder for a while can have it.
TEST_P(SetupTest, BelievesNoDiskOfAUsersAndWaitsForNone) {
  if (!IsSystem()) return;  // A user's disks are that user's.
  using testing::SilentDisk;
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install=appguid=notes"), 0);
  const base::FilePath package = machine->MakeBundle("10.0");
  machine->PublishApp("notes", "2.0");
  // What is just mounting the next one for them, on a folder and on a file. They could have it wait
  // until nobody looks.
  const std::string mounter = machine->Path("fusermount").value();
  ASSERT_TRUE(base::CopyFile(base::FilePath("/bin/sleep"), base::FilePath(mounter)) &&
              base::SetPosixFilePermissions(base::FilePath(mounter), 0755));
  const ScratchMachine::Running mounting[] = {
      machine->Start({"/bin/sh", "-ec", "cd \"$1\"; exec \"$0\" 1000", mounter,
                      machine->LibraryPath("").value()}),
      machine->Start({"/bin/sh", "-ec", "exec \"$0\" 1000 3>>\"$1\"", mounter,
                      machine->InstallPath("prefs.json").value()})};
  ASSERT_TRUE(testing::Eventually([&] { return machine->Processes().size() == 2; }));
  {
    const SilentDisk inner(machine->InstallPath("10.0"), SilentDisk::Requests::kTaken);
    const SilentDisk caches(machine->LibraryPath("Caches"), SilentDisk::Requests::kAllButClosing);
    const SilentDisk outer(machine->LibraryPath(""), SilentDisk::Requests::kTaken);
    const SilentDisk on_top(machine->LibraryPath(""), SilentDisk::Requests::kTaken);
    if (!on_top.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
    EXPECT_EQ(Run(package, "--install=appguid=notes"), 0);
  }
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  for (const ScratchMachine::Running& mounter_of_user : mounting)
    EXPECT_EQ(ScratchMachine::Finish(mounter_of_user).exit_code, -1);
}

TEST_P(SetupTest, UninstallLeavesNothingAlsoWhereLittleWas) {
  const base::FilePath other_version = machine->MakeBundle("11.0");
  EXPECT_EQ(Run(other_version, "--uninstall"), 0);
  EXPECT_EQ(machine->Leftovers(), std::vector<std::string>());

  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install"), 0);
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_TRUE(
      base::IsLink(machine->LibraryPath("Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle")));
  EXPECT_EQ(Run(other_version, "--uninstall"), 0);
  EXPECT_EQ(machine->Leftovers(), std::vector<std::string>());
}

}  // namespace
}  // namespace updater
