#include "lumet/updater/privileged_helper/helper_main.h"

#include <utility>

#include "base/at_exit.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/metrics/statistics_recorder.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/threading/platform_thread.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/privileged_helper/server.h"
#include "platform/identity/code_identity.h"
#include "platform/ports/bootstrap.h"

namespace updater {

int HelperMain(int argc, const char* const* argv) {
  base::ScopedMachReceiveRight port = platform::BootstrapAdopt();
  base::PlatformThread::SetName("UpdaterHelperMain");
  const base::AtExitManager at_exit;
  base::CommandLine::Init(argc, argv);
  base::InitLogging({});
  base::StatisticsRecorder::Install();
  platform::ProvideCodeIdentities();
  const ScopedThreadPool thread_pool("UpdaterHelperThreadPool", /*threads=*/1);
  const base::SingleThreadTaskExecutor main_thread_tasks(base::MessagePumpType::kIO);
  return base::MakeRefCounted<PrivilegedHelperServer>(std::move(port))->Run();
}

}  // namespace updater
