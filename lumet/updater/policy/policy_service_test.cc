#include "lumet/updater/policy/policy_service.h"

#include <gmock/gmock.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <string>

#include "base/diagnostics/command_line.h"
#include "base/diagnostics/log_limit.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/strings/string_util.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "ferry/public/system/ipc_support.h"
#include "lumet/enterprise_companion/companion_interface.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/history/history.h"
#include "lumet/updater/policy/managed_machine.h"
#include "lumet/updater/policy/policy_rules.h"
#include "lumet/updater/policy/usage_stats.h"
#include "lumet/updater/schemas/device_management.pb.h"
#include "lumet/updater/schemas/pellam_settings.pb.h"
#include "lumet/updater/util/app_id.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace updater {
namespace {

namespace cloud = wireless_korvane_enterprise_devicemanagement;
using base::Value;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using CloudSettings = cloud::PellamSettingsClientProto;

const std::string kPreferences = "Library/Managed Preferences/com.tarvel.Vordell.plist";
const std::string kInstalled = "Library/Application Support/Tarvel/TarvelBrowserUpdater/";
const std::string kToken = kInstalled + "DeviceManagement/dm_token";
const std::string kCloud =
    kInstalled + "DeviceManagement/quorbis/machine-level-pellam/PolicyFetchResponse";

Value::Dict Json(std::string_view text) {
  return base::JSONReader::ReadDict(text, base::kJsonParseStrict).value();
}

std::string Xml(const Value& value) {
  if (value.type() == Value::Type::kString) return "<string>" + value.GetString() + "</string>";
  if (value.type() == Value::Type::kBoolean) return value.GetBool() ? "<true/>" : "<false/>";
  if (!value.GetIfDict()) return "<integer>" + *base::WriteJson(value) + "</integer>";
  std::string xml = "<dict>";
  for (const auto [key, member] : value.GetDict()) xml += "<key>" + key + "</key>" + Xml(member);
  return xml + "</dict>";
}

std::string AsStored(const CloudSettings& settings) {
  enterprise_management::PolicyData data;
  data.set_policy_value(settings.SerializeAsString());
  enterprise_management::PolicyFetchResponse response;
  response.set_policy_data(data.SerializeAsString());
  return response.SerializeAsString();
}

void SetScope(UpdaterScope scope) {
  base::CommandLine::Init(0, nullptr);
  base::CommandLine& command_line = *base::CommandLine::ForCurrentProcess();
  command_line = base::CommandLine("updater");
  if (scope == UpdaterScope::kSystem) command_line.AppendSwitch("system");
}

// A machine without any policy files. `Load` can set policies in the external constants.
class PolicyTest : public testing::FileFixture {
 protected:
  PolicyTest() {
    base::SetMachineRootForTests(Path(""));
    SetScope(UpdaterScope::kSystem);
    Put(kInstalled + "updater_history.jsonl", "");
    InitHistoryLogging(UpdaterScope::kSystem);
  }

  void Put(const std::string& name, std::string_view content) {
    ASSERT_TRUE(base::CreateReadableDirectory(Path(name).DirName()));
    Write(name, content);
    ASSERT_TRUE(base::SetPosixFilePermissions(Path(name), 0644));
  }

  base::scoped_refptr<PolicyService> Load(std::string_view dictionary = "{}") {
    // A process logs each problem only once. Forgets which problems have been logged, so that each
    // test case sees all of its log records.
    base::ResetLogLimitsForTesting();
    constants_.policies = Json(dictionary);
    return base::MakeRefCounted<PolicyService>(constants_);
  }

  ExternalConstants constants_;
};

// A machine whose policies are in files. Only root can create these files.
class ManagedMachineTest : public PolicyTest {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "only root can set policies";
  }

  void PutPreferences(std::string_view json) {
    Put(kPreferences, "<plist>" + Xml(Json(json)) + "</plist>");
  }
  void PutPolicies(const std::string& json) {
    PutPreferences(R"({"updatePolicies":)" + json + "}");
  }
};

TEST_F(PolicyTest, WithoutPoliciesOnlyTheCheckPeriodIsSet) {
  const auto policies = Load();
  EXPECT_EQ(policies->LastCheckPeriod(), base::Hours(5));
  EXPECT_FALSE(policies->GetProxyConfiguration() || policies->DownloadPreference() ||
               policies->GetAppUpdatePolicy("a") || policies->ForceInstallAppsPolicy() ||
               policies->AreUpdatesSuppressedNow(base::Time::Now()));
  EXPECT_EQ(
      *base::WriteJson(policies->GetPolicyDictionary()),
      R"({"policiesByAppId":{},"policiesByName":{"LastCheckPeriod":{"source":"Default","value":300}}})");
}

TEST_F(PolicyTest, AnswersEachQueryWithItsOwnKey) {
  const auto policies = Load(R"({
      "auto_update_check_period_minutes": 0, "download_preference": "cacheable",
      "proxy_mode": "m", "proxy_server": "s", "proxy_pac_url": "p",
      "install_default": 4, "update_default": 2,
      "application_settings": {"Com.App": {
          "install": 0, "update": 3, "target_channel": "beta", "target_version_prefix": "\n  7.\n",
          "rollback_to_target_version": 1, "major_version_rollout": 1, "minor_version_rollout": 2}}})");
  EXPECT_EQ(policies->LastCheckPeriod(), base::TimeDelta());
  EXPECT_EQ(policies->DownloadPreference(), "cacheable");
  EXPECT_EQ(policies->GetProxyConfiguration(), (ProxyConfiguration{"m", "s", "p"}));
  EXPECT_EQ(policies->GetAppInstallPolicy("com.APP"), 0);
  EXPECT_EQ(policies->GetAppUpdatePolicy("com.APP"), 3);
  EXPECT_EQ(policies->TargetChannelPolicy("com.APP"), "beta");
  EXPECT_EQ(policies->TargetVersionPrefixPolicy("com.APP"), "7.");
  EXPECT_EQ(policies->RollbackToTargetVersionPolicy("com.APP"), true);
  EXPECT_EQ(policies->MajorVersionRolloutPolicy("com.APP"), 1);
  EXPECT_EQ(policies->MinorVersionRolloutPolicy("com.APP"), 2);
  EXPECT_EQ(policies->GetAppInstallPolicy("other"), 4);
  EXPECT_EQ(policies->GetAppUpdatePolicy("other"), 2);
  EXPECT_FALSE(policies->TargetChannelPolicy("other"));
  EXPECT_FALSE(policies->GetAppInstallPolicy(kQualificationAppId));
  EXPECT_FALSE(policies->GetAppUpdatePolicy(kQualificationAppId));
}

TEST_F(PolicyTest, AMalformedOrUnknownPolicyIsNamedAndSpoilsNoOther) {
  const Value::Dict expected = Load(R"({"download_preference": "x"})")->GetPolicyDictionary();
  constexpr struct {
    const char* member;
    const char* named;
  } kCases[] = {
      {R"("auto_update_check_period_minutes": -1)", "auto_update_check_period_minutes"},
      {R"("auto_update_check_period_minutes": 1.5)", "auto_update_check_period_minutes"},
      {R"("install_default": 5)", "install_default"},
      {R"("update_default": "0")", "update_default"},
      {R"("proxy_server": 1)", "proxy_server"},
      {R"("updates_suppressed": 1)", "updates_suppressed"},
      {R"("updates_suppressed": {"start_hour": 1, "start_minute": 0})", "updates_suppressed"},
      {R"("updates_suppressed": {"start_hour": 24, "start_minute": 0, "duration_minutes": 1})",
       "updates_suppressed"},
      {R"("application_settings": [])", "application_settings"},
      {R"("application_settings": {"a": 1})", "a"},
      {R"("application_settings": {"a": {"install": 2}})", "a/install"},
      {R"("application_settings": {"a": {"rollback_to_target_version": 2}})",
       "a/rollback_to_target_version"},
      {R"("updat_default": 0)", "updat_default"},
      {R"("application_settings": {"a": {"Update": 0}})", "a/Update"},
  };
  for (const auto& [member, named] : kCases) {
    const std::string log = testing::StderrOf([&, member = member] {
      const std::string json = R"({"download_preference": "x", )" + std::string(member) + "}";
      EXPECT_TRUE(Load(json)->GetPolicyDictionary() == expected) << member;
    });
    EXPECT_THAT(testing::LinesOf(log),
                ElementsAre(testing::AllOf(HasSubstr(":ERROR:"), HasSubstr("Dictionary"),
                                           testing::EndsWith(named))));
  }
}

TEST_F(PolicyTest, SuppressesUpdatesByTheLocalClock) {
  setenv("TZ", "Europe/Berlin", /*overwrite=*/1);
  tzset();
  constexpr struct {
    int hour, minute, duration;
    const char* time;
    bool suppressed;
  } kCases[] = {
      {23, 30, 60, "2026-01-10T22:29:59Z", false},
      {23, 30, 60, "2026-01-10T22:30:00Z", true},
      {23, 30, 60, "2026-01-10T23:29:59Z", true},
      {23, 30, 60, "2026-01-10T23:30:00Z", false},
      {9, 0, 0, "2026-01-10T08:00:00Z", false},
      {9, 0, 1440, "2026-01-10T07:59:00Z", true},
      // In March, the clocks go forward from 2:00 to 3:00. In October, they go back from 3:00 to
      // 2:00.
      {1, 30, 60, "2026-03-29T00:59:00Z", true},
      {1, 30, 60, "2026-03-29T01:00:00Z", false},
      {2, 0, 60, "2026-10-25T01:30:00Z", true},
  };
  for (const auto& [hour, minute, duration, time, suppressed] : kCases) {
    const auto window =
        Value::Dict().Set("updates_suppressed", Value::Dict()
                                                    .Set("start_hour", hour)
                                                    .Set("start_minute", minute)
                                                    .Set("duration_minutes", duration));
    EXPECT_EQ(Load(*base::WriteJson(window))->AreUpdatesSuppressedNow(*base::ParseUtcTime(time)),
              suppressed)
        << time;
  }
  unsetenv("TZ");
  tzset();
}

TEST_F(PolicyTest, ShowsNoPasswordOfAProxy) {
  constexpr std::pair<const char*, const char*> kCases[] = {
      {"http://me:se@cr:et@host:80", "http://me:***@host:80"},
      {"me:secret@host", "me:***@host"},
      {"http://me@host:80", "http://me@host:80"},
      {"host:80", "host:80"}};
  for (const auto& [server, shown] : kCases) {
    const auto policies = Load(R"({"proxy_server": ")" + std::string(server) + "\"}");
    EXPECT_EQ(policies->GetProxyConfiguration()->server, server);
    EXPECT_EQ(
        *policies->GetPolicyDictionary().FindByDottedPath("policiesByName.proxy_server.value"),
        Value(shown));
  }
  EXPECT_THAT(Read(kInstalled + "updater_history.jsonl"),
              testing::AllOf(HasSubstr("me:***"), Not(HasSubstr("secret"))));
}

TEST_F(PolicyTest, UsageStatisticsNeedTheProvidersConsent) {
  const std::pair<std::string, std::string> provider = {"Com.Browser", "Browser"};
  const auto allowed = [](std::vector<std::string> ids, const auto& provider) {
    return AnyAppAllowsUsageStats(UpdaterScope::kSystem, ids, provider);
  };
  EXPECT_FALSE(allowed({"com.browser"}, provider));
  setenv("TARVEL_USAGE_STATS_ENABLED", "0", /*overwrite=*/1);
  EXPECT_FALSE(allowed({"com.browser"}, provider));
  setenv("TARVEL_USAGE_STATS_ENABLED", "1", /*overwrite=*/1);
  EXPECT_TRUE(allowed({}, provider));
  EXPECT_FALSE(allowed({"com.browser"}, std::nullopt));
  unsetenv("TARVEL_USAGE_STATS_ENABLED");
  Put("Library/Application Support/Browser/usage_stats_enabled", "");
  EXPECT_TRUE(allowed({"com.browser"}, provider));
  EXPECT_FALSE(allowed({"other"}, provider));
  EXPECT_FALSE(
      allowed({kUpdaterAppId}, std::pair<std::string, std::string>(kUpdaterAppId, "Browser")));
}

TEST_F(ManagedMachineTest, TheFirstSourceThatSetsAPolicyHolds) {
  PutPolicies(R"({"auto_update_check_period_minutes": 10, "download_preference": "managed",
                  "proxy_mode": "direct", "update_default": 2,
                  "application_settings": {"A": {"install": 1}}})");
  CloudSettings settings;
  settings.set_auto_update_check_period_minutes(20);
  settings.set_download_preference("cloud");
  settings.set_proxy_server("cloud:80");
  settings.set_install_default(cloud::INSTALL_DEFAULT_DISABLED);
  cloud::ApplicationSettings* const app = settings.add_application_settings();
  app->set_app_id("a");
  app->set_update(cloud::UPDATES_DISABLED);
  app->set_target_channel("beta");

  for (const bool cloud_first : {false, true}) {
    SCOPED_TRACE(cloud_first);
    settings.set_cloud_policy_overrides_platform_policy(cloud_first);
    Put(kCloud, AsStored(settings));
    const auto policies = Load(R"({"auto_update_check_period_minutes": 1})");
    EXPECT_EQ(policies->LastCheckPeriod(), base::Minutes(1));
    EXPECT_EQ(policies->DownloadPreference(), cloud_first ? "cloud" : "managed");
    EXPECT_EQ(policies->GetProxyConfiguration(), cloud_first
                                                     ? ProxyConfiguration{.server = "cloud:80"}
                                                     : ProxyConfiguration{.mode = "direct"});
    EXPECT_EQ(policies->GetAppUpdatePolicy("a"), cloud_first ? 0 : 2);
    EXPECT_EQ(policies->GetAppInstallPolicy("a"), cloud_first ? 0 : 1);
    EXPECT_EQ(policies->TargetChannelPolicy("a"), "beta");
    EXPECT_EQ(*policies->GetPolicyDictionary().FindByDottedPath("policiesByAppId.a.update.source"),
              Value(cloud_first ? "Device Management" : "Managed Preferences"));
  }

  constants_.is_machine_managed = false;
  ASSERT_TRUE(base::DeleteFile(Path(kCloud)));
  EXPECT_FALSE(Load()->DownloadPreference());
}

TEST_F(ManagedMachineTest, TheCloudSaysWhatAPropertyListDoes) {
  PutPolicies(R"({"auto_update_check_period_minutes": 1099511627776, "download_preference": "d",
      "updates_suppressed": {"start_hour": 1, "start_minute": 2, "duration_minutes": 3},
      "proxy_mode": "m", "proxy_server": "s", "proxy_pac_url": "p", "install_default": 4, "update_default": 2,
      "application_settings": {"app": {
          "install": 5, "update": 3, "target_channel": "c", "target_version_prefix": "7.",
          "rollback_to_target_version": true, "major_version_rollout": 1, "minor_version_rollout": 2}}})");
  std::string expected = *base::WriteJson(Load()->GetPolicyDictionary());
  // If you add a policy, set it in this test, both in the property list and in the cloud's
  // settings.
  const auto expect_all = [&](const auto& rules) {
    for (const policy::Rule& rule : rules)
      EXPECT_THAT(expected, HasSubstr('"' + std::string(rule.name) + "\":"));
  };
  expect_all(policy::kMachinePolicies);
  expect_all(policy::kApplicationPolicies);
  EXPECT_GT(Load()->LastCheckPeriod(), base::Days(365'000));
  for (size_t at; (at = expected.find("Managed Preferences")) != expected.npos;)
    expected.replace(at, 19, "Device Management");
  ASSERT_TRUE(base::DeleteFile(Path(kPreferences)));

  CloudSettings settings;
  settings.set_auto_update_check_period_minutes(int64_t{1} << 40);
  settings.set_download_preference("d");
  settings.mutable_updates_suppressed()->set_start_hour(1);
  settings.mutable_updates_suppressed()->set_start_minute(2);
  settings.mutable_updates_suppressed()->set_duration_minutes(3);
  settings.set_proxy_mode("m");
  settings.set_proxy_server("s");
  settings.set_proxy_pac_url("p");
  settings.set_install_default(cloud::INSTALL_DEFAULT_ENABLED_MACHINE_ONLY);
  settings.set_update_default(cloud::MANUAL_UPDATES_ONLY);
  cloud::ApplicationSettings* const app = settings.add_application_settings();
  app->set_app_id("{Other-Name}");
  app->set_platform_app_id("App");
  app->set_install(cloud::INSTALL_FORCED);
  app->set_update(cloud::AUTOMATIC_UPDATES_ONLY);
  app->set_target_channel("c");
  app->set_target_version_prefix("7.");
  app->set_rollback_to_target_version(cloud::ROLLBACK_ENABLED);
  app->set_major_version_rollout(cloud::ROLLOUT_SLOW);
  app->set_minor_version_rollout(cloud::ROLLOUT_FAST);
  cloud::ApplicationSettings* const second = settings.add_application_settings();
  second->set_app_id("app");
  second->set_target_channel("too late");
  Put(kCloud, AsStored(settings));

  const auto policies = Load();
  EXPECT_EQ(*base::WriteJson(policies->GetPolicyDictionary()), expected);
  EXPECT_EQ(policies->TargetChannelPolicy("{other-name}"), "c");
  EXPECT_THAT(*policies->ForceInstallAppsPolicy(), ElementsAre("app"));
  // The cloud's settings name the application by two IDs, "app" and "{other-name}". If another
  // source uses the second ID, the application must still be listed only once.
  const auto by_both_ids = Load(R"({"application_settings": {"{other-name}": {}}})");
  EXPECT_THAT(*by_both_ids->ForceInstallAppsPolicy(), ElementsAre("app"));
  EXPECT_EQ(*base::WriteJson(by_both_ids->GetPolicyDictionary()), expected);
}

TEST_F(ManagedMachineTest, TellsOfANumberFromTheCloudThatIsOutOfRange) {
  CloudSettings settings;
  // Sets "install_default" to 5 and "update_default" to 3.
  ASSERT_TRUE(settings.ParseFromString("\x88\x01\x05\x90\x01\x03"));
  cloud::ApplicationSettings* const app = settings.add_application_settings();
  ASSERT_TRUE(app->ParseFromString("\x20\x09"));  // Sets "update" to 9.
  app->set_app_id("a");
  Put(kCloud, AsStored(settings));

  base::scoped_refptr<PolicyService> policies;
  EXPECT_THAT(
      testing::LinesOf(testing::StderrOf([&] { policies = Load(); })),
      ElementsAre(HasSubstr("Device Management: ignoring the malformed policy install_default"),
                  HasSubstr("Device Management: ignoring the malformed policy a/update")));
  EXPECT_FALSE(policies->GetAppInstallPolicy("a"));
  EXPECT_EQ(policies->GetAppUpdatePolicy("a"), 3);
}

TEST_F(ManagedMachineTest, TellsOfWhatStandsInItsFileWhereNoPolicyDoes) {
  constexpr struct {
    const char* preferences;
    const char* log;
  } kCases[] = {{R"({"updatePolicies": {}, "EnrollmentToken": ""})", "^$"},
                {R"({"CloudManagementEnrollmentToken": ""})", "^$"},
                {R"({"update_default": 0, "EnrollmentToken": ""})", "ignoring update_default,"},
                {R"({"updatePolicies": "text"})", "ignoring updatePolicies,"}};
  for (const auto& [preferences, log] : kCases) {
    PutPreferences(preferences);
    EXPECT_THAT(testing::StderrOf([&] { Load(); }), testing::ContainsRegex(log)) << preferences;
  }
}

TEST_F(ManagedMachineTest, ForcesValidIdsOnceAndOnlyOnTheWholeMachine) {
  PutPolicies(R"({"application_settings": {"b": {"install": 5}, "vetoed": {"install": 5}}})");
  const auto policies = Load(R"({"application_settings": {"B": {"install": 5}, "A": {"install": 5},
      "../c": {"install": 5}, "vetoed": {"install": 0}}})");
  EXPECT_THAT(*policies->ForceInstallAppsPolicy(), ElementsAre("a", "b"));
  SetScope(UpdaterScope::kUser);
  EXPECT_FALSE(policies->ForceInstallAppsPolicy());
}

TEST_F(ManagedMachineTest, AFileCountsOnlyIfItIsWholeAndRootsAlone) {
  using Path = const base::FilePath&;
  const struct {
    const char* name;
    std::function<int(Path)> spoil;
  } kCases[] = {
      {"cut off", [](Path file) { return truncate(file.value().c_str(), 7); }},
      {"no dictionary",
       [](Path file) { return base::WriteFile(file, "<plist><array></array></plist>") ? 0 : -1; }},
      {"too large", [](Path file) { return truncate(file.value().c_str(), 5 << 20); }},
      {"a user's", [](Path file) { return chown(file.value().c_str(), 1234, 0); }},
      {"for the group", [](Path file) { return chmod(file.value().c_str(), 0664); }},
      {"for all", [](Path file) { return chmod(file.value().c_str(), 0646); }},
      {"in a user's directory",
       [](Path file) { return chown(file.DirName().value().c_str(), 1234, 0); }},
      {"in an open directory",
       [](Path file) { return chmod(file.DirName().value().c_str(), 01777); }},
      {"a pipe",
       [](Path file) {
         return unlink(file.value().c_str()) || mkfifo(file.value().c_str(), 0644);
       }},
      {"a link",
       [](Path file) {
         const std::string moved = file.value() + ".moved";
         return rename(file.value().c_str(), moved.c_str()) ||
                symlink(moved.c_str(), file.value().c_str());
       }},
      {"behind a link",
       [](Path file) {
         const std::string directory = file.DirName().value(), moved = directory + ".moved";
         return rename(directory.c_str(), moved.c_str()) ||
                symlink(moved.c_str(), directory.c_str());
       }},
  };
  CloudSettings settings;
  settings.set_download_preference("cloud");
  for (const auto& [name, spoil] : kCases) {
    for (const std::string& spoilt : {kPreferences, kCloud}) {
      ASSERT_TRUE(base::DeletePathRecursively(this->Path("Library")));
      PutPolicies(R"({"update_default": 0})");
      Put(kCloud, AsStored(settings));
      ASSERT_EQ(spoil(this->Path(spoilt)), 0) << name;
      base::scoped_refptr<PolicyService> policies;
      const std::string log = testing::StderrOf([&] { policies = Load(); });
      EXPECT_EQ(policies->GetAppUpdatePolicy("a").has_value(), spoilt != kPreferences) << name;
      EXPECT_EQ(policies->DownloadPreference().has_value(), spoilt != kCloud) << name;
      EXPECT_THAT(testing::LinesOf(log), ElementsAre(HasSubstr(spoilt))) << name;
    }
  }
}

TEST_F(ManagedMachineTest, TellsIfNotEverybodyCanReadItsPolicies) {
  constexpr struct {
    const char* preferences;
    mode_t folder, file;
    const char* log;
  } kCases[] = {{R"({"updatePolicies": {"update_default": 0}})", 0711, 0644, "^$"},
                {R"({"updatePolicies": {"update_default": 0}})", 0755, 0640, ":ERROR:"},
                {R"({"updatePolicies": {"update_default": 0}})", 0750, 0644, ":ERROR:"},
                {R"({"EnrollmentToken": "secret"})", 0755, 0600, "^$"}};
  for (const auto& [preferences, folder, file, log] : kCases) {
    PutPreferences(preferences);
    ASSERT_EQ(chmod(Path(kPreferences).DirName().value().c_str(), folder), 0);
    ASSERT_EQ(chmod(Path(kPreferences).value().c_str(), file), 0);
    EXPECT_THAT(testing::StderrOf([&] { Load(); }), testing::ContainsRegex(log)) << file;
  }
}

TEST_F(ManagedMachineTest, IsEnrolledByATokenThatTheCloudHasNotTurnedAway) {
  constexpr struct {
    const char* device_token;  // Null if there is no file with a device token.
    const char* preferences;
    bool enrolled;
  } kCases[] = {
      {nullptr, "{}", false},
      {nullptr, R"({"EnrollmentToken": "secret"})", true},
      {nullptr, R"({"CloudManagementEnrollmentToken": "secret"})", true},
      {"", R"({"EnrollmentToken": ""})", false},
      {"secret", "{}", true},
      {"invalid", R"({"EnrollmentToken": "secret"})", false},
  };
  for (const auto& [device_token, preferences, enrolled] : kCases) {
    if (device_token) Put(kToken, device_token);
    PutPreferences(preferences);
    EXPECT_EQ(IsDeviceCloudEnrolled(), enrolled) << preferences;
    Load();
  }
  EXPECT_THAT(Read(kInstalled + "updater_history.jsonl"), Not(HasSubstr("secret")));
}

// Runs in a child process, since a process can set the external constants only once.
TEST_CHILD(IsEnrolledWhenUnmanaged) {
  SetExternalConstantsForTests({.is_machine_managed = false});
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  return IsDeviceCloudEnrolled();
}

TEST_F(ManagedMachineTest, AMachineThatIsSaidToBeUnmanagedHasNoEnrolmentToken) {
  PutPreferences(R"({"EnrollmentToken": "secret"})");
  EXPECT_TRUE(IsDeviceCloudEnrolled());
  EXPECT_EQ(testing::Child("IsEnrolledWhenUnmanaged", {Path("").value()}).Wait(), 0);
}

// Replaces the enterprise companion. Appends the reason of each call to the file "reasons", and
// then acts as `behaviour` says.
class CompanionDouble {
 public:
  using Interface = enterprise_companion::EnterpriseCompanion;

  CompanionDouble(base::FilePath root, std::string behaviour)
      : root_(std::move(root)), behaviour_(std::move(behaviour)) {}

  void Run() {
    ferry::TypedFerryIpcServer<Interface> server(
        {.server_name = enterprise_companion::kServerName},
        base::BindRepeating([this](const ferry::PeerConnectionInfo&) {
          return ferry::Implementation<Interface>(this);
        }));
    base::RunLoop loop;
    server.SetDisconnectHandler(loop.QuitClosure());
    server.StartServer();
    // Exits after a while even without a call, since the caller may have timed out on a busy
    // machine.
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(FROM_HERE, loop.QuitClosure(),
                                                                    base::Seconds(100));
    loop.Run();
  }

  void On(Interface::FetchPolicies, int32_t reason, Interface::FetchPolicies::Callback reply) {
    std::ofstream(root_.Append("reasons").value(), std::ios::app) << reason << ";";
    if (behaviour_ == "dies") _exit(1);
    if (behaviour_ == "hangs") {
      unanswered_ = std::move(reply);
    } else if (behaviour_ == "fails") {
      std::move(reply).Run(7);
    } else {
      CloudSettings settings;
      settings.set_download_preference("new");
      std::move(reply).Run(base::WriteFile(root_.Append(kCloud), AsStored(settings)) ? 0 : 1);
    }
  }

 private:
  const base::FilePath root_;
  const std::string behaviour_;
  Interface::FetchPolicies::Callback unanswered_;
};

struct Threads {
  ScopedThreadPool pool{"test"};
  ferry::IpcSupportThread ipc;
  base::SingleThreadTaskExecutor main;
};

TEST_CHILD(Companion) {
  if (argv[1] == "never serves") return 0;
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  const Threads threads;
  CompanionDouble(base::FilePath(argv[0]), argv[1]).Run();
  return 0;
}

struct FetchCase {
  const char* behaviour;
  int result;
  const char* preference;
  const char* reasons;
};

class PolicyFetchTest : public ManagedMachineTest, public testing::WithParamInterface<FetchCase> {
 protected:
  void InstallCompanion(const std::string& behaviour) {
    const std::string name =
        "Library/Application Support/Tarvel/EnterpriseCompanion/EnterpriseCompanion";
    std::vector<std::string> words =
        testing::ChildCommandLine("Companion", {Path("").value(), behaviour});
    words.front() = base::GetExecutablePath().value();
    Put(name, "#!/bin/sh\nexec '" + base::JoinString(words, "' '") + "'\n");
    const int mode = behaviour == "is for all to write" ? 0777
                     : behaviour == "is no program"     ? 0644
                                                        : 0755;
    ASSERT_TRUE(base::SetPosixFilePermissions(Path(name), mode));
  }

  // Waits until this process has collected the exit status of the enterprise companion.
  static void WaitUntilNoChildIsLeft() {
    siginfo_t child;
    EXPECT_TRUE(testing::Eventually(
        [&] { return waitid(P_ALL, 0, &child, WEXITED | WNOHANG | WNOWAIT) != 0; }));
  }
};

INSTANTIATE_TEST_SUITE_P(, PolicyFetchTest,
                         testing::Values(FetchCase{"works", 0, "new", "18;"},
                                         FetchCase{"fails", 7, "old", "18;"},
                                         FetchCase{"dies", -2, "old", "18;"},
                                         FetchCase{"hangs", -3, "old", nullptr},
                                         FetchCase{"never serves", -3, "old", ""},
                                         FetchCase{"is not installed", -1, "old", ""},
                                         FetchCase{"is for all to write", -1, "old", ""},
                                         FetchCase{"is no program", -1, "old", ""},
                                         FetchCase{"is not needed", 0, "old", ""}));

TEST_P(PolicyFetchTest, TwoCallersShareOneFetchAndThePoliciesAreReadAgain) {
  const auto [behaviour, result, preference, reasons] = GetParam();
  SCOPED_TRACE(behaviour);
  CloudSettings settings;
  settings.set_download_preference("old");
  Put(kCloud, AsStored(settings));
  Put("reasons", "");
  if (std::string_view(behaviour) != "is not needed") Put(kToken, "token");
  if (std::string_view(behaviour) != "is not installed") InstallCompanion(behaviour);
  constants_.policy_fetch_timeout = base::Seconds(result == -3 ? 3 : 100);
  const Threads threads;
  const auto policies = Load();
  PutPolicies(R"({"update_default": 2})");

  base::RunLoop loop;
  std::vector<int> results;
  for (const int reason : {18, 21}) {
    policies->FetchPolicies(reason, base::BindOnce([&](int answer) {
                              EXPECT_EQ(policies->GetAppUpdatePolicy("a"), 2);
                              results.push_back(answer);
                              if (results.size() == 2) loop.Quit();
                            }));
  }
  loop.Run();
  EXPECT_THAT(results, ElementsAre(result, result));
  EXPECT_EQ(policies->DownloadPreference(), preference);
  if (reasons) {
    EXPECT_EQ(Read("reasons"), reasons);
  }

  const auto history = testing::LinesOf(Read(kInstalled + "updater_history.jsonl"));
  ASSERT_EQ(history.size(), 4u);
  const std::string error = R"("errors":[{"category":4,"code":)" + std::to_string(result);
  EXPECT_EQ(history.back().find(error) != error.npos, result != 0) << history.back();
  EXPECT_EQ(*Json(history[2]).Find("eventId"), *Json(history[3]).Find("eventId"));
  WaitUntilNoChildIsLeft();
}

}  // namespace
}  // namespace updater
