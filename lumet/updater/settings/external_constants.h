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

// The settings of this build of the updater: the addresses of its servers, the keys that it trusts,
// and its timeouts. The addresses and keys come from lumet/updater/settings/deployment.h.
struct ExternalConstants {
  // Returns the addresses of one kind of update server, in the order in which they are tried. Kind
  // 2 is the browser's update server. Kinds 3 to 7 are those for extensions, in the order of
  // `Deployment::extension_update_urls`. Other kinds crash the process.
  const std::vector<GURL>& ServerKindUrls(int kind) const;

  std::vector<GURL> update_server_urls;
  std::array<std::vector<GURL>, 6> server_kind_urls;  // The first element is for kind 2.
  GURL event_logging_url;

  // These two are only set in tests. `tls_authority_pem` replaces the machine's certificate
  // authorities. `network_timeout` replaces all timeouts of network connections.
  std::string tls_authority_pem;
  std::optional<base::TimeDelta> network_timeout;

  bool request_signing_enabled = true;
  std::vector<ProofKey> proof_keys;

  // Which signatures are accepted on packages. With 2, each package must be signed with a
  // publisher's key. With 1, the test key is accepted, too.
  int package_verifier_format = 2;
  std::vector<KeyHash> publisher_key_hashes;
  KeyHash test_publisher_key_hash = {};
  // If set, each package must also be signed with this key.
  std::optional<KeyHash> required_key_hash;

  base::TimeDelta startup_delay = base::Seconds(1);
  base::TimeDelta server_task_completion_delay = base::Seconds(10);
  base::TimeDelta server_idle_timeout = base::Seconds(300);
  // The limit for one attempt of a client to connect to a background process. For each call, a
  // client makes up to three attempts. If `install_server_connection_timeout` is shorter,
  // "--install" uses that one.
  base::TimeDelta connection_timeout = base::Minutes(3);
  base::TimeDelta install_server_connection_timeout = base::Minutes(2);
  base::TimeDelta policy_fetch_timeout = base::Seconds(30);
  base::TimeDelta event_logging_cooldown = base::Minutes(15);
  // The pause between the uninstallation of an old version and the deletion of its directory. When
  // the uninstaller has exited, a child process of it may still be working in that directory.
  base::TimeDelta pause_after_uninstall = base::Seconds(3);

  base::Value::Dict policies;
  // If set, overrides whether the machine is managed. If it is false, managed preferences are
  // ignored.
  std::optional<bool> is_machine_managed;
  std::optional<std::pair<std::string, std::string>> usage_stats_provider;
};

// Returns the settings of this build. `browser_settings` is a property list. If its "host-prefix"
// is "dev-" or "beta-", this user tests new versions of the browser. The updates then come from
// other servers, whose names begin with this prefix. Blocks.
ExternalConstants MakeExternalConstants(const base::FilePath& browser_settings);

// Returns the settings for the user of this process. This is always the same object. Thread-safe.
// The first call may block.
const ExternalConstants& GetExternalConstants();

// Replaces the settings that `GetExternalConstants` returns. Only for test programs, which are
// never installed. Their main function must call this before anything else.
void SetExternalConstantsForTests(ExternalConstants constants);

}  // namespace updater

#endif  // LUMET_UPDATER_SETTINGS_EXTERNAL_CONSTANTS_H_
