#ifndef LUMET_UPDATER_SETTINGS_EXTERNAL_CONSTANTS_H_
#define LUMET_UPDATER_SETTINGS_EXTERNAL_CONSTANTS_H_

#include <array>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"
#include "base/values/values.h"
#include "components/update_client/model/keys.h"
#include "url/gurl.h"

namespace updater {

using update_client::KeyHash;
using update_client::ProofKey;

// What the updater doesn't find out by itself: where its servers are, whose signatures count, and
// how long it waits for what. Addresses and keys come from lumet/updater/settings/deployment.h.
struct ExternalConstants {
  // Where updates of the given kind of server are asked for, in the order in which the addresses
  // are tried: 2 is the browser's, 3 to 7 are those for extensions of the maker's own brand,
  // Brenvo, Drimble, Kestrim and Galvern. Other kinds end the process.
  const std::vector<GURL>& ServerKindUrls(int kind) const;

  std::vector<GURL> update_server_urls;
  std::array<std::vector<GURL>, 6> server_kind_urls;  // From kind 2 on.
  GURL event_logging_url;

  // Only tests set these: certificates that take the place of the machine's authorities, and one
  // time for all the limits on connections.
  std::string tls_authority_pem;
  std::optional<base::TimeDelta> network_timeout;

  bool request_signing_enabled = true;
  std::vector<ProofKey> proof_keys;

  // 1 accepts packages signed by a publisher or with the test key, 2 only those of a publisher.
  int package_verifier_format = 2;
  std::vector<KeyHash> publisher_key_hashes;
  KeyHash test_publisher_key_hash = {};
  std::optional<KeyHash> required_key_hash;  // Whose signature every package needs besides.

  base::TimeDelta startup_delay = base::Seconds(1);
  base::TimeDelta server_task_completion_delay = base::Seconds(10);
  base::TimeDelta server_idle_timeout = base::Seconds(300);
  base::TimeDelta connection_timeout = base::Minutes(3);  // No client waits longer for a server.
  base::TimeDelta install_server_connection_timeout = base::Minutes(2);
  base::TimeDelta policy_fetch_timeout = base::Seconds(30);
  base::TimeDelta event_logging_cooldown = base::Minutes(15);
  base::TimeDelta pause_after_uninstall = base::Seconds(3);  // A child may finish the work.

  base::Value::Dict policies;
  std::optional<bool> is_machine_managed;  // In place of the machine's own answer.
  std::optional<std::pair<std::string, std::string>> usage_stats_provider;
};

// Those of this build. Testers of the browser get updates from other servers: which, the browser's
// settings file says, a property list. Blocks.
ExternalConstants MakeExternalConstants(const base::FilePath& browser_settings);

// Those for the user who runs this process. Always the same object. The first call may block; may
// be called on any thread.
const ExternalConstants& GetExternalConstants();

// Puts others in their place. Only the main function of a test program does that, before anything
// else, and such programs are never installed.
void SetExternalConstantsForTests(ExternalConstants constants);

}  // namespace updater

#endif  // LUMET_UPDATER_SETTINGS_EXTERNAL_CONSTANTS_H_
