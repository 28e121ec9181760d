#ifndef LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_
#define LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_

#include <optional>
#include <string>
#include <vector>

#include "base/core/scoped_fd.h"
#include "lumet/updater/testing/scratch_machine.h"

namespace updater {

// Runs a program on the test machine, and stops it before most changes of the disk, which are
// called steps. When the program or a process that it has started is about to write, flush, rename
// or delete a file, or to create a directory, the calling thread waits for the test. So a test can
// interrupt the program at an exact step, however fast the machine is:
//
//   DiskStepper stepper(machine, command);
//   while (std::optional<DiskStepper::Step> step = stepper.Next())
//     if (IsTheRightMoment(*step)) machine.KillAll();
//   ScratchMachine::Finish(stepper.program());
//
// Writes to pipes, sockets, the standard streams, the log and the event history don't count as
// steps.
class DiskStepper {
 public:
  struct Step {
    bool is_rename = false;
    // The path of the file that is written or flushed. In a step that creates, renames or deletes
    // something, the directory whose descriptor was passed to the system call, or an empty string
    // if none was passed.
    std::string place;
  };

  // Returns whether the kernel allows this process to stop the system calls of other processes.
  static bool IsAvailable();

  DiskStepper(ScratchMachine& machine, const std::vector<std::string>& argv);

  // Lets the last step happen, and waits for the next one. Returns std::nullopt when all processes
  // on the machine have ended, or after five minutes without a step. Until then, the test must not
  // wait for a process in any other way, because the process may be waiting for this function.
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
