/*
 * Checks which server addresses come out of a settings file, and that the defaults are usable. The
 * constants made from a path where no file was written serve as the baseline: the first test
 * compares each written plist with them, and the second checks their addresses and keys directly.
 */
#include <openssl/x509.h>

#include <memory>

#include "lumet/updater/settings/external_constants.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

using SettingsTest = testing::FileFixture;

TEST_F(SettingsTest, SendTestersOfTheBrowserToOtherServers) {
  const struct {
    const char* setting;
    // Expected in front of the host, or empty if the setting must change nothing. A slash would
    // end the host, so "evil.example/" would lead to another server.
    const char* prefix;
  } kCases[] = {
      {"<key>host-prefix</key><string>beta-</string>", "beta-"},
      {"<key>host-prefix</key><string>dev-</string>", "dev-"},
      {"<key>host-prefix</key><string>evil.example/</string>", ""},
      {"<key>host-prefix</key><true/>", ""},
      {"<key>manual-update-only</key><string>true</string>", ""},
      {"<key>host-prefix</key>", ""},
  };
  const ExternalConstants usual = MakeExternalConstants(Path("missing"));
  const auto with_prefix = [](const GURL& url, const char* prefix) {
    return GURL(std::string(url.spec()).insert(sizeof("https://") - 1, prefix));
  };
  for (const auto& [setting, prefix] : kCases) {
    SCOPED_TRACE(setting);
    Write("settings.plist", "<plist><dict>" + std::string(setting) + "</dict></plist>");
    const ExternalConstants constants = MakeExternalConstants(Path("settings.plist"));
    EXPECT_EQ(constants.update_server_urls[0], with_prefix(usual.update_server_urls[0], prefix));
    EXPECT_EQ(constants.ServerKindUrls(2)[0], with_prefix(usual.ServerKindUrls(2)[0], prefix));
    // The prefix must not reach this kind, nor the event logging address, which stays the
    // unprefixed update server.
    EXPECT_EQ(constants.ServerKindUrls(3), usual.ServerKindUrls(3));
    EXPECT_EQ(constants.event_logging_url, usual.update_server_urls[0]);
  }
}

// In a build for a real deployment, this test finds wrong addresses and keys in `kDeployment`.
TEST_F(SettingsTest, HaveSoundAddressesAndKeys) {
  const ExternalConstants constants = MakeExternalConstants(Path("missing"));
  EXPECT_TRUE(constants.update_server_urls[0].is_valid());
  for (int kind = 2; kind <= 7; ++kind) {
    // Stops the test here on a wrong size, since the next lines read element 0.
    ASSERT_EQ(constants.ServerKindUrls(kind).size(), 1u);
    EXPECT_TRUE(constants.ServerKindUrls(kind)[0].is_valid()) << kind;
    EXPECT_TRUE(constants.ServerKindUrls(kind)[0].SchemeIsCryptographic()) << kind;
  }
  for (const auto& [version, der] : constants.proof_keys) {
    // `d2i_PUBKEY` advances the pointer that it is given, so it needs a separate variable.
    const unsigned char* bytes = der.data();
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        d2i_PUBKEY(nullptr, &bytes, static_cast<long>(der.size())), &EVP_PKEY_free);
    ASSERT_TRUE(key) << version;
    EXPECT_EQ(EVP_PKEY_id(key.get()), EVP_PKEY_EC);
    EXPECT_EQ(EVP_PKEY_bits(key.get()), 256);
    EXPECT_GT(version, 0);
  }
}

TEST(SettingsDeathTest, KnowNoOtherServers) {
  // 1 and 8 lie just outside the kinds 2 to 7.
  EXPECT_DEATH(ExternalConstants().ServerKindUrls(1), "");
  EXPECT_DEATH(ExternalConstants().ServerKindUrls(8), "");
}

}  // namespace
}  // namespace updater
