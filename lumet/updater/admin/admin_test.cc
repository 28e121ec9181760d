/*
 * Tests `vdadmin` at two levels. The `AdminOptionsTest` cases call `AdminOptions::Parse` directly
 * and need no service. The `AdminTest` cases run the real program on a scratch machine in both
 * scopes, and judge it by its exit code, its standard error and what the updater then does. Two of
 * them install the updater first, since `Shim` names a place in the installed copy, while the last
 * leaves it out to provoke a failure.
 */
#include <gtest/gtest.h>

#include <vector>

#include "base/files/file_util.h"
#include "lumet/updater/admin/admin_options.h"
#include "lumet/updater/testing/scratch_machine_fixture.h"

namespace updater {
namespace {

using Arguments = std::vector<const char*>;

TEST(AdminOptionsTest, EachOptionReachesItsField) {
  // Two values look like options. "--system-store" follows "--productid" and so becomes the id,
  // which is why the scope stays kUser. "--version" after "--version-key" likewise leaves the
  // version at 1.2.
  const Arguments arguments = {"--register",
                               "--productid",
                               "--system-store",
                               "--version",
                               "1.2",
                               "--tag-key",
                               "",
                               "--tag-path",
                               "/tag",
                               "--version-key",
                               "--version",
                               "--version-path",
                               "/version",
                               "--brand-path",
                               "/brand",
                               "--brand-key",
                               "VDBrandID",
                               "--keep-place",
                               "--xcpath",
                               "relative"};
  std::string error;
  const std::optional<AdminOptions> options = AdminOptions::Parse(arguments, &error);
  ASSERT_TRUE(options) << error;
  base::FilePath here;
  ASSERT_TRUE(base::GetCurrentDirectory(&here));

  const RegistrationRequest& request = options->registration;
  EXPECT_EQ(options->scope, UpdaterScope::kUser);
  EXPECT_EQ(request.app_id, "--system-store");
  EXPECT_EQ(request.version, "1.2");
  // The empty key arrives as "", and not as std::nullopt.
  EXPECT_EQ(request.ap_key, "");
  EXPECT_EQ(request.ap_path, base::FilePath("/tag"));
  EXPECT_EQ(request.version_key, "--version");
  EXPECT_EQ(request.version_path, base::FilePath("/version"));
  EXPECT_EQ(request.brand_path, base::FilePath("/brand"));
  EXPECT_TRUE(request.keeps_place);
  EXPECT_EQ(request.existence_checker_path, here.Append("relative"));
}

TEST(AdminOptionsTest, SaysWhatIsWrong) {
  const std::pair<Arguments, const char*> kCases[] = {
      {{"--productid", "a", "--version", "1"}, "--register is missing"},
      {{"--register", "--version", "1"}, "--productid is missing"},
      {{"--register", "--productid", "a"}, "--version is missing"},
      {{"--register", "--productid", "a", "--version"}, "--version needs a value"},
      {{"--register", "--productid", "a", "--version", "one"}, "invalid version one"},
      {{"--register", "--productid", "a", "--version", "1", "--brand-key", "Brand"},
       "--brand-key must be VDBrandID"},
      {{"--print-tickets"}, "unknown option --print-tickets"},
  };
  // The last case lacks the required options too, and so shows that an unknown option is reported
  // before missing ones are looked for.
  for (const auto& [arguments, expected] : kCases) {
    std::string error;
    EXPECT_FALSE(AdminOptions::Parse(arguments, &error));
    EXPECT_EQ(error, expected);
  }
}

class AdminTest : public ScratchMachineFixture {
 protected:
  // The program's place within a bundle, for runs without an installed updater.
  static constexpr char kInBundle[] =
      "TarvelBrowserUpdater.app/Contents/Helpers/TarvelBrowserUpdate.bundle/Contents/Helpers/"
      "vdadmin";

  std::string Shim() {
    return machine
        ->LibraryPath(
            "Tarvel/TarvelBrowserUpdate/TarvelBrowserUpdate.bundle/Contents/Helpers/vdadmin")
        .value();
  }

  ScratchMachine::Outcome Register(const std::string& program, const std::string& product_id,
                                   std::optional<uid_t> as = std::nullopt) {
    std::vector<std::string> argv = {program,    "--register", "--productid",
                                     product_id, "--version",  "1.0"};
    // Without this option `vdadmin` would register in the User scope, whichever scope is being
    // tested.
    if (IsSystem()) argv.push_back("--system-store");
    return machine->Run(argv, as);
  }
};
INSTANTIATE_IN_BOTH_SCOPES(AdminTest);

TEST_P(AdminTest, WhatAnInstallScriptRegistersIsUpdatedAndWhatIsRefusedIsNot) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  ASSERT_EQ(machine->RunUpdater(bundle, {"--install"}).exit_code, 0);
  // Installing `notes` runs this script, which registers a second application under the path in
  // "$app". The id is "Plugin" here but "plugin" below, so the test also needs ids to match
  // regardless of case.
  machine->PublishApp("notes", "1.0",
                      "'" + Shim() + "' --register --productid Plugin --version 1.0" +
                          " --xcpath \"$app\"" + (IsSystem() ? " --system-store" : ""));
  ASSERT_EQ(machine->Run(machine->UpdaterCommand(bundle, {"--install=appguid=notes"})).exit_code,
            0);

  // The service answers 1, for which `Describe` has no words of its own, so the number itself ends
  // up in the message.
  const ScratchMachine::Outcome invalid = Register(Shim(), "../invalid");
  EXPECT_EQ(invalid.exit_code, 1);
  EXPECT_EQ(invalid.errors, "vdadmin: the updater refused the registration: 1\n");
  if (IsSystem()) {
    const ScratchMachine::Outcome denied = Register(Shim(), "intruder", ScratchMachine::kNobody);
    EXPECT_EQ(denied.exit_code, 1);
    EXPECT_EQ(denied.errors, "vdadmin: permission denied\n");
  }

  // Both applications now have a version 2.0 on offer, so only the registration decides which of
  // them is updated.
  machine->PublishApp("plugin", "2.0");
  machine->PublishApp("intruder", "2.0");
  // Earlier work has to end first, so that the update can be put down to the wake-up.
  ASSERT_TRUE(machine->WaitUntilQuiet());
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("plugin"), "2.0");
  EXPECT_EQ(machine->AppVersion("intruder"), "");
}

// Follows the three ways through `AppRegister` for an empty version. If nothing exists at the
// path, the service's success is final. Otherwise `AppRegister` asks for the list of applications,
// and succeeds if the id is in it, or ends with `kLacksVersion` if not.
TEST_P(AdminTest, AnEmptyVersionWillDoOnlyForWhatIsRegisteredOrNotInstalledYet) {
  const base::FilePath bundle = machine->MakeBundle("10.0");
  ASSERT_EQ(machine->RunUpdater(bundle, {"--install"}).exit_code, 0);
  const auto register_at = [&](const std::string& product_id, const base::FilePath& path) {
    std::vector<std::string> argv = {Shim(),      "--register", "--productid", product_id,
                                     "--version", "",           "--xcpath",    path.value()};
    if (IsSystem()) argv.push_back("--system-store");
    const ScratchMachine::Outcome outcome = machine->Run(argv);
    // Joins the error text and the exit code, so "0" means success without any output.
    return outcome.errors + std::to_string(outcome.exit_code);
  };

  // A lone byte E9 isn't valid UTF-8, so this path also checks that such bytes survive being
  // registered and handed back.
  const base::FilePath place = machine->Path("Ren\xE9");
  EXPECT_EQ(register_at("Notes", place), "0");
  ASSERT_TRUE(machine->WaitUntilQuiet());
  // The script carries the check: it fails unless its second argument is the registered path, and
  // the exit code 0 below depends on that.
  machine->PublishApp("notes", "1.0", "test \"$2\" = '" + place.value() + "'");
  EXPECT_EQ(machine->RunUpdater(bundle, {"--install=appguid=notes"}).exit_code, 0);

  // This path exists, so the id must be found among the registered ones, where "Notes" is looked
  // up as "notes".
  EXPECT_EQ(register_at("Notes", machine->AppPath("notes")), "0");
  // The path exists here too, but `plugin` was never registered with a version, so the same call
  // fails.
  EXPECT_EQ(register_at("plugin", machine->AppPath("notes")),
            "vdadmin: plugin gets no updates until it is registered with a version\n1");
}

TEST_P(AdminTest, FailsWithOneLine) {
  // Nothing has been installed on this machine, so there is no service to answer.
  const std::string program = machine->MakeBundle("10.0").Append(kInBundle).value();
  const ScratchMachine::Outcome outcome = Register(program, "notes");
  EXPECT_EQ(outcome.exit_code, 1);
  EXPECT_EQ(outcome.errors, "vdadmin: the updater can't be reached\n");

  // The unknown option is quoted in the message, and `Fail` turns its line break into a space to
  // keep the output to one line.
  const ScratchMachine::Outcome confused = machine->Run({program, "two\nlines"});
  EXPECT_EQ(confused.exit_code, 1);
  EXPECT_EQ(confused.errors, "vdadmin: unknown option two lines\n");
}

}  // namespace
}  // namespace updater
