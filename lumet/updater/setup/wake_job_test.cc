// Tests the hourly job with the real systemd.

#include <fcntl.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/core/scoped_fd.h"
#include "base/files/file_util.h"
#include "lumet/updater/testing/running_systemd.h"
#include "lumet/updater/testing/scratch_machine_fixture.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"

namespace updater {
namespace {

using testing::Eventually;

class WakeJobTest : public ScratchMachineFixture {
 protected:
  void SetUp() override {
    ScratchMachineFixture::SetUp();
    if (!machine) return;
    systemd_.emplace(*machine);
    if (!systemd_->refusal().empty()) GTEST_SKIP() << systemd_->refusal();
  }

  void TearDown() override {
    systemd_.reset();
    ScratchMachineFixture::TearDown();
  }

  std::string Unit(std::string_view suffix) { return machine->WakeUnit(suffix).BaseName().value(); }

  std::string Property(std::string_view suffix, const std::string& name) {
    const std::string line =
        systemd_->Systemctl({"show", "--value", "-p", name, Unit(suffix)}).output;
    return line.substr(0, line.find('\n'));
  }

  // Starts the hourly job, as its timer does, and returns 0 if it succeeds. systemd refuses to
  // start the same job more than five times in ten seconds, unless the count is reset.
  int StartJob() {
    systemd_->Systemctl({"reset-failed", Unit(".service")});
    return systemd_->Systemctl({"start", Unit(".service")}).exit_code;
  }

  // Makes a check for updates due, starts the hourly job, and waits until all processes have ended.
  void Wake() {
    ASSERT_TRUE(machine->WaitUntilQuiet());
    // The repair program is a copy of the updater for tests, which reads its settings from a file
    // beside it. So the settings have to be copied, too.
    const base::FilePath program = machine->InstallPath(machine->InstalledVersions().back())
                                       .Append(GetExecutableRelativePath());
    const base::FilePath settings = program.DirName().Append("test_settings.json");
    ASSERT_TRUE(!IsSystem() ||
                base::CopyFile(settings, RepairProgram().DirName().Append(settings.BaseName())));
    machine->MakeCheckDue();
    EXPECT_EQ(StartJob(), 0);
    ASSERT_TRUE(machine->WaitUntilQuiet());
  }

  base::FilePath RepairProgram() {
    return machine->Path("var/lib/com.tarvel.BrowserUpdater.wake.system/TarvelBrowserUpdater");
  }

  // Registers the path of an application. The updater forgets an application only if it knows the
  // path, and finds nothing there.
  void RegisterPlaceOf(const std::string& app_id) {
    const base::FilePath admin = machine->Current().Append(
        "TarvelBrowserUpdater.app/Contents/Helpers/TarvelBrowserUpdate.bundle/Contents/Helpers/"
        "vdadmin");
    std::vector<std::string> registration = {
        admin.value(), "--register", "--productid", app_id,
        "--version",   "2.0",        "--xcpath",    machine->AppPath(app_id).value()};
    if (IsSystem()) registration.push_back("--system-store");
    ASSERT_EQ(systemd_->Run(registration).exit_code, 0);
  }

  std::optional<RunningSystemd> systemd_;
};
INSTANTIATE_IN_BOTH_SCOPES(WakeJobTest);

TEST_P(WakeJobTest, UpdatesTheApplicationAndTheUpdaterAndLeavesWithThem) {
  machine->PublishApp("notes", "1.0");
  const ScratchMachine::Outcome installed = systemd_->Run(
      machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install=appguid=notes"}));
  ASSERT_EQ(installed.exit_code, 0) << installed.errors;
  EXPECT_EQ(Property(".timer", "ActiveState"), "active");
  EXPECT_EQ(Property(".timer", "UnitFileState"), "enabled");
  EXPECT_TRUE(Property(".timer", "TimersCalendar").starts_with("{ OnCalendar=*-*-* *:"));
  // The timer has a calendar trigger. If the clock is years ahead while the job runs, and is
  // corrected after that, this trigger doesn't start the job again for years. So there is a second
  // trigger, which doesn't depend on the clock.
  EXPECT_NE(Property(".timer", "NextElapseUSecMonotonic"), "0");
  EXPECT_TRUE(Property(".timer", "TimersMonotonic").starts_with("{ OnUnitActiveUSec=2h"));

  // The background process writes the application's new version to the prefs when it ends, which is
  // after the job has ended. `Wake` waits until the background process has ended, too.
  machine->PublishApp("notes", "2.0");
  Wake();
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  const base::Value::Dict prefs = machine->Prefs();
  const base::Value* const registered = prefs.FindByDottedPath("updateclientdata.apps.notes.pv");
  EXPECT_EQ(registered ? registered->GetString() : "none", "2.0");

  // Several runs of the job install version 11.0 of the updater, test it, and make it the active
  // one. Version 11.0 also installs the job again.
  machine->PublishUpdater("11.0");
  for (int i = 0; i < 4; ++i) Wake();
  EXPECT_EQ(machine->InstalledVersions(), std::vector<std::string>{"11.0"});
  EXPECT_EQ(Property(".timer", "ActiveState"), "active");
  EXPECT_EQ(machine->Log().find("The wake job is lost"), std::string::npos);

  RegisterPlaceOf("notes");
  ASSERT_TRUE(base::DeletePathRecursively(machine->AppPath("notes")));
  Wake();
  EXPECT_EQ(machine->Leftovers(), std::vector<std::string>());
  EXPECT_EQ(Property(".timer", "LoadState"), "not-found");
  EXPECT_EQ(Property(".timer", "ActiveState"), "inactive");
  EXPECT_TRUE(
      base::IsDirectoryEmpty(machine->Home(machine->user()).Append(".local/share/systemd/timers")));
}

TEST_P(WakeJobTest, ComesBackWhenItIsLost) {
  // With this delay, the background process still runs when the test deletes the job for the first
  // time.
  machine->settings().Set("task_completion_delay_ms", 5000);
  const std::vector<std::string> install =
      machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  for (const char* const command : {"--install", "--update-apps"}) {
    SCOPED_TRACE(command);
    ASSERT_TRUE(base::DeletePathRecursively(machine->WakeUnit(".timer")) &&
                base::DeletePathRecursively(machine->WakeUnit(".service")));
    ASSERT_EQ(systemd_->Systemctl({"daemon-reload"}).exit_code, 0);
    EXPECT_EQ(Property(".timer", "LoadState"), "not-found");
    EXPECT_EQ(systemd_->Run(machine->UpdaterCommand(machine->Current(), {command})).exit_code, 0);
    ASSERT_TRUE(machine->WaitUntilQuiet());
    EXPECT_EQ(Property(".timer", "ActiveState"), "active");
    EXPECT_EQ(Property(".timer", "UnitFileState"), "enabled");
  }
}

// All users share the machine's background process. A service may be the first client that needs
// it. Then the background process must not inherit the restrictions of the service, and must not
// end with the service.
TEST_P(WakeJobTest, AConfinedServiceGetsTheServerThatEverybodyGets) {
  if (!IsSystem()) GTEST_SKIP() << "A user's server is started by that user's processes.";
  machine->settings().Set("task_completion_delay_ms", 5000);
  machine->PublishApp("notes", "1.0");
  const std::vector<std::string> install =
      machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install=appguid=notes"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  machine->PublishApp("notes", "2.0");
  std::vector<std::string> service = {"systemd-run", "--service-type=oneshot", "--uid=nobody",
                                      "--property=PrivateNetwork=yes",
                                      "--property=TemporaryFileSystem=/run"};
  const std::vector<std::string> update =
      machine->UpdaterCommand(machine->Current(), {"--update-apps"});
  service.insert(service.end(), update.begin(), update.end());

  // This service can't reach systemd. The launcher must not start the background process itself,
  // because the background process would inherit the restrictions of the service.
  std::vector<std::string> blind_service = service;
  blind_service.insert(blind_service.begin() + 1,
                       "--property=CapabilityBoundingSet=~CAP_SYS_PTRACE");
  EXPECT_NE(systemd_->Run(blind_service).exit_code, 0);
  EXPECT_TRUE(machine->Processes().empty());

  const ScratchMachine::Outcome served = systemd_->Run(service);
  EXPECT_EQ(served.exit_code, 0) << served.errors;
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_FALSE(machine->Processes().empty());
}

// A service of root can have a system call filter that forbids mounting. If a process tries to
// mount something, the kernel kills the process or returns an error.
//
// This test's filter allows the system call `ptrace`, which the address sanitizer makes at the end
// of each process.
TEST_P(WakeJobTest, AServiceWithASystemCallFilterInstallsAndUpdates) {
  if (!IsSystem()) GTEST_SKIP() << "A user's updater mounts nothing.";
  for (const char* const refusal : {"kill", "EPERM"}) {
    SCOPED_TRACE(refusal);
    const auto run_service = [&](const base::FilePath& bundle, const std::string& role) {
      std::vector<std::string> service = {
          "systemd-run", "--service-type=oneshot",
          "--property=SystemCallFilter=@system-service ptrace",
          std::string("--property=SystemCallErrorNumber=") + refusal};
      const std::vector<std::string> updater = machine->UpdaterCommand(bundle, {role});
      service.insert(service.end(), updater.begin(), updater.end());
      const ScratchMachine::Outcome outcome = systemd_->Run(service);
      EXPECT_EQ(outcome.exit_code, 0) << outcome.errors;
      EXPECT_TRUE(machine->WaitUntilQuiet());
    };
    machine->PublishApp("notes", "1.0");
    run_service(machine->MakeBundle("10.0"), "--install=appguid=notes");
    EXPECT_EQ(machine->AppVersion("notes"), "1.0");
    machine->PublishApp("notes", "2.0");
    machine->MakeCheckDue();
    const std::string library = machine->LibraryPath("").value();
    EXPECT_EQ(machine->Run({"/bin/chown", "-R", "nobody", library}).exit_code, 0);
    run_service(machine->Current(), "--wake-all");
    EXPECT_EQ(machine->AppVersion("notes"), "2.0");
    run_service(machine->Current(), "--uninstall");
    EXPECT_EQ(machine->InstalledVersions(), std::vector<std::string>());
  }
}

// During a shutdown, the background process may still run when disks are unmounted. An application
// on such a disk seems to be deleted, but the updater must not forget it.
TEST_P(WakeJobTest, AShutdownNeitherFailsTheJobNorHasApplicationsForgotten) {
  if (!IsSystem()) GTEST_SKIP() << "Users' processes end before the disks go.";
  machine->PublishApp("notes", "1.0");
  const std::vector<std::string> install =
      machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install=appguid=notes"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  RegisterPlaceOf("notes");
  ASSERT_TRUE(machine->WaitUntilQuiet());
  // Starts the job until the test sees it running, because a run may end before the test looks at
  // the job's state.
  ASSERT_TRUE(Eventually([&] {
    return systemd_->Systemctl({"start", "--no-block", Unit(".service")}).exit_code == 0 &&
           Property(".service", "ActiveState") == "activating";
  }));
  ASSERT_EQ(systemd_->Systemctl({"start", "shutdown.target"}).exit_code, 0);
  EXPECT_EQ(Property(".service", "ActiveState"), "inactive");
  EXPECT_EQ(Property(".service", "Result"), "success");
  ASSERT_TRUE(machine->WaitUntilQuiet());

  ASSERT_TRUE(base::DeletePathRecursively(machine->AppPath("notes")));
  EXPECT_EQ(systemd_->Run(machine->UpdaterCommand(machine->Current(), {"--wake-all"})).exit_code,
            0);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_TRUE(machine->Prefs().FindByDottedPath("updateclientdata.apps.notes.pv"));
}

// The job may start an uninstaller that runs longer than the job. By default, systemd would kill
// the uninstaller when the job ends. The unit files of the job have to forbid that.
TEST_P(WakeJobTest, IsRemovedByAnUninstallerThatItHasLeftRunning) {
  const auto install = machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  // This script takes the place of another version's program, so the job runs it. The script starts
  // the uninstaller, and ends while the uninstaller is still at work.
  const std::string script = R"sh(#!/bin/sh
cd -P "${0%/*}"
if [ $1 = --wake-all ]; then
  echo $$ >job
  "$(echo "$0" | sed 's/Current\|1\.0/10.0/')" --uninstall $2 &
  while ! [ -e asked ]; do sleep 0.1; done
else
  touch asked
  while [ -e /proc/$(cat job) ]; do sleep 0.1; done
  sleep 1
  exit 1
fi
)sh";
  const std::string put = R"sh(cd "$0"; mkdir -p "1.0/${1%/*}"; printf %s "$2" >"1.0/$1"
                               chmod 755 "1.0/$1"; ln -sfn 1.0 Current)sh";
  const base::FilePath program = GetExecutableRelativePath();
  ASSERT_EQ(
      systemd_
          ->Run({"/bin/sh", "-ec", put, machine->InstallPath().value(), program.value(), script})
          .exit_code,
      0);
  Wake();
  EXPECT_EQ(machine->Leftovers(), std::vector<std::string>());
  EXPECT_EQ(Property(".timer", "LoadState"), "not-found");
}

// The link "Current" can lead to a version that isn't installed, for example after an old backup
// was restored.
TEST_P(WakeJobTest, PutsRightACurrentThatLeadsNowhere) {
  machine->PublishApp("notes", "1.0");
  const std::vector<std::string> install =
      machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install=appguid=notes"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  ASSERT_TRUE(base::DeleteFile(machine->Current()));
  ASSERT_TRUE(base::CreateSymbolicLink(base::FilePath("9.0"), machine->Current()));
  machine->PublishApp("notes", "2.0");
  Wake();
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
}

// The installation belongs to another user, for example because of a "chown -R", or because it was
// restored from a backup.
TEST_P(WakeJobTest, MendsWhatBecameSomebodyElsesAndRunsNothingThatTheyHaveChanged) {
  if (!IsSystem()) GTEST_SKIP() << "A user's files are that user's.";
  machine->PublishApp("notes", "1.0");
  const std::vector<std::string> install =
      machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install=appguid=notes"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  const base::FilePath program = machine->InstallPath("10.0").Append(GetExecutableRelativePath());
  const auto give_away = [&](const base::FilePath& tree) {
    ASSERT_TRUE(machine->WaitUntilQuiet());
    ASSERT_EQ(machine->Run({"/bin/chown", "-R", "nobody", tree.value()}).exit_code, 0);
  };
  // Mounts a FUSE file system of the user "nobody" at `tree`. The program that serves it never
  // responds. Without the variable, the `mount` of Debian 13 would first look at the file system,
  // which root may not do.
  const auto serve = [&](const base::FilePath& tree) {
    const std::string script = R"(mknod /dev/fuse c 10 229 && exec 3<>/dev/fuse &&
        LIBMOUNT_FORCE_MOUNT2=always mount -i -t fuse -o \
        nosuid,nodev,fd=3,rootmode=40755,user_id=65534,group_id=65534 none "$0"
        sleep 1000 &)";
    ASSERT_EQ(systemd_->Run({"/bin/sh", "-ec", script, tree.value()}).exit_code, 0);
  };
  const struct {
    base::FilePath tree;
    bool is_served = false;
  } kCases[] = {{machine->LibraryPath("")},
                {machine->InstallPath()},
                {machine->LibraryPath(""), base::PathExists(base::FilePath("/dev/fuse"))}};
  int version = 1;
  for (const auto& [tree, is_served] : kCases) {
    SCOPED_TRACE(tree);
    give_away(tree);
    if (is_served) serve(tree);
    const std::string next = std::to_string(++version) + ".0";
    machine->PublishApp("notes", next);
    Wake();
    EXPECT_EQ(machine->AppVersion("notes"), next);
    const std::string directory = machine->InstallPath().value();
    EXPECT_EQ(machine->Run({"/usr/bin/find", directory, "!", "-user", "root"}).output, "");
  }

  give_away(machine->LibraryPath(""));
  const base::FilePath proof = machine->Path("proof");
  ChangeProgram(program, "#!/bin/sh\ntouch '" + proof.value() + "'");
  EXPECT_NE(systemd_->Systemctl({"start", Unit(".service")}).exit_code, 0);
  // An administrator makes root the owner again, without checking what other users have changed.
  // The job must still not run the changed program.
  ASSERT_EQ(machine->Run({"/bin/chown", "-R", "root", machine->LibraryPath("").value()}).exit_code,
            0);
  EXPECT_NE(systemd_->Systemctl({"start", Unit(".service")}).exit_code, 0);
  EXPECT_FALSE(base::PathExists(proof));
  EXPECT_EQ(systemd_->Run(install).exit_code, 0);

  // Another user has moved the version to another folder, and has put a link in its place. The
  // program must not run from that folder, even if it seems to belong to root.
  give_away(machine->LibraryPath(""));
  const base::FilePath version_folder = machine->InstallPath("10.0");
  const base::FilePath elsewhere = machine->Path("elsewhere");
  ASSERT_EQ(rename(version_folder.value().c_str(), elsewhere.value().c_str()), 0);
  ASSERT_EQ(symlink(elsewhere.value().c_str(), version_folder.value().c_str()), 0);
  ASSERT_EQ(lchown(version_folder.value().c_str(), ScratchMachine::kNobody, 0), 0);
  ASSERT_EQ(machine->Run({"/bin/chown", "-R", "root", elsewhere.value()}).exit_code, 0);
  ChangeProgram(elsewhere.Append(GetExecutableRelativePath()), "#!/bin/sh\ntouch " + proof.value());
  EXPECT_NE(systemd_->Systemctl({"start", Unit(".service")}).exit_code, 0);
  EXPECT_FALSE(base::PathExists(proof));
}

// A user can move a program that belongs to root, but whose interpreter is their own. So if users
// could write to a folder for a while, a program in it that belongs to root may still be theirs.
TEST_P(WakeJobTest, RunsNoProgramOfRootsThatAUserHasMovedIn) {
  if (!IsSystem()) GTEST_SKIP() << "A user's files are that user's.";
  const base::FilePath program = GetExecutableRelativePath();
  const base::FilePath proof = machine->Path("proof");
  // Installs the updater. Then deletes `lost`, creates a program at `place`, and gives "Library" to
  // the user "nobody", with the folders in it down to `depth`.
  const auto install_and_move_in = [&](const base::FilePath& lost, const base::FilePath& place,
                                       const std::string& depth = "0") {
    const std::vector<std::string> install =
        machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install"});
    ASSERT_EQ(systemd_->Run(install).exit_code, 0);
    ASSERT_NO_FATAL_FAILURE(Wake());
    const std::string script = R"(rm -rf "$1"; mkdir -p "${2%/*}"
        printf '#!/bin/sh\ntouch "%s"' "$3" >"$2"; chmod 755 "$2"
        find "$0" -maxdepth $4 -type d -exec chown nobody {} +)";
    const std::string library = machine->LibraryPath("").value();
    ASSERT_EQ(machine
                  ->Run({"/bin/sh", "-ec", script, library, lost.value(), place.value(),
                         proof.value(), depth})
                  .exit_code,
              0);
  };
  const auto has_run = [&] { return base::PathExists(proof) && base::DeleteFile(proof); };

  // In the place of the updater's program. The job must delete the version, and then finds no other
  // one.
  const base::FilePath version = machine->InstallPath("10.0");
  install_and_move_in(version, version.Append(program));
  EXPECT_NE(StartJob(), 0);
  EXPECT_FALSE(has_run());
  EXPECT_EQ(machine->InstalledVersions(), std::vector<std::string>());

  // The same, but the repair program is killed before it can look at the version. It first takes
  // over all folders, and then waits for this lock.
  install_and_move_in(version, version.Append(program), /*depth=*/"9");
  {
    const base::FilePath path = machine->Path("run/tarvel/updater/repair.lock");
    const base::ScopedFD repairs(open(path.value().c_str(), O_RDWR | O_CLOEXEC));
    ASSERT_EQ(flock(repairs.get(), LOCK_EX), 0);
    systemd_->Systemctl({"reset-failed", Unit(".service")});
    ASSERT_EQ(systemd_->Systemctl({"start", "--no-block", Unit(".service")}).exit_code, 0);
    ASSERT_TRUE(Eventually([&] {
      struct stat library;
      return stat(machine->LibraryPath("").value().c_str(), &library) == 0 && library.st_uid == 0;
    }));
    machine->KillAll();
    EXPECT_TRUE(Eventually([&] { return Property(".service", "ActiveState") == "failed"; }));
  }
  EXPECT_FALSE(has_run());

  // Beside the versions, where the job looks for programs, too.
  const base::FilePath no_version = machine->InstallPath("0x");
  install_and_move_in(no_version, no_version.Append(program));
  EXPECT_EQ(StartJob(), 0);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_FALSE(has_run());
  // The job must take over all folders for good. Otherwise each process would repair them again.
  EXPECT_EQ(
      machine->Run({"/usr/bin/find", machine->InstallPath().value(), "!", "-user", "root"}).output,
      "");

  // In the place of `vdadmin`, which installers run as root.
  const base::FilePath shims = machine->LibraryPath("Tarvel/TarvelBrowserUpdate");
  const base::FilePath admin = shims.Append("TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin");
  install_and_move_in(shims, admin);
  EXPECT_EQ(StartJob(), 0);
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_EQ(systemd_->Run({admin.value()}).exit_code, 1);  // The true program misses its options.
  EXPECT_FALSE(has_run());

  // In the place of the enterprise companion, which the uninstaller runs.
  const base::FilePath companion =
      machine->LibraryPath("Application Support/Tarvel/EnterpriseCompanion/EnterpriseCompanion");
  install_and_move_in(companion.DirName(), companion);
  const std::vector<std::string> uninstall =
      machine->UpdaterCommand(machine->Current(), {"--uninstall"});
  EXPECT_EQ(systemd_->Run(uninstall).exit_code, 0);
  EXPECT_FALSE(has_run());
}

// A user's program can serve a file system (FUSE), and claim that everything there belongs to root.
// The repair program would unmount this file system. But here the repair program is damaged, so the
// job must not run any program on such a file system.
TEST_P(WakeJobTest, RunsNothingOnAUsersDiskWhileRootsCopyIsDamagedAndMendsThat) {
  if (!IsSystem()) GTEST_SKIP() << "A user's files are that user's.";
  const auto install = machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--install"});
  ASSERT_EQ(systemd_->Run(install).exit_code, 0);
  const std::string program = machine->Current().Append(GetExecutableRelativePath()).value();
  // The job asks the program `stat` for the type of a file system. This script replaces `stat`, and
  // says that every file lies on a FUSE file system.
  const base::FilePath stat = machine->Path("stat");
  ASSERT_TRUE(base::WriteFile(stat, "#!/bin/sh\necho 65735546\n") &&
              base::SetPosixFilePermissions(stat, 0755));
  constexpr struct {
    const char* what;
    const char* damage;
  } kCases[] = {{"missing", "rm \"$0\""},
                {"empty", ": >\"$0\""},
                {"not executable", "chmod -x \"$0\""},
                {"overwritten", "dd if=/dev/zero of=\"$0\" bs=4k count=1 conv=notrunc"}};
  for (const auto& [what, damage] : kCases) {
    SCOPED_TRACE(what);
    ASSERT_EQ(systemd_->Run({"/bin/mount", "--bind", stat.value(), "/usr/bin/stat"}).exit_code, 0);
    Wake();
    ASSERT_EQ(machine->Run({"/bin/sh", "-ec", damage, RepairProgram().value()}).exit_code, 0);
    EXPECT_NE(systemd_->Systemctl({"start", Unit(".service")}).exit_code, 0);
    // systemd refuses more than five starts in ten seconds. This command resets the counter.
    systemd_->Systemctl({"reset-failed", Unit(".service")});
    ASSERT_EQ(systemd_->Run({"/bin/umount", "/usr/bin/stat"}).exit_code, 0);
    Wake();
    EXPECT_EQ(machine->Run({"/usr/bin/cmp", program, RepairProgram().value()}).exit_code, 0);
  }
}

TEST_P(WakeJobTest, WakesTheNextVersionIfTheCurrentOneCannotRun) {
  constexpr struct {
    const char* what;
    std::string_view program;
  } kCases[] = {{"a library is missing", "#!/bin/sh\nexit 127\n"},
                {"a damaged file", {"\0\1\2", 3}},
                {"an empty file", ""}};
  int version = 10;
  const auto install = [&] {
    const std::vector<std::string> command =
        machine->UpdaterCommand(machine->MakeBundle(std::to_string(version) + ".0"), {"--install"});
    ASSERT_EQ(systemd_->Run(command).exit_code, 0);
  };
  install();
  for (const auto& [what, program] : kCases) {
    SCOPED_TRACE(what);
    const base::FilePath old = machine->Current().Append(GetExecutableRelativePath());
    ++version;
    machine->PublishUpdater(std::to_string(version) + ".0");
    install();
    ASSERT_TRUE(base::DeleteFile(old) && base::WriteFile(old, program) &&
                base::SetPosixFilePermissions(old, 0755));
    for (int i = 0; i < 2; ++i) Wake();
    EXPECT_EQ(machine->CurrentVersion(), std::to_string(version) + ".0");
  }
}

}  // namespace
}  // namespace updater
