#ifndef LUMET_UPDATER_WORKERS_TESTING_WORKER_PROGRAM_H_
#define LUMET_UPDATER_WORKERS_TESTING_WORKER_PROGRAM_H_

#include <sys/types.h>

#include <string>
#include <vector>

#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/testing/test_machine.h"

namespace updater {

// Lets this process start real workers on a test machine: runs IPC, and puts the test updater where
// they are looked for, behind a script that writes down each start.
class WorkerProgram {
 public:
  struct Start {
    pid_t pid;
    std::string switches;  // Without that of the channel.
  };

  explicit WorkerProgram(const TestMachine& machine);
  // Waits for all that this process has started, and for what those have started.
  ~WorkerProgram();

  // From now on these shell commands run in place of the updater.
  void ReplaceBy(const std::string& commands);

  std::vector<Start> starts() const;

 private:
  const base::FilePath starts_file_;
  const ferry::IpcSupportThread ipc_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_TESTING_WORKER_PROGRAM_H_
