// Tests update checks and pings: what the update client sends, and what it does with the responses.

#include "lumet/updater/engine_tests/update_fixture.h"

namespace update_client {
namespace {

using ::testing::ElementsAre;
using ::testing::Fault;
using ::testing::HasSubstr;
using Error = UpdateClientError;
using Type = UpdateServerType;

class CheckTest : public UpdateFixture {
 protected:
  // The test server uses HTTPS. Over HTTP, the update client would ignore its requests for a pause.
  CheckTest() : UpdateFixture({.https = true}) {
    server_.Publish(kNotes, {});
    server_.Publish(kMail, {});
  }

  int LastCheckError() {
    return config_->PrefStore()->GetInteger("updateclientlastupdatecheckerror");
  }
  Error SendPing(const ZnxComponent& record, const PingParams& params) {
    base::TestFuture<Error> result;
    client_->SendPing(record, params, result.GetCallback());
    return result.Get();
  }
};

TEST_F(CheckTest, TellsAllAboutAnApplicationAndRemembersTheAnswer) {
  ZnxComponent& record = records_[kNotes];
  record.ap = "beta";
  record.brand = "BRND";
  record.install_data_index = "verbose";
  record.installer_attributes = {{"ring", "2"}};
  record.installed_by = "admin";
  record.release_channel = "stable";
  record.target_version_prefix = "1.";
  record.rollback_allowed = true;
  records_[kMail].lang = "sv";
  records_[kMail].disabled_reasons = {5};
  data().SetInstallId(kNotes, "first");
  data().SetInstallId(kMail, "second");
  config_->active_ids = {kNotes};
  server_.Publish(kNotes, {.cohorts = {{"cohort", "c"}, {"cohortname", "n"}, {"cohorthint", "h"}}});

  EXPECT_EQ(Update({kNotes, kMail}, Type::kDefault, /*is_foreground=*/true), Error::kNone);
  EXPECT_EQ(base::WriteJson(AppOf(server_.checks()[0])),
            R"({"ap":"beta","appid":"com.example.Notes","brand":"BRND",)"
            R"("data":[{"index":"verbose","name":"install"}],"enabled":true,"iid":"first",)"
            R"("installdate":-1,"installedby":"admin","installsource":"ondemand","lang":"fi",)"
            R"("ping":{"a":3,"r":4},"release_channel":"stable","ring":"2",)"
            R"("updatecheck":{"rollback_allowed":true,"targetversionprefix":"1."},)"
            R"("version":"1.0"})");
  const base::Value::Dict other = AppOf(server_.checks()[0], 1);
  EXPECT_FALSE(other.contains("iid"));
  EXPECT_EQ(Json(other.Find("lang")) + Json(other.Find("disabled")), R"("sv"[{"reason":5}])");
  EXPECT_EQ(Json(server_.checks()[0].Find("updaterversion")), R"("9.8")");
  EXPECT_EQ(Json(server_.checks()[0].Find("domainjoined")), "false");
  EXPECT_EQ(Json(server_.checks()[0].Find("user_id")), R"("u")");
  EXPECT_EQ(server_.checks()[0].FindBool("ismachine"), false);
  EXPECT_EQ(server_.http().requests()[0].header("x-quor-update-interactivity"), "fg");
  EXPECT_EQ(data().GetDateLastActive(kNotes), 7000);
  EXPECT_EQ(data().GetDateLastActive(kMail), kDateUnknown);

  EXPECT_EQ(Update({kNotes}), Error::kNone);
  EXPECT_EQ(server_.http().requests()[1].header("x-quor-update-interactivity"), "bg");
  const base::Value::Dict app = AppOf(server_.checks()[1]);
  EXPECT_EQ(Json(app.Find("cohort")) + Json(app.Find("cohortname")) + Json(app.Find("cohorthint")),
            R"("c""n""h")");
  EXPECT_EQ(Json(app.FindByDottedPath("ping.rd")), "7000");
  EXPECT_EQ(app.FindInt("installdate"), 7000);
  EXPECT_FALSE(app.contains("installsource"));
}

TEST_F(CheckTest, TellsTheUpdatersStateInChecksOnly) {
  config_->updater_state = base::BindRepeating([](bool is_machine) {
    return std::map<std::string, std::string>{{"name", is_machine ? "machine's" : "user's"}};
  });
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  EXPECT_EQ(UpdateNotes(), CategorizedError());
  EXPECT_EQ(Json(server_.checks().at(0).FindByDottedPath("updaters.name")), R"("user's")");
  EXPECT_FALSE(server_.pings().at(0).contains("updaters"));
}

TEST_F(CheckTest, ServerTypeChoosesAddressLayoutAndKey) {
  records_[kNotes].ap = "beta";
  records_[kNotes].server_type = Type::kDefaultLegacy;
  const struct {
    Names ids;
    Type type;
    const char* query;
    const char* protocol;
    bool has_ap;
  } kCases[] = {{{kNotes, kMail}, Type::kDefault, "cup2key=100:", "4.0", true},
                {{kNotes}, Type::kDefault, "cup2key=101:", "3.1", false},
                {{kNotes, kMail}, Type::kDefaultLegacy, "cup2key=101:", "3.1", false},
                {{kNotes}, Type::kExtensionStore1, "type=3&cup2key=103:", "3.1", true}};
  for (const auto& [ids, type, query, protocol, has_ap] : kCases) {
    EXPECT_EQ(Update(ids, type), Error::kNone) << query;
    EXPECT_THAT(server_.http().requests().back().query(), ::testing::StartsWith(query));
    EXPECT_EQ(*server_.checks().back().FindString("protocol"), protocol) << query;
    EXPECT_EQ(AppOf(server_.checks().back()).contains("ap"), has_ap) << query;
  }
}

TEST_F(CheckTest, EachStatusFailsOnlyItsApplication) {
  const std::pair<const char*, int> kCases[] = {
      {"error-unknownApplication", -10006},  {"restricted", -10007},
      {"error-invalidAppId", -10008},        {"error-osnotsupported", -10009},
      {"error-hwnotsupported", -10010},      {"error-hash", -10011},
      {"error-unsupportedprotocol", -10012}, {"error-internal", -10013},
      {"error-inexpressible", -10015},       {"OK", -10016}};
  for (const auto& [status, code] : kCases) {
    server_.Publish(kNotes, {.status = status});
    EXPECT_EQ(Update({kNotes, kMail}), Error::kNone);
    EXPECT_EQ(Last(kNotes).error(), (CategorizedError{ErrorCategory::kUpdateCheck, code}));
    EXPECT_EQ(Last(kMail).state, ComponentStatus::kUpToDate);
  }
  server_.ReplaceNextAnswer({.body = R"()]}'{"response": {"protocol": "4.0"}})"});
  EXPECT_EQ(Update({kNotes}), Error::kNone);
  EXPECT_EQ(Last(kNotes).error(), Categorize(ProtocolError::kApplicationNotInResponse));
  EXPECT_TRUE(server_.pings().empty());
}

TEST_F(CheckTest, AFailedCheckFailsAllAndIsRemembered) {
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  server_.SpoilNextAnswer(Fault::kWrongProof);
  server_.SpoilNextAnswer(Fault::kServerError);
  server_.ReplaceNextAnswer({.body = "no answer"});
  for (const int code : {-10000, 500, -10003}) {
    EXPECT_EQ(Update({kNotes, kMail}), Error::kUpdateCheckError);
    for (const char* id : {kNotes, kMail})
      EXPECT_EQ(Last(id).error(), (CategorizedError{ErrorCategory::kUpdateCheck, code}));
    EXPECT_EQ(LastCheckError(), code);
  }
  EXPECT_TRUE(server_.downloads().empty());
  EXPECT_EQ(data().GetDateLastRollCall(kMail), kDateUnknown);

  for (const std::optional<int> day : {std::optional<int>(), std::optional(7001)}) {
    server_.SpoilNextAnswer(Fault::kServerError);
    EXPECT_EQ(Update({kMail}), Error::kUpdateCheckError);
    server_.SetDayNumber(day);
    EXPECT_EQ(Update({kMail}), Error::kNone);
    EXPECT_EQ(LastCheckError(), 0);
    EXPECT_EQ(data().GetDateLastRollCall(kMail), day.value_or(kDateUnknown));
  }
}

TEST_F(CheckTest, TriesTheNextAddressUnlessToldToWait) {
  config_->urls = {GURL(::testing::kUnreachableUrl), GURL(server_.url()), GURL(server_.url())};
  server_.SpoilNextAnswer(Fault::kServerError);
  EXPECT_EQ(Update({kNotes}), Error::kNone);
  ASSERT_EQ(server_.checks().size(), 2u);
  EXPECT_NE(Json(server_.checks()[0].Find("requestid")),
            Json(server_.checks()[1].Find("requestid")));

  server_.ReplaceNextAnswer({.status = 503, .headers = {{"X-Retry-After", "600"}}});
  const base::Time before = base::Time::Now();
  EXPECT_EQ(Update({kNotes}), Error::kUpdateCheckError);
  EXPECT_EQ(server_.checks().size(), 3u);
  EXPECT_GE(data().GetThrottleUpdatesUntil(), before + base::Seconds(600));
  EXPECT_LE(data().GetThrottleUpdatesUntil(), base::Time::Now() + base::Seconds(600));
}

TEST_F(CheckTest, APauseHoldsBackOnlyBackgroundRequests) {
  const base::Time now = base::Time::Now();
  const std::pair<base::TimeDelta, Error> kCases[] = {{base::Hours(23), Error::kRetryLater},
                                                      {base::Hours(25), Error::kNone},
                                                      {base::Hours(-1), Error::kNone}};
  for (const auto& [pause, result] : kCases) {
    data().SetThrottleUpdatesUntil(now + pause);
    EXPECT_EQ(Update({kNotes}), result) << pause;
    EXPECT_EQ(Update({kNotes}, Type::kDefault, /*is_foreground=*/true), Error::kNone);
    EXPECT_EQ(data().GetThrottleUpdatesUntil(), now + pause);
  }
  server_.ReplaceNextAnswer({.status = 503, .headers = {{"X-Retry-After", "0"}}});
  Update({kNotes});
  EXPECT_TRUE(data().GetThrottleUpdatesUntil().is_null());
}

TEST_F(CheckTest, SaysNothingInTheClearAboutAnApplicationThatForbidsIt) {
  ::testing::UpdateServer plain({}, server_.proof_key());
  plain.Publish(kMail, {});
  config_->urls = {GURL(plain.url())};
  records_[kNotes].requires_network_encryption = true;

  EXPECT_EQ(Update({kNotes}), Error::kUpdateCheckError);
  EXPECT_EQ(Last(kNotes).error(), Categorize(ProtocolError::kMissingUrls));
  EXPECT_EQ(Update({kNotes, kMail}), Error::kNone);
  config_->urls.emplace_back(server_.url());
  EXPECT_EQ(SendPing(records_[kNotes], {.event_type = 4}), Error::kNone);

  EXPECT_EQ(server_.pings().size(), 1u);
  const std::vector<::testing::HttpRequest> requests = plain.http().requests();
  ASSERT_EQ(requests.size(), 1u);
  EXPECT_THAT(requests[0].body, ::testing::Not(HasSubstr(kNotes)));
  EXPECT_EQ(requests[0].header("x-quor-update-appid"), kMail);
}

TEST_F(CheckTest, ACheckAloneInstallsNothing) {
  server_.Publish(kNotes, "2.0", PackageOf("2.0"));
  base::TestFuture<Error> result;
  client_->CheckForUpdate(kNotes, Records(), Recorder(), /*is_foreground=*/false, Type::kDefault,
                          result.GetCallback());
  EXPECT_EQ(result.Get(), Error::kNone);
  EXPECT_THAT(States(kNotes), ElementsAre(ComponentStatus::kChecking, ComponentStatus::kCanUpdate));
  EXPECT_EQ(Last(kNotes).next_version, base::Version("2.0"));
  EXPECT_TRUE(server_.downloads().empty());
  EXPECT_EQ(Json(AppOf(server_.pings().at(0)).Find("events")),
            R"([{"errorcat":4,"errorcode":4,"eventresult":0,"eventtype":3,)"
            R"("nextversion":"2.0","previousversion":"1.0"}])");
}

TEST_F(CheckTest, APingGoesWhereItsRecordSays) {
  ZnxComponent& record = records_[kNotes];
  data().SetInstallId(kNotes, "only for installs");
  EXPECT_EQ(SendPing(record, {4, 1, ErrorCategory::kInstall, 5, 6, "command"}), Error::kNone);
  EXPECT_EQ(server_.http().requests().at(0).query(), "");
  EXPECT_FALSE(AppOf(server_.pings().at(0)).contains("iid"));
  EXPECT_EQ(Json(AppOf(server_.pings().at(0)).Find("events")),
            R"([{"appcommandid":"command","errorcode":5,"eventresult":1,"eventtype":4,)"
            R"("extracode1":6,"previousversion":"1.0"}])");

  record.server_type = Type::kDefaultLegacy;
  EXPECT_EQ(SendPing(record, {}), Error::kNone);
  record.server_type = Type::kBrowser;
  server_.SpoilNextAnswer(Fault::kServerError);
  EXPECT_EQ(SendPing(record, {}), Error::kNone);
  EXPECT_EQ(server_.http().requests().at(1).query(), "type=2");
  EXPECT_EQ(Json(AppOf(server_.pings().at(1)).Find("event")),
            R"([{"eventresult":0,"eventtype":0,"previousversion":"1.0"}])");

  EXPECT_EQ(SendPing(ZnxComponent(), {}), Error::kInvalidArgument);
  EXPECT_EQ(server_.pings().size(), 2u);
}

}  // namespace
}  // namespace update_client
