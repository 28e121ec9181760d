#include "lumet/updater/ipc/refusing_stub.h"

#include <any>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {
namespace {

// Called when a client connects. Returns an empty value, which makes the server refuse the client
// before it sets up a connection. Since this process exits soon, it might otherwise exit in the
// middle of the setup.
std::any Refuse(const base::RepeatingClosure& on_refused, const ferry::PeerConnectionInfo&) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, on_refused);
  return {};
}

}  // namespace

RefusingStub::RefusingStub(ServerAddress address, base::ScopedMachReceiveRight port,
                           base::RepeatingClosure on_refused)
    : server_({.server_name = address.Name(), .port = std::move(port)},
              base::BindRepeating(&Refuse, std::move(on_refused)), base::DoNothing()) {
  server_.StartServer();
}

}  // namespace updater
