#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_LISTENER_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_LISTENER_H_

#include <optional>

#include "base/core/port_rights.h"
#include "base/functional/callback.h"
#include "base/identity/process_requirement.h"
#include "base/process/dispatch_source.h"
#include "platform/ports/bootstrap.h"

namespace updater {

// Accepts connections to the privileged helper's port. Checks the signature of each calling
// program, and closes the connection unless the program is a browser that is signed by the same
// team as the helper. A check may have to read gigabytes. So the checks run one after the other, on
// a separate thread that belongs to the listener.
class HelperListener {
 public:
  using BrowserCallback = base::RepeatingCallback<void(platform::BootstrapClient)>;

  // Starts to accept connections. Calls `on_browser` on the listener's thread for each browser that
  // has passed the check. Blocks while it reads the helper's own signature.
  HelperListener(base::ScopedMachReceiveRight port, BrowserCallback on_browser);
  // Waits until a check that is under way has ended.
  ~HelperListener();

 private:
  void TakeCall();

  base::ScopedMachReceiveRight port_;
  const BrowserCallback on_browser_;
  const std::optional<base::ProcessRequirement> requirement_;
  std::optional<base::DispatchSourceMach> source_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_LISTENER_H_
