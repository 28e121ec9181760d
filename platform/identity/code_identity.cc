/*
 * Connects the signature checks of `platform/signatures` with `base`. `base` calls a function
 * pointer to identify a process, and the function installed here answers with the result of
 * `CheckProcess`, its enums turned into plain integers. The rest reports malformed requirements
 * and bad statuses in the log.
 */
#include "platform/identity/code_identity.h"

#include <ostream>

#include "base/diagnostics/logging.h"
#include "base/identity/process_requirement.h"

namespace platform {
namespace {

const char* Describe(SignatureStatus status) {
  switch (status) {
    case SignatureStatus::kValid:
      return "valid";
    case SignatureStatus::kNoSuchCode:
      return "no such code";
    case SignatureStatus::kUnsigned:
      return "not signed";
    case SignatureStatus::kBadSeal:
      return "bad seal";
    case SignatureStatus::kUntrusted:
      return "signer not trusted";
    case SignatureStatus::kChanged:
      return "changed after signing";
    case SignatureStatus::kRequirementNotMet:
      return "requirement not met";
  }
  // Reached only if the value is none of the enumerators. The switch has no default case, so
  // compilers can warn when a new status lacks a text.
  return "unknown status";
}

}  // namespace

void ProvideCodeIdentities() {
  base::g_identify_process_function = [](pid_t process) {
    const CheckedCode code = CheckProcess(process);
    return base::CodeIdentity{.status = static_cast<int32_t>(code.status),
                              .identifier = code.signature.identifier,
                              .team_identifier = code.signature.team,
                              .validation_category = static_cast<int32_t>(code.signature.category)};
  };
}

std::optional<Requirement> RequirementFromString(std::string_view text) {
  std::optional<Requirement> requirement = Requirement::FromText(text);
  // A test looks for this exact prefix in the log.
  if (!requirement) LOG(ERROR) << "SecRequirementCreateWithString: " << text;
  return requirement;
}

std::ostream& operator<<(std::ostream& out, SignatureStatus status) {
  return out << Describe(status) << " (" << static_cast<int>(status) << ")";
}

}  // namespace platform
