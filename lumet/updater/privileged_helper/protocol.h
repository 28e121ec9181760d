#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_PROTOCOL_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_PROTOCOL_H_

#include <stddef.h>
#include <stdint.h>

// What a browser and the privileged helper say to each other, once the browser has looked up the
// helper's name. A caller that is refused, or that breaks these rules, sees the port die.
namespace updater {

// The name of the helper's port, of its job and of its program.
inline constexpr char kPrivilegedHelperName[] = "com.tarvel.TarvelBrowser.UpdaterPrivilegedHelper";

enum HelperMessage : uint32_t {
  // From the helper, when the caller has passed the check: the right to send requests.
  kHelperWelcome = 0,
  // From that very process: the path of the browser's bundle, and no handles.
  kHelperSetupRequest = 1,
  // From the helper, for each request in its order: the result, 32 bits.
  kHelperSetupAnswer = 2,
};

inline constexpr size_t kMaxBrowserPathSize = 4096;

// The result. Positive ones are the exit code of the updater's installation, or of `vdadmin`.
// Nothing is undone after a failure.
enum SystemSetupResult : int32_t {
  kSystemSetupSucceeded = 0,
  kFailedToRunUpdater = -1,
  kFailedToChangeOwner = -2,
  kFailedToSetPermissions = -3,
  kFailedToCreateTempDir = -4,
  kFailedToCopyUpdater = -5,
  kFailedToVerifyUpdater = -6,
  kFailedToReadBrowserInfo = -7,
  kFailedToRunAdminTool = -8,
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_PROTOCOL_H_
