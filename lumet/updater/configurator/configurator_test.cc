#include <gtest/gtest.h>

#include "base/files/places.h"
#include "lumet/updater/testing/in_process_updater.h"

namespace updater {
namespace {

using update_client::UpdateServerType;

constexpr char kNotes[] = "com.example.notes";

class ConfiguratorTest : public testing::Test, public InProcessUpdater {};

TEST_F(ConfiguratorTest, ChoosesTheProofKeyByTheTypeOfServer) {
  constants.proof_keys = {{10, {}}, {11, {}}, {12, {}}, {13, {}}};
  Start();
  EXPECT_EQ(config->ServerProofKey(UpdateServerType::kDefault).version, 10);
  EXPECT_EQ(config->ServerProofKey(UpdateServerType::kDefaultLegacy).version, 11);
  EXPECT_EQ(config->ServerProofKey(UpdateServerType::kExtensionStore5).version, 13);
}

TEST_F(ConfiguratorTest, SendsTheBrowsersUserIdAlone) {
  Start();
  data().SetUserId(kNotes, "other");
  EXPECT_TRUE(config->RequestExtras().empty());
  data().SetUserId("com.tarvel.browser", "u1");
  EXPECT_EQ(config->RequestExtras(), (std::map<std::string, std::string>{{"user_id", "u1"}}));
}

TEST_F(ConfiguratorTest, LogsRequestsOnlyWithConsentAndStillLetsGoOfTheLock) {
  testing::HttpServer collector(testing::HttpAnswer{});
  constants.event_logging_url = GURL(collector.Url());
  constants.usage_stats_provider = {kNotes, "Notes"};
  Start();
  Register(kNotes, "1.0");
  Start();
  EXPECT_FALSE(config->TelemetryLoggerRef());

  constexpr auto kSupport = base::StandardDirectory::kApplicationSupport;
  Put((IsRoot() ? base::GetLocalDirectory(kSupport) : base::GetUserDirectory(kSupport))
          .Append("Notes/usage_stats_enabled"),
      "");
  Start();
  const base::scoped_refptr<TelemetryLogger> logger = config->TelemetryLoggerRef();
  ASSERT_TRUE(logger);
  Update(kNotes);
  Await([&](auto done) { logger->Flush(std::move(done)); });
  ASSERT_EQ(collector.requests().size(), 1u);
  EXPECT_NE(collector.requests()[0].body.find(server.url()), std::string::npos);

  Stop();
  EXPECT_TRUE(CreateGlobalPrefsInternal(scope()));
}

}  // namespace
}  // namespace updater
