#include "base/identity/process_requirement.h"

#include <algorithm>

#include "base/core/histogram_functions.h"
#include "base/diagnostics/logging.h"

namespace base {
namespace {

constexpr int32_t kNobodyToAsk = -1;
constexpr int32_t kNotAsRequired = -2;

bool Meets(const CodeIdentity& code, const ProcessRequirement& requirement) {
  const auto& [identifiers, team, category] = requirement;
  return (identifiers.empty() || std::ranges::count(identifiers, code.identifier) > 0) &&
         (team.empty() || code.team_identifier == team) && code.validation_category == category;
}

}  // namespace

constinit IdentifyProcessFunction g_identify_process_function = [](pid_t) {
  return CodeIdentity{.status = kNobodyToAsk};
};

bool ProcessIsSignedAndFulfillsRequirement(const ProcessRequirement& requirement,
                                           const platform::AuditToken& process) {
  const int32_t category = requirement.validation_category;
  const bool can_be_met = category == 3 || category == 4 || category == 6;
  UmaHistogramBoolean("Mac.ProcessRequirement.ValidationRequired", can_be_met);
  int32_t status = kNotAsRequired;
  if (can_be_met) {
    const CodeIdentity code = g_identify_process_function(process.pid());
    if (code.status != 0 || Meets(code, requirement)) status = code.status;
    UmaHistogramSparse("Mac.ProcessRequirement.ValidationResult", status);
  }
  LOG_IF(ERROR, status != 0) << "ProcessIsSignedAndFulfillsRequirement: status " << status
                             << " for process " << process.pid();
  return status == 0;
}

}  // namespace base
