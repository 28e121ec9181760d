#include "lumet/updater/service/records.h"

#include <ostream>
#include <span>

namespace updater {
namespace {

constexpr const char* kResults[] = {
    "kSuccess",       "kUpdateInProgress",    "kUpdateCanceled",        "kRetryLater",
    "kServiceFailed", "kUpdateCheckFailed",   "kAppNotFound",           "kInvalidArgument",
    "kInactive",      "kIPCConnectionFailed", "kInstallFailed",         "kPermissionDenied",
    "kUnknown",       "kServiceStopped",      "kEulaRequiredOrOemMode", "kFetchPoliciesFailed"};
constexpr const char* kStates[] = {"kUnknown",         "kNotStarted",  "kCheckingForUpdates",
                                   "kUpdateAvailable", "kDownloading", "kInstalling",
                                   "kUpdated",         "kNoUpdate",    "kUpdateError",
                                   "kDecompressing",   "kPatching"};
constexpr const char* kSameVersionPolicies[] = {"kNotAllowed", "kAllowed"};

// The value can come from another process, so it can be any number.
template <typename Enum>
std::ostream& Print(std::ostream& out, Enum value, std::span<const char* const> names,
                    const char* type) {
  const auto number = static_cast<uint32_t>(value);
  if (number < names.size()) return out << names[number];
  return out << "Unknown " << type << " value: " << static_cast<int32_t>(value);
}

}  // namespace

std::ostream& operator<<(std::ostream& out, UpdateService_Result result) {
  return Print(out, result, kResults, "UpdateService_Result");
}

std::ostream& operator<<(std::ostream& out, UpdateState_State state) {
  return Print(out, state, kStates, "UpdateState_State");
}

std::ostream& operator<<(std::ostream& out, UpdateService_PolicySameVersionUpdate policy) {
  return Print(out, policy, kSameVersionPolicies, "UpdateService_PolicySameVersionUpdate");
}

}  // namespace updater
