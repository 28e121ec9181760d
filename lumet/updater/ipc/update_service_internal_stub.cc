/*
 * Receives calls from other processes and passes them to an `UpdateServiceInternal` in this
 * process. `Admit` decides about a client when it connects. Its messages then reach the `On`
 * overloads, and `Forward` registers each one in `calls_` before the service may run it. `Retire`
 * acts on the same `calls_`.
 */
#include "lumet/updater/ipc/update_service_internal_stub.h"

#include <utility>

#include "base/files/places.h"
#include "base/task/sequenced_task_runner.h"
#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/running_calls.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

class UpdateServiceInternalStub::Dispatch {
 public:
  using Interface = idl::UpdateServiceInternal;

  Dispatch(base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
           base::RepeatingClosure task_started, base::RepeatingClosure task_ended,
           base::ScopedMachReceiveRight port, base::RepeatingClosure on_outlived)
      : service_(std::move(service)),
        calls_(std::move(task_started), std::move(task_ended)),
        server_({.server_name = ServerAddress{scope, ServerAddress::Service::kInternal}.Name(),
                 .port = std::move(port)},
                base::BindRepeating(&Dispatch::Admit, base::Unretained(this))),
        on_outlived_(std::move(on_outlived)) {
    // Starting waits until the constructor's body because `Admit` reads `on_outlived_`, which is
    // declared after `server_` and so is initialized after it.
    server_.StartServer();
  }

  // Unlike `UpdateServiceStub`, this class gives its owner no choice of `Retirement`.
  void Retire(base::OnceClosure done) { calls_.Retire(Retirement::kSoon, std::move(done)); }

  void On(Interface::Run, base::OnceClosure reply) {
    Forward(&UpdateServiceInternal::Run, std::move(reply));
  }
  void On(Interface::Hello, base::OnceClosure reply) {
    Forward(&UpdateServiceInternal::Hello, std::move(reply));
  }

 private:
  ferry::Implementation<Interface> Admit(const ferry::PeerConnectionInfo&) {
    if (!base::GetExecutablePath().empty()) return this;
    // Posted rather than run directly, so that `Admit` first returns null and the client is
    // refused. Further clients post the closure again, so it must tolerate running more than once.
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, on_outlived_);
    return nullptr;
  }

  void Forward(void (UpdateServiceInternal::*method)(base::OnceClosure), base::OnceClosure reply) {
    // The peer is read now, while its message is being handled. A queued call may run later, when
    // the server's current context is no longer this one.
    const auto call = calls_.Start(server_.CurrentContext().peer, CallKind::kOperation);
    if (!call) return std::move(reply).Run();
    // Binding `service_` keeps a reference to the service while the call is queued. `EndAfter`
    // ties the end of the call to the reply, so the call counts as unfinished until the service is
    // done.
    call->RunOrQueue(base::BindOnce(method, service_, call->EndAfter(std::move(reply))));
  }

  const base::scoped_refptr<UpdateServiceInternal> service_;
  RunningCalls calls_;
  ferry::TypedFerryIpcServer<Interface> server_;
  const base::RepeatingClosure on_outlived_;
};

UpdateServiceInternalStub::UpdateServiceInternalStub(
    base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
    base::RepeatingClosure task_started, base::RepeatingClosure task_ended,
    base::ScopedMachReceiveRight port, base::RepeatingClosure on_outlived)
    : dispatch_(std::make_unique<Dispatch>(std::move(service), scope, std::move(task_started),
                                           std::move(task_ended), std::move(port),
                                           std::move(on_outlived))) {}

// Defined here because `std::unique_ptr` needs the complete `Dispatch` to delete it, and the
// header only declares that class.
UpdateServiceInternalStub::~UpdateServiceInternalStub() = default;

void UpdateServiceInternalStub::Retire(base::OnceClosure done) {
  dispatch_->Retire(std::move(done));
}

}  // namespace updater
