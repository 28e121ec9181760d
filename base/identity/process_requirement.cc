/*
 * Decides whether another process is signed as a requirement demands, and builds such requirements
 * from this process's own signature. Identities come from `g_identify_process_function`, both for
 * the own process and for others. `kCategories` is the shared list of acceptable certificate
 * kinds: the builder, the check and the translation into text all look a category up there. The
 * builder collects values step by step, and `Build` hands them out only if both team and category
 * are usable.
 */
#include "base/identity/process_requirement.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/core/check.h"
#include "base/core/histogram_functions.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/logging.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

// These two are negative so that they can't be confused with the positive error codes in
// `CodeIdentity::status`.
constexpr int32_t kNoIdentifyFunction = -1;
constexpr int32_t kRequirementNotMet = -2;

constexpr struct Category {
  int32_t number;
  const char* clause;
} kCategories[] = {
    {3, "(anchor apple generic and certificate 1[field.1.2.840.113635.100.6.2.1] exists)"},
    {4, "(anchor apple generic and certificate leaf[field.1.2.840.113635.100.6.1.9] exists)"},
    {6,
     "(anchor apple generic and certificate 1[field.1.2.840.113635.100.6.2.6] exists and "
     "certificate leaf[field.1.2.840.113635.100.6.1.13] exists)"},
};

// Returns the category with this number, or null if no such category is trusted.
const Category* FindCategory(int32_t number) {
  const Category* const found = std::ranges::find(kCategories, number, &Category::number);
  return found == std::end(kCategories) ? nullptr : found;
}

// A double quote in the name would end the quoted string early, and the rest would be read as part
// of the requirement. So such a name ends the process.
std::string Quoted(const std::string& name) {
  CHECK_LOGGED(name.find('"') == name.npos) << name;
  return '"' + name + '"';
}

// If the status isn't 0, drops the names and the category. The getters then return an empty string
// and 0, which makes `Build` return std::nullopt.
CodeIdentity OwnIdentity() {
  const CodeIdentity own = g_identify_process_function(getpid());
  return own.status == 0 ? own : CodeIdentity{.status = own.status};
}

// An empty list or team matches anything, but the category must always be equal. Callers must
// check the status and that the required category is in `kCategories`, because two categories of 0
// would be equal here too.
bool Meets(const CodeIdentity& code, const ProcessRequirement& requirement) {
  const auto& [identifiers, team, category] = requirement;
  return (identifiers.empty() || std::ranges::count(identifiers, code.identifier) > 0) &&
         (team.empty() || code.team_identifier == team) && code.validation_category == category;
}

}  // namespace

constinit IdentifyProcessFunction g_identify_process_function = [](pid_t) {
  return CodeIdentity{.status = kNoIdentifyFunction};
};

std::optional<std::string> ProcessRequirement::AsSecRequirement() const {
  // This must come before the lookup below, where 1 and 10 aren't found and would end the process.
  if (validation_category == 1 || validation_category == 10) {
    VLOG(2) << "ProcessRequirement::AsSecRequirement -> nullptr";
    return std::nullopt;
  }
  std::vector<std::string> clauses;
  for (const std::string& identifier : identifiers)
    clauses.push_back("identifier " + Quoted(identifier));
  // "and" binds more tightly than "or". Without the parentheses, the team and the certificate
  // would be required just for the last identifier.
  if (clauses.size() > 1) clauses = {'(' + JoinString(clauses, " or ") + ')'};
  if (!team_identifier.empty())
    clauses.push_back("certificate leaf[subject.OU] = " + Quoted(team_identifier));
  const Category* const category = FindCategory(validation_category);
  CHECK_LOGGED(category) << validation_category;
  clauses.push_back(category->clause);
  const std::string text = JoinString(clauses, " and ");
  VLOG(2) << "ProcessRequirement::AsSecRequirement -> " << text;
  return text;
}

std::string GetCurrentProcessTeamIdentifier() { return OwnIdentity().team_identifier; }

int32_t GetCurrentProcessValidationCategory() { return OwnIdentity().validation_category; }

ProcessRequirement::Builder ProcessRequirement::Builder::Identifiers(
    std::vector<std::string> identifiers) && {
  // An empty name would match a program whose identifier is empty. The first condition catches a
  // second call after a list with names.
  CHECK(requirement_.identifiers.empty() && std::ranges::count(identifiers, "") == 0);
  requirement_.identifiers = std::move(identifiers);
  return std::move(*this);
}

ProcessRequirement::Builder ProcessRequirement::Builder::HasSameTeamIdentifier() && {
  CHECK(requirement_.team_identifier.empty());
  requirement_.team_identifier = GetCurrentProcessTeamIdentifier();
  return std::move(*this);
}

ProcessRequirement::Builder ProcessRequirement::Builder::HasSameCertificateType() && {
  CHECK(requirement_.validation_category == 0);
  requirement_.validation_category = GetCurrentProcessValidationCategory();
  return std::move(*this);
}

std::optional<ProcessRequirement> ProcessRequirement::Builder::Build() && {
  const bool has_category = FindCategory(requirement_.validation_category) != nullptr;
  const bool has_team = !requirement_.team_identifier.empty();
  // Moves the requirement out, so the builder must not be used again afterwards.
  if (has_category && has_team) return std::move(requirement_);
  VLOG(2) << "ProcessRequirement::Builder::Build: "
          << (has_category ? "have validation category but kernel returned empty team ID"
              : has_team
                  ? "have team ID but kernel returned validation category of none or platform"
                  : "failed validation")
          << " -> nullopt";
  return std::nullopt;
}

bool ProcessIsSignedAndFulfillsRequirement(const ProcessRequirement& requirement,
                                           const platform::AuditToken& process) {
  // A category outside the list is refused before anyone is asked about the process. So a
  // requirement of kind 10 fails even for a process of kind 10.
  const bool can_be_met = FindCategory(requirement.validation_category) != nullptr;
  UmaHistogramBoolean("Mac.ProcessRequirement.ValidationRequired", can_be_met);
  // Becomes 0 only if the signature is valid and meets the requirement. An error from the identify
  // function replaces it and reaches the log, while a valid signature that doesn't fit leaves -2.
  int32_t status = kRequirementNotMet;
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
