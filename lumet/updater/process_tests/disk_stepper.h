#ifndef LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_
#define LUMET_UPDATER_PROCESS_TESTS_DISK_STEPPER_H_

#include <optional>
#include <string>
#include <vector>

#include "base/core/scoped_fd.h"
#include "lumet/updater/testing/scratch_machine.h"

namespace updater {

// Runs a program on a machine one change of the disk at a time: whenever one of its threads, or of
// the processes that descend from it, is about to write, flush, make, rename or delete something,
// that thread waits for the test. So a test chooses its moment by what has happened, and finds it
// however fast or slow the machine is:
//
//   DiskStepper stepper(machine, command);
//   while (std::optional<DiskStepper::Step> step = stepper.Next())
//     if (IsTheMoment(*step)) machine.KillAll();
//   ScratchMachine::Finish(stepper.program());
//
// What is written to pipes and sockets is no step, nor are the lines of the log, the history and
// the standard streams.
class DiskStepper {
 public:
  struct Step {
    bool is_rename = false;
    // The file that is written or flushed, or the directory to which a name is relative. Empty for
    // a call that takes whole paths.
    std::string place;
  };

  // Whether the kernel lets this process hold the system calls of others.
  static bool IsAvailable();

  DiskStepper(ScratchMachine& machine, const std::vector<std::string>& argv);

  // Lets the last step happen, and waits for the next. Nothing once the machine is quiet, or after
  // five minutes without a step. Until then nobody else may wait for the machine.
  std::optional<Step> Next();
  // Makes the last step fail with this errno value instead.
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
