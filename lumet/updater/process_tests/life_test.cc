// The life of the updater on a machine, from its installation until its last application is
// deleted.

#include <gmock/gmock.h>
#include <pwd.h>
#include <unistd.h>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using LifeTest = UpdaterFixture;
INSTANTIATE_IN_BOTH_SCOPES(LifeTest);

TEST_P(LifeTest, InstallsUpdatesReplacesItselfAndLeavesWithItsLastApplication) {
  InstallWithNotes();
  EXPECT_EQ(machine->AppVersion("notes"), "1.0");
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  Register("notes", "1.0");

  machine->PublishApp("notes", "2.0");
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));
  EXPECT_EQ(machine->Log().find("Policy fetch skipped") == std::string::npos, IsSystem());

  machine->PublishUpdater("11.0");
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0", "11.0"));
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  // The first two runs of the hourly job test the new version and make it the active one. The third
  // run deletes the old version.
  for (int wake = 0; wake < 3; ++wake) ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("11.0"));
  EXPECT_EQ(machine->CurrentVersion(), "11.0");
  EXPECT_EQ(Pref("active_version"), "\"11.0\"");

  machine->PublishApp("notes", "3.0");
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("notes"), "3.0");

  ASSERT_TRUE(base::DeletePathRecursively(machine->AppPath("notes")));
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(LifeTest, LostPrefsEndNoUpdatesAndBringNoDeletedApplicationBack) {
  const auto lose_prefs = [&] {
    ASSERT_TRUE(machine->WaitUntilQuiet());
    ASSERT_TRUE(base::DeleteFile(machine->InstallPath("prefs.json")));
  };
  InstallWithNotes();
  lose_prefs();
  Put(machine->AppPath("paint"), "");
  Register("paint", "1.0");
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0", "paint 1.0"));

  ASSERT_TRUE(base::DeleteFile(machine->AppPath("paint")));
  ASSERT_EQ(machine->Wake().exit_code, 0);
  lose_prefs();
  // The copy of the prefs contains the time of the last update check, so the next check isn't due
  // yet. If the updater's clock is set back by a day, the last check lies in the future, and is
  // ignored. If the clock were set forward, a check would be due as well. But new files would still
  // get the real date. The updater would take its own new temporary files for old ones, and delete
  // them.
  machine->LetDaysPass(-1);
  machine->PublishApp("notes", "2.0");
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("notes"), "2.0");
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 2.0"));

  // A background process updates the copy of the prefs when it starts. So after another run of the
  // hourly job, the copy contains version 2.0.
  ASSERT_TRUE(machine->WaitUntilQuiet());
  ASSERT_EQ(machine->Wake().exit_code, 0);
  lose_prefs();
  EXPECT_THAT(Call({"GetAppStates"}), HasSubstr("notes 2.0;"));
}

TEST_P(LifeTest, VersionThatFailsToQualifyNeverServes) {
  InstallWithNotes();
  machine->PublishUpdater("11.0");
  machine->PublishApp(kQualificationAppId, "0.2", "exit 1");
  for (int wake = 0; wake < 3; ++wake) ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(machine->Log(), HasSubstr("Qualification complete, qualified = 0"));
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_EQ(Call({"GetVersion"}), "10.0");

  // The updater keeps version 11.0, which has failed its test, until a newer version is installed.
  ASSERT_TRUE(machine->WaitUntilQuiet());
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0", "11.0"));
  ASSERT_EQ(machine->RunUpdater(machine->MakeBundle("12.0"), {"--update"}).exit_code, 0);
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("10.0", "12.0"));
}

TEST_P(LifeTest, WakeThatReachesNoServerSaysSoInTheLog) {
  InstallWithNotes();
  const base::FilePath bundle = machine->Current().Append("TarvelBrowserUpdater.app");
  ASSERT_TRUE(base::DeleteFile(bundle.Append("Contents/Helpers/launcher")));
  EXPECT_EQ(machine->Wake().exit_code, 0);
  EXPECT_THAT(machine->Log(), testing::ContainsRegex(":ERROR:.*Run has not been done"));
}

TEST_P(LifeTest, WakeOfNothingFailsOnlyWhereNoUpdaterCouldBe) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can be a user without a home";
  uid_t homeless = 60000;
  while (getpwuid(homeless)) ++homeless;
  Texts wake = machine->UpdaterCommand(machine->MakeBundle("10.0"), {"--wake-all"});
  wake.insert(wake.begin(), {"/usr/bin/setpriv", "--reuid=" + std::to_string(homeless)});
  EXPECT_EQ(machine->Run(wake, /*as=*/0).exit_code, IsSystem() ? 0 : 12);
}

TEST_P(LifeTest, UpdateAppsTellsHowEachApplicationFared) {
  InstallWithNotes();
  Register("a \"quoted\" one", "1.0");
  Register("paint", "0.0.0.0");
  machine->server().Publish("a \"quoted\" one", {});
  machine->PublishApp("notes", "2.0", "exit 7");
  machine->PublishApp("paint", "2.0");

  const ScratchMachine::Outcome outcome =
      machine->RunUpdater(machine->Current(), {"--update-apps"});
  EXPECT_EQ(outcome.exit_code, 0);
  size_t position = 0;
  for (const char* const lines : {
           R"("a \"quoted\" one": checking for updates...)",
           R"("a \"quoted\" one": up-to-date.)",
           R"("notes": update available, version: 2.0)",
           R"("notes": update failed, error code: 74103, extra code: 7)",
           R"("notes": update failed, result = kInstallFailed)",
           R"("paint": updated version: 2.0)",
           R"("paint": update completed successfully)",
           "Done running `--update-apps`",
       }) {
    position = outcome.output.find(std::string(lines) + "\n", position);
    ASSERT_NE(position, std::string::npos) << lines << " is missing in\n" << outcome.output;
  }
  EXPECT_EQ(machine->AppVersion("paint"), "2.0");
}

}  // namespace
}  // namespace updater
