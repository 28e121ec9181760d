/*
 * Drives an update service inside the test process against a fake server and checks what its
 * callers, its stored data, its history and the installed files show afterwards. The usual path is
 * to start the service, register an application with an old version, publish a package, run an
 * update, and then compare the last state and the version on record. `service`, `server`,
 * `constants` and `data()` are shared by the steps of a test. Changes to `constants` therefore
 * come before the `Start` that is to use them, and some tests call `Start` again to see what has
 * been kept.
 */
#include <gmock/gmock.h>
#include <sys/mount.h>

#include "base/diagnostics/logging.h"
#include "base/values/json_writer.h"
#include "lumet/updater/service_impl/components.h"
#include "lumet/updater/service_impl/engine_reports.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/version.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace updater {
namespace {

using Priority = UpdateService_Priority;
using Result = UpdateService_Result;
using State = UpdateState_State;
using testing::HasSubstr;

constexpr char kNotes[] = "com.example.notes";

class UpdateTest : public testing::Test, public InProcessUpdater {
 protected:
  // Waits for the result before it returns, so that a test can look at the states at once. The
  // result itself is read by calling `Wait()` on the returned call, which then has nothing left to
  // wait for.
  Call Check(const std::string& app_id, Priority priority = Priority::kForeground) {
    Call call;
    service->CheckForUpdate(app_id, priority, {}, "", call.OnState(), call.OnResult());
    call.Wait();
    return call;
  }
  // The template argument is the type that the callback receives. The vector is returned by value,
  // so it doesn't depend on the service's own list.
  std::vector<AppState> AppStates() {
    return AwaitValue<const std::vector<AppState>&>(
        [&](auto done) { service->GetAppStates(std::move(done)); });
  }
  // Gives the body of the latest update check as text, so that tests can search it for single
  // fields. At least one check must have reached the server, because `back()` needs an element.
  std::string LastCheck() { return *base::WriteJson(server.checks().back()); }
};

TEST_F(UpdateTest, AnIdKeepsItsPlaceForThoseWhoWantThat) {
  Start();
  const base::FilePath place = Put(Path("place"), ""), other = Put(Path("other"), "");
  // The link leads to itself, so a lookup fails with an error other than "not found". The updater
  // can't tell whether something exists there, and must not treat the place as free.
  const base::FilePath unclear = Path("loop");
  ASSERT_EQ(symlink("loop", unclear.value().c_str()), 0);
  // The old registration gives way only if it names the same place, or a place where nothing
  // exists any more. If its place is taken, unclear or unknown, the new one is refused.
  const struct {
    const char* what;
    base::FilePath registered;
    int answer;
  } kCases[] = {{"the same place", place, kRegistrationSuccess},
                {"gone", Path("gone"), kRegistrationSuccess},
                {"another place", other, kRegisteredElsewhere},
                {"who knows where", unclear, kRegisteredElsewhere},
                {"somewhere", base::FilePath(), kRegisteredElsewhere}};
  for (const auto& [what, registered, answer] : kCases) {
    // Both the ID and the path are spelled differently from the first registration: "App" for
    // "app", and an additional slash at the start of the path. The first case only succeeds if
    // neither difference counts.
    RegistrationRequest request = {.app_id = "App",
                                   .version = "2.0",
                                   .existence_checker_path = base::FilePath("/" + place.value()),
                                   .keeps_place = true};
    // The previous round ended with a successful registration at `place`. Without this removal,
    // the next case would start from that record instead of its own.
    data().RemoveApp("app");
    Register("app", "1.0", registered);
    EXPECT_EQ(Register(request), answer) << what;
    EXPECT_EQ(VersionOf("app"), answer == 0 ? "2.0" : "1.0") << what;
    // The same request succeeds in all five cases without the flag, which shows that the flag
    // alone caused the refusals.
    request.keeps_place = false;
    EXPECT_EQ(Register(request), kRegistrationSuccess) << what;
  }
}

TEST_F(UpdateTest, UpdatesARegisteredApplicationAndKeepsTheOutcome) {
  Start();
  RegistrationRequest request;
  // The package is published under the ID in lower case, and the history is expected to show that
  // spelling, too. The update only works if case doesn't matter in IDs.
  request.app_id = "Com.Example.Notes";
  request.version = "1.0";
  request.ap = "stable";
  // The channel and the brand are each given twice, directly and in a property list, with
  // different values. This reveals which one is used: the update takes "beta" and "BBBB" from the
  // files.
  request.ap_path = Put(Path("ap.plist"), PropertyList("channel", "beta"));
  request.ap_key = "channel";
  request.brand_code = "AAAA";
  request.brand_path = Put(Path("brand.plist"), PropertyList("VDBrandID", "BBBB"));
  request.existence_checker_path = Put(Path("notes"), "");
  ASSERT_EQ(Register(request), kRegistrationSuccess);
  // The installer script writes its third argument and the channel to the file named by its second
  // argument. That is the registered path, so the file "notes" should then contain the old version
  // and the channel: "1.0 beta".
  const testing::Package package = Publish(kNotes, "2.0", R"(echo "$3 $VD_TICKET_AP" > "$2")");

  // A check finds the update but must leave it at that, so no download may have been requested
  // yet.
  EXPECT_EQ(Check(kNotes).last_state().state, State::kUpdateAvailable);
  EXPECT_TRUE(server.downloads().empty());
  Call update = Update(kNotes);
  EXPECT_EQ(update.Wait(), Result::kSuccess);
  // A state can be reported several times in a row, for example while a download makes progress.
  // Only changes are kept, so that the comparison doesn't depend on the number of reports.
  std::vector<State> steps;
  for (const UpdateState& state : update.states) {
    if (steps.empty() || steps.back() != state.state) steps.push_back(state.state);
  }
  EXPECT_EQ(steps, (std::vector{State::kCheckingForUpdates, State::kUpdateAvailable,
                                State::kDownloading, State::kInstalling, State::kUpdated}));
  EXPECT_EQ(update.states[0].next_version, "") << "nobody knows it yet";
  EXPECT_EQ(update.last_state().next_version, "2.0");
  EXPECT_EQ(Read(Path("notes")), "1.0 beta\n");
  EXPECT_THAT(LastCheck(), AllOf(HasSubstr(R"("brand":"BBBB")"), HasSubstr(R"("version":"1.0")"),
                                 HasSubstr(R"("installsource":"ondemand")"),
                                 Not(HasSubstr("rollback_allowed"))));

  // The check above must not appear as an update in the history, so there is exactly one end. It
  // shares its event ID with the start, which is how the two are matched.
  const auto starts = History("UPDATE", "START"), ends = History("UPDATE", "END");
  ASSERT_EQ(ends.size(), 1u);
  EXPECT_EQ(*starts.at(0).FindString("appId"), kNotes);
  EXPECT_EQ(*starts[0].FindString("priority"), "FOREGROUND");
  EXPECT_EQ(*ends[0].Find("eventId"), *starts[0].Find("eventId"));
  EXPECT_EQ(*ends[0].FindString("result"), "SUCCESS");
  EXPECT_EQ(*ends[0].FindString("nextVersion"), "2.0");
  EXPECT_EQ(ends[0].FindList("updateStates")->size(), steps.size()) << "without the progress";
  EXPECT_THAT(Read(InstallPath("prefs.json")), HasSubstr(R"("pv":"2.0")"));
  // The package stays in the cache under its SHA-256 hash, byte for byte as it was published.
  EXPECT_EQ(Read(InstallPath("znx_cache").Append(package.sha256())), package.bytes);

  // Starts the service anew, so that the following values must come from what was stored.
  Start();
  const std::vector<AppState> apps = AppStates();
  ASSERT_EQ(apps.size(), 1u);
  // The list of applications shows the registered channel and brand, "stable" and "AAAA", although
  // the update used the values from the property lists. Only the version has changed.
  EXPECT_EQ(apps[0].app_id + " " + apps[0].version + " " + apps[0].ap + " " + apps[0].brand_code,
            "com.example.notes 2.0 stable AAAA");
  EXPECT_EQ(apps[0].ap_path, request.ap_path);
  EXPECT_EQ(apps[0].version_key, "");
  // The server still offers 2.0, which is now the registered version, so there is nothing to do.
  EXPECT_EQ(Update(kNotes).last_state().state, State::kNoUpdate);

  // The property list contains a channel that is much too long. So the registered channel is used.
  Put(*request.ap_path, PropertyList("channel", std::string(1 << 20, 'x')));
  // The script runs once more with 2.0 as the old version. With the fallback to the registered
  // channel, it writes "2.0 stable".
  Publish(kNotes, "3.0", R"(echo "$3 $VD_TICKET_AP" > "$2")");
  Update(kNotes);
  EXPECT_EQ(Read(Path("notes")), "2.0 stable\n");
}

TEST_F(UpdateTest, DoesNotBringBackWhatWasDeletedDuringTheDownload) {
  Start();
  const struct {
    const char* id;
    const char* version;
    bool is_unclear;  // The application's folder becomes a symbolic link that leads to itself.
    State last_state;
  } kCases[] = {{"deleted", "1.0", false, State::kUpdateError},
                {"unreachable", "1.0", true, State::kUpdateError},
                {"never.installed", "0.0.0.0", false, State::kUpdated}};
  for (const auto& [id, version, is_unclear, last_state] : kCases) {
    SCOPED_TRACE(id);
    const base::FilePath folder = Path(id), app = Put(folder.Append("app"), "");
    Register(id, version, app);
    // The mark lies outside the application's folder. It therefore survives the deletion of that
    // folder, and shows whether the installer has run.
    const base::FilePath mark = Path(std::string("installed.") + id);
    Publish(id, "2.0", "touch '" + mark.value() + "'");
    // Only the download is a GET request here, so the folder vanishes after the update was offered
    // and before the installer could start. The target of the link is relative, so it is looked up
    // beside the link and leads back to it.
    server.Observe([&, id = id, is_unclear = is_unclear](const testing::HttpRequest& request) {
      if (request.method != "GET") return;
      base::DeletePathRecursively(folder);
      if (!is_unclear) return;
      EXPECT_EQ(symlink(id, folder.value().c_str()), 0);
    });
    EXPECT_EQ(Update(id).last_state().state, last_state);
    EXPECT_EQ(base::PathExists(mark), last_state == State::kUpdated);
  }
}

TEST_F(UpdateTest, AFailedAttemptBeforeTheSuccessfulOneIsOneErrorAndNoWarning) {
  Start();
  Register(kNotes, "1.0");
  server.AnswerIn(testing::Layout::kProtocol40);
  // This file can be downloaded, but its content is just the word "forged". The step that takes it
  // as a "znx3" package must fail, after the download itself has succeeded.
  const testing::Operation forged = server.Host("forged", "forged");
  const testing::Package package = testing::MakePackage({{".install", "#!/bin/sh\n", 0755}});
  // The order matters: the forged pipeline comes first, so it has to fail before the full package
  // gets its turn and completes the update.
  server.Publish(kNotes, {.version = "2.0",
                          .pipelines = {{"forged", {forged, {.type = "znx3", .in = forged.out}}},
                                        server.FullPipeline(package)}});
  // Logging is switched to stderr only around the update, since that is the stream that `StderrOf`
  // captures. Afterwards it is silenced again for the rest of the program.
  base::InitLogging({.destination = base::kLogToStderr});
  const std::string log =
      testing::StderrOf([&] { EXPECT_EQ(Update(kNotes).last_state().state, State::kUpdated); });
  base::InitLogging({.destination = base::kLogToNone});
  EXPECT_THAT(log, Not(HasSubstr("could not be updated")));
  const auto ends = History("UPDATE", "END");
  // The history still lists the failed first attempt, although the update as a whole succeeded.
  ASSERT_TRUE(ends.at(0).FindList("errors"));
  EXPECT_EQ(ends[0].FindList("errors")->size(), 1u);
}

TEST_F(UpdateTest, InstallsNothingThatLacksAProofOrTheRequiredSignature) {
  constants.required_key_hash = testing::TestKey::Ec().hash();
  Start();
  Register(kNotes, "1.0");
  Publish(kNotes, "2.0");
  // The proof is spoilt for one answer only. The first update must fail at the check and download
  // nothing, while the second one gets a valid answer and reaches the package.
  server.SpoilNextAnswer(testing::Fault::kWrongProof);
  EXPECT_EQ(Update(kNotes).Wait(), Result::kUpdateCheckFailed);
  EXPECT_TRUE(server.downloads().empty());

  // The call as a whole succeeds, because the server was asked and has answered. The failure
  // belongs to the application and is found in its last state, with the old version still on
  // record.
  Call update = Update(kNotes);
  EXPECT_EQ(update.Wait(), Result::kSuccess);
  EXPECT_EQ(update.last_state().state, State::kUpdateError);
  EXPECT_EQ(update.last_state().error_category, 2);
  EXPECT_EQ(VersionOf(kNotes), "1.0");
}

TEST_F(UpdateTest, InstallsWithoutThePublishersSignatureOnlyWhereTheBuildAcceptsItsTestKey) {
  constants.test_publisher_key_hash = testing::DeveloperKey().hash();
  server.Publish(kNotes, "2.0",
                 testing::MakePackage({{".install", "#!/bin/sh\n", 0755}},
                                      {.signers = {testing::DeveloperKey()}}));
  // Format 2 comes first and refuses the package with error category 2, so the version stays
  // "1.0". Format 1 accepts the same package, so there is no error and the version becomes "2.0".
  // Each round starts the service again to apply the changed format.
  for (const int format : {2, 1}) {
    constants.package_verifier_format = format;
    Start();
    Register(kNotes, "1.0");
    EXPECT_EQ(Update(kNotes).last_state().error_category, format == 2 ? 2 : 0);
    EXPECT_EQ(VersionOf(kNotes), format == 2 ? "1.0" : "2.0");
  }
}

TEST_F(UpdateTest, TellsTheServerWhatIsRegisteredAndWhatPolicySays) {
  RegistrationRequest request;
  request.app_id = kNotes;
  request.version = "1.0";
  request.lang = "de";
  request.brand_code = "AAAA";
  for (const bool is_managed : {false, true}) {
    constants.is_machine_managed = is_managed;
    // The rollout policies are numbers here, but the request must carry them as strings: 1 becomes
    // "1", and 2 becomes "2".
    Start(R"({"download_preference":"cacheable", "application_settings":{"com.example.notes":{
        "rollback_to_target_version":1, "major_version_rollout":1, "minor_version_rollout":2}}})");
    Register(request);
    data().SetFingerprint(kNotes, "print");
    Call update;
    // Calls the service directly, because this test needs its own value for the second argument.
    // "verbose" must arrive at the server as "index".
    service->Update(kNotes, "verbose", Priority::kForeground, {}, "", update.OnState(),
                    update.OnResult());
    update.Wait();
    EXPECT_THAT(
        LastCheck(),
        AllOf(HasSubstr(R"("lang":"de")"), HasSubstr(R"("brand":"AAAA")"),
              HasSubstr(R"("fp":"print")"), HasSubstr(R"("index":"verbose")"),
              HasSubstr(R"("dlpref":"cacheable")"), HasSubstr(R"("rollback_allowed":true)"),
              HasSubstr(R"("major_version_rollout_policy":"1")"),
              HasSubstr(R"("minor_version_rollout_policy":"2")"),
              HasSubstr(is_managed ? R"("domainjoined":true)" : R"("domainjoined":false)")));
  }
}

TEST_F(UpdateTest, RefusesIdsThatAreInvalidOrNotRegistered) {
  Start();
  for (const char* id : {"", "a/b"}) EXPECT_EQ(Register(id, "1.0"), kRegistrationError);
  // The updater may register itself, but that doesn't count as having had an application. Only the
  // registration of `kNotes` at the end sets this flag.
  EXPECT_EQ(Register(kUpdaterAppId, "1.0"), kRegistrationSuccess);
  EXPECT_FALSE(data().GetHadApps());
  for (const char* id : {"a/b", kNotes}) {
    EXPECT_EQ(Check(id).Wait(), Result::kInvalidArgument);
    EXPECT_EQ(Update(id).Wait(), Result::kInvalidArgument);
  }
  Call with_long_index;
  // The ID is valid this time, and the index of 2000 characters is the reason for the refusal.
  service->Update(kUpdaterAppId, std::string(2000, 'x'), Priority::kForeground, {}, "",
                  with_long_index.OnState(), with_long_index.OnResult());
  EXPECT_EQ(with_long_index.Wait(), Result::kInvalidArgument);
  EXPECT_TRUE(server.checks().empty());
  // The updates with an invalid or unregistered ID leave no trace in the history. The single entry
  // comes from the call with the long index, whose application is registered.
  const auto ends = History("UPDATE", "END");
  ASSERT_EQ(ends.size(), 1u);
  EXPECT_EQ(*ends[0].FindString("result"), "INVALID_ARGUMENT");
  Register(kNotes, "1.0");
  EXPECT_TRUE(data().GetHadApps());
}

TEST_F(UpdateTest, ARegistrationIsOnTheDiskWhenItIsAnswered) {
  Start();
  for (const std::string version : {"1.5", "1.6"}) {  // A new registration, and then a changed one.
    ASSERT_EQ(Register("notes", version), kRegistrationSuccess);
    // Reads the file directly after the answer, without waiting for anything else. In the first
    // round, the text looked for is `"pv":"1.5`, without the closing quotation mark.
    EXPECT_THAT(Read(InstallPath("prefs.json")), HasSubstr(R"("pv":")" + version));
  }
}

TEST_F(UpdateTest, SaysThatAFullDiskKeepsNoRegistration) {
  // The disk is mounted over the installation directory before the service starts, so that the
  // service's files end up on it.
  const testing::SmallDisk disk(InstallPath(""));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Start();
  ASSERT_EQ(Register("first", "1.0"), kRegistrationSuccess);
  // Writes up to 64 << 10 = 65,536 bytes to use up the space that the preferences would need.
  base::WriteFile(InstallPath("filler"), std::string(64 << 10, 'x'));
  // The first of these calls also waits for `UpdateClient::SendPing`. Both calls must report that
  // the registration couldn't be written.
  for (const char* version : {"1.0", "0.0.0.0"})
    EXPECT_EQ(Register("notes", version), kRegistrationNotStored);
  // With the space free again, the same registration succeeds, so an earlier failure must not
  // stick.
  ASSERT_TRUE(base::DeleteFile(InstallPath("filler")));
  EXPECT_EQ(Register("notes", "0.0.0.0"), kRegistrationSuccess);
  EXPECT_THAT(Read(InstallPath("prefs.json")), HasSubstr("notes"));
  // `disk` is a local object and is destroyed before the fixture. The service has to end first,
  // since it works with files on that disk.
  Stop();
}

// A record without a version doesn't count as an application yet. If it did, the updater would
// believe that its only application is gone, uninstall itself, and delete the record.
TEST_F(UpdateTest, ARegistrationWithoutAVersionWaitsForOne) {
  Start();
  EXPECT_EQ(Register(kNotes, "", Path("notes")), kRegistrationSuccess);
  // The registration was accepted, but neither the list of applications nor the flag may show it
  // yet.
  EXPECT_TRUE(AppStates().empty());
  EXPECT_FALSE(data().GetHadApps());

  // This registration names no path. The one from the first registration must be kept, and it
  // shows up as soon as there is a version.
  Register(kNotes, "1.0");
  EXPECT_EQ(AppStates().at(0).existence_checker_path, Path("notes"));
  EXPECT_TRUE(data().GetHadApps());
}

TEST_F(UpdateTest, RemembersPathsThatAreNotUtf8) {
  // The single byte E9 is not valid UTF-8, so this path can't be written to a JSON file as it is.
  const base::FilePath home = Path("home/Ren\xE9");
  RegistrationRequest request;
  request.app_id = kNotes;
  request.version = "1.0";
  request.existence_checker_path = Put(home.Append("notes"), "");
  request.brand_path = home.Append("brand");
  request.ap_path = home.Append("ap");
  request.version_path = home.Append("version");
  Start();
  ASSERT_EQ(Register(request), kRegistrationSuccess);
  // The same name in valid UTF-8 is a different folder, in which the letter takes two bytes. The
  // two must not be mixed up.
  Register("other", "1.0", Put(Path("home/Ren\u00E9"), ""));

  // The paths must survive being stored and read again. If the first one were damaged, the
  // periodic tasks would find nothing there and remove the registration.
  Start();
  RunPeriodicTasks();
  const AppState app = AppStates().at(0);
  EXPECT_EQ(app.existence_checker_path, request.existence_checker_path);
  EXPECT_EQ(app.brand_path, request.brand_path);
  EXPECT_EQ(app.ap_path, request.ap_path);
  EXPECT_EQ(app.version_path, request.version_path);
  // A path that is valid UTF-8 is stored as readable text.
  EXPECT_THAT(Read(InstallPath("prefs.json")), HasSubstr("/home/Ren\u00E9\""));
}

TEST_F(UpdateTest, DoesNotRegisterWhatLiesOnAReadOnlyDisk) {
  const testing::SmallDisk disk(Path("disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Start();
  // The disk becomes read-only only now, by changing the existing mount. The path itself still
  // exists, so the refusal is due to the disk.
  ASSERT_EQ(mount("", Path("disk").value().c_str(), "", MS_REMOUNT | MS_RDONLY, nullptr), 0);
  EXPECT_EQ(Register(kNotes, "1.0", Path("disk")), kRegistrationError);
  EXPECT_FALSE(data().HasApp(kNotes));
}

// An application can be registered with a mistyped path. An hour later, the updater removes the
// registration, because nothing exists at this path. The log should explain that.
TEST_F(UpdateTest, SaysThatThereIsNothingWhereAnApplicationIsRegistered) {
  Start();
  base::InitLogging({.destination = base::kLogToStderr});
  const base::FilePath missing = Path("Ntoes.app");
  const std::string log =
      testing::StderrOf([&] { EXPECT_EQ(Register(kNotes, "1.0", missing), kRegistrationSuccess); });
  base::InitLogging({.destination = base::kLogToNone});
  // The message must name the path. A missing file is reported as an error in the log, but the
  // registration is accepted nevertheless.
  EXPECT_THAT(log, testing::ContainsRegex("ERROR:.*Failed to stat: " + missing.value()));
  EXPECT_EQ(VersionOf(kNotes), "1.0");
}

TEST_F(UpdateTest, AsksTheServerOnlyWherePolicyAllows) {
  constexpr uint32_t kSent = 0;
  // Policy 0 forbids all requests and 1 allows all. With 2, only calls in the foreground are sent,
  // and with 3, only those in the background. The other entries are the error codes that callers
  // get instead.
  constexpr struct {
    int policy;
    uint32_t in_background;
    uint32_t in_foreground;
  } kCases[] = {{0, 0x80040813, 0x80040813},
                {1, kSent, kSent},
                {2, 0x80040813, kSent},
                {3, kSent, 0x8004081F}};
  // Publishes an entry without a version or package, so a request that is sent ends with
  // `kNoUpdate`.
  server.Publish(kNotes, {});
  for (const auto& [policy, in_background, in_foreground] : kCases) {
    Start(R"({"update_default":)" + std::to_string(policy) + "}");
    Register(kNotes, "1.0");
    for (const Priority priority :
         {Priority::kUnknown, Priority::kBackground, Priority::kForeground}) {
      SCOPED_TRACE(testing::Message() << policy << " at " << static_cast<int>(priority));
      // An unknown priority is held to the same rule as the background.
      const uint32_t code = priority == Priority::kForeground ? in_foreground : in_background;
      // The server's list grows over all rounds, so only the difference counts. A check and an
      // update make two requests if they are allowed, and none otherwise.
      const size_t checks = server.checks().size();
      for (Call call : {Check(kNotes, priority), Update(kNotes, priority)}) {
        EXPECT_EQ(call.Wait(), code == kSent ? Result::kSuccess : Result::kUpdateCheckFailed);
        EXPECT_EQ(call.last_state().state, code == kSent ? State::kNoUpdate : State::kUpdateError);
        EXPECT_EQ(call.last_state().app_id, kNotes);
        EXPECT_EQ(call.last_state().error_category, code == kSent ? 0 : 7);
        EXPECT_EQ(static_cast<uint32_t>(call.last_state().error_code), code);
      }
      EXPECT_EQ(server.checks().size() - checks, code == kSent ? 2u : 0u);
    }
  }
}

// A background process was killed while it installed an application, and then the administrator has
// forbidden the installation.
TEST_F(UpdateTest, CompletesNoInstallationThatPolicyForbids) {
  Start(R"({"install_default":0})");
  // Without a version, only a file at the registered place proves that an application is
  // installed. The last case has one and is updated to "2.0". The first two have neither a version
  // nor a file, so updating them would be an installation, which the policy forbids.
  const struct {
    const char* id;
    const char* version;
    base::FilePath place;
    const char* version_afterwards;
  } kCases[] = {{"unfinished", "0.0.0.0", base::FilePath(), "0.0.0.0"},
                {"deleted.and.unfinished", "0.0.0.0", Path("gone"), "0.0.0.0"},
                {"installed", "1.0", base::FilePath(), "2.0"},
                {"installed.without.version", "0.0.0.0", Put(Path("app"), ""), "2.0"}};
  for (const auto& [id, version, place, version_afterwards] : kCases) {
    Register(id, version, place);
    Publish(id, "2.0");
    Update(id);
    EXPECT_EQ(VersionOf(id), version_afterwards) << id;
  }
}

TEST_F(UpdateTest, PassesOnWhatTheEngineSaysOfAnApplication) {
  Start();
  // Every number is different, so that two fields that are mixed up on the way can't go unnoticed.
  // The category `kService` must arrive as 4, which completes the row from 1 to 6.
  update_client::ZnxUpdateItem item;
  item.state = update_client::ComponentStatus::kUpdateError;
  item.id = "notes";
  item.next_version = base::Version("2.0");
  item.downloaded_bytes = 1;
  item.total_bytes = 2;
  item.install_progress = 3;
  item.error_category = update_client::ErrorCategory::kService;
  item.error_code = 5;
  item.extra_code1 = 6;
  item.installer_result = {{}, "text", "command"};
  Call call;
  // Runs the callback directly with the made-up item. Neither the server nor an installer is
  // involved.
  MakeEngineStateCallback(config, call.OnState()).Run(item);
  const UpdateState& state = call.states.at(0);
  EXPECT_EQ(state.app_id + " " + state.next_version, "notes 2.0");
  EXPECT_EQ((std::vector<int64_t>{state.downloaded_bytes, state.total_bytes, state.install_progress,
                                  state.error_category, state.error_code, state.extra_code1}),
            (std::vector<int64_t>{1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(state.installer_text + " " + state.installer_cmd_line, "text command");
}

TEST_F(UpdateTest, ABlockedCallOverridesPolicy) {
  using Components = std::vector<std::optional<update_client::ZnxComponent>>;
  Start();
  // No policy is set, so updates are enabled by default, and the flag alone makes the difference
  // between the two rounds.
  for (const bool is_blocked : {false, true}) {
    const Components components = AwaitValue<const Components&>([&](auto done) {
      MakeComponentSource(config, {.call = EngineCall::kInstall, .update_blocked = is_blocked})
          .Run({kNotes}, std::move(done));
    });
    EXPECT_EQ(components.at(0)->updates_enabled, !is_blocked);
  }
}

TEST_F(UpdateTest, UpdatesAllOnceTheUpdaterIsRegisteredAndNotesOnlyChecksThatWereAnswered) {
  Start();
  for (const char* id : {"good", "bad"}) Register(id, "1.0");
  Publish("good", "2.0");
  // The installer fails with exit code 3, which must reach the history as "extracode1".
  Publish("bad", "2.0", "exit 3");
  // The updater itself isn't registered yet, and `UpdateAll` refuses to work without that, even
  // though two applications are waiting.
  EXPECT_EQ(UpdateAll().Wait(), Result::kInvalidArgument);

  Register(kUpdaterAppId, GetUpdaterVersion());
  // The answer to the next check is a server error. The time of the last check must stay unset,
  // because only an answered check counts.
  server.SpoilNextAnswer(testing::Fault::kServerError);
  EXPECT_EQ(UpdateAll().Wait(), Result::kUpdateCheckFailed);
  EXPECT_TRUE(data().GetLastChecked().is_null());

  // One failing application neither stops the other nor changes the overall result. "good" moves
  // to 2.0, while "bad" stays at 1.0.
  EXPECT_EQ(UpdateAll().Wait(), Result::kSuccess);
  EXPECT_EQ(VersionOf("good") + " " + VersionOf("bad"), "2.0 1.0");
  std::string ends;
  for (const base::Value::Dict& end : History("UPDATE", "END")) ends += *base::WriteJson(end);
  EXPECT_THAT(ends, HasSubstr(R"("errors":[{"category":3,"code":74103,"extracode1":3}])"));
  EXPECT_EQ(History("UPDATE", "END").size(), 6u);

  // The file only serves to create the directory "1.2.3". The state must list this one alone,
  // although the installation directory holds other things, such as the preferences.
  Put(InstallPath("1.2.3/file"), "");
  const UpdaterState state = AwaitValue<const UpdaterState&>(
      [&](auto done) { service->GetUpdaterState(std::move(done)); });
  EXPECT_EQ(state.updater_version, GetUpdaterVersion());
  EXPECT_EQ(
      AwaitValue<const base::Version&>([&](auto done) { service->GetVersion(std::move(done)); }),
      base::Version(GetUpdaterVersion()));
  EXPECT_EQ(state.executable_dir_names, std::vector<std::string>{"1.2.3"});
  EXPECT_TRUE(!state.last_checked.is_null() && state.last_started.is_null());
}

TEST_F(UpdateTest, LooksForNothingUntilAnInstallAcceptsTheLicence) {
  Start();
  data().SetEulaRequired(true);
  Register(kNotes, "1.0");
  Register("gone", "1.0", Path("gone"));
  Publish(kNotes, "2.0");
  // All three calls are refused before any state is reported.
  for (Call call : {Check(kNotes), Update(kNotes), UpdateAll()}) {
    EXPECT_EQ(call.Wait(), Result::kEulaRequiredOrOemMode);
    EXPECT_TRUE(call.states.empty());
  }
  // The periodic tasks still remove the application whose path doesn't exist, but they must do so
  // without a single request to the server.
  RunPeriodicTasks();
  EXPECT_EQ(data().GetAppIds(), std::vector<std::string>{kNotes});
  EXPECT_TRUE(server.http().requests().empty());

  RegistrationRequest other;
  other.app_id = "other";
  Call install;
  // Only the call matters here, not its outcome, since nothing was published for "other". It
  // counts as acceptance, after which the update that was refused above goes through.
  service->Install(other, "", "", Priority::kForeground, "", install.OnState(), install.OnResult());
  install.Wait();
  EXPECT_EQ(Update(kNotes).last_state().state, State::kUpdated);
}

TEST_F(UpdateTest, AnInactiveUpdaterSaysSo) {
  // Replaces the service without calling `Start`. Each call must still be answered, or its caller
  // would wait forever.
  service = MakeInactiveUpdateService();
  EXPECT_EQ(Register(kNotes, "1.0"), -1);
  Call install, offline;
  service->Install({}, "", "", Priority::kForeground, "", install.OnState(), install.OnResult());
  service->RunInstaller("", {}, "", "", "", "", offline.OnState(), offline.OnResult());
  // Nobody has waited for these two calls yet, so the loop uses the objects themselves through
  // pointers. The calls in the next loop are already complete and can be taken by value.
  for (Call* call : {&install, &offline}) EXPECT_EQ(call->Wait(), Result::kInactive);
  for (Call call : {Check(kNotes), Update(kNotes), UpdateAll()})
    EXPECT_EQ(call.Wait(), Result::kInactive);
  EXPECT_FALSE(AwaitValue<const base::Version&>([&](auto done) {
                 service->GetVersion(std::move(done));
               }).IsValid());
  EXPECT_EQ(AwaitValue<int>([&](auto done) {
              service->FetchPolicies(PolicyFetchReason::kScheduled, std::move(done));
            }),
            -1);
  EXPECT_EQ(
      AwaitValue<const std::string&>([&](auto done) { service->GetPoliciesJson(std::move(done)); }),
      "");
  EXPECT_EQ(AwaitValue<const UpdaterState&>([&](auto done) {
              service->GetUpdaterState(std::move(done));
            }).updater_version,
            "");
  EXPECT_TRUE(AppStates().empty());
  RunPeriodicTasks();

  const auto internal = MakeInactiveInternalService();
  // There is no value to compare. The test passes this point only if both methods run their
  // callback.
  Await([&](auto done) { internal->Run(std::move(done)); });
  Await([&](auto done) { internal->Hello(std::move(done)); });
}

}  // namespace
}  // namespace updater
