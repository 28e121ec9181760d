// What is left when all processes are killed in the middle of a setup, a swap or a recovery.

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
// It writes the prefs, replaces the link and writes the prefs again, each in two steps.
constexpr int kChangesOfASwap = 6;

// The steps that matter take milliseconds, which a random time would miss. So the moment is counted
// in changes: names that appear in the install directory.
class KilledSetupTest : public ScratchMachineFixture {
 protected:
  void SetUp() override {
    ScratchMachineFixture::SetUp();
    if (machine) machine->settings().Set("task_completion_delay_ms", 100);
  }

  int Run(const base::FilePath& bundle, const std::string& role) {
    return machine->RunUpdater(bundle, {role}).exit_code;
  }

  // Kills at the given change or, if that comes first, when the command ends.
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
      victims = machine->Processes();  // Beforehand: it takes longer than a step.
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

  // One from each round's share of the changes.
  int DrawChange(int round, int changes) {
    return 1 + static_cast<int>((round * changes + random_() % changes) / kRounds);
  }

  // A bundle that is there at all satisfies its launcher, and "Current" leads to one.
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
  // The version's directory, that of crash reports, the prefs in two steps, and then a swap.
  constexpr int kChanges = 4 + kChangesOfASwap;
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    ASSERT_EQ(Run(bundle, "--test"), 0);  // Makes the directory to watch.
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
    // A version that has qualified takes over as soon as it is called.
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
  constexpr int kChanges = 16;  // As they were counted.
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(Run(machine->MakeBundle("10.0"), "--install=appguid=notes"), 0);
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    // By an older version, and then by a newer one.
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
