#ifndef LUMET_UPDATER_WORKERS_WORKER_PROCESS_H_
#define LUMET_UPDATER_WORKERS_WORKER_PROCESS_H_

#include <stdint.h>

#include <vector>

#include "base/containers/expected.h"
#include "base/process/process.h"
#include "ferry/public/system/handle.h"
#include "lumet/updater/util/scope.h"

namespace updater {

inline constexpr char kPatchWorkerSwitch[] = "patch-worker";
inline constexpr char kPatchWorkerBackgroundSwitch[] = "patch-worker-background-priority";
inline constexpr char kUnzipWorkerSwitch[] = "unzip-worker";

// The reason why a worker has returned no result. These numbers are sent to the update server, so
// they must not change.
enum class WorkerFailure : int32_t {
  kLost = 35,  // The worker exited before it returned a result.
  kNotFound = 71,
  kNotStarted = 73,
  kNotConnected = 76,
};

// A child process that runs this version of the updater as a worker (see
// lumet/updater/roles/app_worker.h). The worker serves one message pipe, and exits when the pipe is
// closed. Only one sequence at a time may use this object.
class WorkerProcess {
 public:
  WorkerProcess() = default;
  WorkerProcess(const WorkerProcess&) = delete;
  WorkerProcess& operator=(const WorkerProcess&) = delete;
  // Doesn't block: the thread pool waits for the worker, and kills it if it hasn't exited after ten
  // seconds.
  ~WorkerProcess();

  // Starts the worker with these switches, and with "--system" in the System scope. Returns the
  // pipe to the worker, or the reason for a failure. `name` is used in log messages. Blocks, and
  // may be called only once. The process must have an `IpcSupportThread`.
  base::Expected<ferry::ScopedMessagePipeHandle, WorkerFailure> Start(
      UpdaterScope scope, const char* name, const std::vector<const char*>& switches);

  // Kills the worker, for example because its call was cancelled.
  void Kill();

 private:
  base::Process process_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_WORKER_PROCESS_H_
