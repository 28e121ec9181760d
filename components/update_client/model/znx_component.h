#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_ZNX_COMPONENT_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_ZNX_COMPONENT_H_

#include <stdint.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/values/version.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/installer.h"

// What the engine is told about an application, and what it tells in return. Plain values.
namespace update_client {

// Which server is asked, and how. The number also selects the key of the server's proofs.
enum class UpdateServerType : int32_t {
  // The configurator's plain addresses, in layout "4.0".
  kDefault = 0,
  // The same in layout "3.1", without "ap" and without pings.
  kDefaultLegacy = 1,
  // Each has addresses of its own, and layout "3.1".
  kBrowser = 2,
  kExtensionStore1 = 3,
  kExtensionStore2 = 4,
  kExtensionStore3 = 5,
  kExtensionStore4 = 6,
  kExtensionStore5 = 7,
};

// An application that is to be checked, updated, installed or reported on.
struct ZnxComponent {
  // The SHA-256 of a key that must have signed its packages, or empty.
  std::vector<uint8_t> required_key_hash;
  // Copies share these two. Without the first the server is asked as usual, but an update that it
  // offers fails as one that isn't allowed.
  base::scoped_refptr<Installer> installer;
  base::scoped_refptr<ActionHandler> action_handler;

  std::string app_id;
  base::Version version;  // What is installed.
  std::string ap;
  std::string brand;
  std::string lang;  // Empty: the configurator's.
  // Names the install data that the server is asked for, if any.
  std::string install_data_index;
  std::string fingerprint;
  std::string name;
  std::map<std::string, std::string> installer_attributes;

  // Nothing about it is sent over connections that aren't encrypted.
  bool requires_network_encryption = true;
  // Whose signature a package needs: a `VerifierFormat`.
  int32_t package_format = 2;
  // Without this it is still checked, but never updated.
  bool updates_enabled = true;
  std::vector<int32_t> disabled_reasons;
  std::string install_source;  // Empty: "ondemand" in checks that a user asked for.
  std::string installed_by;
  // Where `UpdateClient::SendPing` reports to. With `kDefaultLegacy` a check of this application
  // alone is a legacy one, too.
  UpdateServerType server_type = UpdateServerType::kDefault;
  std::string release_channel;
  std::string target_version_prefix;
  bool rollback_allowed = false;
  bool same_version_update_allowed = false;
  // Whether its package is kept, so that the next update can be a patch.
  bool allow_cached_copies = true;
  bool allow_updates_on_metered_connection = true;
};

// How far an application has come within one request. The last that is reported is `kUpdated`,
// `kUpToDate`, `kUpdateError` or, when the request only checks, `kCanUpdate`.
enum class ComponentStatus : int32_t {
  kNew = 0,
  kChecking = 1,
  kCanUpdate = 2,
  kDownloading = 3,
  kDecompressing = 4,
  kPatching = 5,
  kUpdating = 6,
  kUpdated = 7,
  kUpToDate = 8,
  kUpdateError = 9,
  kRunAction = 10,
};

// A snapshot of one application in a request.
struct ZnxUpdateItem {
  CategorizedError error() const { return {error_category, error_code, extra_code1}; }

  ComponentStatus state = ComponentStatus::kNew;
  std::string id;
  std::optional<ZnxComponent> component;
  base::TimeTicks last_check;
  base::Version next_version;  // What the server offers.
  std::string next_fp;         // Always empty.
  // -1 when they aren't known.
  int64_t downloaded_bytes = -1;
  int64_t total_bytes = -1;
  int32_t install_progress = -1;
  ErrorCategory error_category = ErrorCategory::kNone;
  int32_t error_code = 0;
  int32_t extra_code1 = 0;
  // The keys beginning with "_" of the server's answer.
  std::map<std::string, std::string> custom_updatecheck_data;
  std::optional<InstallerResult> installer_result;
};

// Is given application ids and answers, at once or later, with one entry for each, in their order.
// An application without a record, or with that of another id, fails; the others go on.
using ZnxDataCallback = base::OnceCallback<void(
    const std::vector<std::string>& ids,
    base::OnceCallback<void(const std::vector<std::optional<ZnxComponent>>&)> answer)>;

using ZnxStateChangeCallback = base::RepeatingCallback<void(const ZnxUpdateItem&)>;

// An event that is reported by itself.
struct PingParams {
  int32_t event_type = 0;
  int32_t event_result = 0;
  ErrorCategory error_category = ErrorCategory::kNone;  // Isn't sent.
  int32_t error_code = 0;
  int32_t extra_code1 = 0;
  std::string app_command_id = {};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_ZNX_COMPONENT_H_
