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
  // The helper sends this message when it has checked the browser's signature. The message carries
  // one handle, through which the browser sends its requests.
  kHelperWelcome = 0,
  // The browser sends this message to have the updater of the System scope installed. The message
  // holds the absolute path of the browser's bundle, and no handles. It must come from the process
  // whose signature was checked, and not from a child of that process.
  kHelperSetupRequest = 1,
  // The helper's answer to a request: the `SystemSetupResult`, in 32 bits. If a browser has sent
  // several requests, the answers come in the same order.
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
