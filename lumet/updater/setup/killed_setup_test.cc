// Kills all processes in the middle of an installation, of a takeover by a new version, or of a
// recovery. Then checks that the next process repairs what is left.

#include <poll.h>
#include <signal.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <random>

#include "base/files/file_util.h"
#include "lumet/updater/testing/scratch_machine_fixture.h"

namespace updater {
namespace {

constexpr char kLauncher[] = "TarvelBrowserUpdater.app/Contents/Helpers/launcher";
constexpr int kRounds = 4;
// The number of new names that appear in the install directory when a qualified version becomes the
// active one. The version writes the prefs, replaces the link "Current", and writes the prefs
// again. Each of these three steps makes two new names: it creates a file or link with a temporary
// name, and then renames it.
constexpr int kChangesOfASwap = 6;

// Kills the updater in the middle of its work, after a certain number of changes. A change is a new
// name in the install directory. The important steps take only milliseconds, so a kill after a
// random time would miss them.
class KilledSetupTest : public ScratchMachineFixture {
 protected:
  void SetUp() override {
    ScratchMachineFixture::SetUp();
    if (machine) machine->settings().Set("task_completion_delay_ms", 100);
  }

  int Run(const base::FilePath& bundle, const std::string& role) {
    return machine->RunUpdater(bundle, {role}).exit_code;
  }

  // Runs a command, and kills all processes as soon as `last_change` new names have appeared in the
  // install directory. If the command ends earlier, kills the remaining processes when it ends.
  void RunAndKill(const std::vector<std::string>& command, int last_change) {
    const base::ScopedFD watch(inotify_init1(IN_CLOEXEC));
    EXPECT_GE(inotify_add_watch(watch.get(), machine->InstallPath().value().c_str(),
                                IN_CREATE | IN_MOVED_TO),
              0);
    const ScratchMachine::Running running = machine->Start(command);
    const base::ScopedFD ended = base::OpenProcessDescriptor(running.process.Pid());
    int changes = 0;
    std::vector<pid_t> victims;
    for (bool is_time = false; !is_time;) {
      // Finding the processes takes longer than the time between two changes. So this test looks
      // for the processes before it waits for the next change.
      victims = machine->Processes();
      pollfd waiting[] = {{watch.get(), POLLIN}, {ended.get(), POLLIN}};
      poll(waiting, std::size(waiting), /*timeout=*/20);
      if (waiting[0].revents) changes += CountEvents(watch.get());
      is_time = changes >= last_change || waiting[1].revents;
    }
    for (const pid_t victim : victims) kill(victim, SIGKILL);
    machine->KillAll();
    ScratchMachine::Finish(running);
  }

  static int CountEvents(int watch) {
    alignas(inotify_event) char events[4096];
    int count = 0;
    const ssize_t size = read(watch, events, sizeof(events));
    for (ssize_t offset = 0; offset < size; ++count)
      offset +=
          sizeof(inotify_event) + reinterpret_cast<const inotify_event*>(events + offset)->len;
    return count;
  }

  // Returns the number of the change at which the processes are killed in this round. The number is
  // random, but comes from the first quarter of the changes in the first round, from the second
  // quarter in the second round, and so on.
  int DrawChange(int round, int changes) {
    return 1 + static_cast<int>((round * changes + random_() % changes) / kRounds);
  }

  // Checks that each installed bundle is complete, so that its launcher accepts it, and that
  // "Current" leads to one of them.
  void ExpectNothingHalfDone() {
    for (const std::string& version : machine->InstalledVersions()) {
      const base::FilePath directory = machine->InstallPath(version);
      if (!base::PathExists(directory.Append("TarvelBrowserUpdater.app"))) continue;
      EXPECT_EQ(machine->Run({directory.Append(kLauncher).value(), "--test"}).exit_code, 0)
          << version;
    }
    EXPECT_TRUE(machine->WaitUntilQuiet());
    EXPECT_TRUE(machine->CurrentVersion().empty() ||
                base::PathExists(machine->Current().Append(kLauncher)));
  }

  void ExpectToServe(const std::string& version) {
    const base::Value::Dict prefs = machine->Prefs();
    const std::string* const active = prefs.FindString("active_version");
    EXPECT_EQ(active ? *active : "none", version);
    EXPECT_FALSE(prefs.FindBool("swapping").value_or(false));
    EXPECT_EQ(machine->CurrentVersion(), version);
    EXPECT_TRUE(base::PathExists(machine->WakeUnit(".timer")));
  }

  std::mt19937 random_{std::random_device()()};
};
INSTANTIATE_IN_BOTH_SCOPES(KilledSetupTest);

TEST_P(KilledSetupTest, TheNextInstallMendsAFirstOne) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  const std::vector<std::string> install = machine->UpdaterCommand(bundle, {"--install"});
  machine->PublishApp("notes", "1.0");
  // A first installation creates the version's directory, creates the directory of crash reports,
  // writes the prefs (two changes), and makes the version the active one.
  constexpr int kChanges = 4 + kChangesOfASwap;
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    // Creates the install directory, which `RunAndKill` watches.
    ASSERT_EQ(Run(bundle, "--test"), 0);
    const int change = DrawChange(round, kChanges);
    SCOPED_TRACE(testing::Message() << "killed at change " << change);
    RunAndKill(install, change);
    ExpectNothingHalfDone();

    EXPECT_EQ(Run(bundle, "--install=appguid=notes"), 0);
    ExpectToServe("10.0");
    EXPECT_EQ(machine->AppVersion("notes"), "1.0");
    EXPECT_EQ(Run(bundle, "--uninstall"), 0);
    EXPECT_EQ(machine->Leftovers(), std::vector<std::string>());
    ASSERT_TRUE(base::DeletePathRecursively(machine->AppPath("notes")));
  }
}

TEST_P(KilledSetupTest, TheNextWakeMendsASwap) {
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install=appguid=notes"), 0);
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    const std::string version = "11." + std::to_string(round);
    const base::FilePath installed = machine->InstallPath(version);
    ASSERT_EQ(Run(machine->MakeBundle(version), "--update"), 0);
    // Makes the version qualified, so that it becomes the active one as soon as it runs.
    ASSERT_EQ(machine
                  ->Run({"/bin/sh", "-c", R"(echo '{"qualified": true}' > "$0")",
                         installed.Append("prefs.json").value()})
                  .exit_code,
              0);
    const int change = DrawChange(round, kChangesOfASwap);
    SCOPED_TRACE(testing::Message() << "killed at change " << change);
    RunAndKill(machine->UpdaterCommand(installed, {"--wake"}), change);
    ASSERT_NE(machine->CurrentVersion(), "");
    ExpectNothingHalfDone();

    EXPECT_EQ(machine->Wake().exit_code, 0);
    ExpectToServe(version);
  }
  machine->PublishApp("notes", "2.0");
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_EQ(machine->InstalledVersions(), std::vector<std::string>{machine->CurrentVersion()});
}

TEST_P(KilledSetupTest, TheNextWakeMendsARecovery) {
  constexpr int kChanges = 16;  // The number of changes that were counted in a recovery.
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install=appguid=notes"), 0);
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    // Version 9.0, which is older than the installed version, and version 10.0 do the recovery in
    // alternate rounds.
    const base::FilePath bundle = machine->MakeBundle(round % 2 == 0 ? "9.0" : "10.0");
    const int change = DrawChange(round, kChanges);
    SCOPED_TRACE(testing::Message() << "killed at change " << change);
    RunAndKill(machine->UpdaterCommand(bundle, {"--recover"}), change);
    ExpectNothingHalfDone();

    const std::string next = std::to_string(round + 2);
    machine->PublishApp("notes", next);
    EXPECT_EQ(machine->Wake().exit_code, 0);
    EXPECT_EQ(machine->AppVersion("notes"), next);
  }
}

}  // namespace
}  // namespace updater
