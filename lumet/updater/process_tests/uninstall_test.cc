#include <gmock/gmock.h>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class UninstallTest : public UpdaterFixture {
 protected:
  int Run(const std::string& role) {
    return machine->RunUpdater(machine->InstallPath("10.0"), {role}).exit_code;
  }

  void PutVersion(const std::string& version, const std::string& script) {
    Put(machine->InstallPath(version).Append(GetExecutableRelativePath()), "#!/bin/sh\n" + script,
        0755);
  }
};
INSTANTIATE_IN_BOTH_SCOPES(UninstallTest);

TEST_P(UninstallTest, RemovesAllVersionsAndLeavesTheApplications) {
  InstallWithNotes();
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  Put(machine->InstallPath("1.2.3/without a program"), "");
  EXPECT_EQ(Run("--uninstall"), 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
  EXPECT_EQ(machine->AppVersion("notes"), "1.0");
}

TEST_P(UninstallTest, SelfRemovesOnlyItsOwnVersion) {
  InstallWithNotes();
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("11.0"), {"--update"}).exit_code, 0);
  EXPECT_EQ(machine->RunUpdater(machine->InstallPath("11.0"), {"--uninstall-self"}).exit_code, 0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0"));
}

TEST_P(UninstallTest, GoesOnAfterAnotherVersionHasFailed) {
  InstallWithNotes();
  PutVersion("9.0", "exit 1");
  EXPECT_EQ(Run("--uninstall"), 81);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(UninstallTest, TakesTheCompanionAlongInTheSystemScope) {
  if (!IsSystem()) GTEST_SKIP() << "There is no companion for a user";
  InstallWithNotes();
  Put(machine->LibraryPath("Application Support/Tarvel/EnterpriseCompanion/EnterpriseCompanion"),
      "#!/bin/sh\n[ \"$1\" = --uninstall ] && rm \"$0\"\nexit 1\n", 0755);
  EXPECT_EQ(Run("--uninstall"), 80);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(UninstallTest, IfUnusedStaysForAnApplicationOrInTheHopeOfOne) {
  InstallWithNotes();
  SetPref("server_starts", 25);
  EXPECT_EQ(Run("--uninstall-if-unused"), 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));

  Put(machine->InstallPath("prefs.json"), R"({"active_version": "10.0", "server_starts": 23,
      "updateclientdata": {"apps": {"com.tarvel.vordell": {"pv": "1"}}}})");
  EXPECT_EQ(Run("--uninstall-if-unused"), 0);
  EXPECT_EQ(Pref("server_starts"), "24");
  EXPECT_EQ(Run("--uninstall-if-unused"), 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

}  // namespace
}  // namespace updater
