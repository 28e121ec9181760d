/*
 * Forwards calls of the internal update service to another process. Each proxy has one
 * `ServerConnection` that carries both methods.
 */
#include "lumet/updater/ipc/update_service_internal_proxy.h"

#include <utility>

#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/server_connection.h"

namespace updater {
namespace {

using Interface = idl::UpdateServiceInternal;

class InternalProxy final : public UpdateServiceInternal {
 public:
  // `TimeDelta::Max()` is also the default `timeout` of `UpdateServiceProxyFerryImpl::Create`: the
  // caller sets no shorter limit for connecting.
  explicit InternalProxy(UpdaterScope scope)
      : connection_(base::MakeRefCounted<ServerConnection<Interface>>(
            ServerAddress{scope, ServerAddress::Service::kInternal}, base::TimeDelta::Max())) {}

  void Run(base::OnceClosure callback) override {
    // The empty braces are the answer for a failed call. A closure takes no arguments, so there is
    // no error to pass.
    connection_->Ask<Interface::Run>(std::move(callback), {});
  }
  void Hello(base::OnceClosure callback) override {
    connection_->Ask<Interface::Hello>(std::move(callback), {});
  }

 private:
  const base::scoped_refptr<ServerConnection<Interface>> connection_;
};

}  // namespace

base::scoped_refptr<UpdateServiceInternal> CreateUpdateServiceInternalProxy(UpdaterScope scope) {
  return base::MakeRefCounted<InternalProxy>(scope);
}

}  // namespace updater
