#include <gmock/gmock.h>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/values/json_writer.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "testing/output.h"

namespace updater {
namespace {

using testing::HasSubstr;
using testing::Not;

class PeriodicTasksTest : public testing::Test, public InProcessUpdater {};

TEST_F(PeriodicTasksTest, RegisterTheUpdaterDropWhatIsGoneAndUpdateTheRestWhenDue) {
  Start();
  Register(kUpdaterAppId, "1.0");
  Register("notes", "1.0");
  Register("gone", "1.0", Path("gone"));
  for (const char* id : {"notes", "gone"}) Publish(id, "2.0");
  ASSERT_TRUE(base::DeleteFile(InstallPath("updater_history.jsonl")));

  const auto wake = MakeInternalService(base::BindRepeating([this] { return service; }));
  Await([&](auto done) { wake->Hello(std::move(done)); });
  Await([&](auto done) { wake->Run(std::move(done)); });
  EXPECT_EQ(VersionOf(kUpdaterAppId), GetUpdaterVersion());
  EXPECT_EQ(VersionOf("notes") + " " + VersionOf("gone"), "2.0 invalid");
  EXPECT_EQ(server.downloads().size(), 1u);
  EXPECT_EQ(History("UPDATE", "END").size(), 2u);

  // The updater was updated to version 9999, which isn't active yet. The old version must not
  // register itself again.
  const base::FilePath next_version = InstallPath("9999");
  Put(next_version.Append(GetExecutableRelativePath()), "");
  const base::FilePath launcher = Put(next_version.Append(GetLauncherRelativePath()), "");
  Register(kUpdaterAppId, "9999");
  const base::Time first_start = data().GetLastStarted();
  RunPeriodicTasks();
  EXPECT_EQ(VersionOf(kUpdaterAppId), "9999");
  EXPECT_EQ(server.checks().size(), 1u);
  EXPECT_GT(data().GetLastStarted(), first_start);

  // Version 9999 has lost its launcher and can't be started any more. So the old version registers
  // itself, and the update server offers version 9999 again.
  ASSERT_TRUE(base::DeleteFile(launcher));
  RunPeriodicTasks();
  EXPECT_EQ(VersionOf(kUpdaterAppId), GetUpdaterVersion());
}

// If the downloads came first, a machine that is always switched off during a download would never
// be cleaned up.
TEST_F(PeriodicTasksTest, CleanUpBeforeTheDownloads) {
  Start();
  Register("notes", "1.0");
  const base::FilePath debris = Put(InstallPath("0.1/debris"), "");
  Publish("notes", "2.0", "test ! -e '" + debris.value() + "'");
  RunPeriodicTasks();
  EXPECT_EQ(VersionOf("notes"), "2.0");
}

TEST_F(PeriodicTasksTest, AllBatchesAnswerInOrderThoughTheServerIsDead) {
  constants.update_server_urls = {GURL(testing::kUnreachableUrl)};
  Start();
  // The number of update checks that had started when each call completed.
  std::vector<size_t> checks;
  const auto note =
      base::BindRepeating([&] { checks.push_back(History("UPDATE", "START").size()); });
  Await([&](base::OnceClosure done) {
    service->RunPeriodicTasks(note);
    service->RunPeriodicTasks(base::BindOnce(
        [&](base::OnceClosure done) {
          note.Run();
          service->RunPeriodicTasks(std::move(done));
        },
        std::move(done)));
  });
  note.Run();
  EXPECT_EQ(checks, (std::vector<size_t>{1, 2, 3}));
  EXPECT_TRUE(data().GetLastChecked().is_null());
}

TEST_F(PeriodicTasksTest, WarnOnceOfACheckThatFailed) {
  Start();
  for (const char* id : {"mail", "notes"}) Register(id, "1.0");
  for (const char* id : {"mail", "notes", kUpdaterAppId}) server.Publish(id, {});
  server.SpoilNextAnswer(testing::Fault::kServerError);
  base::InitLogging({.destination = base::kLogToStderr});
  const std::string log = testing::StderrOf([&] {
    RunPeriodicTasks();
    EXPECT_EQ(UpdateAll().Wait(), UpdateService_Result::kSuccess);
  });
  base::InitLogging({.destination = base::kLogToNone});

  std::vector<std::string> warnings = testing::LinesOf(log);
  std::erase_if(warnings, [](const std::string& line) {
    return line.find(":WARNING:") == line.npos && line.find(":ERROR:") == line.npos;
  });
  EXPECT_THAT(warnings, testing::ElementsAre(HasSubstr("error category 5, error code 500,")));
}

TEST_F(PeriodicTasksTest, FollowPolicy) {
  // The test server also plays the proxy. A proxy looks up host names itself, so the name of the
  // update server doesn't have to exist.
  testing::HttpServer& proxy = server.http();
  constants.update_server_urls = {GURL("http://updates.invalid/update")};
  Start(R"({"proxy_server":")" + proxy.Url("") + R"(", "application_settings":{
      "held": {"update":0},
      "pinned": {"target_channel":"beta", "target_version_prefix":"2.", "major_version_rollout":1},
      ")" +
        std::string(kUpdaterAppId) + R"(": {"rollback_to_target_version":1}
    }})");
  for (const char* id : {"held", "pinned"}) Register(id, "1.0");
  Publish("pinned", "2.5");
  const testing::Package package = Publish("held", "2.0");
  server.Publish(
      "held",
      {.version = "2.0", .pipelines = {server.FullPipeline(package)}, .offered_to_all = true});

  RunPeriodicTasks();
  EXPECT_EQ(VersionOf("held") + " " + VersionOf("pinned"), "1.0 2.5");
  ASSERT_EQ(server.checks().size(), 1u);
  EXPECT_EQ(proxy.requests()[0].header("host"), "updates.invalid");
  EXPECT_THAT(
      *base::WriteJson(server.checks()[0]),
      AllOf(HasSubstr(R"("release_channel":"beta")"), HasSubstr(R"("targetversionprefix":"2.")"),
            HasSubstr(R"("major_version_rollout_policy":"1")"),
            HasSubstr(R"("updatedisabled":true)"), Not(HasSubstr("rollback_allowed"))));
  EXPECT_THAT(
      AwaitValue<const std::string&>([&](auto done) { service->GetPoliciesJson(std::move(done)); }),
      HasSubstr("pinned"));
}

TEST_F(PeriodicTasksTest, InstallAForcedApplicationOnce) {
  if (!IsRoot()) GTEST_SKIP() << "Only the System scope has forced installs.";
  Start(R"({"update_default":0,
            "application_settings":{"Com.Example.Notes":{"install":5},"unknown":{"install":5}}})");
  Publish("com.example.notes", "2.0", "echo installed >> '" + Path("log").value() + "'");
  RunPeriodicTasks();
  const size_t checks = server.checks().size();
  RunPeriodicTasks();
  EXPECT_EQ(Read(Path("log")), "installed\n");
  EXPECT_EQ(server.checks().size(), checks + 1) << "Only the one that failed is tried again.";
  EXPECT_EQ(VersionOf("com.example.notes") + " " + VersionOf("unknown"), "2.0 invalid");
}

TEST_F(PeriodicTasksTest, FetchAForcedApplicationOnceAndLeaveTheServerAloneWhenItAsksForThat) {
  if (!IsRoot()) GTEST_SKIP() << "Only the System scope has forced installs.";
  Start(R"({"application_settings":{"Notes":{"install":5}}})");
  Publish("notes", "2.0", "exit 1");
  base::InitLogging({.destination = base::kLogToStderr});
  const std::string log = testing::StderrOf([&] {
    for (int hour = 0; hour < 2; ++hour) RunPeriodicTasks();
  });
  base::InitLogging({.destination = base::kLogToNone});
  EXPECT_THAT(log, HasSubstr(R"(Policy wants "notes", which could not be installed)"));
  EXPECT_EQ(VersionOf("notes"), "invalid");
  EXPECT_EQ(server.downloads().size(), 1u);

  const size_t checks = server.checks().size();
  data().SetThrottleUpdatesUntil(base::Time::Now() + base::Hours(1));
  RunPeriodicTasks();
  EXPECT_EQ(server.checks().size(), checks);
}

TEST_F(PeriodicTasksTest, InstallAForcedApplicationAlthoughItsFirstInstallWasKilled) {
  if (!IsRoot()) GTEST_SKIP() << "Only the System scope has forced installs.";
  Start(R"({"update_default":0,
            "application_settings":{"notes":{"install":5},"paint":{"install":5}}})");
  Put(Path("place"), "");
  Register("notes", "0.0.0.0");
  Register("paint", "0.0.0.0", Path("place"));
  for (const char* id : {"notes", "paint"}) Publish(id, "2.0");
  data().SetInstallDate("notes", 6000);
  RunPeriodicTasks();
  EXPECT_EQ(data().GetInstallDate("notes"), 7000);
  EXPECT_EQ(VersionOf("notes") + " " + VersionOf("paint"), "2.0 0.0.0.0");
}

TEST_F(PeriodicTasksTest, SeeToItThatAMachineThatIsToEnrolHasTheCompanion) {
  if (!IsRoot()) GTEST_SKIP() << "Only the System scope fetches policies.";
  constants.policy_fetch_timeout = base::Milliseconds(100);
  const auto installs_after_two_fetches = [&] {
    for (int fetch = 0; fetch < 2; ++fetch) {
      AwaitValue<int>([&](auto done) {
        service->FetchPolicies(PolicyFetchReason::kScheduled, std::move(done));
      });
    }
    return server.checks().size();
  };
  const auto installs_by_next_server = [&] {
    Start(R"({"install_default":0, "update_default":0})");
    Register(kUpdaterAppId, GetUpdaterVersion());
    return installs_after_two_fetches();
  };
  Publish(kCompanionAppId, "3.0", "exit 1");
  EXPECT_EQ(installs_by_next_server(), 0u);
  Put(Path("Library/Managed Preferences/com.tarvel.Vordell.plist"),
      PropertyList("EnrollmentToken", "token"));
  EXPECT_EQ(installs_after_two_fetches(), 1u);
  EXPECT_THAT(*base::WriteJson(server.checks().at(0)), HasSubstr(R"("installsource":"policy")"));

  const base::FilePath folder = Path("Library/Application Support/Tarvel/EnterpriseCompanion");
  Publish(kCompanionAppId, "3.0",
          "mkdir -p '" + folder.value() + "'; cp /bin/true '" +
              folder.Append("EnterpriseCompanion").value() + "'");
  EXPECT_EQ(installs_by_next_server(), 2u);
  EXPECT_EQ(VersionOf(kCompanionAppId), "3.0");
  EXPECT_FALSE(data().GetHadApps());
  EXPECT_EQ(installs_by_next_server(), 2u);

  // The next background process installs the enterprise companion again if its program or its
  // registration is missing.
  ASSERT_TRUE(base::DeletePathRecursively(folder));
  EXPECT_EQ(installs_by_next_server(), 3u);
  data().RemoveApp(kCompanionAppId);
  EXPECT_EQ(installs_by_next_server(), 4u);

  service = MakeUpdateService(MakeConfigurator(CreateLocalPrefs(scope()), scope()), Migration());
  EXPECT_EQ(installs_after_two_fetches(), 4u) << "A version that only qualifies installs it, too.";
}

TEST_F(PeriodicTasksTest, ReportAFetchOfPoliciesThatFailed) {
  if (!IsRoot()) GTEST_SKIP() << "Only the System scope fetches policies.";
  Put(Path("Library/Managed Preferences/com.tarvel.Vordell.plist"),
      PropertyList("EnrollmentToken", "token"));
  Start();
  EXPECT_THAT(testing::StderrOf([&] { RunPeriodicTasks(); }),
              HasSubstr("FetchPolicies failed: -1\n"));
}

}  // namespace
}  // namespace updater
