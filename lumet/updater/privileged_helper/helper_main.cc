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
  // The names of temporary folders contain this id. The updater deletes old temporary folders whose
  // names contain its own id. Because the helper uses the same id, the updater also deletes the
  // folders that a killed helper has left.
  base::SetBaseBundleID(kUpdaterBundleId);
  platform::ProvideCodeIdentities();
  const ScopedThreadPool thread_pool("UpdaterHelperThreadPool", /*threads=*/1);
  const base::SingleThreadTaskExecutor main_thread_tasks(base::MessagePumpType::kIO);
  return base::MakeRefCounted<PrivilegedHelperServer>(std::move(port))->Run();
}

// Waits until the kernel has closed the child's end of the pipe `child`. That happens when the
// child ends, even if one of its threads is stuck in a system call and the process never disappears
// entirely. Returns the exit code that the child has written to the pipe, or 1 if the child was
// killed before it could write one.
int WaitForEnd(const base::ScopedFD& child) {
  uint8_t exit_code = 1;
  while (TEMP_FAILURE_RETRY(read(child.get(), &exit_code, 1)) > 0) continue;
  return exit_code;
}

}  // namespace

// Runs the helper as two processes. The child serves the browsers, and reads their bundles. If a
// bundle lies on a file system that never responds, a thread of the child gets stuck in a system
// call, and the child never ends entirely. If systemd watched the child, it would believe that the
// service still runs, and would refuse to start the next helper that is installed. So systemd only
// watches the parent, which does nothing but wait for the child's exit code, and always ends.
int HelperMain(int argc, const char* const* argv) {
  base::ScopedMachReceiveRight port = platform::BootstrapAdopt();
  base::Pipe end;
  const pid_t parent = getpid();
  // If the pipe or the child can't be created, this process serves the browsers itself.
  const pid_t child = end.read_end.is_valid() ? fork() : -1;
  if (child > 0) {
    port.reset();
    end.write_end.reset();
    return WaitForEnd(end.read_end);
  }
  if (child == 0) {
    // When the parent is stopped, the child has to end as well.
    if (prctl(PR_SET_PDEATHSIG, SIGTERM) != 0 || getppid() != parent) return 1;
    // systemd must not wait for this process, which may never end entirely. While the service's
    // unit file exists, its line "KillMode=process" ensures that. But the helper deletes the unit
    // file before it ends, and then systemd waits for all processes in the service's control group.
    // So this process leaves the group.
    if (port.is_valid()) base::JoinTopmostControlGroup();
  }
  const uint8_t exit_code = static_cast<uint8_t>(Serve(argc, argv, std::move(port)));
  (void)base::WriteAll(end.write_end.get(), {&exit_code, 1});
  return exit_code;
}

}  // namespace updater
