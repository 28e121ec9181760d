#ifndef LUMET_UPDATER_TESTING_SCRATCH_MACHINE_FIXTURE_H_
#define LUMET_UPDATER_TESTING_SCRATCH_MACHINE_FIXTURE_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <string>

#include "lumet/updater/testing/scratch_machine.h"

// A fixture for tests with real processes of the updater. Each test runs once in each scope, and
// gets a new machine:
//
//   using InstallTest = ScratchMachineFixture;
//   INSTANTIATE_IN_BOTH_SCOPES(InstallTest);
//
//   TEST_P(InstallTest, Works) {
//     EXPECT_EQ(machine->RunUpdater(machine->MakeBundle("10.0"), {"--install"}).exit_code, 0);
//   }
//
// A test fails if a sanitizer reports an error in any process of the machine. A test that fails
// prints the end of the updater's log.
#define INSTANTIATE_IN_BOTH_SCOPES(suite)                                                  \
  INSTANTIATE_TEST_SUITE_P(                                                                \
      , suite,                                                                             \
      ::testing::Values(::updater::UpdaterScope::kUser, ::updater::UpdaterScope::kSystem), \
      ::testing::PrintToStringParamName())

namespace updater {

class ScratchMachineFixture : public testing::TestWithParam<UpdaterScope> {
 protected:
  void SetUp() override {
    if (!ScratchMachine::CanServe(UpdaterScope::kUser))
      GTEST_SKIP() << "Test bundles can't be signed";
    if (!ScratchMachine::CanServe(GetParam())) GTEST_SKIP() << "Only root serves the System scope";
    machine.emplace(GetParam());
  }

  void TearDown() override {
    if (!machine) return;
    machine->KillAll();
    const std::string reports = machine->SanitizerReports();
    EXPECT_TRUE(reports.empty()) << reports;
    if (!HasFailure()) return;
    constexpr size_t kShown = 8000;
    const std::string log = machine->Log();
    ADD_FAILURE() << "The log ends with:\n"
                  << log.substr(log.size() - std::min(log.size(), kShown));
  }

  static bool IsSystem() { return GetParam() == UpdaterScope::kSystem; }

  // Replaces a program by a shell script with the same owner and mode. Writes a new file and
  // renames it, since the kernel doesn't allow writing to a program that is running.
  void ChangeProgram(const base::FilePath& program, const std::string& script) {
    const char* const change = R"(cp -p "$0" "$0.new" && echo "$1" >"$0.new" && mv "$0.new" "$0")";
    ASSERT_EQ(machine->Run({"/bin/sh", "-c", change, program.value(), script}).exit_code, 0);
  }

  std::optional<ScratchMachine> machine;
};

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_SCRATCH_MACHINE_FIXTURE_H_
