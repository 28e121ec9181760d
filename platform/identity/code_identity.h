#ifndef PLATFORM_IDENTITY_CODE_IDENTITY_H_
#define PLATFORM_IDENTITY_CODE_IDENTITY_H_

#include <iosfwd>
#include <optional>
#include <string_view>

#include "platform/signatures/code_signature.h"

// Code signatures for programs that have base; the launcher, which checks them too, has not.
namespace platform {

// Lets base/identity tell by its signature what program a process runs. Called once by the main
// function, before other threads run. The status is a `SignatureStatus`.
void ProvideCodeIdentities();

// `Requirement::FromText` that logs a text it can't read.
std::optional<Requirement> RequirementFromString(std::string_view text);

// For logs: "not signed (2)".
std::ostream& operator<<(std::ostream& out, SignatureStatus status);

}  // namespace platform

#endif  // PLATFORM_IDENTITY_CODE_IDENTITY_H_
