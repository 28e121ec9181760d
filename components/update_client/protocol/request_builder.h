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

// Creates requests to the update server from the caller's values and the properties of the machine,
// and leaves out invalid values:
//
//   std::vector<ProtocolRequestApp> apps;
//   apps.push_back(MakeProtocolApp({.app_id = id, .version = version, .update_check = check}));
//   ProtocolRequest request = MakeProtocolRequest({.session_id = session}, std::move(apps));
namespace update_client {

struct ProtocolRequestParams {
  // Selects protocol version 3.1 instead of 4.0. The updater checks for updates with version 3.1.
  bool is_legacy = false;
  bool is_machine = false;
  std::string session_id;  // Must be in braces; otherwise the process ends.
  std::string prod_id;
  std::string version;
  std::string channel;
  std::string os_long_name;
  std::string download_preference;
  std::optional<bool> domain_joined;
  ProtocolAttributes additional_attributes;  // Sent without any checks.
  // Describes another updater on the same machine. The keys are "name", "version", the numbers
  // "laststarted", "lastchecked" and "updatepolicy", and the flags "ismachine" and
  // "autoupdatecheckenabled". A flag must be "0" or "1"; otherwise the process ends.
  std::map<std::string, std::string> updater_state;
};

// Creates a request with a new request id.
ProtocolRequest MakeProtocolRequest(ProtocolRequestParams params,
                                    std::vector<ProtocolRequestApp> apps);

struct ProtocolAppParams {
  std::string app_id;
  base::Version version;
  std::string ap;
  std::string brand;  // Left out unless `IsValidBrand`.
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
  std::vector<int> disabled_reasons;  // If empty, the application is reported as enabled.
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

// Returns when the server last heard that the application is installed and, if `send_active`, when
// the server last heard that it was used.
ProtocolPing MakeProtocolPing(const std::string& app_id,
                              const UpdateClientPersistedDataInterface& persisted_data,
                              bool send_active);

// Returns the HTTP headers of an update check. They contain the ids of the first 30 applications.
RequestHeaders MakeUpdateRequestHeaders(std::string_view prod_id,
                                        const base::Version& updater_version,
                                        const std::vector<std::string>& app_ids,
                                        bool is_foreground);

// Returns which of the x86-64 instruction sets in `ProtocolHardware` the processor supports. On
// ARM64, it supports none of them. Leaves `physmemory` at 0.
ProtocolHardware GetHardwareCapabilities();

// The server selects packages by these two names.
constexpr std::string_view GetOperatingSystemName() { return "mac"; }
#if defined(__x86_64__)
constexpr std::string_view GetArchitectureName() { return "x64"; }
#else
constexpr std::string_view GetArchitectureName() { return "arm64"; }
#endif

// Returns whether `brand` has only ASCII letters and digits. An empty text is valid.
bool IsValidBrand(std::string_view brand);

// Returns whether an attribute may be sent. Both texts may have at most 256 characters. The name
// must not be empty, and may only contain ASCII letters, digits, "-" and "_". The value may also
// contain the characters ".,;+=$".
bool IsValidInstallerAttribute(std::string_view name, std::string_view value);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_REQUEST_BUILDER_H_
