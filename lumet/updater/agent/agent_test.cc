/*
 * Checks the parser on its own, and then the agent as a real process on a scratch machine.
 * `Update` joins what the agent prints and its exit code into one string, which is compared with
 * the string that `Told` builds. The agent is started either through the shim that an installation
 * leaves in the library folder, or from a bundle that was not installed, which shows how it
 * behaves without an updater. The fixture's tests run in both scopes, but the one about a
 * self-update runs in the user scope alone.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <vector>

#include "base/files/file_util.h"
#include "base/values/json_writer.h"
#include "lumet/updater/agent/agent_arguments.h"
#include "lumet/updater/testing/scratch_machine_fixture.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"

namespace updater {
namespace {

TEST(AgentArgumentsTest, AValueIsTheWordAfterItsKey) {
  // In this order: stray words, and keys that differ in case; a key followed by a key; a repeated
  // key, and one at the end; a second dash, which stays in the key; a lone dash, whose empty key
  // takes no value, so "stray" is dropped.
  const std::pair<std::vector<const char*>, AgentArguments> kCases[] = {
      {{"stray", "-a", "1", "stray", "-A", "2"}, {{"a", "1"}, {"A", "2"}}},
      {{"-a", "-b", "2"}, {{"a", ""}, {"b", "2"}}},
      {{"-a", "1", "-a", "2", "-b", "3", "-b"}, {{"a", "2"}, {"b", ""}}},
      {{"--x", "y"}, {{"-x", "y"}}},
      {{"-a", "-", "stray"}, {{"a", ""}, {"", ""}}},
  };
  for (const auto& [arguments, expected] : kCases)
    EXPECT_EQ(ParseAgentArguments(arguments), expected);
}

class AgentTest : public ScratchMachineFixture {
 protected:
  static constexpr char kInShims[] = "TarvelBrowserUpdate.bundle/Contents/Helpers/VordellAgent";

  base::FilePath Shim() {
    return machine->LibraryPath("Tarvel/TarvelBrowserUpdate").Append(kInShims);
  }
  // The same program inside a new bundle. Making the bundle installs nothing, so the machine can
  // still be without an updater.
  base::FilePath NotInstalled() {
    return machine->MakeBundle("10.0")
        .Append("TarvelBrowserUpdater.app/Contents/Helpers")
        .Append(kInShims);
  }

  // Installs version 1.0 of the app together with updater 10.0. A failed assertion only leaves
  // this function, so callers wrap the call in `ASSERT_NO_FATAL_FAILURE` to stop the test as well.
  void InstallNotes() {
    machine->PublishApp("notes", "1.0");
    ASSERT_EQ(
        machine->RunUpdater(machine->MakeBundle("10.0"), {"--install=appguid=notes"}).exit_code, 0);
  }

  // In the system scope, too, the agent runs without root rights, and has to reach the system's
  // updater through IPC.
  uid_t OrdinaryUser() { return IsSystem() ? ScratchMachine::kNobody : machine->user(); }

  // Runs the agent as an ordinary user. Returns what it prints, followed by the exit code.
  std::string Update(const base::FilePath& agent, const std::string& product_id) {
    const ScratchMachine::Outcome outcome =
        machine->Run({agent.value(), "-productIDToUpdate", product_id, "-printResults", "YES",
                      "-userInitiated", "YES"},
                     OrdinaryUser());
    log = outcome.errors;
    return outcome.output + std::to_string(outcome.exit_code);
  }

  // For example, `Told("NO", 0, 1)` is the line "updateCheckSuccessful_=NO", the line
  // "successfulInstallCount_=0", and then "1" without a line break.
  static std::string Told(const std::string& successful, int installs, int exit_code) {
    return "updateCheckSuccessful_=" + successful +
           "\nsuccessfulInstallCount_=" + std::to_string(installs) + "\n" +
           std::to_string(exit_code);
  }

  std::string log;  // What the last `Update` has logged.
};
INSTANTIATE_IN_BOTH_SCOPES(AgentTest);

TEST_P(AgentTest, UpdatesAProductWhereItIsRegisteredAndTellsHowItWent) {
  ASSERT_NO_FATAL_FAILURE(InstallNotes());
  // Version 1.0 is both installed and published, so there is nothing to install. That is a success
  // with a count of 0.
  EXPECT_EQ(Update(Shim(), "notes"), Told("YES", 0, 0));

  machine->PublishApp("notes", "2.0");
  // In the system scope, the ID in capitals is found only because `OnAppStates` converts it to
  // lower case. Otherwise the user's updater would be asked.
  EXPECT_EQ(Update(Shim(), "NOTES"), Told("YES", 1, 0));
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_THAT(*base::WriteJson(machine->server().checks().back()),
              testing::HasSubstr(R"("installsource":"ondemand")"));

  // When an installer fails, `UpdateService::Update` still returns a success. The failure only
  // shows in the last state that the service reports.
  machine->PublishApp("notes", "3.0", "exit 1");
  EXPECT_EQ(Update(Shim(), "notes"), Told("NO", 0, 1));

  // An ID that isn't registered is missing from the system's list, so the agent turns to the user
  // scope in both variants of this test.
  EXPECT_EQ(Update(Shim(), "unknown"), Told("NO", 0, 1));
  EXPECT_THAT(log, testing::HasSubstr("Updating unknown at user scope."));
}

TEST_P(AgentTest, FailsWithoutAnUpdater) {
  // The agent must get its callbacks even if no updater can answer. Otherwise it would wait
  // forever instead of printing "NO".
  EXPECT_EQ(Update(NotInstalled(), "notes"), Told("NO", 0, 1));
}

TEST_P(AgentTest, AnyOtherCommandLineWakesTheUpdatersWithoutWaitingForThem) {
  const base::FilePath agent = NotInstalled();
  // A script that takes the place of an installed updater, and writes its arguments to `seen`.
  const base::FilePath program = machine->InstallPath("9.0").Append(GetExecutableRelativePath());
  const base::FilePath seen = machine->Path("seen");
  ASSERT_TRUE(base::CreateReadableDirectory(program.DirName()));
  // `tee` writes to both of its inherited outputs as well as to `seen`. If the agent didn't
  // redirect them, the text would reach the agent's own output.
  ASSERT_TRUE(base::WriteFile(program, "#!/bin/sh\necho \"$@\" | tee /dev/stderr " + seen.value()));
  ASSERT_TRUE(base::SetPosixFilePermissions(program, 0755));

  // Each line misses one condition for an update: no arguments at all, "yes" in lower case, no
  // "-userInitiated", and a product ID without a value, because a key follows it.
  const std::vector<std::string> kCommandLines[] = {
      {},
      {"-productIDToUpdate", "notes", "-printResults", "yes", "-userInitiated", "YES"},
      {"-productIDToUpdate", "notes", "-printResults", "YES"},
      {"-productIDToUpdate", "-printResults", "YES", "-userInitiated", "YES"},
  };
  const std::string expected = IsSystem() ? "--wake-all --system\n" : "--wake-all\n";
  for (std::vector<std::string> argv : kCommandLines) {
    // Emptied for each command line, so that the text of the previous round can't satisfy the
    // check.
    ASSERT_TRUE(base::WriteFile(seen, ""));
    // The script runs as the ordinary user, who must be able to write to this file.
    ASSERT_TRUE(base::SetPosixFilePermissions(seen, 0666));
    // `cat` reads until no process has the pipe open any more. If the updaters inherited the
    // agent's output, `cat` would also wait for them.
    argv.insert(argv.begin(),
                {"/bin/bash", "-o", "pipefail", "-c", R"("$0" "$@" 2>&1 | cat)", agent.value()});
    const ScratchMachine::Outcome outcome = machine->Run(argv, OrdinaryUser());
    // `cat` succeeds in any case, but with `pipefail` a failure of the agent would show here.
    EXPECT_EQ(outcome.exit_code, 0);
    EXPECT_THAT(outcome.output, testing::Not(testing::HasSubstr(expected)));
    std::string text;
    // The agent may have ended before the script has written its arguments, so the file is read
    // again until the whole text is there.
    EXPECT_TRUE(testing::Eventually([&] {
      return base::ReadFileToString(seen, &text) && text == expected;
    })) << text;
  }
}

using AgentAfterSelfUpdateTest = AgentTest;
// The alias gives the fixture a second suite name, which can have parameters of its own.
INSTANTIATE_TEST_SUITE_P(, AgentAfterSelfUpdateTest, testing::Values(UpdaterScope::kUser),
                         testing::PrintToStringParamName());

TEST_P(AgentAfterSelfUpdateTest, TheShimLeadsToTheNewVersion) {
  ASSERT_NO_FATAL_FAILURE(InstallNotes());
  machine->PublishUpdater("11.0");
  // Replacing the updater can take more than one wake. The limit of four ends the loop if the new
  // version never becomes current, and the next assertion then fails.
  for (int wakes = 0; wakes < 4 && machine->CurrentVersion() != "11.0"; ++wakes) machine->Wake();
  ASSERT_EQ(machine->CurrentVersion(), "11.0");

  machine->PublishApp("notes", "2.0");
  EXPECT_EQ(Update(Shim(), "notes"), Told("YES", 1, 0));
  // The absolute path has its symbolic links resolved, so this shows in which version's directory
  // the shim really ends.
  EXPECT_TRUE(machine->InstallPath("11.0").IsParent(base::MakeAbsoluteFilePath(Shim())));
}

}  // namespace
}  // namespace updater
