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

// The numbers reach the update server.
enum class WorkerFailure : int32_t {
  kLost = 35,  // It ended before it answered.
  kNotFound = 71,
  kNotStarted = 73,
  kNotConnected = 76,
};

// A child that runs this version's updater in a worker's role (lumet/updater/roles/app_worker.h).
// It serves one pipe and ends when that is closed. Used by one sequence at a time.
class WorkerProcess {
 public:
  WorkerProcess() = default;
  WorkerProcess(const WorkerProcess&) = delete;
  WorkerProcess& operator=(const WorkerProcess&) = delete;
  // Doesn't block: the thread pool waits for the child, and kills it if it takes ten seconds.
  ~WorkerProcess();

  // Starts the child with these switches, and "system" in that scope, and answers the pipe to it.
  // `name` is for the log. Called once, where blocking is allowed; IPC must be running.
  base::Expected<ferry::ScopedMessagePipeHandle, WorkerFailure> Start(
      UpdaterScope scope, const char* name, const std::vector<const char*>& switches);

  // For a child that is busy with something that nobody wants any more.
  void Kill();

 private:
  base::Process process_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_WORKER_PROCESS_H_
