#include <gmock/gmock.h>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using RecoverTest = UpdaterFixture;
INSTANTIATE_IN_BOTH_SCOPES(RecoverTest);

TEST_P(RecoverTest, WorksFromTheInstalledBundle) {
  machine->PublishApp("notes", "1.0");
  ASSERT_EQ(
      machine
          ->RunUpdater(machine->MakeBundle("10.0"), {"--install=appguid=notes&ap=beta&brand=ACME"})
          .exit_code,
      0);
  Register("browser", "5.0");
  Put(machine->InstallPath("debris"), "");

  EXPECT_EQ(machine
                ->RunUpdater(machine->Current(),
                             {"--recover", "--appguid=browser", "--browser-version=6.0"})
                .exit_code,
            0);
  EXPECT_FALSE(base::PathExists(machine->InstallPath("debris")));
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 6.0", "notes 1.0"));
  EXPECT_EQ(Pref("updateclientdata.apps.notes.ap"), "\"beta\"");
  EXPECT_EQ(Pref("updateclientdata.apps.notes.bc"), "\"ACME\"");
  EXPECT_EQ(Pref("updateclientdata.apps.browser.ecp"),
            "\"" + machine->AppPath("browser").value() + "\"");

  // The copy from which it worked is gone as well.
  EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--uninstall"}).exit_code, 0);
  EXPECT_THAT(machine->Leftovers(), IsEmpty());
}

TEST_P(RecoverTest, PutsItsOwnVersionInPlaceOfANewerOne) {
  InstallWithNotes();
  EXPECT_EQ(
      machine->RunUpdater(machine->MakeBundle("9.0"), {"--recover", "--appguid=notes"}).exit_code,
      0);
  EXPECT_THAT(machine->InstalledVersions(), ElementsAre("9.0"));
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));
}

TEST_P(RecoverTest, RegistersTheBrowserOnAnEmptyMachine) {
  EXPECT_EQ(
      machine
          ->RunUpdater(machine->MakeBundle("10.0"), {"--appguid=browser", "--browser-version=6.0"})
          .exit_code,
      0);
  EXPECT_EQ(machine->CurrentVersion(), "10.0");
  EXPECT_THAT(RegisteredApps(), ElementsAre("browser 6.0"));
}

TEST_P(RecoverTest, KeepsTheRegistrationsWhenAChildFails) {
  InstallWithNotes();
  Put(machine->InstallPath("9.0").Append(GetExecutableRelativePath()), "#!/bin/sh\nexit 1\n", 0755);
  const base::FilePath bundle = machine->MakeBundle("10.0");
  machine->PublishApp("paint", "1.0");
  const Texts forced = {"--force-install", "--install=appguid=paint"};
  EXPECT_EQ(machine->RunUpdater(bundle, forced).exit_code, 81);
  EXPECT_THAT(machine->InstalledVersions(), IsEmpty());
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0"));

  EXPECT_EQ(machine->RunUpdater(bundle, forced).exit_code, 0);
  EXPECT_THAT(RegisteredApps(), ElementsAre("notes 1.0", "paint 1.0"));
}

}  // namespace
}  // namespace updater
