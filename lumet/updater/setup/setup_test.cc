// Runs the updater's real processes, and looks at what they have installed.

#include "lumet/updater/setup/setup.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <list>
#include <optional>
#include <thread>

#include "base/core/scoped_fd.h"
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

  // Runs the updater without one of root's capabilities, as in many containers.
  ScratchMachine::Outcome RunWithout(const std::string& capability, const base::FilePath& bundle,
                                     const std::string& role) {
    std::vector<std::string> command = {"/usr/bin/setpriv", "--bounding-set=-" + capability};
    const std::vector<std::string> updater = machine->UpdaterCommand(bundle, {role});
    command.insert(command.end(), updater.begin(), updater.end());
    return machine->Run(command);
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
    // The machine's launcher refuses folders to which other users may write, so the setup has to
    // correct their modes.
    if (IsSystem()) {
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
    // Checks that an ordinary user can start the launcher, for which the user must be able to enter
    // all folders above it. `machine->Run` changes the user with `setpriv`, which keeps root's
    // right to enter any folder until it has started a program. So `setpriv` only starts `env`, and
    // `env` starts the launcher as an ordinary user.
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

  // If the program isn't in a bundle, the installation must fail, and must not copy the folders
  // that happen to be above the program.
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
  if (!IsSystem()) return;  // Only the machine's launcher is set-user-id root.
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
  if (!IsSystem()) return;  // A user's launcher doesn't check the modes.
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
  // Mounts file systems in the install directory that the updater must not unmount, since no
  // ordinary user's program serves them. The updater must skip them, and must still restrict the
  // modes of everything else. Where nothing may be mounted, these are ordinary directories.
  std::list<testing::SmallDisk> disks;
  for (const char* const name : {"a", "b", "c", "d", "e", "f"}) {
    const base::FilePath disk = machine->InstallPath(name);
    disks.emplace_back(disk);
    ASSERT_EQ(disks.back().is_mounted(), disks.front().is_mounted());
    ASSERT_TRUE(base::SetPosixFilePermissions(disk, 0755));
  }
  // "Library" was writable for other users. One of them has replaced the directories `shim` and
  // `caches` by links to `victim`, and owns everything in `exchanged`.
  const base::FilePath shim =
      machine->LibraryPath("Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle");
  const base::FilePath caches = machine->LibraryPath("Caches");
  const base::FilePath exchanged[] = {shim, shim.DirName(), caches, machine->Current()};
  for (const base::FilePath& place : {shim, caches})
    ASSERT_TRUE(base::DeletePathRecursively(place) && base::CreateSymbolicLink(victim, place));
  for (const base::FilePath& place : exchanged)
    ASSERT_EQ(lchown(place.value().c_str(), ScratchMachine::kNobody, 0), 0) << place;
  // Another user has replaced two files to which the updater writes. The first one is now a named
  // pipe, at which each process of the updater would block forever. The second one is a link to a
  // file in `victim`, to which root must not write.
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
  for (const char* const place :
       {"", "Tarvel", "Tarvel/TarvelBrowserUpdate", kCompanion, "Caches", "PrivilegedHelperTools"})
    EXPECT_EQ(ModeOf(machine->LibraryPath(place)) & 022, 0u) << place;
  EXPECT_FALSE(base::PathExists(machine->LibraryPath(kHelper)));
  EXPECT_EQ(ModeOf(victim), 0777u);
  EXPECT_TRUE(base::IsDirectoryEmpty(victim));

  // An older version finds that a newer one is installed, and doesn't replace it.
  open_all();
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install=appguid=notes"), 0);
  EXPECT_EQ(machine->InstalledVersions(), Versions{"10.0"});
  EXPECT_EQ(ModeOf(machine->InstallPath("10.0").Append(kLauncher)), 04755u);

  // Other users could write to the version's program, and one of them has changed it. The version
  // must be deleted, although the program still belongs to root.
  open_all();
  ChangeProgram(machine->InstallPath("10.0").Append(kProgram), "#!/bin/sh");
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install=appguid=notes"), 0);
  EXPECT_EQ(machine->InstalledVersions(), Versions{"9.0"});

  // The directory of version 11.0 is a mount point. The updater must not trust this version,
  // because an ordinary user's program may serve the file system, and claim that everything there
  // belongs to root. The updater can't delete a mount point either, so it must end with an error.
  const testing::SmallDisk version(machine->InstallPath("11.0"));
  ASSERT_EQ(version.is_mounted(), disks.front().is_mounted());
  if (!version.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  ASSERT_TRUE(base::CreateDirectory(machine->InstallPath("11.0/TarvelBrowserUpdater.app")));
  EXPECT_EQ(Run(machine->Current(), "--wake-all"), kErrorFailedToDeleteFolder);
}

TEST_P(SetupTest, GivesBackToRootWhatBecameSomebodyElses) {
  if (!IsSystem()) return;  // In the User scope, everything belongs to the user.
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
  // Everybody must be able to run the program `vdadmin` afterwards.
  const base::FilePath shims = machine->LibraryPath("Tarvel");
  ASSERT_TRUE(base::SetPosixFilePermissions(shims, 0700));
  give_away();
  // The user "nobody" now owns these files, and may keep them open when root owns them again. So
  // the updater must replace them by copies. "nobody" has also created a file that is too large to
  // copy, which must be deleted.
  const base::FilePath program = machine->InstallPath("10.0").Append(kProgram);
  const ino_t old_files[] = {StatusOf(report).st_ino, StatusOf(program).st_ino};
  const base::FilePath endless = machine->InstallPath("endless");
  ASSERT_TRUE(base::WriteFile(endless, "") && truncate(endless.value().c_str(), 1LL << 40) == 0 &&
              chown(endless.value().c_str(), ScratchMachine::kNobody, 0) == 0);

  // The installer of this application checks that it finds `vdadmin`. Version 9.0 of the updater
  // finds that 10.0 is installed, and lets 10.0 install the application.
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
  EXPECT_EQ(ModeOf(shims), 0755u);
  EXPECT_FALSE(base::PathExists(endless) || base::PathExists(policies));

  // The user "nobody" owns everything again, and has changed the program. So the updater must not
  // run it, and must delete the version. "nobody" has also left 9000 empty files. Copying all of
  // them would take too long, so most are deleted instead. But the global prefs must be kept, even
  // if the updater finds them after most of these files. They have a second hard link, so they must
  // be copied, too.
  const std::string folder = machine->InstallPath().value();
  const std::string add_many =
      "cd \"$0\" && touch $(seq -f many%g 9000) && rm prefs.copy && mv prefs.json ../link && "
      "ln ../link prefs.json";
  ASSERT_EQ(machine->Run({"/bin/sh", "-c", add_many, folder}).exit_code, 0);
  give_away();
  const base::FilePath proof = machine->Path("proof");
  ChangeProgram(program, "#!/bin/sh\ntouch '" + proof.value() + "'");
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install"), 0);
  EXPECT_FALSE(base::PathExists(proof));
  EXPECT_EQ(machine->InstalledVersions(), Versions{"9.0"});
  EXPECT_NE(machine->Log().find("so it is deleted. Install the updater"), std::string::npos);
  EXPECT_TRUE(machine->Prefs().FindByDottedPath("updateclientdata.apps.notes.pv"));
  const std::string kept = machine->Run({"/usr/bin/find", folder, "-name", "many*"}).output;
  EXPECT_LE(std::ranges::count(kept, '\n'), 1024);

  // Another user has replaced a folder by a link. Root must not create the install directory in the
  // folder to which this link leads.
  const base::FilePath company = machine->InstallPath().DirName();
  const base::FilePath elsewhere = machine->Path("elsewhere");
  ASSERT_TRUE(base::DeletePathRecursively(company) && base::CreateDirectory(elsewhere) &&
              base::CreateSymbolicLink(elsewhere, company) &&
              lchown(company.value().c_str(), ScratchMachine::kNobody, 0) == 0);
  EXPECT_EQ(Run(machine->MakeBundle("9.0"), "--install"), 0);
  EXPECT_TRUE(base::IsDirectoryEmpty(elsewhere));

  // If another user also owns the folders above "Library", this user can still replace everything.
  // So the updater must end with an error.
  const std::string tree = machine->root().value();
  const std::string owner = base::NumberToString(ScratchMachine::kNobody);
  ASSERT_EQ(machine->Run({"/bin/chown", "-R", owner, tree}).exit_code, 0);
  EXPECT_EQ(machine->Run(machine->UpdaterCommand(machine->Current(), {"--wake-all"})).exit_code,
            kErrorFailedToCopyBundle);
}

// Somebody has opened a single folder. What only root could change in it must stay as it is.
TEST_P(SetupTest, TakesNoMoreThanWasOpen) {
  if (!IsSystem()) return;  // In the User scope, everything belongs to the user.
  constexpr gid_t kStaff = 50;
  const base::FilePath package = machine->MakeBundle("10.0");
  ASSERT_EQ(Run(package, "--install"), 0);
  const base::FilePath policies = machine->InstallPath("DeviceManagement/some/policies");
  const base::FilePath prefs = machine->InstallPath("10.0/prefs.json");
  for (const base::FilePath& file : {policies, prefs})
    ASSERT_TRUE(base::CreateReadableDirectory(file.DirName()) && base::WriteFile(file, "{}"));
  const base::FilePath library = machine->LibraryPath("");
  const base::FilePath caches = machine->LibraryPath("Caches");
  const auto open_folder = [](const base::FilePath& folder, uid_t owner, gid_t group, mode_t mode) {
    ASSERT_TRUE(chown(folder.value().c_str(), owner, group) == 0 &&
                chmod(folder.value().c_str(), mode) == 0);
  };
  constexpr struct {
    const char* what;
    uid_t owner = 0;
    const char* lost_right = "sys_time";  // The updater doesn't need this one.
  } kCases[] = {{"root's folder"},
                {.what = "a killed process was taking the folder over", .owner = 65535},
                {.what = "root may not change owners", .lost_right = "chown"},
                {.what = "root may not change others' modes", .lost_right = "fowner"},
                {.what = "root may not write to others' folders", .lost_right = "dac_override"}};
  for (const auto& [what, owner, lost_right] : kCases) {
    SCOPED_TRACE(what);
    open_folder(caches, 0, kStaff, 02770);
    ASSERT_TRUE(testing::LetEverybodyWriteNewFiles(caches.value()));
    for (const base::FilePath& folder : {library, machine->InstallPath()}) {
      open_folder(folder, owner, 0, 0775);
      EXPECT_EQ(RunWithout(lost_right, package, "--test").exit_code, 0);
      EXPECT_EQ(StatusOf(folder).st_uid, 0u);
      EXPECT_EQ(ModeOf(folder), 0755u);
      EXPECT_TRUE(base::PathExists(policies) && base::PathExists(prefs));
    }
    EXPECT_EQ(StatusOf(caches).st_gid, kStaff);
    EXPECT_EQ(ModeOf(caches), 02750u);
    EXPECT_EQ(getxattr(caches.value().c_str(), "system.posix_acl_default", nullptr, 0), -1);
  }

  // Everything was open. An installation was killed three days ago, and has left a copy.
  const base::FilePath left = machine->InstallPath("10.0/.tarvel-install-1");
  const std::string script =
      R"(mkdir -p "$1/bundle" && touch -d "3 days ago" "$1" && chmod -R g+w "$0")";
  for (const char* const lost_right : {"sys_time", "dac_override"}) {
    SCOPED_TRACE(lost_right);
    ASSERT_EQ(machine->Run({"/bin/sh", "-c", script, library.value(), left.value()}).exit_code, 0);
    EXPECT_EQ(RunWithout(lost_right, package, "--test").exit_code, 0);
    EXPECT_EQ(Run(package, "--update"), 0);
    EXPECT_FALSE(base::PathExists(left));
  }
  for (const base::FilePath& file : {policies, prefs}) {
    EXPECT_FALSE(base::PathExists(file));
    EXPECT_NE(machine->Log().find("Deleting " + file.value()), std::string::npos);
  }
}

// Somebody has changed only the modes of the folders: a group can write to the folders, and other
// users can't enter them.
TEST_P(SetupTest, LetsEverybodyEnterTheBundleAgain) {
  if (!IsSystem()) return;  // In the User scope, only the user runs the updater.
  const base::FilePath package = machine->MakeBundle("10.0");
  ASSERT_EQ(Run(package, "--install"), 0);
  const base::FilePath library = machine->LibraryPath("");
  ASSERT_EQ(machine
                ->Run({"/usr/bin/find", library.value(), "-type", "d", "-exec", "chmod", "2770",
                       "{}", "+"})
                .exit_code,
            0);
  EXPECT_EQ(Run(package, "--test"), 0);
  for (const base::FilePath& program :
       {machine->Current().Append(kProgram),
        library.Append("Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle/Contents/Helpers/"
                       "vdadmin")}) {
    EXPECT_EQ(
        machine->Run({"/usr/bin/test", "-x", program.value()}, ScratchMachine::kNobody).exit_code,
        0)
        << program;
  }
}

// On some file systems, the old bundle must be deleted before the new one can take its place. Here,
// a process was killed while it deleted the old bundle. The new bundle is still in the folder "old"
// of the staging directory.
TEST_P(SetupTest, FinishesAnInterruptedReplacementBeforeItChecksTheBundle) {
  if (!IsSystem()) return;  // In the User scope, no bundle is checked.
  const base::FilePath package = machine->MakeBundle("10.0");
  const std::string interrupt =
      R"(cd "$0"; mkdir -pm 700 .tarvel-install-1/bundle .tarvel-install-1/old
         cp -a TarvelBrowserUpdater.app .tarvel-install-1/old; rm "$1"
         chown "$2" TarvelBrowserUpdater.app; chmod 1700 TarvelBrowserUpdater.app)";
  // During a recovery, the old bundle belongs to root. During a repair, it is in quarantine, and
  // belongs to the user id 65535.
  for (const char* const owner : {"0", "65535"}) {
    SCOPED_TRACE(owner);
    ASSERT_EQ(Run(package, "--install"), 0);
    const base::FilePath version = machine->InstallPath("10.0");
    ASSERT_EQ(
        machine->Run({"/bin/sh", "-ec", interrupt, version.value(), kProgram, owner}).exit_code, 0);
    // While one of these processes restores the bundle, the others must not delete the version.
    std::vector<ScratchMachine::Running> processes(4);
    for (auto& process : processes)
      process = machine->Start(machine->UpdaterCommand(package, {"--test"}));
    for (const auto& process : processes) EXPECT_EQ(ScratchMachine::Finish(process).exit_code, 0);
    EXPECT_EQ(Run(version, "--test"), 0);
    EXPECT_EQ(ModeOf(version.Append(kLauncher)), 04755u);
  }
}

// A user may still have a file open for writing that belongs to root by now. If the user could move
// files into a bundle, this file can be one of the bundle's programs.
TEST_P(SetupTest, KeepsNoFileThatSomebodyMayStillChange) {
  if (!IsSystem()) return;  // In the User scope, everything belongs to the user.
  const base::FilePath package = machine->MakeBundle("10.0");
  ASSERT_EQ(Run(package, "--install"), 0);
  const base::FilePath program = machine->InstallPath("10.0").Append(kProgram);
  for (const bool is_open : {false, true}) {
    const base::ScopedFD file(
        open(program.value().c_str(), (is_open ? O_WRONLY : O_RDONLY) | O_CLOEXEC));
    ASSERT_TRUE(file.is_valid());
    const ino_t old_program = StatusOf(program).st_ino;
    ASSERT_EQ(chown(program.DirName().value().c_str(), ScratchMachine::kNobody, 0), 0);
    EXPECT_EQ(Run(package, "--test"), 0);
    EXPECT_EQ(StatusOf(program.DirName()).st_uid, 0u);
    EXPECT_EQ(StatusOf(program).st_ino != old_program, is_open);
  }
}

// Root has let other users write to a folder, and one of them has put a program there.
TEST_P(SetupTest, RunsNothingThatLayInAnOpenFolder) {
  if (!IsSystem()) return;  // In the User scope, everything belongs to the user.
  const base::FilePath package = machine->MakeBundle("10.0");
  const base::FilePath proof = machine->Path("proof");
  const base::FilePath trap = machine->Path("trap");
  ASSERT_TRUE(base::WriteFile(trap, "#!/bin/sh\ntouch '" + proof.value() + "'\n") &&
              base::SetPosixFilePermissions(trap, 0755));
  // Installs the updater, and runs a script with the variables $library, $folder and $trap.
  const auto install_and = [&](const std::string& script) {
    ASSERT_EQ(Run(package, "--install"), 0);
    const std::string variables = "library=$0; folder=$1; trap=$2\n";
    const ScratchMachine::Outcome outcome =
        machine->Run({"/bin/sh", "-ec", variables + script, machine->LibraryPath("").value(),
                      machine->InstallPath().value(), trap.value()});
    ASSERT_EQ(outcome.exit_code, 0) << outcome.errors;
  };

  // The user could write to "Library" and to "Application Support" in it. So they can have prepared
  // "Application Support" elsewhere, with a program in the place of the enterprise companion. The
  // uninstaller must not run this program.
  install_and(R"(cd "$library/Application Support"; chmod a+w .. .
                 mkdir -p Tarvel/EnterpriseCompanion; cp "$trap" Tarvel/EnterpriseCompanion/)"
              R"(EnterpriseCompanion)");
  EXPECT_EQ(Run(machine->Current(), "--uninstall"), 0);
  EXPECT_FALSE(base::PathExists(proof));

  // Only one folder in the bundle was open. The version must be deleted, since its signature isn't
  // valid any more.
  install_and(R"(cd "$folder/10.0/TarvelBrowserUpdater.app/Contents/Helpers"
                 cd TarvelBrowserUpdate.bundle/Contents/Helpers
                 cp --remove-destination "$trap" vdadmin; chown nobody .)");
  EXPECT_EQ(Run(package, "--test"), 0);
  EXPECT_EQ(machine->InstalledVersions(), Versions());

  // The user has prepared the folder of the next version, as if a process had been killed while it
  // installed this version. The link in "old" must not take the place of the version's bundle.
  machine->PublishUpdater("11.0");
  for (const char* const lost_right : {"sys_time", "dac_override"}) {
    SCOPED_TRACE(lost_right);
    install_and(R"(cd "$folder"; mkdir -p 11.0/.tarvel-install-1/bundle 11.0/.tarvel-install-1/old
                   mkdir -p "$trap.app/Contents/MacOS"
                   cp "$trap" "$trap.app/Contents/MacOS/TarvelBrowserUpdater"
                   ln -s "$trap.app" 11.0/.tarvel-install-1/old/TarvelBrowserUpdater.app
                   chown -hR nobody "$library")");
    machine->MakeCheckDue();
    EXPECT_EQ(RunWithout(lost_right, machine->Current(), "--wake-all").exit_code, 0);
    EXPECT_TRUE(machine->WaitUntilQuiet());
    EXPECT_FALSE(base::PathExists(proof));
    EXPECT_EQ(machine->InstalledVersions(), (Versions{"10.0", "11.0"}));
    EXPECT_EQ(Run(package, "--uninstall"), 0);
  }
}

// A user can mount a file system on a file that they own. Then each process that opens the file
// waits for that user's program. So root has to become the owner of the global prefs before any
// process opens them.
TEST_P(SetupTest, TakesOverTheGlobalPrefsBeforeTheyAreNextOpened) {
  if (!IsSystem()) return;  // In the User scope, everything belongs to the user.
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install"), 0);
  const base::FilePath prefs = machine->InstallPath("prefs.json");
  ASSERT_EQ(chown(prefs.value().c_str(), ScratchMachine::kNobody, ScratchMachine::kNobody), 0);
  const struct stat old = StatusOf(prefs);
  // While the old file is open, no new file can get its inode number.
  const base::File old_file(prefs, base::File::FLAG_OPEN | base::File::FLAG_READ);
  EXPECT_EQ(Run(machine->Current(), "--test"), 0);
  EXPECT_EQ(StatusOf(prefs).st_ino, old.st_ino);
  EXPECT_EQ(StatusOf(prefs).st_uid, 0u);
  EXPECT_EQ(StatusOf(prefs).st_gid, 0u);
  EXPECT_EQ(ModeOf(prefs), 01644u);
  // The previous owner may still have the old file open. So the next process that opens the prefs
  // replaces the file.
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_NE(StatusOf(prefs).st_ino, old.st_ino);
  EXPECT_EQ(ModeOf(prefs), 0644u);
}

// A user who has owned "Library" for a while may have mounted file systems there. The updater must
// not believe what these file systems claim, and must not wait for the programs that serve them.
TEST_P(SetupTest, BelievesNoDiskOfAUsersAndWaitsForNone) {
  if (!IsSystem()) return;  // In the User scope, root has nothing to lose.
  using testing::SilentDisk;
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install=appguid=notes"), 0);
  const base::FilePath package = machine->MakeBundle("10.0");
  machine->PublishApp("notes", "2.0");
  {
    const SilentDisk inner(machine->InstallPath("10.0"), SilentDisk::Requests::kTaken);
    const SilentDisk caches(machine->LibraryPath("Caches"), SilentDisk::Requests::kAllButClosing);
    const SilentDisk outer(machine->LibraryPath(""), SilentDisk::Requests::kTaken);
    const SilentDisk on_top(machine->LibraryPath(""), SilentDisk::Requests::kTaken);
    if (!on_top.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
    EXPECT_EQ(Run(package, "--install=appguid=notes"), 0);
  }
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
}

// A user may mount file systems faster than the updater can take over the folders where this is
// possible. The updater must not wait until the user stops.
TEST_P(SetupTest, EndsAlthoughAUserKeepsMountingDisks) {
  if (!IsSystem()) return;  // In the User scope, root has nothing to lose.
  // On machines with systemd, a new mount also appears in the mount namespaces of other processes.
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_SHARED, nullptr) != 0)
    GTEST_SKIP() << "Nothing may be mounted here.";
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install"), 0);
  const auto keep_mounting = [&](std::stop_token stop, const std::string& name) {
    std::optional<testing::SilentDisk> disks[10];
    for (size_t i = 0; !stop.stop_requested(); i = (i + 1) % std::size(disks)) {
      const base::FilePath folder = machine->InstallPath(name + base::NumberToString(i));
      mkdir(folder.value().c_str(), 0755);
      disks[i].emplace(folder, testing::SilentDisk::Requests::kAllButClosing);
    }
  };
  std::list<std::jthread> mounters;
  for (const char* const name : {"a", "b", "c", "d"}) mounters.emplace_back(keep_mounting, name);
  EXPECT_EQ(Run(machine->Current(), "--test"), 0);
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
