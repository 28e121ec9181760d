#ifndef BASE_IDENTITY_PROCESS_REQUIREMENT_H_
#define BASE_IDENTITY_PROCESS_REQUIREMENT_H_

#include <stdint.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "platform/ports/audit_token.h"

namespace base {

// Who has signed the program that a process runs, according to its code signature.
struct CodeIdentity {
  // 0 if the signature is valid, otherwise a positive error code.
  int32_t status = 0;
  std::string identifier;
  std::string team_identifier;
  // The kind of certificate: 3 for development, 4 for the App Store, 6 for a Developer ID. Other
  // kinds aren't trusted.
  int32_t validation_category = 0;
};

// Returns the identity of the program that `process` runs. `main` must set
// `g_identify_process_function` before other threads run. Until then, no process is trusted.
using IdentifyProcessFunction = CodeIdentity (*)(pid_t process);
extern IdentifyProcessFunction g_identify_process_function;

// What the code signature of another process must say.
struct ProcessRequirement {
  class Builder;

  // Returns the requirement as a text for `platform::Requirement`. `validation_category` should be
  // 3, 4 or 6. Returns std::nullopt if it is 1 (parts of the operating system) or 10 (no
  // signature). Any other category ends the process, and so does a name with a double quote in it.
  std::optional<std::string> AsSecRequirement() const;

  // The program must have one of these identifiers. If the list is empty, any identifier is
  // accepted.
  std::vector<std::string> identifiers;
  // The team that must have signed the program. If the name is empty, any team is accepted.
  std::string team_identifier;
  // The required kind of certificate: 3, 4 or 6. With any other value, no process meets the
  // requirement. For example, a service without a signature has the kind 0. If it requires the same
  // kind from other processes, it trusts none of them.
  int32_t validation_category = 0;
};

// Return the team and the kind of certificate of this process's own signature. Without a valid
// signature, they return an empty string and 0. They block.
std::string GetCurrentProcessTeamIdentifier();
int32_t GetCurrentProcessValidationCategory();

// Builds the requirement that other processes are signed like this process. Each function may be
// called once at most. `HasSameTeamIdentifier` and `HasSameCertificateType` check this process's
// own signature, and block.
//
//   ProcessRequirement::Builder().Identifiers({"a", "b"})
//       .HasSameTeamIdentifier().HasSameCertificateType().Build()
class ProcessRequirement::Builder {
 public:
  // The program must have one of these identifiers, none of which may be empty.
  Builder Identifiers(std::vector<std::string> identifiers) &&;
  Builder HasSameTeamIdentifier() &&;
  Builder HasSameCertificateType() &&;

  // Returns std::nullopt if this process has no team, or no kind of certificate that is trusted.
  // Such a process can't tell which others come from the same publisher.
  std::optional<ProcessRequirement> Build() &&;

 private:
  ProcessRequirement requirement_;
};

// Returns whether `process`, which has sent a message, meets the requirement. If not, logs the
// reason. Blocks, since it reads the whole program.
//
// A positive result doesn't mean that the message is harmless. The user who runs the process can
// control it, for example with a debugger, and make it send anything. So never do more for such a
// process than its user is allowed to do.
bool ProcessIsSignedAndFulfillsRequirement(const ProcessRequirement& requirement,
                                           const platform::AuditToken& process);

}  // namespace base

#endif  // BASE_IDENTITY_PROCESS_REQUIREMENT_H_
