#include <gtest/gtest.h>
#include <linux/capability.h>
#include <signal.h>
#include <sys/prctl.h>

#include <optional>

#include "base/values/json_writer.h"
#include "lumet/updater/privileged_helper/protocol.h"
#include "lumet/updater/privileged_helper/test_bundles.h"
#include "lumet/updater/testing/running_systemd.h"
#include "lumet/updater/testing/scratch_machine_fixture.h"
#include "testing/eventually.h"
#include "testing/scoped_dir.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

namespace fs = std::filesystem;

// Installs the helper's files as an administrator would. The browsers that call the helper run as
// an ordinary user.
class HelperTest : public ScratchMachineFixture {
 protected:
  void SetUp() override {
    ScratchMachineFixture::SetUp();
    if (IsSkipped()) return;
    // The helper serves only browsers with a valid signature. To find the browser's program, the
    // helper reads /proc/PID/exe.
    if (prctl(PR_CAPBSET_READ, CAP_SYS_PTRACE) != 1)
      GTEST_SKIP() << "root may not see the programs of other users' processes here, so the "
                      "privileged helper refuses every caller";
    fs::create_directories(Program().parent_path());
    fs::copy_file(TEST_HELPER, Program());
    SignAs(Program(), "com.tarvel.browser.UpdaterPrivilegedHelper");
    testing::WriteFile(Program().replace_filename("test_settings.json"),
                       base::WriteJson(machine->settings()).value());
    for (const char* const suffix : {".socket", ".service"})
      testing::WriteFile(Unit(suffix), testing::ReadFile(UNITS + std::string(suffix)));
  }

  fs::path Root() { return machine->root().value(); }
  fs::path Program() { return Root() / "Library/PrivilegedHelperTools" / kPrivilegedHelperName; }
  fs::path Seal() { return Program() += ".seal"; }
  fs::path Unit(const char* suffix) {
    return Root() / "etc/systemd/system" / kPrivilegedHelperName += suffix;
  }
  // Returns the path of the socket that the helper's socket unit names.
  fs::path Socket() {
    const std::string unit = testing::ReadFile(UNITS ".socket");
    const size_t start = unit.find('/', unit.find("ListenSequentialPacket=")) + 1;
    return Root() / unit.substr(start, unit.find('\n', start) - start);
  }

  void StartHelper() {
    helper = machine->Start({Program()});
    // The helper creates the socket's file, listens, and sets the mode last. So once the mode is
    // 666, browsers can connect.
    ASSERT_TRUE(testing::Eventually([&] { return OwnerAndMode(Socket()) == "0 666"; }));
  }

  void ExpectHelperLeaves() {
    const ScratchMachine::Outcome outcome = ScratchMachine::Finish(helper);
    EXPECT_EQ(outcome.exit_code, 0) << outcome.errors;
    ExpectFilesGone();
  }

  void ExpectFilesGone() {
    for (const fs::path& file : {Program(), Seal(), Unit(".socket"), Unit(".service")})
      EXPECT_FALSE(fs::exists(file)) << file;
  }

  // Returns the path of a new copy of the test browser. It is unsigned if `identifier` is empty.
  fs::path NewCaller(const std::string& identifier = "com.tarvel.browser",
                     const std::string& team = "TRVL") {
    const fs::path program = Root() / "work" / ("caller " + std::to_string(++callers));
    fs::copy_file(TEST_BROWSER, program);
    if (!identifier.empty()) SignAs(program, identifier, team);
    return program;
  }

  // Runs a test browser and returns what it prints.
  std::string Call(const fs::path& caller, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {caller, Root()});
    return machine->Run(arguments, kBrowserUser).output;
  }

  TestBrowserBundle BrowserWithUpdater() {
    const TestBrowserBundle browser(Root() / "Applications/Browser.app");
    fs::rename(machine->MakeBundle("10.0").Append("TarvelBrowserUpdater.app").value(),
               browser.updater());
    browser.GiveToUser();
    return browser;
  }

  TestBrowserBundle BrowserThatInstallsWith(const std::string& script) {
    const TestBrowserBundle browser(Root() / "Applications" / std::to_string(++callers));
    browser.CarryScripts(script, "exit 0");
    browser.GiveToUser();
    return browser;
  }

  ScratchMachine::Running helper;
  int callers = 0;
};
INSTANTIATE_TEST_SUITE_P(, HelperTest, testing::Values(UpdaterScope::kSystem),
                         testing::PrintToStringParamName());

TEST_P(HelperTest, GivesAnOrdinaryUsersBrowserTheSystemUpdaterAndLeaves) {
  const TestBrowserBundle browser = BrowserWithUpdater();
  ASSERT_NO_FATAL_FAILURE(StartHelper());

  EXPECT_EQ(Call(NewCaller(), {"ask", browser.path()}), "0\n");
  ExpectHelperLeaves();
  EXPECT_EQ(OwnerAndMode(browser.info()), "0 644");
  EXPECT_EQ(machine->CurrentVersion(), "10.0");

  machine->PublishApp("com.tarvel.browser", "2.0");
  ASSERT_TRUE(machine->WaitUntilQuiet());
  ASSERT_EQ(machine->Wake().exit_code, 0);
  EXPECT_EQ(machine->AppVersion("com.tarvel.browser"), "2.0");
}

TEST_P(HelperTest, ABundleDoesNotTakeOverTheIdOfAnother) {
  const TestBrowserBundle browser = BrowserWithUpdater();
  const fs::path impostor = Root() / "Applications/Impostor.app";
  fs::copy(browser.path(), impostor, fs::copy_options::recursive | fs::copy_options::copy_symlinks);
  TestBrowserBundle(impostor).GiveToUser();
  ASSERT_NO_FATAL_FAILURE(StartHelper());

  EXPECT_EQ(Call(NewCaller(), {"in-a-row", browser.path(), impostor, browser.path()}), "0\n1\n0\n");
  ExpectHelperLeaves();
  ASSERT_TRUE(machine->WaitUntilQuiet());
  const std::string prefs = testing::ReadFile(machine->InstallPath("prefs.json").value());
  EXPECT_NE(prefs.find(browser.path()), std::string::npos);
  EXPECT_EQ(prefs.find(impostor), std::string::npos);
}

TEST_P(HelperTest, ABrowserOnADiskThatDoesNotAnswerHoldsUpNoOther) {
  const TestBrowserBundle browser = BrowserWithUpdater();
  const fs::path place = Root() / "silent";
  fs::create_directory(place);
  const testing::SilentDisk disk(base::FilePath(place.native()),
                                 testing::SilentDisk::Requests::kTaken);
  if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  // The helper looks for this caller's signature in the folder "Contents" beside the program. Here,
  // "Contents" is a link to the disk that doesn't respond.
  const fs::path unreadable = Root() / "unreadable/caller";
  fs::create_directory(unreadable.parent_path());
  fs::copy_file(TEST_BROWSER, unreadable);
  fs::create_symlink(place, unreadable.parent_path() / "Contents");
  EXPECT_EQ(Call(unreadable, {"ask", "/none"}), "refused\n");
  EXPECT_EQ(Call(NewCaller(), {"in-a-row", place / "Browser.app", browser.path()}), "-7\n0\n");
  ExpectHelperLeaves();
}

TEST_P(HelperTest, IsStartedByItsSocketUnitAndTakesItAway) {
  std::string service = testing::ReadFile(Unit(".service"));
  testing::WriteFile(Unit(".service"), service.insert(service.find("/Library/"), Root()));
  const TestBrowserBundle browser = BrowserWithUpdater();
  const std::string socket = Unit(".socket").filename();
  std::optional<RunningSystemd> running;
  // systemd sees the mounts that exist when it starts, except for those in the folder of the
  // scratch machine. So the disk is mounted before systemd starts, and in another folder.
  const testing::ScopedDir silent;
  const testing::SilentDisk disk(base::FilePath(silent.path().native()),
                                 testing::SilentDisk::Requests::kTaken);
  RunningSystemd& systemd = running.emplace(*machine);
  if (!systemd.refusal().empty()) GTEST_SKIP() << systemd.refusal();
  ASSERT_EQ(systemd.Systemctl({"enable", "--now", socket}).exit_code, 0);
  ASSERT_TRUE(machine->Processes().empty());

  EXPECT_EQ(systemd.Run({NewCaller(""), Root(), "ask", "/none"}, kBrowserUser).output, "refused\n");
  const fs::path unreachable = silent.path() / "Browser.app";
  EXPECT_EQ(
      systemd.Run({NewCaller(), Root(), "in-a-row", unreachable, browser.path()}, kBrowserUser)
          .output,
      "-7\n0\n");

  ASSERT_TRUE(machine->WaitUntilQuiet());
  ExpectFilesGone();
  EXPECT_FALSE(fs::exists(Socket()));
  // If a unit of this helper were left over, the socket of the next helper could not be started.
  EXPECT_EQ(systemd
                .Systemctl({"list-units", "--no-legend", "--state=active,deactivating,failed",
                            "*PrivilegedHelper*"})
                .output,
            "");
  // The updater's background process has gone on after the helper's end, and has saved the
  // registration.
  EXPECT_NE(testing::ReadFile(machine->InstallPath("prefs.json").value()).find(browser.path()),
            std::string::npos);
}

TEST_P(HelperTest, StaysForTheBrowserWhoeverElseCalls) {
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  for (const fs::path& caller : {NewCaller(""), NewCaller("com.tarvel.browser", "EVIL"),
                                 NewCaller("com.tarvel.BrowserUpdater")}) {
    EXPECT_EQ(Call(caller, {"ask", "/none"}), "refused\n") << caller;
  }
  const fs::path browser = NewCaller("com.tarvel.browser.canary");
  for (const char* const manner : {"wrong-id", "with-handle", "through-child"})
    EXPECT_EQ(Call(browser, {manner, "/none"}), "refused\n") << manner;
  EXPECT_EQ(Call(browser, {"ask", std::string(kMaxBrowserPathSize + 1, '/')}), "refused\n");

  EXPECT_EQ(machine->Run({Program()}).exit_code, 1) << "A second helper";
  EXPECT_TRUE(fs::exists(Program()));

  EXPECT_EQ(Call(browser, {"ask", "/none"}), "-7\n");
  ExpectHelperLeaves();
}

TEST_P(HelperTest, WantsItsOwnTeamWhicheverThatIs) {
  SignAs(Program(), "com.tarvel.browser.UpdaterPrivilegedHelper", "OTHER");
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  EXPECT_EQ(Call(NewCaller(), {"ask", "/none"}), "refused\n");
  EXPECT_EQ(Call(NewCaller("com.tarvel.browser.dev", "OTHER"), {"ask", "/none"}), "-7\n");
  ExpectHelperLeaves();
}

TEST_P(HelperTest, RefusesEverybodyWhenItIsNotSignedItself) {
  fs::remove(Seal());
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  EXPECT_EQ(Call(NewCaller(), {"ask", "/none"}), "refused\n");
  EXPECT_EQ(Call(NewCaller(""), {"ask", "/none"}), "refused\n");

  // The signal reaches only the helper's first process. The second one, which serves the browsers,
  // has to end as well.
  kill(helper.process.Pid(), SIGTERM);
  EXPECT_TRUE(machine->WaitUntilQuiet());
  ScratchMachine::Finish(helper);
}

// Normally the helper ends one second after its answer. In this test, a second request has arrived
// by then, and takes two seconds. The helper must finish it first.
TEST_P(HelperTest, ARequestWithinTheLastSecondKeepsItAlive) {
  const TestBrowserBundle slow = BrowserThatInstallsWith("sleep 2; exit 3");
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  EXPECT_EQ(Call(NewCaller(), {"in-a-row", "/none", slow.path()}), "-7\n3\n");
  ExpectHelperLeaves();
}

TEST_P(HelperTest, LeavesNoCopyOfTheUpdaterForEverWhenItIsKilled) {
  const fs::path copies = machine->LibraryPath("Caches/com.tarvel.TemporaryItems").value();
  const TestBrowserBundle browser = BrowserThatInstallsWith("kill -9 $PPID");
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  Call(NewCaller(), {"ask", browser.path()});
  EXPECT_EQ(ScratchMachine::Finish(helper).exit_code, 1);
  ASSERT_FALSE(fs::is_empty(copies));
  EXPECT_EQ(machine->RunUpdater(machine->MakeBundle("10.0"), {"--uninstall"}).exit_code, 0);
  EXPECT_TRUE(fs::is_empty(copies));
}

TEST_P(HelperTest, FinishesForACallerThatHasLeft) {
  const TestBrowserBundle browser = BrowserThatInstallsWith("sleep 0.2");
  ASSERT_NO_FATAL_FAILURE(StartHelper());
  Call(NewCaller(), {"and-leave", browser.path()});
  ExpectHelperLeaves();
  EXPECT_EQ(OwnerAndMode(browser.info()), "0 644");
}

}  // namespace
}  // namespace updater
