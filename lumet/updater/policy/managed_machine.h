#ifndef LUMET_UPDATER_POLICY_MANAGED_MACHINE_H_
#define LUMET_UPDATER_POLICY_MANAGED_MACHINE_H_

#include <optional>
#include <string_view>

#include "base/values/values.h"
#include "lumet/updater/policy/policy_source.h"

// Reads the files with which an organisation manages this machine: the managed preferences, which
// an administrator writes, and the files that the enterprise companion stores. Ignores and logs
// files that another user than root may have written. All functions block.
namespace updater {

// Returns an empty dictionary if there are no managed preferences.
base::Value::Dict ReadManagedPreferences();
// The key of the dictionary with the policies in the managed preferences.
inline constexpr char kPoliciesKey[] = "updatePolicies";
// The keys under which the managed preferences can contain an enrollment token, with which this
// machine enrolls in the organisation's cloud. The first key takes precedence.
inline constexpr std::string_view kEnrollmentTokenKeys[] = {"CloudManagementEnrollmentToken",
                                                            "EnrollmentToken"};

struct CloudPolicies {
  PolicySource source;
  bool overrides_managed_preferences = false;
};
// Returns the policies that the enterprise companion has last fetched from the cloud.
std::optional<CloudPolicies> ReadCloudPolicies();

// Returns whether the organisation's cloud manages this machine. That is the case if the enterprise
// companion has stored a device token. It is also the case if the managed preferences contain an
// enrollment token, unless the cloud has rejected this machine.
//
// Only root can read the device token. In processes of other users, only the enrollment token
// counts.
bool IsDeviceCloudEnrolled();

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_MANAGED_MACHINE_H_
