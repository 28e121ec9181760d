#ifndef LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_
#define LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_

#include <optional>
#include <string>
#include <vector>

#include "base/core/scoped_fd.h"
#include "lumet/updater/testing/scratch_machine.h"

namespace updater {

// What is written to pipes, sockets, the standard streams, the log or the event history doesn't
// count as a step.
class DiskStepper {
 public:
  struct Step {
    bool is_rename = false;
    // The file that is written or flushed. For other system calls, the directory to which the name
    // is relative. Empty for system calls without such a directory.
    std::string place;
  };

  // Returns whether the kernel allows this process to hold the system calls of others.
  static bool IsAvailable();

  DiskStepper(ScratchMachine& machine, const std::vector<std::string>& argv);

  // Lets the last step happen, and waits for the next one. Returns std::nullopt when all processes
  // on the machine have ended, or after five minutes without a step. Until then the test must not
  // wait for the processes in any other way, since they are stopped.
  std::optional<Step> Next();
  // Makes the last step fail with this errno value, instead of letting it happen.
  void Fail(int error);

  const ScratchMachine::Running& program() const { return program_; }

 private:
  bool WaitForCall() const;
  std::optional<Step> TakeCall();
  void AnswerCall(int error);

  const ScratchMachine& machine_;
  base::ScopedFD listener_;
  ScratchMachine::Running program_;
  std::optional<uint64_t> held_call_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_
