#ifndef LUMET_UPDATER_TESTING_SCRATCH_MACHINE_FIXTURE_H_
#define LUMET_UPDATER_TESTING_SCRATCH_MACHINE_FIXTURE_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <string>

#include "lumet/updater/testing/scratch_machine.h"

// Tests with the updater's real processes, each on a machine of its own, once in each scope:
//
//   using InstallTest = ScratchMachineFixture;
//   INSTANTIATE_IN_BOTH_SCOPES(InstallTest);
//
//   TEST_P(InstallTest, Works) {
//     EXPECT_EQ(machine->RunUpdater(machine->MakeBundle("10.0"), {"--install"}).exit_code, 0);
//   }
//
// A sanitizer's report from any process fails the test. A test that fails shows the log's end.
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

  // By way of a copy with the same owner and mode: nobody may write into a program that still runs.
  void ChangeProgram(const base::FilePath& program, const std::string& script) {
    const char* const change = R"(cp -p "$0" "$0.new" && echo "$1" >"$0.new" && mv "$0.new" "$0")";
    ASSERT_EQ(machine->Run({"/bin/sh", "-c", change, program.value(), script}).exit_code, 0);
  }

  std::optional<ScratchMachine> machine;
};

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_SCRATCH_MACHINE_FIXTURE_H_
