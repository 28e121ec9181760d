// An ordinary user tries to keep the machine's updater from working, by calling its background
// process without a pause, and by starting the launcher of each version again and again.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <list>

#include "base/core/scoped_fd.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::Eventually;
using testing::IsEmpty;

constexpr uid_t kNobody = ScratchMachine::kNobody;

class SiegeTest : public UpdaterFixture {
 protected:
  void TearDown() override {
    besiegers_.clear();
    UpdaterFixture::TearDown();
  }

  void Besiege() {
    const Texts client = {machine->root().value(), "System", "Pester", "1000000"};
    std::vector<Texts> calls = {{"GetVersion"}, {"Update", "notes"}, {"RunPeriodicTasks"}};
    for (const std::string& version : machine->InstalledVersions()) {
      calls.push_back({"Run", version});
      const std::string launcher = Launcher(version).value();
      for (const std::string argument : {"", "--internal"}) {
        AddBesieger("Exec", {"/bin/sh", "-c", "while :; do \"$0\" \"$1\"; sleep 0.1; done",
                             launcher, argument});
      }
    }
    for (const Texts& call : calls) {
      Texts words = client;
      words.insert(words.end(), call.begin(), call.end());
      AddBesieger("UpdaterClient", words);
    }
  }

  base::FilePath Launcher(const std::string& version) {
    return machine->InstallPath(version + "/TarvelBrowserUpdater.app/Contents/Helpers/launcher");
  }

  // Runs a role as root and expects that it succeeds. Doesn't wait until all processes have ended,
  // since the other user keeps starting new ones.
  void Run(const base::FilePath& bundle, Texts switches) {
    const ScratchMachine::Outcome outcome =
        machine->Run(machine->UpdaterCommand(bundle, std::move(switches)));
    EXPECT_EQ(outcome.exit_code, 0) << outcome.errors;
  }

 private:
  void AddBesieger(const std::string& name, const Texts& arguments) {
    besiegers_.emplace_back(name, arguments,
                            testing::Child::Options{.fds = {{nowhere_.get(), STDOUT_FILENO},
                                                            {nowhere_.get(), STDERR_FILENO}},
                                                    .uid = kNobody});
  }

  const base::ScopedFD nowhere_{open("/dev/null", O_WRONLY | O_CLOEXEC)};
  std::list<testing::Child> besiegers_;
};
INSTANTIATE_TEST_SUITE_P(, SiegeTest, testing::Values(UpdaterScope::kSystem),
                         testing::PrintToStringParamName());

TEST_P(SiegeTest, HourlyJobUpdates) {
  InstallWithNotes();
  Put(machine->AppPath("paint").Append("version"), "1.0");
  Register("paint", "1.0");
  machine->PublishApp("paint", "2.0");
  // Version 11.0 is a candidate. The other user starts its launcher as well, but version 11.0 must
  // not serve clients in place of the active version.
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  machine->MakeCheckDue();
  Besiege();
  Run(machine->Current(), {"--wake-all"});
  EXPECT_EQ(machine->AppVersion("paint"), "2.0");
}

TEST_P(SiegeTest, NewVersionTakesOverAndTheOldOneGoes) {
  InstallWithNotes();
  machine->PublishUpdater("11.0");
  ASSERT_EQ(machine->Wake().exit_code, 0);
  ASSERT_THAT(machine->InstalledVersions(), ElementsAre("10.0", "11.0"));
  Besiege();
  for (int hour = 0; hour < 50 && machine->InstalledVersions().size() > 1; ++hour) {
    Run(machine->Current(), {"--wake-all"});
    // The next run of the hourly job simulates the next hour. Untrusted users can't keep a
    // background process running for so long. So the test first waits until the processes that are
    // running now have ended.
    const std::vector<pid_t> servers = machine->Processes();
    EXPECT_TRUE(Eventually([&] {
      return std::ranges::find_first_of(servers, machine->Processes()) == servers.end();
    }));
  }
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("11.0"));
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  EXPECT_EQ(Call({"GetVersion"}), "11.0");
}

TEST_P(SiegeTest, RootInstallsRecoversAndUninstalls) {
  InstallWithNotes();
  Besiege();
  machine->PublishApp("paint", "1.0");
  Run(machine->MakeBundle("11.0"), {"--install=appguid=paint"});
  EXPECT_EQ(machine->AppVersion("paint"), "1.0");
  Run(machine->MakeBundle("11.0"), {"--recover"});
  EXPECT_EQ(Call({"GetVersion"}), "11.0");
  Run(machine->Current(), {"--uninstall"});
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(SiegeTest, FortyStartsLeaveAHandfulOfProcesses) {
  InstallWithNotes();
  const std::string start = "for i in $(seq 40); do \"$0\" & done; wait";
  EXPECT_EQ(machine->Run({"/bin/sh", "-c", start, Launcher("10.0").value()}, kNobody).exit_code, 0);
  EXPECT_TRUE(Eventually([&] { return machine->Processes().size() <= 2; }));
  EXPECT_EQ(Call({"GetVersion"}), "10.0");
}

}  // namespace
}  // namespace updater
