#ifndef PLATFORM_IDENTITY_CODE_IDENTITY_H_
#define PLATFORM_IDENTITY_CODE_IDENTITY_H_

namespace platform {

// Lets base/identity tell by its signature what program a process runs. Called once by the main
// function, before other threads run. The status is a `SignatureStatus`.
void ProvideCodeIdentities();

}  // namespace platform

#endif  // PLATFORM_IDENTITY_CODE_IDENTITY_H_
