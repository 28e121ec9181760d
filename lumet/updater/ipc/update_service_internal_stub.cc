#include "lumet/updater/ipc/update_service_internal_stub.h"

#include <utility>

#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/running_calls.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

class UpdateServiceInternalStub::Dispatch {
 public:
  using Interface = idl::UpdateServiceInternal;

  Dispatch(base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
           base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
      : service_(std::move(service)),
        calls_(std::move(task_started), std::move(task_ended)),
        server_({.server_name = ServerAddress{scope, ServerAddress::Service::kInternal}.Name()},
                base::BindRepeating([this](const ferry::PeerConnectionInfo&) {
                  return ferry::Implementation<Interface>(this);
                })) {
    server_.StartServer();
  }

  void On(Interface::Run, base::OnceClosure reply) {
    if (auto done = StartTask(std::move(reply))) service_->Run(std::move(done));
  }
  void On(Interface::Hello, base::OnceClosure reply) {
    if (auto done = StartTask(std::move(reply))) service_->Hello(std::move(done));
  }

 private:
  // Returns the completion for the service; or null, after the reply, if the caller has no room.
  base::OnceClosure StartTask(base::OnceClosure reply) {
    base::OnceClosure end_task = calls_.Start(server_.CurrentContext().peer);
    if (!end_task) {
      std::move(reply).Run();
      return nullptr;
    }
    const auto complete = [](base::OnceClosure reply, base::OnceClosure end_task) {
      std::move(reply).Run();
      std::move(end_task).Run();
    };
    return base::BindOnce(complete, std::move(reply), std::move(end_task));
  }

  const base::scoped_refptr<UpdateServiceInternal> service_;
  RunningCalls calls_;
  ferry::TypedFerryIpcServer<Interface> server_;
};

UpdateServiceInternalStub::UpdateServiceInternalStub(
    base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
    base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
    : dispatch_(std::make_unique<Dispatch>(std::move(service), scope, std::move(task_started),
                                           std::move(task_ended))) {}

UpdateServiceInternalStub::~UpdateServiceInternalStub() = default;

}  // namespace updater
