#ifndef LUMET_UPDATER_TESTING_RUNNING_SYSTEMD_H_
#define LUMET_UPDATER_TESTING_RUNNING_SYSTEMD_H_

#include <optional>
#include <string>
#include <vector>

#include "lumet/updater/testing/scratch_machine.h"

namespace updater {

// Boots a scratch machine with the real systemd, which takes about a second. It is process 1 of new
// namespaces, in which the tree's "run" and "etc/systemd/system" are those of "/", and nothing
// outside the tree can be written. It starts the servers of the System scope that are called in
// there. For the User scope, nobody is logged in as well.
//
//   RunningSystemd systemd(*machine);
//   if (!systemd.refusal().empty()) GTEST_SKIP() << systemd.refusal();
//   systemd.Run(machine->UpdaterCommand(bundle, {"--install"}));
//
// When the object goes, so does every process in there.
class RunningSystemd {
 public:
  explicit RunningSystemd(ScratchMachine& machine);
  RunningSystemd(const RunningSystemd&) = delete;
  RunningSystemd& operator=(const RunningSystemd&) = delete;
  ~RunningSystemd();

  // Why this machine doesn't allow it; empty if it does.
  const std::string& refusal() const { return refusal_; }

  // Runs a program in the namespaces: as who serves the scope, unless another is named.
  ScratchMachine::Outcome Run(const std::vector<std::string>& argv,
                              std::optional<uid_t> as = std::nullopt);
  // Talks to the scope's systemd.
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
