#ifndef LUMET_UPDATER_IPC_REFUSING_STUB_H_
#define LUMET_UPDATER_IPC_REFUSING_STUB_H_

#include "base/functional/callback.h"
#include "components/named_ferry_ipc_server/message_pipe_server.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

// For a server that has been started and finds that it can't serve. Its client waits for the name
// to appear, and has no other way to learn that: this takes the name and hangs up on the client.
//
// `on_refused` is posted for each caller. Needs the thread pool and IPC support.
class RefusingStub {
 public:
  // `port` has the address's name.
  RefusingStub(ServerAddress address, base::ScopedMachReceiveRight port,
               base::RepeatingClosure on_refused);

 private:
  ferry::NamedFerryMessagePipeServer server_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_REFUSING_STUB_H_
