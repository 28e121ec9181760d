#include "lumet/updater/roles/app_file_workers.h"

#include "base/diagnostics/command_line.h"
#include "base/process/process.h"
#include "components/services/patch/file_patcher_impl.h"
#include "components/services/unzip/unzipper_impl.h"
#include "lumet/updater/roles/app_serving.h"
#include "lumet/updater/workers/worker_process.h"

namespace updater {
namespace {

class AppPatchWorker : public AppServing<patch::FilePatcherImpl> {
  int Initialize() override {
    if (const int error = AppWorker::Initialize()) return error;
    // Lowers the priority only after the worker has connected to its parent. The parent waits for
    // the connection only for a limited time, which a process with low priority could exceed.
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
