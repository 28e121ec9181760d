#ifndef LUMET_UPDATER_TESTING_RUNNING_SYSTEMD_H_
#define LUMET_UPDATER_TESTING_RUNNING_SYSTEMD_H_

#include <optional>
#include <string>
#include <vector>

#include "lumet/updater/testing/scratch_machine.h"

namespace updater {

// Boots a `ScratchMachine` with the real systemd, which takes about a second. systemd is process 1
// in new namespaces. There, the machine's directories "run" and "etc/systemd/system" are mounted at
// "/run" and "/etc/systemd/system". Everything outside the machine's directory is read-only.
//
// When a process in the namespaces calls the machine's updater, this systemd starts the background
// process. For the User scope, the user "nobody" is logged in.
//
//   RunningSystemd systemd(*machine);
//   if (!systemd.refusal().empty()) GTEST_SKIP() << systemd.refusal();
//   systemd.Run(machine->UpdaterCommand(bundle, {"--install"}));
//
// When this object is destroyed, all processes in the namespaces are killed.
class RunningSystemd {
 public:
  explicit RunningSystemd(ScratchMachine& machine);
  RunningSystemd(const RunningSystemd&) = delete;
  RunningSystemd& operator=(const RunningSystemd&) = delete;
  ~RunningSystemd();

  // Returns the reason why systemd can't be booted here, or an empty string if it was booted.
  const std::string& refusal() const { return refusal_; }

  // Runs a program in the namespaces as the user `as`. By default, this is the user of the scope's
  // updater.
  ScratchMachine::Outcome Run(const std::vector<std::string>& argv,
                              std::optional<uid_t> as = std::nullopt);
  // Runs `systemctl`, which talks to root's systemd in the System scope, and to the user's in the
  // User scope.
  ScratchMachine::Outcome Systemctl(std::vector<std::string> words);

 private:
  bool MakeControlGroup();
  bool StartInNamespaces();
  void WaitUntilBooted();

  ScratchMachine& machine_;
  std::string refusal_;
  base::FilePath control_group_;
  ScratchMachine::Running unshare_;
  int pid_ = 0;
};

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_RUNNING_SYSTEMD_H_
