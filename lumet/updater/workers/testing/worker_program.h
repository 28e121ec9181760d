#ifndef LUMET_UPDATER_WORKERS_TESTING_WORKER_PROGRAM_H_
#define LUMET_UPDATER_WORKERS_TESTING_WORKER_PROGRAM_H_

#include <sys/types.h>

#include <string>
#include <vector>

#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/testing/test_machine.h"

namespace updater {

// Lets a test start real worker processes on a `TestMachine`. Installs a script as the updater's
// program, which records each start and then runs the test updater. Also provides the
// `IpcSupportThread`.
class WorkerProgram {
 public:
  struct Start {
    pid_t pid;
    std::string switches;  // Doesn't contain the switches for the IPC connection.
  };

  explicit WorkerProgram(const TestMachine& machine);
  // Waits until all child processes of this process have exited, and all processes that they have
  // started.
  ~WorkerProgram();

  // From now on, workers run these shell commands instead of the test updater.
  void ReplaceBy(const std::string& commands);

  std::vector<Start> starts() const;

 private:
  const base::FilePath starts_file_;
  const ferry::IpcSupportThread ipc_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_TESTING_WORKER_PROGRAM_H_
