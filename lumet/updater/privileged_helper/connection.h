#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_CONNECTION_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_CONNECTION_H_

#include <stdint.h>
#include <sys/types.h>

#include "base/core/port_rights.h"
#include "base/core/raw_ptr.h"
#include "base/files/file_path.h"
#include "base/message_loop/io_watcher.h"
#include "platform/ports/bootstrap.h"

namespace updater {

// The helper's end of protocol.h, for a caller that has passed the check. It reads a request only
// when the one before has its answer, and never waits for the caller. Belongs to a thread with a
// message pump of type kIO.
class HelperConnection : private base::MachPortWatcher {
 public:
  class Delegate {
   public:
    // The connection must live until it has been given the `Answer`.
    virtual void OnRequest(HelperConnection* connection, base::FilePath browser_path) = 0;
    // The caller has gone, or broken the rules. The delegate destroys the connection.
    virtual void OnClosed(HelperConnection* connection) = 0;

   protected:
    virtual ~Delegate() = default;
  };

  HelperConnection(platform::BootstrapClient caller, Delegate* delegate);
  ~HelperConnection() override;

  uid_t user() const { return caller_.identity.effective_uid(); }

  // Each of these may call `OnClosed`.
  void Welcome();
  // Takes a request that has arrived, if any. Not between a request and its answer.
  void ReadRequest();
  void Answer(int32_t result);

 private:
  void AwaitRequest();
  void OnMachMessageReceived(int port) override { ReadRequest(); }

  platform::BootstrapClient caller_;
  const base::raw_ptr<Delegate> delegate_;
  base::ScopedMachReceiveRight requests_;
  base::MachPortWatchController watch_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_CONNECTION_H_
