#ifndef PLATFORM_IDENTITY_CODE_IDENTITY_H_
#define PLATFORM_IDENTITY_CODE_IDENTITY_H_

#include <iosfwd>
#include <optional>
#include <string_view>

#include "platform/signatures/code_signature.h"

// Code signatures for programs that use all of `base`. The launcher, which checks signatures too,
// doesn't: so this is not part of `platform/signatures`.
namespace platform {

// Makes `base/identity` identify the program that a process runs by its code signature. The main
// function must call this before it starts other threads. `base::CodeIdentity::status` is then a
// `SignatureStatus`.
void ProvideCodeIdentities();

// Does the same as `Requirement::FromText`, and logs an error if `text` is malformed.
std::optional<Requirement> RequirementFromString(std::string_view text);

// Writes a status as text for logs, for example "not signed (2)".
std::ostream& operator<<(std::ostream& out, SignatureStatus status);

}  // namespace platform

#endif  // PLATFORM_IDENTITY_CODE_IDENTITY_H_
