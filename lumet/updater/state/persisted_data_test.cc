#include "lumet/updater/state/persisted_data.h"

#include <gtest/gtest.h>

#include "base/values/json_writer.h"
#include "lumet/updater/state/prefs.h"
#include "lumet/updater/testing/test_machine.h"

namespace updater {
namespace {

using base::FilePath;

class PersistedDataTest : public testing::Test, public TestMachine {
 protected:
  void Open(std::string_view file = "{}") {
    Put(InstallPath("prefs.json"), file);
    prefs_ = CreateGlobalPrefsInternal(scope());
    data_ = base::MakeRefCounted<PersistedData>(scope(), prefs_->GetPrefService(), nullptr);
  }
  std::string Apps() {
    return *base::WriteJson(*prefs_->GetPrefService()->GetDict("updateclientdata").Find("apps"));
  }

  base::scoped_refptr<GlobalPrefs> prefs_;
  base::scoped_refptr<PersistedData> data_;
};

TEST_F(PersistedDataTest, StoresARegistrationAndThenOnlyWhatIsNew) {
  Open();
  data_->RegisterApp({"Com.Example.Notes", "AAAA", FilePath("/bp"), "beta", "1.2.3",
                      FilePath("/ecp"), "user", FilePath("/app"), "apk", FilePath("/vp"), "vk",
                      "install", "en", 0, 11, 12, "c", "name", "hint"});
  RegistrationRequest again;
  again.app_id = "COM.EXAMPLE.NOTES";
  again.version = "1.2.4";
  again.brand_code = "BBBB";
  again.lang = again.cohort = again.install_id = "";
  data_->RegisterApp(again);

  EXPECT_EQ(Apps(),
            R"({"com.example.notes":{"ap":"beta","ap_key":"apk","ap_path":"/app","bc":"AAAA",)"
            R"("bp":"/bp","cohort":"c","cohorthint":"hint","cohortname":"name","dla":0,"dlrc":11,)"
            R"("ecp":"/ecp","iid":"install","installdate":12,"lang":"en","pv":"1.2.4",)"
            R"("pv_key":"vk","pv_path":"/vp","uid":"user"}})");
  EXPECT_EQ(data_->GetAppIds(), std::vector<std::string>{"com.example.notes"});
  EXPECT_TRUE(data_->RemoveApp("com.example.NOTES"));
  EXPECT_FALSE(data_->RemoveApp("com.example.NOTES"));
  EXPECT_EQ(Apps(), "{}");
}

// The old copy of the application may still be on the disk. The updater would go on reading the old
// copy's version, and would never offer an update again.
TEST_F(PersistedDataTest, ForgetsPropertyListsInTheFolderThatAnApplicationHasLeft) {
  const struct {
    const char* registered;
    const char* expected;
  } kCases[] = {{"/new", ""}, {"/old/", "/old/info"}, {"", "/old/info"}};
  Open();
  for (const auto& [registered, expected] : kCases) {
    data_->RegisterApp({.app_id = "a",
                        .brand_path = FilePath("/etc/brand"),
                        .existence_checker_path = FilePath("/old"),
                        .ap_path = FilePath("/old/info"),
                        .version_path = FilePath("/old/info")});
    data_->RegisterApp({.app_id = "a", .existence_checker_path = FilePath(registered)});
    EXPECT_EQ(data_->GetProductVersionPath("a"), FilePath(expected)) << registered;
    EXPECT_EQ(data_->GetAPPath("a"), FilePath(expected)) << registered;
    EXPECT_EQ(data_->GetBrandPath("a"), FilePath("/etc/brand")) << registered;
  }
}

TEST_F(PersistedDataTest, IgnoresTextsThatWouldMakeEveryUpdateCheckLarge) {
  const std::string text(1024, '1'), too_long(1025, '1');
  std::string long_version = "1";
  while (long_version.size() <= 1024) long_version += ".1";
  Open();
  data_->RegisterApp({.app_id = "a", .version = "1.0", .lang = text});
  const std::string apps = Apps();
  EXPECT_EQ(data_->GetLang("a"), text);
  data_->RegisterApp({.app_id = "a",
                      .brand_code = too_long,
                      .ap = too_long,
                      .version = long_version,
                      .user_id = too_long,
                      .ap_key = too_long,
                      .version_key = too_long,
                      .install_id = too_long,
                      .lang = too_long,
                      .cohort = too_long,
                      .cohort_name = too_long,
                      .cohort_hint = too_long});
  EXPECT_EQ(Apps(), apps);
}

TEST_F(PersistedDataTest, DoesNotListARecordWithoutAVersion) {
  Open();
  RegistrationRequest request;
  request.app_id = "a";
  request.version = "one";
  request.ap = "beta";
  data_->RegisterApp(request);
  EXPECT_EQ(Apps(), R"({"a":{"ap":"beta","dla":-1,"dlrc":-1}})");
  EXPECT_TRUE(data_->HasApp("A"));
  EXPECT_TRUE(data_->GetAppIds().empty());
}

TEST_F(PersistedDataTest, TakesValuesOfOtherTypesForMissingAndTellsTheHistoryTheRest) {
  Open(R"({"eula_required":true,"last_checked":"5","last_started":6,
           "remote_logging_cookie":{"value":"v","expiration":7},
           "updateclientdata":{"apps":{"a":{"pv":1},"b":3,"c":{"pv":"2.0","bc":"X","ap":4}}}})");
  EXPECT_EQ(data_->GetAppIds(), std::vector<std::string>{"c"});
  EXPECT_EQ(data_->GetAP("c"), "");
  EXPECT_EQ(data_->GetRemoteLoggingCookie(), std::nullopt);

  const auto records = History("PERSISTED_DATA", "INSTANT");
  ASSERT_EQ(records.size(), 1u);
  EXPECT_EQ(base::WriteJson(*records[0].Find("registeredApps")),
            R"([{"appId":"c","brandCode":"X","cohort":"","version":"2.0"}])");
  EXPECT_EQ(records[0].FindBool("eulaRequired"), true);
  EXPECT_EQ(*records[0].FindString("lastChecked"), "5");
  EXPECT_EQ(*records[0].FindString("lastStarted"), "0");
}

}  // namespace
}  // namespace updater
