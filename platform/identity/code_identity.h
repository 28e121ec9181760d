#ifndef PLATFORM_IDENTITY_CODE_IDENTITY_H_
#define PLATFORM_IDENTITY_CODE_IDENTITY_H_

#include <iosfwd>
#include <optional>
#include <string_view>

#include "platform/signatures/code_signature.h"

// Functions that deal with code signatures and need all of `base`. They aren't in
// `platform/signatures`, because the launcher uses that library, but only a small part of `base`.
namespace platform {

// Sets the function by which `base/identity` finds out who has signed the program that a process
// runs. The main function must call this before it starts other threads. The value of
// `base::CodeIdentity::status` is then a `SignatureStatus`.
void ProvideCodeIdentities();

// Calls `Requirement::FromText`, and logs an error if `text` is malformed.
std::optional<Requirement> RequirementFromString(std::string_view text);

// Writes a status as text for logs, for example "not signed (2)".
std::ostream& operator<<(std::ostream& out, SignatureStatus status);

}  // namespace platform

#endif  // PLATFORM_IDENTITY_CODE_IDENTITY_H_
