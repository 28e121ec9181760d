#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_REQUEST_BUILDER_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_REQUEST_BUILDER_H_

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/values/version.h"
#include "components/update_client/net/network_fetcher.h"
#include "components/update_client/protocol/protocol_request.h"

// Fills requests with what the caller knows, what the machine says, and nothing that is invalid:
//
//   std::vector<ProtocolRequestApp> apps;
//   apps.push_back(MakeProtocolApp({.app_id = id, .version = version, .update_check = check}));
//   ProtocolRequest request = MakeProtocolRequest({.session_id = session}, std::move(apps));
namespace update_client {

struct ProtocolRequestParams {
  bool is_legacy = false;  // "3.1" in place of "4.0".
  bool is_machine = false;
  std::string session_id;  // In braces, or the process ends.
  std::string prod_id;
  std::string version;
  std::string channel;
  std::string os_long_name;
  std::string download_preference;
  std::optional<bool> domain_joined;
  ProtocolAttributes additional_attributes;  // Taken as they are.
  // "name", "version", the numbers "laststarted", "lastchecked" and "updatepolicy", and the flags
  // "ismachine" and "autoupdatecheckenabled", which are "0" or "1" or end the process.
  std::map<std::string, std::string> updater_state;
};

// Each request gets a new id.
ProtocolRequest MakeProtocolRequest(ProtocolRequestParams params,
                                    std::vector<ProtocolRequestApp> apps);

struct ProtocolAppParams {
  std::string app_id;
  base::Version version;
  std::string ap;
  std::string brand;  // Left out unless it is valid.
  std::string install_id;
  std::string lang;
  int install_date = kDateUnknown;
  std::string install_source;
  std::string installedby;
  std::map<std::string, std::string> installer_attributes;  // Invalid ones are left out.
  std::string cohort;
  std::string cohort_hint;
  std::string cohort_name;
  std::string release_channel;
  std::vector<int> disabled_reasons;  // The application is enabled if there are none.
  std::vector<std::string> cached_hashes;
  std::string fingerprint;
  std::optional<ProtocolUpdateCheck> update_check;
  std::vector<ProtocolData> data;
  std::optional<ProtocolPing> ping;
  std::optional<std::vector<base::Value::Dict>> events;
};

ProtocolRequestApp MakeProtocolApp(ProtocolAppParams params);

ProtocolUpdateCheck MakeProtocolUpdateCheck(bool is_update_disabled,
                                            std::string target_version_prefix,
                                            bool rollback_allowed, bool same_version_update);

// When the application last answered a roll call and, if `send_active`, when it was last used.
ProtocolPing MakeProtocolPing(const std::string& app_id,
                              const UpdateClientPersistedDataInterface& persisted_data,
                              bool send_active);

// The headers of an update check. They name the first 30 applications.
RequestHeaders MakeUpdateRequestHeaders(std::string_view prod_id,
                                        const base::Version& updater_version,
                                        const std::vector<std::string>& app_ids,
                                        bool is_foreground);

// What the processor can do; the memory is left at 0.
ProtocolHardware GetHardwareCapabilities();

// What the server chooses packages by.
constexpr std::string_view GetOperatingSystemName() { return "mac"; }
constexpr std::string_view GetArchitectureName() { return "x64"; }

// ASCII letters and digits, or nothing.
bool IsValidBrand(std::string_view brand);

// A name of 1 to 256 ASCII letters, digits, "-" and "_", and a value of up to 256 of these and of
// ".,;+=$".
bool IsValidInstallerAttribute(std::string_view name, std::string_view value);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_REQUEST_BUILDER_H_
