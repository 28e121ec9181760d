/*
 * Tests how applications are installed through `UpdateService`: online with `Install`, which
 * downloads a package from a test server, and offline with `RunInstaller`, which runs a script
 * from the disk. A `Call` collects the states and the result of one call, and its `react` lets a
 * test intervene in the middle. The tests then look at the registration that is left, and some
 * also at the history, the log or the prefs file. In `LockedAppTest`, scripts halt until they are
 * released, so a test decides which installer holds the application lock while others wait.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <algorithm>

#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_util.h"
#include "base/values/json_writer.h"
#include "lumet/updater/installer/application_installer.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/version.h"
#include "testing/file_fixture.h"
#include "testing/output.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

using Result = UpdateService_Result;
using State = UpdateState_State;

// The helpers that start a call return without waiting for its end. So a test can cancel, register
// something or start another call before it calls `Wait`.
class InstallTest : public testing::Test, public InProcessUpdater {
 protected:
  static RegistrationRequest Request(const std::string& app_id) {
    RegistrationRequest request;
    request.app_id = app_id;
    request.version = "0.0.0.0";
    return request;
  }
  void StartInstall(const RegistrationRequest& request, Call& call, const std::string& data = "",
                    const std::string& data_index = "") {
    service->Install(request, data, data_index, UpdateService_Priority::kForeground, "de",
                     call.OnState(), call.OnResult());
  }
  // The script gets a folder that is named after the ID as it is spelled here. So "notes" and
  // "NOTES" have separate scripts although they mean the same application. The installer runs in
  // that folder, which is why `touch ran` for "notes" creates "notes/ran".
  void StartInstaller(const std::string& app_id, const std::string& script,
                      const std::string& settings, Call& call, const std::string& data = "data") {
    const base::FilePath installer =
        Put(Path(app_id).Append(".install"), "#!/bin/sh\n" + script + "\n", 0755);
    service->RunInstaller(app_id, installer, "--quiet", data, settings, "", call.OnState(),
                          call.OnResult());
  }
  // Starts an `Install` call (online) or a `RunInstaller` call whose installer fails.
  void StartFailingInstall(const std::string& app_id, bool is_online, Call& call) {
    if (!is_online) return StartInstaller(app_id, "exit 1", "", call);
    Publish(app_id, "2.0", "exit 1");
    StartInstall(Request(app_id), call);
  }
  // Keeps the tasks of this sequence running for the given time. A plain sleep would hold up these
  // tasks, and the calls under test couldn't make progress.
  static void RunFor(base::TimeDelta time) {
    Await([&](base::OnceClosure done) {
      base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(FROM_HERE, std::move(done),
                                                                      time);
    });
  }
};

// Each row is run twice, for an application that isn't registered and for one with version 1.0. A
// new registration must disappear again unless the installation succeeds, and an old one must
// survive with its version.
TEST_F(InstallTest, LeavesANewRegistrationOnlyAfterASuccess) {
  // The moments of cancellation differ in how they are reached: directly after the call, through
  // the observer of the prefs, through the test server once the download has begun, or from within
  // the state callback. In the last case the refusal is already decided, so the result remains
  // kUpdateCheckFailed.
  enum class Cancel { kNever, kAtOnce, kWhenRegistered, kDuringDownload, kWhenRefused };
  const struct {
    std::string name;
    const char* script;  // Null if the update server offers no update.
    Cancel cancel;
    // The result and the last state are separate. If the installer fails, the call as a whole
    // still ends with kSuccess, and only the state kUpdateError tells of the failure.
    Result result;
    State last_state;
  } kCases[] = {
      {"done", "exit 0", Cancel::kNever, Result::kSuccess, State::kUpdated},
      {"no.offer", nullptr, Cancel::kNever, Result::kSuccess, State::kNoUpdate},
      {"failing", "exit 1", Cancel::kNever, Result::kSuccess, State::kUpdateError},
      {"refused", "exit 0", Cancel::kWhenRefused, Result::kUpdateCheckFailed, State::kUpdateError},
      {"at.once", "exit 0", Cancel::kAtOnce, Result::kUpdateCanceled, State::kUnknown},
      {"early", "exit 0", Cancel::kWhenRegistered, Result::kUpdateCanceled, State::kUnknown},
      {"late", "exit 0", Cancel::kDuringDownload, Result::kSuccess, State::kUpdateError}};
  // The policy for updates doesn't keep the other rows from being installed, since `ApplyPolicies`
  // ignores it for installations. The policy for installations goes by ID, so both variants of
  // "refused" have to be listed.
  Start(R"({"update_default":0,
            "application_settings":{"refused.new":{"install":0},"refused.old":{"install":0}}})");

  // Cancels the installation right after the application was registered, before the update client
  // has started its first task.
  struct CancelWhenRegistered : prefs::PrefService::PrefObserver {
    // The cancellation is posted, because a direct call would enter the service while it is still
    // changing the prefs. Moving `cancel` also empties it, so further changes of the prefs do
    // nothing until another round sets it.
    void OnPreferenceChanged(prefs::PrefService&, std::string_view) override {
      if (cancel)
        base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, std::move(cancel));
    }
    base::OnceClosure cancel;
  } when_registered;
  config->PrefStore()->AddPrefObserver("updateclientdata", &when_registered);

  for (const auto& row : kCases) {
    for (const bool is_new : {true, false}) {
      const std::string id = row.name + (is_new ? ".new" : ".old");
      SCOPED_TRACE(id);
      if (!is_new) Register(id, "1.0");
      // At first the server knows the ID but has no version to offer. The row "no.offer" stays
      // like that and ends with kNoUpdate.
      server.Publish(id, {});
      if (row.script) Publish(id, "2.0", row.script);

      const auto cancel = base::BindRepeating(&UpdateService::CancelInstalls, service, id);
      if (row.cancel == Cancel::kWhenRegistered) when_registered.cancel = cancel;
      if (row.cancel == Cancel::kDuringDownload) {
        // The download stops halfway, so it can't be finished before the cancellation arrives.
        server.SpoilNextDownload(testing::Fault::kHeldMidway);
        // The observer only passes the cancellation on to the test's own sequence, on which the
        // service is used.
        server.Observe([this, id, main = base::SequencedTaskRunner::GetCurrentDefault()](
                           const testing::HttpRequest& request) {
          if (request.method == "GET")
            main->PostTask(FROM_HERE, base::BindOnce([this, id] {
                             // The ID is written in capitals to check that a cancellation finds
                             // the application regardless of case.
                             service->CancelInstalls(base::ToUpperASCII(id));
                           }));
        });
      }
      Call install;
      if (row.cancel == Cancel::kWhenRefused)
        install.react = [&](const UpdateState&) { cancel.Run(); };
      StartInstall(Request(id), install);
      // Cancelling a different application must not affect this one. If it did, the rows without a
      // cancellation would fail.
      service->CancelInstalls("another");
      if (row.cancel == Cancel::kAtOnce) cancel.Run();

      EXPECT_EQ(install.Wait(), row.result);
      EXPECT_EQ(install.last_state().state, row.last_state);
      const bool is_installed = row.last_state == State::kUpdated;
      // `VersionOf` returns "invalid" if no version is registered, which is expected for a new
      // application after any outcome but kUpdated.
      EXPECT_EQ(VersionOf(id), is_installed ? "2.0" : is_new ? "invalid" : "1.0");
      EXPECT_EQ(data().HasApp(id), is_installed || !is_new);
    }
  }
  config->PrefStore()->RemovePrefObserver("updateclientdata", &when_registered);

  // The test reads the application ID from the START event, so each END event has to be matched
  // with its START event through the common event ID.
  std::map<std::string, std::string> apps;  // The application IDs, by event ID.
  for (const auto& start : History("INSTALL", "START"))
    apps[*start.FindString("eventId")] = *start.FindString("appId");
  std::map<std::string, int> versions;
  int errors = 0;
  for (const auto& end : History("INSTALL", "END")) {
    const std::string* version = end.FindString("version");
    EXPECT_EQ(apps.at(*end.FindString("eventId")).starts_with("done."),
              version && *version == "2.0");
    ++versions[version ? *version : "none"];
    errors += end.contains("errors");
  }
  // There are 14 installations. Both variants of "done" end with 2.0. The other six rows leave 1.0
  // for the old application and no version for the new one.
  EXPECT_EQ(versions, (std::map<std::string, int>{{"1.0", 6}, {"2.0", 2}, {"none", 6}}));
  // These are the installations that failed, were refused, or were cancelled during the download.
  EXPECT_EQ(errors, 6);
}

// An ID with a slash is refused by both ways of installing, and the refusal must not be remembered
// as if there had been an application.
TEST_F(InstallTest, RefusesAnInvalidIdAndCountsAValidOneAsAnApplication) {
  Start();
  Call online, offline, valid;
  StartInstall(Request("a/b"), online);
  StartInstaller("a/b", "exit 0", "", offline);
  EXPECT_EQ(online.Wait(), Result::kInvalidArgument);
  EXPECT_EQ(offline.Wait(), Result::kInvalidArgument);
  EXPECT_FALSE(data().GetHadApps());

  // Nothing was published for "notes", and the outcome isn't checked. The attempt with a valid ID
  // is enough to set the flag.
  StartInstall(Request("notes"), valid);
  valid.Wait();
  EXPECT_TRUE(data().GetHadApps());
}

// Version 2.0 is registered and also offered, yet the installer has to run both times. The request
// spells the ID "NOTES" and must find the record of "notes". It may change `ap`, the language and
// the install ID, but not the place of an application that exists.
TEST_F(InstallTest, InstallsTheSameVersionAgainAndChangesLittleOfTheRegistration) {
  Start();
  Register("notes", "2.0", Put(Path("notes"), ""));
  // The script copies the file with the install data, its fourth argument, to the place of the
  // application, its second argument. So the content of that file shows which data arrived.
  const testing::Package package =
      testing::MakePackage({{".install", "#!/bin/sh\ncat \"$4\" > \"$2\"\n", 0755}});
  server.Publish("notes", {.version = "2.0",
                           .pipelines = {server.FullPipeline(package, ".install")},
                           .install_data = {{"index", "the server's"}}});
  RegistrationRequest request = Request("NOTES");
  request.ap = "beta";
  request.install_id = "id";
  request.existence_checker_path = Path("elsewhere");
  // An installation goes on even if somebody deletes the application during the download.
  server.Observe([&](const testing::HttpRequest& request) {
    if (request.method == "GET") base::DeleteFile(Path("notes"));
  });
  // In the first round the client's data wins although an index is given as well. In the second
  // round it is empty, so `ApplyOptions` passes the index on, and the server's text for "index"
  // arrives.
  for (const std::string client_data : {"the client's", ""}) {
    Call install;
    StartInstall(request, install, client_data, "index");
    install.Wait();
    EXPECT_EQ(Read(Path("notes")), client_data.empty() ? "the server's" : client_data);
  }
  EXPECT_EQ(data().GetAP("notes") + " " + data().GetLang("notes"), "beta de");
  EXPECT_EQ(data().GetInstallId("notes"), "id");
  EXPECT_EQ(data().GetExistenceCheckerPath("notes"), Path("notes"));
}

TEST_F(InstallTest, InstallsADeletedApplicationLikeANewOne) {
  Start();
  for (const std::string id : {"online", "offline"}) {
    RegistrationRequest beta = Request(id);
    beta.version = "3.0";
    beta.ap = "beta";
    beta.existence_checker_path = Path("deleted").Append(id);
    ASSERT_EQ(Register(beta), kRegistrationSuccess);
  }
  Publish("online", "2.0");
  Call online, offline;
  StartInstall(Request("online"), online);
  online.Wait();
  StartInstaller("offline", "exit 0", "", offline);
  offline.Wait();
  EXPECT_EQ(VersionOf("online") + " " + VersionOf("offline"), "2.0 0.0.0.0");
  for (const std::string id : {"online", "offline"}) {
    EXPECT_EQ(data().GetAP(id), "");
    EXPECT_EQ(data().GetExistenceCheckerPath(id), Path("deleted").Append(id));
  }
}

// The record of a failed first installation is removed together with its install ID. The ping must
// contain this ID nevertheless, so it can't be looked up only after the removal.
TEST_F(InstallTest, ThePingAboutAFailedFirstInstallNamesTheDownload) {
  Start();
  Publish("notes", "2.0", "exit 1");
  RegistrationRequest request = Request("notes");
  request.install_id = "from the website";
  Call install;
  StartInstall(request, install);
  install.Wait();
  ASSERT_EQ(server.pings().size(), 1u);
  EXPECT_THAT(*base::WriteJson(server.pings()[0]),
              testing::HasSubstr(R"("iid":"from the website")"));
  EXPECT_FALSE(data().HasApp("notes"));
}

// The parameter is the version that both installations register. It can be empty.
class TwoInstallsTest : public InstallTest, public testing::WithParamInterface<const char*> {};

// The second installation begins while the first one's update check is held, and finds the record
// that the first one has made. It must neither remove that record nor erase the brand "AAAA",
// which its own request lacks.
TEST_P(TwoInstallsTest, TheSecondDoesNotTakeTheFirstOnesRegistrationAway) {
  Start();
  Publish("notes", "2.0");
  server.SpoilNextAnswer(testing::Fault::kHeld);
  RegistrationRequest request = Request("notes");
  request.version = GetParam();
  RegistrationRequest with_brand = request;
  with_brand.brand_code = "AAAA";
  Call first, second;
  first.react = [&](const UpdateState& state) {
    // The condition makes sure that the second installation is started only once, at the beginning
    // of the first one.
    if (first.states.size() == 1) StartInstall(request, second);
  };
  StartInstall(with_brand, first);
  while (first.states.empty()) RunFor(base::Milliseconds(1));
  server.http().Release();
  EXPECT_EQ(second.Wait(), Result::kSuccess);
  EXPECT_EQ(first.last_state().state, State::kUpdated);
  EXPECT_EQ(second.last_state().state, State::kUpdated);
  EXPECT_EQ(VersionOf("notes") + " " + data().GetBrandCode("notes"), "2.0 AAAA");
}

// The second installation finds a record that exists only because of the first one. It must not
// take this for an older registration that has to be preserved, or else the record would outlive
// both failures.
TEST_P(TwoInstallsTest, LeaveNothingRegisteredIfBothFail) {
  Start();
  Publish("notes", "2.0", "exit 1");
  RegistrationRequest request = Request("notes");
  request.version = GetParam();
  Call first, second;
  first.react = [&](const UpdateState& state) {
    if (first.states.size() == 1) StartInstall(request, second);
  };
  StartInstall(request, first);
  first.Wait();
  second.Wait();
  EXPECT_FALSE(data().HasApp("notes"));
}

INSTANTIATE_TEST_SUITE_P(, TwoInstallsTest, testing::Values("0.0.0.0", ""));

// When `UpdateAll` starts, "notes" is registered because it is being installed. The cancellation
// removes it again while the update still waits. `GetComponents` then skips the ID, so no package
// may be downloaded.
TEST_F(InstallTest, AnUpdateThatWaitsDoesNotInstallWhatWasCancelled) {
  Start();
  Register(kUpdaterAppId, GetUpdaterVersion());
  Publish("notes", "2.0");
  Call install, update_all;
  install.react = [&](const UpdateState& state) {
    // Only the first state starts the update and the cancellation. Later states must not repeat
    // them.
    if (install.states.size() > 1) return;
    service->UpdateAll(update_all.OnState(), update_all.OnResult());
    service->CancelInstalls("notes");
  };
  StartInstall(Request("notes"), install);
  install.Wait();
  EXPECT_EQ(update_all.Wait(), Result::kSuccess);
  EXPECT_FALSE(data().HasApp("notes"));
  EXPECT_TRUE(server.downloads().empty());
}

// During the download there is a record whose place doesn't exist yet. The periodic tasks must not
// conclude from this that the application was deleted.
TEST_F(InstallTest, ThePeriodicTasksDoNotTakeWhatIsBeingInstalledForGone) {
  Start();
  data().SetLastChecked(base::Time::Now() - base::Minutes(1));
  Publish("notes", "2.0");
  server.SpoilNextDownload(testing::Fault::kHeldMidway);
  base::RunLoop until_download;
  server.Observe([quit = until_download.QuitClosure()](const testing::HttpRequest& request) {
    if (request.method == "GET") quit.Run();
  });
  RegistrationRequest request = Request("notes");
  request.existence_checker_path = Path("not.there.yet");
  Call install;
  StartInstall(request, install);
  // Only from here on is it certain that the periodic tasks run in the middle of the download,
  // which the server holds until `Release`.
  until_download.Run();
  RunPeriodicTasks();
  server.http().Release();
  install.Wait();
  EXPECT_EQ(VersionOf("notes"), "2.0");
  EXPECT_EQ(data().GetExistenceCheckerPath("notes"), request.existence_checker_path);
}

// Covers an online update, an offline installer, and an offline installer while the licence hasn't
// been accepted yet. Each script moves the application away, waits for a file whose name ends with
// ".go", and moves it back.
TEST_F(InstallTest, ThePeriodicTasksKeepWhatAnInstallerHasMovedAwayForAMoment) {
  constexpr char kScript[] = R"(mv "$2" "$2.away"
      until [ -e "$2.go" ]; do sleep 0.01; done
      mv "$2.away" "$2")";
  Start();
  data().SetLastChecked(base::Time::Now() - base::Minutes(1));
  for (const std::string id : {"Updated", "Offline", "Offline.without.licence"}) {
    SCOPED_TRACE(id);
    const base::FilePath app = Put(Path("apps").Append(id), "");
    Register(id, "1.0", app);
    data().SetEulaRequired(id.ends_with("licence"));
    Call call;
    // The package is published as "updated" while the application is registered as "Updated", so
    // the update also depends on IDs being compared without regard to case.
    if (id == "Updated") {
      Publish("updated", "2.0", kScript);
      service->Update(id, "", UpdateService_Priority::kForeground, {}, "", call.OnState(),
                      call.OnResult());
    } else {
      StartInstaller(id, kScript, "", call);
    }
    while (base::PathExists(app)) RunFor(base::Milliseconds(5));
    RunPeriodicTasks();
    Put(base::FilePath(app.value() + ".go"), "");
    call.Wait();
    EXPECT_EQ(call.last_state().state, State::kUpdated);
    EXPECT_EQ(data().GetExistenceCheckerPath(id), app);

    base::TaskEnvironment::Flush();
    // Now the application is really deleted. The periodic tasks must notice this, so the
    // protection may not last longer than the installation.
    ASSERT_TRUE(base::DeleteFile(app));
    RunPeriodicTasks();
    EXPECT_FALSE(data().HasApp(id));
  }
}

// The same policy refuses the installer in the user scope and lets it run in the system scope, as
// `IsInstallRefused` distinguishes them. This holds for offline installers too, not only for what
// the update client installs.
TEST_F(InstallTest, PolicyCanKeepInstallsToTheSystemScope) {
  Start(R"({"install_default":4})");
  for (const UpdaterScope scope : {UpdaterScope::kUser, UpdaterScope::kSystem}) {
    // Each round needs its own service, since the scope is a part of the configurator. The
    // policies that `Start` has set apply to both.
    service = MakeUpdateService(MakeConfigurator(CreateLocalPrefs(scope), scope), Migration());
    Call install;
    StartInstaller("notes", "exit 0", "", install);
    const bool is_refused = scope == UpdaterScope::kUser;
    EXPECT_EQ(install.Wait(), is_refused ? Result::kUpdateCheckFailed : Result::kSuccess);
    // The code is compared as an unsigned number because 0x80040812 is greater than the largest
    // `int`.
    EXPECT_EQ(static_cast<uint32_t>(install.last_state().error_code), is_refused ? 0x80040812 : 0);
  }
}

TEST_F(InstallTest, AUsersUpdaterForgetsThePlaceOfWhatBelongsToRoot) {
  // The user scope has to be chosen explicitly, so the test builds the configurator and the
  // service itself instead of calling `Start`.
  config = MakeConfigurator(CreateLocalPrefs(UpdaterScope::kUser), UpdaterScope::kUser);
  service = MakeUpdateService(config, Migration());
  // The folder /tmp exists and belongs to root on an ordinary system. Registering it works, but
  // the place is forgotten when the installation has succeeded.
  ASSERT_EQ(Register("notes", "1.0", base::FilePath("/tmp")), kRegistrationSuccess);
  Call install;
  StartInstaller("notes", "exit 0", "", install);
  EXPECT_EQ(install.Wait(), Result::kSuccess);
  EXPECT_EQ(data().GetExistenceCheckerPath("notes"), base::FilePath());
}

// A background process was killed, but its installer is still running, and has moved the
// application away for a moment. If the next background process believed that the application was
// deleted, it could even uninstall the updater.
TEST_F(InstallTest, ThePeriodicTasksKeepWhatAKilledServersInstallerHasMovedAway) {
  Start();
  Register("notes", "1.0", Path("moved away"));
  // The test holds the lock in place of the installer that is still running.
  std::unique_ptr<AppLock> lock = AppLock::TryTake(scope(), "notes");
  RunPeriodicTasks();
  EXPECT_EQ(VersionOf("notes"), "1.0");
  // From now on nobody waits for a lock that is taken, so the installation below fails at once.
  // Even this failure must leave the record alone, although nothing exists at the registered
  // place.
  config->app_locks().StopWaiting();
  Call install;
  StartInstaller("notes", "exit 0", "", install);
  EXPECT_EQ(install.Wait(), Result::kInstallFailed);
  EXPECT_EQ(VersionOf("notes"), "1.0");
  // Without the lock there is no sign of a running installer any more, and the missing application
  // is removed from the registration.
  lock = nullptr;
  RunPeriodicTasks();
  EXPECT_EQ(VersionOf("notes"), "invalid");
}

TEST_F(InstallTest, KeepsTheOutcomeOfAnOfflineInstaller) {
  constexpr char kVersion2[] = R"({"installer_version":"2.0"})";
  // The script succeeds only if it gets the arguments in SERVER_ARGS and the install data in the
  // file that its fourth argument names.
  constexpr char kSucceeds[] = R"sh(test "$SERVER_ARGS $(cat "$4")" = "--quiet data")sh";
  const struct {
    const char* id;
    bool is_registered;
    const char* script;
    const char* settings;
    const char* version_afterwards;
  } kCases[] = {{"new", false, kSucceeds, kVersion2, "2.0"},
                {"old", true, kSucceeds, kVersion2, "2.0"},
                {"new.unversioned", false, kSucceeds, "no JSON", "0.0.0.0"},
                {"old.unversioned", true, kSucceeds, R"({"installer_version":2})", "1.0"},
                {"new.failing", false, "exit 7", kVersion2, "invalid"},
                {"old.failing", true, "exit 7", kVersion2, "1.0"}};
  Start();
  for (const auto& [id, is_registered, script, settings, version_afterwards] : kCases) {
    SCOPED_TRACE(id);
    Register(id, is_registered ? "1.0" : "");
    Call install;
    StartInstaller(id, script, settings, install);
    // This compares addresses, not texts. It works because the successful rows point to the very
    // array `kSucceeds`.
    const bool succeeds = script == kSucceeds;
    EXPECT_EQ(install.Wait(), succeeds ? Result::kSuccess : Result::kInstallFailed);
    EXPECT_EQ(install.last_state().state, succeeds ? State::kUpdated : State::kUpdateError);
    EXPECT_EQ(install.last_state().app_id, id);
    EXPECT_EQ(install.last_state().error_category, succeeds ? 0 : 3);
    EXPECT_EQ(install.last_state().error_code, succeeds ? 0 : kApplicationInstallerFailed);
    // The exit code of the script, 7 in the failing rows, is passed on unchanged as the extra
    // code.
    EXPECT_EQ(install.last_state().extra_code1, succeeds ? 0 : 7);
    EXPECT_EQ(VersionOf(id), version_afterwards);
  }
}

// Each script succeeds only if it is told the expected value, so the outcome of the installation
// shows what it was told. `MakeUsageStatsConsent` answers false for "notes", even though the
// provider is configured.
TEST_F(InstallTest, OnlyTheUpdatersOwnFamilyHearsOfTheConsentToUsageStatistics) {
  constants.usage_stats_provider = {"browser", "Browser"};
  // The variable is set to 1 for the whole test process. So "notes" can see 0 only if the updater
  // sets the variable itself instead of letting the installer inherit it.
  setenv("TARVEL_USAGE_STATS_ENABLED", "1", /*overwrite=*/1);
  Start();
  const std::pair<std::string, std::string> kCases[] = {{"notes", "0"}, {kCompanionAppId, "1"}};
  for (const auto& [id, told] : kCases) {
    const std::string script = "test $TARVEL_USAGE_STATS_ENABLED = " + told;
    Call online, offline;
    Publish(id, "2.0", script);
    StartInstall(Request(id), online);
    online.Wait();
    EXPECT_EQ(online.last_state().state, State::kUpdated) << id;
    StartInstaller(id, script, "", offline);
    EXPECT_EQ(offline.Wait(), Result::kSuccess) << id;
  }
  // The environment belongs to the process, and the variable would otherwise still be set in the
  // tests that follow.
  unsetenv("TARVEL_USAGE_STATS_ENABLED");
}

// An offline installation must not count as acceptance of the licence or as consent to usage
// statistics.
TEST_F(InstallTest, AnOfflineInstallIsWrittenDownAtOnceAndAgreesToNothing) {
  Start();
  data().SetEulaRequired(true);
  Call install;
  StartInstaller("notes", "test $TARVEL_USAGE_STATS_ENABLED = 0", R"({"installer_version":"2.0"})",
                 install);
  EXPECT_EQ(install.Wait(), Result::kSuccess);
  EXPECT_TRUE(data().GetHadApps());
  EXPECT_TRUE(data().GetEulaRequired());
  // The file is read without `Stop` before it. So the version must already be on the disk when the
  // caller gets the result, and not only after an orderly shutdown.
  EXPECT_NE(Read(InstallPath("prefs.json")).find(R"("pv":"2.0")"), std::string::npos);
}

// The installer itself succeeds here. But the new version can't be saved, and the caller must
// learn this through kServiceFailed.
TEST_F(InstallTest, SaysThatAFullDiskHasNotKeptTheVersion) {
  const testing::SmallDisk disk(InstallPath(""));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Start();
  // The disk is filled only after the start, so the updater can still create the files that it
  // needs for starting.
  base::WriteFile(InstallPath("filler"), std::string(64 << 10, 'x'));
  Call install;
  StartInstaller("notes", "exit 0", R"({"installer_version":"2.0"})", install);
  EXPECT_EQ(install.Wait(), Result::kServiceFailed);
  // The space is freed before `Stop`, so that the shutdown doesn't run on a full disk.
  ASSERT_TRUE(base::DeleteFile(InstallPath("filler")));
  Stop();
}

// If the install data can't be written to its file completely, the installer must not run at all.
// Empty data is no such failure, as the second call shows.
TEST_F(InstallTest, RunsNoOfflineInstallerWithoutItsData) {
  constexpr size_t kLargestFile = 1 << 20;
  Start();
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
  // Only the soft limit is lowered. The hard limit keeps its value, so the process may raise the
  // soft limit again afterwards.
  const rlimit lowered = {kLargestFile, usual.rlim_max};
  // By default, SIGXFSZ ends a process that exceeds the limit for file sizes. While the signal is
  // ignored, the write fails with an error instead, which the updater can handle.
  const auto handler = signal(SIGXFSZ, SIG_IGN);
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &lowered), 0);
  Call install;
  // The data is one byte longer than the largest file allowed, 1048577 bytes instead of 1048576.
  StartInstaller("notes", "touch ran", "", install, std::string(kLargestFile + 1, 'x'));
  EXPECT_EQ(install.Wait(), Result::kInstallFailed);
  setrlimit(RLIMIT_FSIZE, &usual);
  signal(SIGXFSZ, handler);
  EXPECT_EQ(install.last_state().extra_code1, kInstallerUnusable);
  EXPECT_FALSE(base::PathExists(Path("notes/ran")));

  Call without_data;
  StartInstaller("notes", "touch ran", "", without_data, "");
  EXPECT_EQ(without_data.Wait(), Result::kSuccess);
  EXPECT_TRUE(base::PathExists(Path("notes/ran")));
}

// The password takes three ways: as client data of an online installation, as the server's text
// that an index selects, and as data of an offline installer. Neither the password nor the index
// may be written down, not even at a high log level.
TEST_F(InstallTest, KeepsInstallDataOutOfTheLogAndTheHistory) {
  Publish("online", "2.0");
  server.Publish("by.index", {.version = "2.0",
                              .pipelines = {server.FullPipeline(
                                  testing::MakePackage({{".install", "#!/bin/sh\n", 0755}}))},
                              .install_data = {{"secret index", "password"}}});
  base::CommandLine::ForCurrentProcess()->AppendSwitchASCII("v", "9");
  base::InitLogging({.destination = base::kLogToStderr});
  // The updater starts and stops inside the captured section, so messages from its start and its
  // shutdown are checked too.
  const std::string log = testing::StderrOf([&] {
    Start();
    Call online, by_index, offline;
    StartInstall(Request("online"), online, "password");
    online.Wait();
    StartInstall(Request("by.index"), by_index, "", "secret index");
    by_index.Wait();
    StartInstaller("offline", "exit 0", "", offline, "password");
    offline.Wait();
    Stop();
  });
  // The log level can't be lowered again in this process. So the log is switched off from now on.
  base::InitLogging({.destination = base::kLogToNone});
  // These two checks prove that the log and the history were really recorded. Otherwise the search
  // for the password would also succeed with empty texts.
  EXPECT_NE(log.find("RunInstaller: offline"), std::string::npos);
  const std::string history = Read(InstallPath("updater_history.jsonl"));
  EXPECT_NE(history.find("by.index"), std::string::npos);
  for (const std::string& text : {log, history}) {
    EXPECT_EQ(text.find("password"), std::string::npos);
    EXPECT_EQ(text.find("secret index"), std::string::npos);
  }
}

// While its installer runs, the application registers itself with a new `ap` and perhaps a new
// version. Neither the success nor the failure of the installer may overwrite this.
TEST_F(InstallTest, KeepsWhatTheApplicationHasRegisteredMeanwhile) {
  Start();
  const struct {
    std::string script, version;
  } kCases[] = {{"exit 0", "3.0"}, {"exit 1", "3.0"}, {"exit 1", ""}};
  for (const auto& [script, version] : kCases) {
    for (const std::string id : {"online", "offline"}) {
      SCOPED_TRACE(id + ": " + script + " " + version);
      // Removes what the previous row has left. Otherwise its `ap`, "new", could satisfy the check
      // at the end of this row.
      data().RemoveApp(id);
      Register(id, "1.0", Path("deleted"));
      Call install;
      // The value -1 means that the application hasn't registered yet, and -2 that it waits for
      // the answer. So only the first state kInstalling leads to a registration.
      int answer = -1;
      install.react = [&, version = version](const UpdateState& state) {
        if (state.state != State::kInstalling || answer != -1) return;
        EXPECT_EQ(state.app_id, id);
        answer = -2;
        RegistrationRequest request = Request(id);
        request.app_id[0] = 'O';  // IDs are compared without regard to case.
        request.version = version;
        request.ap = "new";
        service->RegisterApp(request,
                             base::BindOnce([](int* to, int from) { *to = from; }, &answer));
      };
      if (id == "online") {
        server.Publish(id, "3.0",
                       testing::MakePackage({{".preinstall", "#!/bin/sh\n", 0755},
                                             {".install", "#!/bin/sh\n" + script + "\n", 0755}}));
        StartInstall(Request(id), install);
      } else {
        Put(Path(id).Append(".preinstall"), "#!/bin/sh\n", 0755);
        StartInstaller(id, script, "", install);
      }
      install.Wait();
      EXPECT_EQ(install.last_state().state,
                script == "exit 0" ? State::kUpdated : State::kUpdateError);
      EXPECT_EQ(answer, kRegistrationSuccess);
      // An empty version gives nothing to compare, but the new `ap` must be kept in this case as
      // well.
      if (!version.empty()) {
        EXPECT_EQ(VersionOf(id), version);
      }
      EXPECT_EQ(data().GetAP(id), "new");
    }
  }
}

// While the download is held, an offline installer completes the same application. When the online
// installation is cancelled afterwards, it must not remove the record that it made itself, because
// version 1.0 is now installed.
TEST_F(InstallTest, AFailedInstallKeepsWhatAnInstallerHasInstalledMeanwhile) {
  Start();
  Publish("notes", "2.0");
  server.SpoilNextDownload(testing::Fault::kHeldMidway);
  Call online, offline;
  RegistrationRequest request = Request("notes");
  request.ap = "beta";
  request.existence_checker_path = Path("not.there.yet");
  StartInstall(request, online);
  while (online.last_state().state != State::kDownloading) RunFor(base::Milliseconds(5));
  StartInstaller("Notes", "exit 0", R"({"installer_version":"1.0"})", offline);
  EXPECT_EQ(offline.Wait(), Result::kSuccess);
  service->CancelInstalls("notes");
  online.Wait();
  EXPECT_EQ(online.last_state().state, State::kUpdateError);
  // The version comes from the offline installer, and "beta" from the request of the cancelled
  // installation.
  EXPECT_EQ(VersionOf("notes") + " " + data().GetAP("notes"), "1.0 beta");
}

// The scripts of these tests record when they start and end. A script runs until the file "go.NAME"
// exists.
class LockedAppTest : public InstallTest {
 protected:
  // The first line in the log also contains the version that the installer was told, for example
  // "begin online after 1.0". So the log shows the order of the installers and what each of them
  // knew about its predecessor.
  std::string Script(const std::string& name) {
    const std::string log = " >> '" + Path("log").value() + "'\n";
    return "echo begin " + name + " after $PREVIOUS_VERSION" + log + "until [ -e '" +
           Path("go." + name).value() + "' ]; do sleep 0.01; done\necho end " + name + log;
  }
  void Release(const std::string& name) { Put(Path("go." + name), ""); }
  void WaitForLog(const std::string& text) {
    while (Read(Path("log")).find(text) == std::string::npos) RunFor(base::Milliseconds(5));
  }
  void StartUpdate(const std::string& app_id, Call& call) {
    service->Update(app_id, "", UpdateService_Priority::kForeground, {}, "", call.OnState(),
                    call.OnResult());
  }
  // Waits so long that the installer has certainly started, unless it has to wait for the
  // application lock.
  void WaitForInstaller(const Call& call) {
    while (call.last_state().state != State::kInstalling) RunFor(base::Milliseconds(5));
    RunFor(base::Milliseconds(300));
  }
};

// The offline installer uses "NOTES" and still has to wait, since the lock ignores case. "other"
// finishes while the script "online" is held, so the lock of one application doesn't stop another.
TEST_F(LockedAppTest, InstallersOfOneApplicationRunOneAfterTheOther) {
  Start();
  Register("notes", "1.0");
  Publish("notes", "2.0", Script("online"));
  Call update, offline, other;
  // An update holds the lock from the start of the installer until the new version is registered.
  // So the next installer knows which version is installed.
  update.react = [](const UpdateState& state) {
    // `TryTake` returns null if somebody else holds the lock. So the lock must be free before
    // there is any progress of the installer, and taken from then on, including the moment of
    // kUpdated. If the attempt gets the lock, it gives it back at the end of the statement.
    EXPECT_EQ(AppLock::TryTake(scope(), "notes") == nullptr,
              state.state == State::kUpdated || state.install_progress >= 0);
  };
  StartUpdate("notes", update);
  WaitForLog("begin online");
  StartInstaller("NOTES", Script("offline"), R"({"installer_version":"3.0"})", offline);
  StartInstaller("other", "exit 0", "", other);
  EXPECT_EQ(other.Wait(), Result::kSuccess);
  RunFor(base::Milliseconds(300));
  Release("online");
  Release("offline");
  EXPECT_EQ(offline.Wait(), Result::kSuccess);
  // The offline installer was started when 1.0 was registered, but has to be told 2.0, the version
  // that was there when its turn came.
  EXPECT_EQ(Read(Path("log")),
            "begin online after 1.0\nend online\nbegin offline after 2.0\nend offline\n");
  EXPECT_EQ(VersionOf("notes"), "3.0");
}

// One update runs two installers in a row. The second is still told 1.0, because 2.0 is registered
// only when the whole update is done.
TEST_F(LockedAppTest, AnUpdateKeepsTheLockForAllItsPackages) {
  Start();
  Register("notes", "1.0");
  server.AnswerIn(testing::Layout::kProtocol40);
  testing::Pipeline both = {"both", {}};
  for (const std::string name : {"first", "second"}) {
    // Released in advance, so neither script halts.
    Release(name);
    const testing::Package package =
        testing::MakePackage({{".install", "#!/bin/sh\n" + Script(name), 0755}});
    for (const testing::Operation& step : server.FullPipeline(package).operations)
      both.operations.push_back(step);
  }
  server.Publish("notes", {.version = "2.0", .pipelines = {both}});
  EXPECT_EQ(Update("notes").last_state().state, State::kUpdated);
  EXPECT_THAT(Read(Path("log")),
              testing::EndsWith("end first\nbegin second after 1.0\nend second\n"));
}

// The update is downloaded while an offline installer installs 3.0, and has to compare versions
// again once it gets the lock. Version 2.0 would now be a step back and fails, while 4.0 is
// installed and is told that it follows 3.0.
TEST_F(LockedAppTest, AnInstallerThatHadToWaitReplacesNoNewerVersion) {
  for (const std::string version : {"2.0", "4.0"}) {
    SCOPED_TRACE(version);
    ASSERT_TRUE(base::DeletePathRecursively(Path("log")));
    Start();
    Register("notes", "1.0");
    Publish("notes", version, Script(version));
    Release(version);
    Call update, offline;
    StartInstaller("notes", Script("offline" + version), R"({"installer_version":"3.0"})", offline);
    WaitForLog("begin");
    StartUpdate("notes", update);
    WaitForInstaller(update);
    service->CancelInstalls("notes");  // This doesn't cancel updates.
    Release("offline" + version);
    offline.Wait();
    update.Wait();
    const bool is_newer = version == "4.0";
    EXPECT_EQ(VersionOf("notes"), is_newer ? "4.0" : "3.0");
    EXPECT_EQ(update.last_state().state, is_newer ? State::kUpdated : State::kUpdateError);
    EXPECT_EQ(Read(Path("log")).find("after 3.0") != std::string::npos, is_newer);
  }
}

// Cancelling stops installations that wait, whether they wait for the lock or for another call,
// but not the installer that is already running. "online_again" ends with a different result
// because it waits behind "online" and not for the lock.
TEST_F(LockedAppTest, WaitingInstallsCanBeCancelled) {
  Start();
  Call at_once, running, offline, online, online_again;
  StartInstaller("notes", "exit 0", "", at_once);
  service->CancelInstalls("notes");
  EXPECT_EQ(at_once.Wait(), Result::kInstallFailed);
  EXPECT_EQ(at_once.last_state().error_code, ToCode(update_client::ServiceError::kCancelled));
  StartInstaller("notes", Script("running"), "", running);
  WaitForLog("begin");
  Publish("notes", "2.0", Script("online"));
  StartInstall(Request("notes"), online);
  WaitForInstaller(online);
  StartInstall(Request("notes"), online_again);
  StartInstaller("notes", Script("offline"), "", offline);
  RunFor(base::Milliseconds(300));
  service->CancelInstalls("notes");
  EXPECT_EQ(offline.Wait(), Result::kInstallFailed);
  EXPECT_EQ(offline.last_state().error_code, ToCode(update_client::ServiceError::kCancelled));
  online.Wait();
  EXPECT_EQ(online.last_state().error_code, ToCode(update_client::ServiceError::kCancelled));
  Release("running");
  // No script with this name should run. If one did start, it would finish instead of blocking the
  // test.
  Release("online");
  EXPECT_EQ(running.Wait(), Result::kSuccess);
  EXPECT_EQ(online_again.Wait(), Result::kUpdateCanceled);
  // The text "line" occurs in both "online" and "offline", so one check covers both scripts.
  EXPECT_THAT(Read(Path("log")), testing::Not(testing::HasSubstr("line")));
}

// The application is deleted but still registered with 3.0. Two installations overlap and both
// fail. The old record must not get lost between them, and must be back once the second one has
// ended.
TEST_F(LockedAppTest, TheLastOfTwoFailuresRestoresADeletedApplicationsRecord) {
  Start();
  Register("notes", "3.0", Path("apps/notes"));
  Publish("notes", "2.0", "exit 1");
  Call offline, online;
  StartInstaller("notes", Script("offline") + "exit 1", "", offline);
  WaitForLog("begin");
  StartInstall(Request("notes"), online);
  WaitForInstaller(online);
  Release("offline");
  offline.Wait();
  online.Wait();
  EXPECT_EQ(VersionOf("notes"), "3.0");
}

// "online" is already being installed when the hourly job tries to install it for a policy. This
// attempt fails at once, and must not reset the install date.
//
// The hourly job also waits until it can install "offline", whose running installer then fails. If
// the old record was restored at once, version 3.0 would seem to have been installed meanwhile, and
// the hourly job wouldn't install 2.0.
TEST_F(LockedAppTest, InstallsThatPoliciesDemandGetAlongWithOthers) {
  if (!IsRoot()) GTEST_SKIP() << "Only the System scope has forced installs.";
  Start(R"({"application_settings":{"online":{"install":5},"offline":{"install":5}}})");
  data().SetLastChecked(base::Time::Now() - base::Minutes(1));
  Register("offline", "3.0", Path("deleted"));
  for (const char* id : {"online", "offline"}) Publish(id, "2.0", Script(id));
  Call online, offline;
  StartInstall(Request("online"), online);
  StartInstaller("offline", Script("failing") + "exit 1", "", offline);
  WaitForLog("begin online");
  WaitForLog("begin failing");
  base::RunLoop until_done;
  service->RunPeriodicTasks(until_done.QuitClosure());
  while (server.downloads().size() < 2) RunFor(base::Milliseconds(5));
  for (const char* name : {"failing", "online", "offline"}) Release(name);
  until_done.Run();
  online.Wait();
  offline.Wait();
  EXPECT_EQ(data().GetInstallDate("online"), 7000);
  EXPECT_EQ(VersionOf("offline"), "2.0");
}

// The installation waits for the update of the same application, whose download is held.
// `StopWaiting` must end this wait at once, and the installation reports kUpdateInProgress. The
// update itself goes on when the server releases it.
TEST_F(LockedAppTest, AnInstallThatWaitsForADownloadKeepsNoProcessThatHasToExit) {
  Start();
  Register("notes", "1.0");
  Publish("notes", "2.0");
  server.SpoilNextDownload(testing::Fault::kHeldMidway);
  Call update, install;
  StartUpdate("notes", update);
  while (update.last_state().state != State::kDownloading) RunFor(base::Milliseconds(5));
  StartInstall(Request("notes"), install);
  RunFor(base::Milliseconds(300));
  config->app_locks().StopWaiting();
  EXPECT_EQ(install.Wait(), Result::kUpdateInProgress);
  server.http().Release();
  update.Wait();
}

// The application moves after the update has begun but before its installer starts. The installer
// must therefore get the place that is registered at its start, not the one from the beginning of
// the update.
TEST_F(LockedAppTest, FollowsAnApplicationThatIsMovedDuringTheDownload) {
  Start();
  const base::FilePath old = Put(Path("old"), ""), place = Path("new");
  Register("notes", "1.0", old);
  Publish("notes", "2.0", R"(echo "$3" >> "$2")");
  server.SpoilNextDownload(testing::Fault::kHeldMidway);
  Call update;
  StartUpdate("notes", update);
  while (update.last_state().state != State::kDownloading) RunFor(base::Milliseconds(5));
  ASSERT_TRUE(base::Move(old, place));
  Register("notes", "1.0", place);
  server.http().Release();
  EXPECT_EQ(update.Wait(), Result::kSuccess);
  EXPECT_EQ(Read(place), "1.0\n");
  // The redirection in the script would have created the old file again if the installer had got
  // the old place.
  EXPECT_FALSE(base::PathExists(old));
}

TEST_F(LockedAppTest, AnApplicationOnASilentDiskKeepsNobodyWaiting) {
  Start();
  Register("notes", "1.0", Put(Path("disk/notes"), ""));
  Publish("notes", "2.0");
  server.SpoilNextDownload(testing::Fault::kHeldMidway);
  Call update;
  StartUpdate("notes", update);
  while (update.last_state().state != State::kDownloading) RunFor(base::Milliseconds(5));
  // The disk falls silent only now, after the update has found the application and started its
  // download.
  const testing::SilentDisk disk(Path("disk"), testing::SilentDisk::Requests::kTaken);
  server.http().Release();
  base::TimeDelta longest_task;
  while (update.last_state().state != State::kUpdateError && disk.is_mounted()) {
    const base::TimeTicks start = base::TimeTicks::Now();
    RunFor(base::Milliseconds(5));
    // If a task on this sequence blocks, `RunFor` returns late. The longest delay therefore shows
    // whether the wait for the disk happened here or on another thread.
    longest_task = std::max(longest_task, base::TimeTicks::Now() - start);
  }
  update.Wait();
  if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
  // The updater waits for the disk for five seconds.
  EXPECT_LT(longest_task, base::Seconds(4));
}

TEST_F(LockedAppTest, WaitingEndsAfterTheTimeoutOrWhenTheProcessHasToExit) {
  Start();
  std::unique_ptr<AppLock> lock = AppLock::TryTake(scope(), "notes");
  const auto take = [&](AppLocks& locks) {
    return AwaitValue<AppLocks::LockOrError>(
        [&](auto done) { locks.Take({.app_id = "notes"}, std::move(done)); });
  };
  // A separate object with a short timeout competes for the same lock, since it has the same
  // scope. The shared locks of the configurator keep their usual timeout.
  AppLocks impatient(scope(), config->UpdaterPersistedData(), base::Milliseconds(50));
  EXPECT_EQ(take(impatient).error(), MakeInstallFailure(kInstallerTimedOut).error);
  config->app_locks().StopWaiting();
  EXPECT_EQ(take(config->app_locks()).error(), Categorize(update_client::ServiceError::kCancelled));
  lock = nullptr;
  // `StopWaiting` only forbids waiting. A lock that is free can still be taken afterwards.
  EXPECT_TRUE(take(config->app_locks()).has_value());
}

// The application is missing from its registered place, and the installation will fail.
// Nevertheless its old version 3.0 must not be restored over 4.0, which was registered in between.
TEST_F(InstallTest, AFailureKeepsWhatWasRegisteredWhileItWasBeingPrepared) {
  Start();
  for (const std::string id : {"online", "offline"}) {
    Register(id, "3.0", Path("apps/notes"));
    Call install;
    StartFailingInstall(id, id == "online", install);
    RegistrationRequest request = Request(id);
    request.version = "4.0";
    // This follows the start of the installation directly, without running any tasks in between.
    // So the registration arrives while the installation is still being prepared.
    service->RegisterApp(request, base::DoNothing());
    install.Wait();
    EXPECT_EQ(VersionOf(id), "4.0") << id;
  }
}

// The first application waits for a version, the second one for its installation, and the third one
// was deleted.
TEST_F(InstallTest, AFailureLeavesTheRegistrationAsItWas) {
  Start();
  for (const std::string version : {"", "0.0.0.0", "1.0"}) {
    const std::string id = "notes" + version;
    RegistrationRequest request = Request(id);
    request.version = version;
    request.ap = "beta";
    request.existence_checker_path = Path("apps/notes");
    ASSERT_EQ(Register(request), kRegistrationSuccess);
    // Both attempts use the same record, so the offline one also depends on the online one having
    // left everything in place.
    for (const bool is_online : {true, false}) {
      SCOPED_TRACE(id + (is_online ? " online" : " offline"));
      Call install;
      StartFailingInstall(id, is_online, install);
      install.Wait();
      EXPECT_EQ(VersionOf(id), version.empty() ? "invalid" : version);
      EXPECT_EQ(data().GetAP(id), "beta");
      EXPECT_EQ(data().GetExistenceCheckerPath(id), Path("apps/notes"));
    }
  }
}

}  // namespace
}  // namespace updater
