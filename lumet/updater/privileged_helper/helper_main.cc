#include "lumet/updater/privileged_helper/helper_main.h"

#include <signal.h>
#include <stdint.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <utility>

#include "base/at_exit.h"
#include "base/core/control_group.h"
#include "base/core/scoped_fd.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/metrics/statistics_recorder.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/threading/platform_thread.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/privileged_helper/server.h"
#include "lumet/updater/util/paths.h"
#include "platform/identity/code_identity.h"
#include "platform/ports/bootstrap.h"

namespace updater {
namespace {

int Serve(int argc, const char* const* argv, base::ScopedMachReceiveRight port) {
  base::PlatformThread::SetName("UpdaterHelperMain");
  const base::AtExitManager at_exit;
  base::CommandLine::Init(argc, argv);
  base::InitLogging({});
  base::StatisticsRecorder::Install();
  // The updater clears away what a killed process has left under this name.
  base::SetBaseBundleID(kUpdaterBundleId);
  platform::ProvideCodeIdentities();
  const ScopedThreadPool thread_pool("UpdaterHelperThreadPool", /*threads=*/1);
  const base::SingleThreadTaskExecutor main_thread_tasks(base::MessagePumpType::kIO);
  return base::MakeRefCounted<PrivilegedHelperServer>(std::move(port))->Run();
}

// Returns once the child has let go of all that it had, with its exit code or, if it was killed, 1.
int WaitForEnd(const base::ScopedFD& child) {
  uint8_t exit_code = 1;
  while (TEMP_FAILURE_RETRY(read(child.get(), &exit_code, 1)) > 0) continue;
  return exit_code;
}

}  // namespace

// A caller's file system can keep the process that has asked it from ever going. systemd would take
// the helper for running, and refuse to start the next one's job. So the process that it knows asks
// nobody, and only waits for the one that serves.
int HelperMain(int argc, const char* const* argv) {
  base::ScopedMachReceiveRight port = platform::BootstrapAdopt();
  base::Pipe end;
  const pid_t parent = getpid();
  // Without a child, this process does it all.
  const pid_t child = end.read_end.is_valid() ? fork() : -1;
  if (child > 0) {
    port.reset();
    end.write_end.reset();
    return WaitForEnd(end.read_end);
  }
  if (child == 0) {
    // To stop the helper is to stop them both.
    if (prctl(PR_SET_PDEATHSIG, SIGTERM) != 0 || getppid() != parent) return 1;
    // The helper removes its unit, which alone keeps systemd from waiting for the whole group.
    if (port.is_valid()) base::JoinTopmostControlGroup();
  }
  const uint8_t exit_code = static_cast<uint8_t>(Serve(argc, argv, std::move(port)));
  (void)base::WriteAll(end.write_end.get(), {&exit_code, 1});
  return exit_code;
}

}  // namespace updater
