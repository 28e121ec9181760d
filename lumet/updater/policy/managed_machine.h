#ifndef LUMET_UPDATER_POLICY_MANAGED_MACHINE_H_
#define LUMET_UPDATER_POLICY_MANAGED_MACHINE_H_

#include <optional>
#include <string_view>

#include "base/values/values.h"
#include "lumet/updater/policy/policy_source.h"

// The files through which an organisation manages this machine: the managed preferences, which the
// administrator writes, and the storage, which the enterprise companion does. A file counts only if
// nobody but root can have written it; one that is there and doesn't count is logged once.
// Everything here blocks.
namespace updater {

// Empty when there are none.
base::Value::Dict ReadManagedPreferences();
inline constexpr char kPoliciesKey[] = "updatePolicies";
// Under these keys they can hold a token of the cloud to enrol with. The first counts.
inline constexpr std::string_view kEnrollmentTokenKeys[] = {"CloudManagementEnrollmentToken",
                                                            "EnrollmentToken"};

struct CloudPolicies {
  PolicySource source;
  bool overrides_managed_preferences = false;
};
// What the companion fetched last.
std::optional<CloudPolicies> ReadCloudPolicies();

// Whether the storage holds a token of the cloud, or the administrator has given one to enrol with
// and the cloud hasn't turned the machine away. Only root can see the storage's token.
bool IsDeviceCloudEnrolled();

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_MANAGED_MACHINE_H_
