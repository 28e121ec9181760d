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

// The helper's end of the connection to one browser whose signature has been checked. protocol.h
// describes the messages. The next request is read only after the previous one has been answered,
// and no function waits for the browser. The connection belongs to a thread with a message pump of
// type kIO.
class HelperConnection : private base::MachPortWatcher {
 public:
  class Delegate {
   public:
    // Called when a request has arrived. The delegate has to call `Answer` later, and must not
    // destroy the connection before that.
    virtual void OnRequest(HelperConnection* connection, base::FilePath browser_path) = 0;
    // Called when the browser has closed its end or has broken the protocol. The delegate has to
    // destroy the connection.
    virtual void OnClosed(HelperConnection* connection) = 0;

   protected:
    virtual ~Delegate() = default;
  };

  HelperConnection(platform::BootstrapClient caller, Delegate* delegate);
  ~HelperConnection() override;

  uid_t user() const { return caller_.identity.effective_uid(); }

  // Sends the browser the handle through which it can send requests, and starts to watch for the
  // first request. This function, `ReadRequest` and `Answer` may call `OnClosed`, which destroys
  // this object.
  void Welcome();
  // Reads a request if one has arrived, and calls `OnRequest` with it. Must not be called while a
  // request is being carried out.
  void ReadRequest();
  // Sends the browser the result of its request, and starts to watch for the next request.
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
