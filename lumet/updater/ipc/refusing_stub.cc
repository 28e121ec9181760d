#include "lumet/updater/ipc/refusing_stub.h"

#include <any>
#include <memory>
#include <utility>

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {
namespace {

std::any AdmitAnybody(const ferry::PeerConnectionInfo&) { return true; }

// Not by the validator, which would log that the caller isn't trusted.
void HangUp(const base::RepeatingClosure& on_refused, ferry::ScopedMessagePipeHandle,
            const ferry::PeerConnectionInfo&, const std::any&,
            std::unique_ptr<ferry::IsolatedConnection>) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, on_refused);
}

}  // namespace

RefusingStub::RefusingStub(ServerAddress address, base::RepeatingClosure on_refused)
    : server_({.server_name = address.Name()}, base::BindRepeating(&AdmitAnybody),
              base::BindRepeating(&HangUp, std::move(on_refused))) {
  server_.StartServer();
}

}  // namespace updater
