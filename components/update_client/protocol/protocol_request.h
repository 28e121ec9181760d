#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_REQUEST_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_REQUEST_H_

#include <stdint.h>

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/values/values.h"
#include "components/update_client/model/persisted_data_interface.h"

// The content of a request to the update server. If its applications have `update_check`, it is an
// update check; if they have `events`, it is a ping. request_builder.h fills these structs, and
// protocol_serializer.h converts them to JSON, without empty texts and absent values.
namespace update_client {

// Names with their values. If a name occurs twice, the later value is used.
using ProtocolAttributes = std::vector<std::pair<std::string, std::string>>;

struct ProtocolHardware {
  int32_t physmemory = 0;  // In GiB.
  bool sse = false;
  bool sse2 = false;
  bool sse3 = false;
  bool sse41 = false;
  bool sse42 = false;
  bool ssse3 = false;
  bool avx = false;
};

struct ProtocolOperatingSystem {
  std::string platform;
  std::string version;
  std::string service_pack;
  std::string arch;
};

// Describes another updater on the same machine.
struct ProtocolUpdaterState {
  std::string name;
  std::string version;
  bool is_machine = false;
  bool autoupdate_check_enabled = false;
  std::optional<int32_t> last_started;
  std::optional<int32_t> last_checked;
  int32_t update_policy = 0;
};

struct ProtocolUpdateCheck {
  bool is_update_disabled = false;
  std::string target_version_prefix;
  bool rollback_allowed = false;
  bool same_version_update = false;
};

// Lets the server count how many installations exist and how many are used. If a date is set, it is
// sent instead of the corresponding number of days.
struct ProtocolPing {
  std::optional<int32_t> date_last_active;
  std::optional<int32_t> date_last_roll_call;
  std::optional<int32_t> days_since_last_active;
  int32_t days_since_last_roll_call = 0;
  std::string ping_freshness;
};

struct ProtocolData {
  std::string name;
  std::string install_data_index;  // Sent only if `name` is "install".
  std::string untrusted_data;      // Sent only if `name` is "untrusted".
};

struct ProtocolRequestApp {
  std::string app_id;
  std::string version;
  std::string ap;
  ProtocolAttributes installer_attributes;
  std::string lang;
  std::string brand;
  int32_t install_date = kDateUnknown;
  std::string install_id;
  std::string install_source;
  std::string installedby;
  std::string cohort;
  std::string cohort_hint;
  std::string cohort_name;
  std::string release_channel;
  std::optional<bool> enabled;
  std::optional<std::vector<int32_t>> disabled_reasons;
  std::optional<ProtocolUpdateCheck> update_check;
  std::vector<ProtocolData> data;
  std::optional<ProtocolPing> ping;
  std::optional<std::vector<base::Value::Dict>> events;  // No event may be empty.
  std::vector<std::string> cached_hashes;                // Sent only in protocol version 4.0.
  std::string fingerprint;                               // Sent only in protocol version 3.1.
};

struct ProtocolRequest {
  std::string protocol_version;
  bool is_legacy = false;  // Selects protocol version 3.1, as in the updater's update checks.
  bool is_machine = false;
  std::string session_id;
  std::string request_id;
  std::string updater_name;
  std::string updater_version;
  std::string prod_version;
  std::string updater_channel;
  std::string prod_channel;
  std::string operating_system;
  std::string arch;
  std::string dlpref;
  std::optional<bool> domain_joined;
  ProtocolAttributes additional_attributes;
  ProtocolHardware hw;
  ProtocolOperatingSystem os;
  std::optional<ProtocolUpdaterState> updater;  // Sent only in protocol version 4.0.
  std::vector<ProtocolRequestApp> apps;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_REQUEST_H_
