/*
 * Provides the roles of two worker processes, one that patches files and one that unzips them. The
 * shared template connects the pipe it is given to a new service object, and ends the process with
 * 0 when the client disconnects. The patch worker can also lower its own priority while it is
 * being initialized.
 */
#include "lumet/updater/app/app_file_workers.h"

#include <memory>

#include "base/diagnostics/command_line.h"
#include "base/process/process.h"
#include "components/services/patch/file_patcher_impl.h"
#include "components/services/unzip/unzipper_impl.h"
#include "ferry/public/bindings/self_owning_receiver.h"
#include "lumet/updater/app/app_worker.h"
#include "lumet/updater/workers/worker_process.h"

namespace updater {
namespace {

// `Service` must name its IPC interface as `Interface` and be constructible without arguments.
template <typename Service>
class AppServing : public AppWorker {
  void Serve(ferry::ScopedMessagePipeHandle pipe) override {
    using Interface = typename Service::Interface;
    // The receiver owns the service, so nothing here has to keep either of them. The disconnect
    // handler holds a reference to the role, which therefore still exists when the client goes
    // away.
    ferry::SelfOwningReceiver<Interface>::Create(std::make_unique<Service>(),
                                                 ferry::PendingReceiver<Interface>(std::move(pipe)))
        ->set_disconnect_handler(
            base::BindOnce([self = base::scoped_refptr(this)] { self->Shutdown(0); }));
  }
};

class AppPatchWorker : public AppServing<patch::FilePatcherImpl> {
  int Initialize() override {
    // An error is returned unchanged. `App::Run` then ends with it before any task runs.
    if (const int error = AppWorker::Initialize()) return error;
    // Not before: taking the channel has a time limit.
    if (base::CommandLine::ForCurrentProcess()->HasSwitch(kPatchWorkerBackgroundSwitch))
      base::Process::Current().SetPriority(base::Process::Priority::kBackground);
    return 0;
  }
};

using AppUnzipWorker = AppServing<unzip::UnzipperImpl>;

}  // namespace

base::scoped_refptr<App> MakeAppPatchWorker() { return base::MakeRefCounted<AppPatchWorker>(); }

base::scoped_refptr<App> MakeAppUnzipWorker() { return base::MakeRefCounted<AppUnzipWorker>(); }

}  // namespace updater
