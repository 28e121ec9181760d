#ifndef BASE_IDENTITY_PROCESS_REQUIREMENT_H_
#define BASE_IDENTITY_PROCESS_REQUIREMENT_H_

#include <stdint.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "platform/ports/audit_token.h"

namespace base {

// Who made the program that a process runs, as its signature proves it.
struct CodeIdentity {
  // 0 for a valid signature, otherwise a positive number that says what is wrong.
  int32_t status = 0;
  std::string identifier;
  std::string team_identifier;
  // The kind of signature: 3 development, 4 App Store, 6 Developer ID. Everything else proves
  // nothing.
  int32_t validation_category = 0;
};

// Finds that out for the functions below. The main function of a program sets it before other
// threads run; without it no process is trusted.
using IdentifyProcessFunction = CodeIdentity (*)(pid_t process);
extern IdentifyProcessFunction g_identify_process_function;

// What code another process must run.
struct ProcessRequirement {
  class Builder;

  // The same as a text for `platform::Requirement`. Nothing for the categories 1 (the system's own
  // code) and 10 (no signature). Any other unknown one ends the process, as does a name with a
  // double quote in it.
  std::optional<std::string> AsSecRequirement() const;

  // Any of these; all when there are none.
  std::vector<std::string> identifiers;
  // Empty for any team.
  std::string team_identifier;
  // Never met unless it is one of the three above: a service that isn't signed itself must not
  // trust everybody.
  int32_t validation_category = 0;
};

// What this process's own signature says: empty, and 0, if it has no valid one. These block.
std::string GetCurrentProcessTeamIdentifier();
int32_t GetCurrentProcessValidationCategory();

// Requires of others that they are signed like this process. Each step is taken once at most, and
// those that look at the signature block.
//
//   ProcessRequirement::Builder().Identifiers({"a", "b"})
//       .HasSameTeamIdentifier().HasSameCertificateType().Build()
class ProcessRequirement::Builder {
 public:
  // None of them may be empty.
  Builder Identifiers(std::vector<std::string> identifiers) &&;
  Builder HasSameTeamIdentifier() &&;
  Builder HasSameCertificateType() &&;

  // Nothing without a team and a kind of signature that proves something: a program that isn't
  // signed itself can't tell its own kind from others.
  std::optional<ProcessRequirement> Build() &&;

 private:
  ProcessRequirement requirement_;
};

// Whether the process that sent a message meets the requirement; if not, a record in the log says
// why. Reads the whole program, so it blocks. This tells honest programs apart and doesn't stop the
// user who runs them: what is then done for the process must be harmless for any user to ask.
bool ProcessIsSignedAndFulfillsRequirement(const ProcessRequirement& requirement,
                                           const platform::AuditToken& process);

}  // namespace base

#endif  // BASE_IDENTITY_PROCESS_REQUIREMENT_H_
