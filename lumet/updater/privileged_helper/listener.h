#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_LISTENER_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_LISTENER_H_

#include <optional>

#include "base/core/port_rights.h"
#include "base/functional/callback.h"
#include "base/identity/process_requirement.h"
#include "base/process/dispatch_source.h"
#include "platform/ports/bootstrap.h"

namespace updater {

// Takes the calls to the helper's port, and hangs up on all but browsers that are signed like the
// helper itself. A check may read gigabytes, so they run one at a time, on a thread of their own.
class HelperListener {
 public:
  using BrowserCallback = base::RepeatingCallback<void(platform::BootstrapClient)>;

  // `on_browser` runs on that thread. Blocks.
  HelperListener(base::ScopedMachReceiveRight port, BrowserCallback on_browser);
  // Waits for a check that is under way.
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
