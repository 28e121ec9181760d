#include "platform/identity/code_identity.h"

#include "base/identity/process_requirement.h"
#include "platform/signatures/code_signature.h"

namespace platform {

void ProvideCodeIdentities() {
  base::g_identify_process_function = [](pid_t process) {
    const CheckedCode code = CheckProcess(process);
    return base::CodeIdentity{.status = static_cast<int32_t>(code.status),
                              .identifier = code.signature.identifier,
                              .team_identifier = code.signature.team,
                              .validation_category = static_cast<int32_t>(code.signature.category)};
  };
}

}  // namespace platform
