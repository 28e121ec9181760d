#ifndef LUMET_UPDATER_ROLES_APP_SERVING_H_
#define LUMET_UPDATER_ROLES_APP_SERVING_H_

#include <memory>

#include "ferry/public/bindings/self_owning_receiver.h"
#include "lumet/updater/roles/app_worker.h"

namespace updater {

// A worker process that offers one `Service` to its parent. `Service::Interface` names the
// interface that the parent calls.
template <typename Service>
class AppServing : public AppWorker {
  void Serve(ferry::ScopedMessagePipeHandle pipe) override {
    using Interface = typename Service::Interface;
    ferry::SelfOwningReceiver<Interface>::Create(std::make_unique<Service>(),
                                                 ferry::PendingReceiver<Interface>(std::move(pipe)))
        ->set_disconnect_handler(
            base::BindOnce([self = base::scoped_refptr(this)] { self->Shutdown(0); }));
  }
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_SERVING_H_
