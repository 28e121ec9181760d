/*
 * Turns the compiled-in strings of `kDeployment` into settings with parsed addresses and binary
 * keys. `GetExternalConstants` builds them once per process, using the user's browser settings,
 * unless a test has supplied its own. Malformed keys or hashes end the process.
 */
#include "lumet/updater/settings/external_constants.h"

#include <string>
#include <string_view>

#include "base/core/check.h"
#include "base/files/places.h"
#include "base/strings/string_number_conversions.h"
#include "lumet/updater/settings/deployment.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

constexpr int kFirstServerKind = 2;

const ExternalConstants* g_constants_for_tests = nullptr;

KeyHash ParseHash(const char* digits) {
  KeyHash hash;
  CHECK(base::HexStringToSpan(digits, hash));
  return hash;
}

// Returns the prefix for the names of the browser's update servers. It is empty unless this user
// tests new versions of the browser.
std::string ReadHostPrefix(const base::FilePath& browser_settings) {
  const base::Value::Dict settings = platform::ReadPropertyListFile(browser_settings);
  const std::string* const prefix = settings.FindString("host-prefix");
  // Only these two exact values pass, so the file can't put other text into a server's name.
  return prefix && (*prefix == "dev-" || *prefix == "beta-") ? *prefix : "";
}

// Inserts the prefix after the 8 characters of the scheme: with "beta-", the host "update" becomes
// "beta-update".
GURL WithHostPrefix(std::string url, const std::string& prefix) {
  constexpr std::string_view kScheme = "https://";
  CHECK(url.starts_with(kScheme));
  return GURL(url.insert(kScheme.size(), prefix));
}

}  // namespace

const std::vector<GURL>& ExternalConstants::ServerKindUrls(int kind) const {
  // Kind 2 gives index 0, and kind 7 gives 5. A smaller kind turns into a huge unsigned number, so
  // one comparison covers both ends.
  const size_t index = static_cast<size_t>(kind - kFirstServerKind);
  CHECK(index < server_kind_urls.size());
  return server_kind_urls[index];
}

ExternalConstants MakeExternalConstants(const base::FilePath& browser_settings) {
  const std::string prefix = ReadHostPrefix(browser_settings);
  ExternalConstants constants;
  constants.update_server_urls = {WithHostPrefix(kDeployment.update_url, prefix)};
  constants.server_kind_urls[0] = {WithHostPrefix(kDeployment.browser_update_url, prefix)};
  // Slot 0 belongs to the browser, hence `i + 1`. The prefix isn't applied to these addresses or
  // to the one for event logging.
  for (size_t i = 0; i < kDeployment.extension_update_urls.size(); ++i)
    constants.server_kind_urls[i + 1] = {GURL(kDeployment.extension_update_urls[i])};
  constants.event_logging_url = GURL(kDeployment.update_url);
  for (const auto& [version, digits] : kDeployment.proof_keys) {
    ProofKey key = {.version = version};
    CHECK(base::HexStringToBytes(digits, &key.der));
    constants.proof_keys.push_back(std::move(key));
  }
  for (const char* hash : kDeployment.publisher_key_hashes)
    constants.publisher_key_hashes.push_back(ParseHash(hash));
  constants.test_publisher_key_hash = ParseHash(kDeployment.test_publisher_key_hash);
  return constants;
}

const ExternalConstants& GetExternalConstants() {
  if (g_constants_for_tests) return *g_constants_for_tests;
  // Initialised once, even with several threads, and never destroyed, so references stay valid
  // until the process ends.
  static const ExternalConstants& constants = *new ExternalConstants(MakeExternalConstants(
      base::GetHomeDir().Append("Library/Preferences/com.tarvel.Verdanix.plist")));
  return constants;
}

void SetExternalConstantsForTests(ExternalConstants constants) {
  g_constants_for_tests = new ExternalConstants(std::move(constants));
}

}  // namespace updater
