#include "lumet/updater/ipc/refusing_stub.h"

#include <any>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {
namespace {

// Refuses a client: because of the empty value, the server doesn't even begin to set up a
// connection. This process exits soon, and might otherwise exit in the middle of the setup.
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
