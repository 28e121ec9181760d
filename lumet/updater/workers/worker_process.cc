/*
 * Launches the updater's executable as a child process and connects to it through a Ferry message
 * pipe. `Start` returns a different `WorkerFailure` for a missing program, a failed launch and a
 * failed connection. The methods share `process_`: once it is valid, `Kill` can signal the child,
 * and the destructor hands it over to `Reap` on the thread pool.
 */
#include "lumet/updater/workers/worker_process.h"

#include <signal.h>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
#include "ferry/platform/platform_channel.h"
#include "ferry/public/system/invitation.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr base::TimeDelta kTimeToEnd = base::Seconds(10);

void Reap(base::Process child) {
  if (child.WaitForExitWithTimeout(kTimeToEnd, nullptr)) return;
  kill(child.Pid(), SIGKILL);
  // SIGKILL ends the child but doesn't reap it. Without this second wait, it would remain as a
  // zombie.
  child.WaitForExit(nullptr);
}

}  // namespace

WorkerProcess::~WorkerProcess() {
  if (!process_.IsValid()) return;
  base::ThreadPool::PostTask(FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()},
                             base::BindOnce(&Reap, std::move(process_)));
}

base::Expected<ferry::ScopedMessagePipeHandle, WorkerFailure> WorkerProcess::Start(
    UpdaterScope scope, const char* name, const std::vector<const char*>& switches) {
  CHECK(!process_.IsValid());
  const std::optional<base::FilePath> program = GetUpdaterExecutablePath(scope);
  if (!program || access(program->value().c_str(), F_OK) != 0) return WorkerFailure::kNotFound;
  base::CommandLine command_line(program->value());
  for (const char* const switch_name : switches) command_line.AppendSwitch(switch_name);
  if (scope == UpdaterScope::kSystem) command_line.AppendSwitch(kSystemSwitch);

  ferry::PlatformChannel channel;
  base::LaunchOptions options;
  if (channel.PrepareToPassRemoteEndpoint(&options, &command_line)) {
    VLOG(2) << "Launching " << command_line.GetCommandLineString();
    process_ = base::LaunchProcess(command_line, std::move(options));
  }
  // This also covers a channel that couldn't be prepared, because the launch is then skipped.
  if (!process_.IsValid()) {
    VLOG(2) << "Failure.";
    return WorkerFailure::kNotStarted;
  }

  // If this fails, `process_` stays valid, so the destructor still waits for the child that is
  // already running.
  ferry::ScopedMessagePipeHandle pipe =
      ferry::OutgoingInvitation::SendIsolated(channel.TakeLocalEndpoint(), "", process_);
  if (pipe.is_valid()) return pipe;
  VLOG(0) << "Failed to send Ferry invitation to the " << name << " process.";
  return WorkerFailure::kNotConnected;
}

void WorkerProcess::Kill() {
  // No thread has waited for the child yet. So the kernel hasn't given its process ID to another
  // process, even if the child has exited.
  if (process_.IsValid()) kill(process_.Pid(), SIGKILL);
}

}  // namespace updater
