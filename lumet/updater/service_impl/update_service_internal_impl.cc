#include <utility>

#include "base/diagnostics/logging.h"
#include "lumet/updater/service_impl/post_reply.h"
#include "lumet/updater/service_impl/services.h"

namespace updater {
namespace {

class UpdateServiceInternalImpl final : public UpdateServiceInternal {
 public:
  explicit UpdateServiceInternalImpl(
      base::RepeatingCallback<base::scoped_refptr<UpdateService>()> connect)
      : connect_(std::move(connect)) {}

  void Run(base::OnceClosure callback) override {
    VLOG(1) << "Run";
    const base::scoped_refptr<UpdateService> service = connect_.Run();
    const auto keep_service_until_done = [](base::scoped_refptr<UpdateService>,
                                            base::OnceClosure done) { std::move(done).Run(); };
    service->RunPeriodicTasks(
        base::BindOnce(keep_service_until_done, service, std::move(callback)));
  }

  void Hello(base::OnceClosure callback) override {
    VLOG(1) << "Hello";
    std::move(callback).Run();
  }

 private:
  const base::RepeatingCallback<base::scoped_refptr<UpdateService>()> connect_;
};

class UpdateServiceInternalImplInactive final : public UpdateServiceInternal {
 public:
  void Run(base::OnceClosure callback) override {
    VLOG(1) << "Run (Inactive)";
    PostReply(FROM_HERE, std::move(callback));
  }

  void Hello(base::OnceClosure callback) override {
    VLOG(1) << "Hello (Inactive)";
    PostReply(FROM_HERE, std::move(callback));
  }
};

}  // namespace

base::scoped_refptr<UpdateServiceInternal> MakeInternalService(
    base::RepeatingCallback<base::scoped_refptr<UpdateService>()> connect) {
  return base::MakeRefCounted<UpdateServiceInternalImpl>(std::move(connect));
}

base::scoped_refptr<UpdateServiceInternal> MakeInactiveInternalService() {
  return base::MakeRefCounted<UpdateServiceInternalImplInactive>();
}

}  // namespace updater
