#include "lumet/updater/ipc/update_service_internal_stub.h"

#include <utility>

#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

class UpdateServiceInternalStub::Dispatch {
 public:
  using Interface = idl::UpdateServiceInternal;

  Dispatch(base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
           base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
      : service_(std::move(service)),
        task_started_(std::move(task_started)),
        task_ended_(std::move(task_ended)),
        server_({.server_name = ServerAddress{scope, ServerAddress::Service::kInternal}.Name()},
                base::BindRepeating([this](const ferry::PeerConnectionInfo&) {
                  return ferry::Implementation<Interface>(this);
                })) {
    server_.StartServer();
  }

  void On(Interface::Run, base::OnceClosure reply) { service_->Run(StartTask(std::move(reply))); }
  void On(Interface::Hello, base::OnceClosure reply) {
    service_->Hello(StartTask(std::move(reply)));
  }

 private:
  base::OnceClosure StartTask(base::OnceClosure reply) {
    task_started_.Run();
    const auto complete = [task_ended = task_ended_](base::OnceClosure reply) {
      std::move(reply).Run();
      task_ended.Run();
    };
    return base::BindOnce(complete, std::move(reply));
  }

  const base::scoped_refptr<UpdateServiceInternal> service_;
  const base::RepeatingClosure task_started_;
  const base::RepeatingClosure task_ended_;
  ferry::TypedFerryIpcServer<Interface> server_;
};

UpdateServiceInternalStub::UpdateServiceInternalStub(
    base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
    base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
    : dispatch_(std::make_unique<Dispatch>(std::move(service), scope, std::move(task_started),
                                           std::move(task_ended))) {}

UpdateServiceInternalStub::~UpdateServiceInternalStub() = default;

}  // namespace updater
