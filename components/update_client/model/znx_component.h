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

// `ZnxComponent` describes an application to the engine, and `ZnxUpdateItem` reports its progress.
namespace update_client {

// The update server that a request goes to, and the version of its protocol. The key that verifies
// the server's responses depends on this type, too.
enum class UpdateServerType : int32_t {
  // The server at `Configurator::UpdateUrl`, with protocol version 4.0. The updater uses this type
  // only to report how an installation has ended.
  kDefault = 0,
  // The server at `Configurator::UpdateUrl`, but with protocol version 3.1. The updater uses this
  // type for all update checks. They don't send `ZnxComponent::ap`, and there are no pings.
  kDefaultLegacy = 1,
  // Servers with their own addresses, all with protocol version 3.1.
  kBrowser = 2,
  kExtensionStore1 = 3,
  kExtensionStore2 = 4,
  kExtensionStore3 = 5,
  kExtensionStore4 = 6,
  kExtensionStore5 = 7,
};

// An application that is to be checked, updated, installed or reported on.
struct ZnxComponent {
  // The SHA-256 of a key that must have signed the application's packages. Empty if no certain key
  // is required.
  std::vector<uint8_t> required_key_hash;
  // Installs the packages. If it is null, update checks work as usual, but installing an update
  // fails with `ServiceError::kUpdateDisabled`. Copies of this struct share the installer.
  base::scoped_refptr<Installer> installer;
  // Runs files of the application if the server asks for that. May be null.
  base::scoped_refptr<ActionHandler> action_handler;

  std::string app_id;
  base::Version version;  // The installed version.
  std::string ap;
  std::string brand;
  std::string lang;  // If empty, the configurator's language is sent.
  // Selects the data that the update server sends for the installer. May be empty.
  std::string install_data_index;
  std::string fingerprint;
  std::string name;
  std::map<std::string, std::string> installer_attributes;

  // Whether requests about the application may only be sent over encrypted connections.
  bool requires_network_encryption = true;
  // The signatures that a package needs, as a `VerifierFormat`.
  int32_t package_format = 2;
  // If false, the application takes part in update checks, but is never updated.
  bool updates_enabled = true;
  std::vector<int32_t> disabled_reasons;
  std::string install_source;  // If empty, checks that a user has asked for send "ondemand".
  std::string installed_by;
  // The server to which `UpdateClient::SendPing` reports. For `kDefaultLegacy`, `SendPing` sends
  // nothing, and an update check of only this application uses `kDefaultLegacy`, too.
  UpdateServerType server_type = UpdateServerType::kDefault;
  std::string release_channel;
  std::string target_version_prefix;
  bool rollback_allowed = false;
  bool same_version_update_allowed = false;
  // Whether the package is kept after the update, so that the next update can be a patch.
  bool allow_cached_copies = true;
  bool allow_updates_on_metered_connection = true;
};

// The state of an application within one request. The last reported state is `kUpdated`,
// `kUpToDate` or `kUpdateError`, or `kCanUpdate` if the request only checks for updates.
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

// The state and the progress of an application within one request.
struct ZnxUpdateItem {
  CategorizedError error() const { return {error_category, error_code, extra_code1}; }

  ComponentStatus state = ComponentStatus::kNew;
  std::string id;
  std::optional<ZnxComponent> component;
  base::TimeTicks last_check;
  base::Version next_version;  // The offered version or, without an update, the installed one.
  std::string next_fp;         // Always empty.
  // These three numbers are -1 while they aren't known. `install_progress` is a percentage.
  int64_t downloaded_bytes = -1;
  int64_t total_bytes = -1;
  int32_t install_progress = -1;
  ErrorCategory error_category = ErrorCategory::kNone;
  int32_t error_code = 0;
  int32_t extra_code1 = 0;
  // The values of the server's response whose names begin with "_".
  std::map<std::string, std::string> custom_updatecheck_data;
  std::optional<InstallerResult> installer_result;
};

// Asks the caller to describe the applications `ids`. The callback must run `answer` once,
// immediately or later, with one entry for each id in the same order. An application fails if its
// entry is std::nullopt or has another id; the other applications go on.
using ZnxDataCallback = base::OnceCallback<void(
    const std::vector<std::string>& ids,
    base::OnceCallback<void(const std::vector<std::optional<ZnxComponent>>&)> answer)>;

using ZnxStateChangeCallback = base::RepeatingCallback<void(const ZnxUpdateItem&)>;

// An event that `UpdateClient::SendPing` reports.
struct PingParams {
  int32_t event_type = 0;
  int32_t event_result = 0;
  ErrorCategory error_category = ErrorCategory::kNone;  // Not sent to the server.
  int32_t error_code = 0;
  int32_t extra_code1 = 0;
  std::string app_command_id = {};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_ZNX_COMPONENT_H_
