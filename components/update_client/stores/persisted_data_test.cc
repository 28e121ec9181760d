/*
 * Tests the stored data through real preferences and a fake activity service. The fixture hands
 * out its preferences through a callback that reads `service_` anew, so a test can take them away
 * and give them back while `data_` lives. The tests cover the values in a ping, the exact stored
 * JSON, the rules of a roll call, values of the wrong type, and callbacks that are pending when
 * the preferences or the object go away.
 */
#include "components/update_client/stores/persisted_data.h"

#include <gmock/gmock.h>

#include "base/values/json_writer.h"
#include "components/update_client/protocol/request_builder.h"
#include "components/update_client/testing/engine_fixture.h"
#include "components/update_client/testing/fake_activity.h"

namespace update_client {
namespace {

using base::Version;

class PersistedDataTest : public EngineFixture {
 protected:
  PersistedDataTest() {
    const auto registry = base::MakeRefCounted<prefs::PrefRegistry>();
    // Registration comes first because the constructor of UpdateClientPersistedData checks for it.
    RegisterPersistedDataPrefs(*registry);
    service_ = std::make_unique<prefs::PrefService>(
        base::MakeRefCounted<prefs::JsonPrefStore>(Path("prefs.json")), registry);
    data_ = std::make_unique<UpdateClientPersistedData>(
        base::BindRepeating([this] { return service_.get(); }),
        std::make_unique<FakeActivity>(active_));
  }

  // Waits for completion, since the dates are written when the activity service answers.
  void RollCall(const std::vector<std::string>& ids, int day) {
    base::TestFuture<> done;
    data_->SetDateLastData(ids, day, done.GetCallback());
    done.Wait();
  }

  // `data_` is declared last so that it is destroyed first, while the set and the preferences that
  // it was built on still exist.
  std::set<std::string> active_;
  std::unique_ptr<prefs::PrefService> service_;
  std::unique_ptr<UpdateClientPersistedData> data_;
};

TEST_F(PersistedDataTest, GivesAPingCountsOfDaysUntilThereAreDates) {
  // Nothing is stored yet, so the ping falls back on the day counts 3 and 4 of the fake activity
  // service.
  const ProtocolPing first = MakeProtocolPing("notes", *data_, /*send_active=*/true);
  EXPECT_EQ(first.days_since_last_active, 3);
  EXPECT_EQ(first.days_since_last_roll_call, 4);
  EXPECT_FALSE(first.date_last_active || first.date_last_roll_call);

  RollCall({"notes"}, 7000);
  // No application is active, so the roll call left this date unset. A day other than 7000 shows
  // that the two dates aren't mixed up.
  data_->SetDateLastActive("notes", 6999);
  const ProtocolPing later = MakeProtocolPing("notes", *data_, /*send_active=*/true);
  EXPECT_EQ(later.date_last_active, 6999);
  EXPECT_EQ(later.date_last_roll_call, 7000);
  EXPECT_EQ(later.ping_freshness, data_->GetPingFreshness("notes"));

  const ProtocolPing unused = MakeProtocolPing("notes", *data_, /*send_active=*/false);
  EXPECT_FALSE(unused.date_last_active || unused.days_since_last_active);
}

TEST_F(PersistedDataTest, KeepsEachValueUnderItsKey) {
  const std::string id = "com.Example.Notes";
  data_->SetDateLastRollCall(id, 1);
  // The first setter created the record, which brought the placeholder install date with it.
  EXPECT_EQ(data_->GetInstallDate(id), kDateFirstTime);
  data_->SetDateLastActive(id, 2);
  data_->SetInstallDate(id, 3);
  data_->SetInstallId(id, "i");
  data_->SetCohort(id, "c");
  data_->SetCohortHint(id, "h");
  data_->SetCohortName(id, "n");
  data_->SetProductVersion(id, Version("2.0"));
  // As text, "1.10" would sort before "1.3". Keeping 1.10 shows a comparison by numbers, and 1.2
  // shows that a lower version is ignored.
  for (const char* version : {"1.3", "1.10", "1.2"})
    data_->SetMaxPreviousProductVersion(id, Version(version));
  data_->SetFingerprint(id, "f");
  data_->SetUserId(id, "u");
  data_->SetLastUpdateCheckError({ErrorCategory::kUpdateCheck, 503, 7});

  // Fixes the names of the keys, which must stay the same for data that is already on disk to be
  // found.
  EXPECT_EQ(base::WriteJson(service_->GetDict("updateclientdata")),
            R"({"apps":{"com.example.notes":{"cohort":"c","cohorthint":"h","cohortname":"n",)"
            R"("dla":2,"dlrc":1,"fp":"f","iid":"i","installdate":3,"max_pv":"1.10","pv":"2.0",)"
            R"("uid":"u"}}})");
  EXPECT_EQ(service_->GetInteger("updateclientlastupdatecheckerror"), 503);
  EXPECT_EQ(service_->GetInteger("updateclientlastupdatecheckerrorcategory"), 5);
  EXPECT_EQ(service_->GetInteger("updateclientlastupdatecheckerrorextracode1"), 7);

  // Another spelling of the same id must reach the same record. The values are different letters,
  // so a getter that reads the wrong key changes the joined text.
  const std::string same = "COM.example.notes";
  EXPECT_EQ(data_->GetCohort(same) + data_->GetCohortHint(same) + data_->GetCohortName(same) +
                data_->GetFingerprint(same) + data_->GetInstallId(same) + data_->GetUserId(same),
            "chnfiu");
  EXPECT_EQ(data_->GetProductVersion(same), Version("2.0"));
  // The counts are those of the fake, unaffected by the stored dates 2 and 1.
  EXPECT_EQ(data_->GetDaysSinceLastActive(same), 3);
  EXPECT_EQ(data_->GetDaysSinceLastRollCall(same), 4);
}

TEST_F(PersistedDataTest, RollCallDatesAllAndMarksTheActive) {
  using Dict = base::Value::Dict;
  // Written directly, because the setters would add an install date to a new record. "undated" has
  // had no roll call, while "old" has had one.
  service_->Set(
      "updateclientdata",
      Dict().Set("apps", Dict().Set("undated", Dict()).Set("old", Dict().Set("dlrc", 1))));
  data_->SetInstallId("Used", "first");
  data_->SetInstallId("idle", "second");
  active_ = {"Used"};
  // A negative day must change nothing and must leave the active bit of "Used" set for the next
  // roll call.
  RollCall({"Used"}, -1);
  EXPECT_EQ(data_->GetDateLastRollCall("used"), kDateUnknown);
  EXPECT_EQ(data_->GetPingFreshness("used"), "");

  RollCall({"Used", "idle", "new", "undated", "old"}, 5000);
  const std::string freshness = data_->GetPingFreshness("used");
  EXPECT_THAT(freshness, ::testing::MatchesRegex(R"(\{[-0-9a-f]{36}\})"));
  // The previous roll call cleared the active bit, so this one moves the roll call date to 5001
  // while the active date stays at 5000.
  RollCall({"Used"}, 5001);

  EXPECT_NE(data_->GetPingFreshness("used"), freshness);
  EXPECT_EQ(data_->GetDateLastRollCall("used"), 5001);
  EXPECT_EQ(data_->GetInstallDate("used"), 5000);
  EXPECT_EQ(data_->GetDateLastActive("used"), 5000);
  EXPECT_EQ(data_->GetInstallId("used"), "");
  EXPECT_EQ(data_->GetDateLastActive("idle"), kDateUnknown);
  EXPECT_EQ(data_->GetInstallId("idle"), "second");
  EXPECT_EQ(data_->GetInstallDate("new"), 5000);
  EXPECT_EQ(data_->GetInstallDate("undated"), 5000);
  // "old" had a roll call before 5000, so that day can't be its install date and it remains
  // unknown.
  EXPECT_EQ(data_->GetInstallDate("old"), kDateUnknown);
}

TEST_F(PersistedDataTest, ReadsValuesOfTheWrongTypeAsMissing) {
  using Dict = base::Value::Dict;
  // "a" has a date stored as text and a version stored as a number; "b" isn't a dictionary at all.
  service_->Set(
      "updateclientdata",
      Dict().Set("apps", Dict().Set("a", Dict().Set("dlrc", "5").Set("pv", 2)).Set("b", 1)));
  EXPECT_EQ(data_->GetDateLastRollCall("a"), kDateUnknown);
  EXPECT_FALSE(data_->GetProductVersion("a").IsValid());
  // The setter replaces the unusable entry with a proper record.
  data_->SetCohort("b", "c");
  EXPECT_EQ(data_->GetCohort("b"), "c");
}

TEST_F(PersistedDataTest, OutlivesItsPreferencesAndIsOutlivedByItsQuestions) {
  base::TestFuture<> completed, dropped;
  data_->SetDateLastData({"a"}, 1, completed.GetCallback());
  // Takes the preferences away before the activity service answers. The completion must still
  // arrive, though nothing can be written.
  auto service = std::move(service_);
  completed.Wait();
  data_->SetCohort("a", "c");
  EXPECT_EQ(data_->GetCohort("a"), "");
  EXPECT_TRUE(data_->GetThrottleUpdatesUntil().is_null());

  service_ = std::move(service);
  data_->SetDateLastData({"a"}, 1, dropped.GetCallback());
  // Destroys the object while the answer is pending, so neither the write nor the callback may
  // happen.
  data_.reset();
  base::TaskEnvironment::Flush();
  EXPECT_FALSE(dropped.IsReady());
  // Confirms that the first roll call, the cohort set without preferences and the dropped roll
  // call all left no data.
  EXPECT_TRUE(service_->GetDict("updateclientdata").empty());
}

}  // namespace
}  // namespace update_client
