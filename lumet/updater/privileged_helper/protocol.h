#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_PROTOCOL_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_PROTOCOL_H_

#include <stddef.h>
#include <stdint.h>

// The messages between a browser and the privileged helper. The browser first looks up the helper's
// port by its name. If the helper refuses the browser, or if the browser breaks the protocol, the
// helper closes the connection.
namespace updater {

// The name of the helper's port, of its systemd units and of its program.
inline constexpr char kPrivilegedHelperName[] = "com.tarvel.TarvelBrowser.UpdaterPrivilegedHelper";

enum HelperMessage : uint32_t {
  // The helper sends this once the browser has passed the check. It carries one handle: the right
  // to send requests.
  kHelperWelcome = 0,
  // The browser sends this to ask for the setup. It holds the absolute path of the browser's
  // bundle, and no handles. It must come from the very process that has passed the check, not from
  // a child.
  kHelperSetupRequest = 1,
  // The helper sends one of these for each request, in the order of the requests. It holds the
  // `SystemSetupResult` in 32 bits.
  kHelperSetupAnswer = 2,
};

inline constexpr size_t kMaxBrowserPathSize = 4096;

// The result of a setup. A positive result is the exit code with which the updater's installation
// or `vdadmin` has failed. After a failure, the steps that have succeeded are not undone.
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
