#include "base/identity/device_management.h"

#include <algorithm>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

bool ReadEnrollment(std::string* text) {
  constexpr char kTool[] = "/usr/bin/profiles";
  if (PathExists(FilePath(kTool)))
    return GetAppOutput({kTool, "status", "-type", "enrollment"}, text);
  *text = "MDM enrollment: No";
  return true;
}

// A machine that belongs to a domain has an account there, or settings for the service that looks
// its users up.
bool HasDomainSettings() {
  constexpr const char* kFiles[] = {"/etc/krb5.keytab", "/etc/sssd/sssd.conf", "/etc/nslcd.conf"};
  return std::ranges::any_of(kFiles, [](const char* file) { return PathExists(FilePath(file)); });
}

DeviceManagementState ParseEnrollment(std::string_view text) {
  using enum DeviceManagementState;
  StringViewPairs pairs;
  if (!SplitStringIntoKeyValueViews(text, ':', '\n', &pairs)) return kUnrecognizedOutput;
  bool enrolled = false, approved = false, via_dep = false;
  for (const auto& [key, value] : pairs) {
    const std::string_view name = TrimWhitespaceASCII(key);
    const std::string_view answer = TrimWhitespaceASCII(value);
    const bool is_mdm = name == "MDM enrollment";
    if ((!is_mdm && name != "Enrolled via DEP") || answer == "No") continue;
    if (answer == "Yes") {
      (is_mdm ? enrolled : via_dep) = true;
    } else if (is_mdm && answer == "Yes (User Approved)") {
      approved = true;
    } else {
      return kUnrecognizedOutput;
    }
  }
  if (enrolled) return approved || via_dep ? kUnrecognizedOutput : kEnrolled;
  if (approved) return via_dep ? kEnrolledViaDEP : kEnrolledUserApproved;
  return via_dep ? kUnrecognizedOutput : kNotEnrolled;
}

}  // namespace

constinit DeviceManagementSources g_device_management_sources = {
    .read_enrollment = &ReadEnrollment, .is_domain_joined = &HasDomainSettings};

DeviceManagementState GetDeviceManagementState() {
  static const DeviceManagementState state = [] {
    std::string text;
    if (g_device_management_sources.read_enrollment(&text)) return ParseEnrollment(text);
    LOG(WARNING) << "Could not get profiles output.";
    return DeviceManagementState::kQueryFailed;
  }();
  return state;
}

bool IsMdmEnrolled() { return GetDeviceManagementState() >= DeviceManagementState::kEnrolled; }

bool IsDomainJoined() {
  static const bool joined = g_device_management_sources.is_domain_joined();
  return joined;
}

bool IsManagedOrDomainJoinedDevice() { return IsMdmEnrolled() || IsDomainJoined(); }

}  // namespace base
