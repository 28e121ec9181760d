#ifndef LUMET_UPDATER_IPC_REFUSING_STUB_H_
#define LUMET_UPDATER_IPC_REFUSING_STUB_H_

#include "base/functional/callback.h"
#include "components/named_ferry_ipc_server/message_pipe_server.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

// Refuses the clients of a background process that has been started but can't work, for example
// because it can't open the prefs.
//
// A client that has started a background process waits until the process offers its port. If the
// process simply exited, the client would wait until its timeout. So this class offers the port and
// closes each connection immediately.
//
// `on_refused` is posted for each refused client. The process must have a thread pool and an
// `IpcSupportThread`.
class RefusingStub {
 public:
  // `port` must already have the name that belongs to `address`.
  RefusingStub(ServerAddress address, base::ScopedMachReceiveRight port,
               base::RepeatingClosure on_refused);

 private:
  ferry::NamedFerryMessagePipeServer server_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_REFUSING_STUB_H_
