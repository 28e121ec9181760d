/*
 * Boots a real systemd inside a control group and namespaces of its own, on top of a
 * ScratchMachine, and runs programs beside it. The constructor takes its steps in order and stops
 * at the first impossible one, leaving the reason in `refusal_`. What succeeded is recorded in
 * `control_group_` and `pid_`, which tell the destructor what to undo. Later commands enter the
 * namespaces of process `pid_`, so they need an empty refusal().
 */
#include "lumet/updater/testing/running_systemd.h"

#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "testing/eventually.h"

namespace updater {
namespace {

constexpr uid_t kRoot = 0;

// Returns the directory of this process's control group (version 2), or an empty path if there is
// none.
base::FilePath OwnControlGroup() {
  std::string groups;
  base::ReadFileToString(base::FilePath("/proc/self/cgroup"), &groups);
  for (const std::string& line : base::SplitString(groups, "\n", base::WhitespaceHandling::kKeep,
                                                   base::SplitResult::kNonEmpty)) {
    // The line of version 2 looks like "0::/user.slice". Cutting off three characters leaves
    // "/user.slice", whose slash joins it to the mount point: "/sys/fs/cgroup/user.slice".
    if (!line.starts_with("0::")) continue;
    // The second directory is used where versions 1 and 2 are mounted side by side. The file
    // cgroup.controllers exists in version 2 only, so it tells which of the two is right.
    for (const std::string top : {"/sys/fs/cgroup", "/sys/fs/cgroup/unified"})
      if (base::PathExists(base::FilePath(top + "/cgroup.controllers")))
        return base::FilePath(top + line.substr(3));
  }
  return {};
}

// Works from the leaves up, because the kernel refuses to remove a control group that still has
// children or processes. The files in a group needn't be deleted first.
void RemoveControlGroup(const base::FilePath& group) {
  base::FileEnumerator(group, /*recursive=*/false, base::FileEnumerator::DIRECTORIES)
      .ForEach(&RemoveControlGroup);
  rmdir(group.value().c_str());
}

// Waits until `file` exists. Returns false if the process `maker` exits without having created it.
bool WaitForFile(const base::FilePath& file, const base::Process& maker) {
  // The zero timeout makes this a mere poll of `maker`, so its early death ends the wait at once.
  const auto is_decided = [&] {
    return base::PathExists(file) || maker.WaitForExitWithTimeout(base::TimeDelta(), nullptr);
  };
  // The file is checked again because the wait also ends when `maker` exits. A maker that created
  // the file and then exited counts as a success.
  return testing::Eventually(is_decided) && base::PathExists(file);
}

}  // namespace

RunningSystemd::RunningSystemd(ScratchMachine& machine) : machine_(machine) {
  if (geteuid() != kRoot) {
    refusal_ = "Only root can boot systemd";
  } else if (!base::PathExists(base::FilePath("/lib/systemd/systemd"))) {
    refusal_ = "systemd isn't installed";
  } else if (!MakeControlGroup()) {
    refusal_ = "There can be no control group for systemd";
  } else if (!StartInNamespaces()) {
    refusal_ = "There can be no namespaces for systemd";
  } else {
    WaitUntilBooted();
  }
}

RunningSystemd::~RunningSystemd() {
  // `pid_` is set only when StartInNamespaces succeeds. Killing process 1 of a PID namespace makes
  // the kernel kill the others in it. This must come before the removal of the control group,
  // which fails while processes are in it.
  if (pid_ != 0) {
    kill(pid_, SIGKILL);
    ScratchMachine::Finish(unshare_);
  }
  if (!control_group_.empty()) RemoveControlGroup(control_group_);
}

bool RunningSystemd::MakeControlGroup() {
  const base::FilePath own = OwnControlGroup();
  if (own.empty()) return false;
  const base::FilePath group = own.Append(machine_.root().BaseName());
  if (mkdir(group.value().c_str(), 0755) != 0) return false;
  // Set only after mkdir has succeeded, so that the destructor doesn't remove a group that this
  // object didn't create.
  control_group_ = group;
  return true;
}

// The shell moves itself into the control group by writing 0 to cgroup.procs, and then becomes the
// next program with exec. So setpriv, unshare and their children start in that group, and
// `--cgroup` makes it the root of the new namespace.
bool RunningSystemd::StartInNamespaces() {
  // If this process is killed, the kernel kills unshare (`--pdeathsig`), and then also systemd
  // (`--kill-child`).
  unshare_ = machine_.Start(
      {"/bin/sh", "-c", "echo 0 > \"$0/cgroup.procs\" && exec \"$@\"", control_group_.value(),
       "setpriv", "--pdeathsig=KILL", "unshare", "--pid", "--mount", "--cgroup", "--uts", "--ipc",
       "--kill-child", "/bin/sh", BOOT_SYSTEMD, machine_.root().value(),
       machine_.Home(ScratchMachine::kNobody).value()},
      kRoot);
  const base::FilePath file = machine_.Path("systemd.pid");
  if (!WaitForFile(file, unshare_.process)) return false;
  std::string pid;
  // The file is read once, as soon as it exists, so it must appear with its whole content. An
  // incomplete number would crash the test or give a wrong `pid_`.
  CHECK(base::ReadFileToString(file, &pid) &&
        base::StringToInt(base::TrimWhitespaceASCII(pid), &pid_));
  return true;
}

void RunningSystemd::WaitUntilBooted() {
  const char* const unit =
      machine_.scope() == UpdaterScope::kSystem ? "default.target" : "session-of-nobody.service";
  CHECK_LOGGED(WaitForFile(machine_.Path("run/systemd/private"), unshare_.process))
      << "systemd has ended";
  // Without "--no-block", systemctl returns only when the start job has finished, so the unit has
  // been started when the constructor ends.
  const ScratchMachine::Outcome started = Run({"systemctl", "start", unit}, kRoot);
  CHECK_LOGGED(started.exit_code == 0) << started.errors;
}

ScratchMachine::Outcome RunningSystemd::Run(const std::vector<std::string>& argv,
                                            std::optional<uid_t> as) {
  const uid_t user = as.value_or(machine_.user());
  const std::string id = base::NumberToString(user);
  // Entering the namespaces needs root, so nsenter itself runs as root and then switches to
  // `user`. HOME has to be set again through env, since ScratchMachine::Start has set it to root's
  // home.
  std::vector<std::string> words = {"/usr/bin/nsenter",
                                    "--target=" + base::NumberToString(pid_),
                                    "--pid",
                                    "--mount",
                                    "--setuid=" + id,
                                    "--setgid=" + id,
                                    "env",
                                    "HOME=" + machine_.Home(user).value()};
  words.insert(words.end(), argv.begin(), argv.end());
  return machine_.Run(words, kRoot);
}

ScratchMachine::Outcome RunningSystemd::Systemctl(std::vector<std::string> words) {
  if (machine_.scope() == UpdaterScope::kSystem) {
    words.insert(words.begin(), "systemctl");
  } else {
    // `systemctl --user` finds the user's systemd through XDG_RUNTIME_DIR, which the environment
    // from ScratchMachine::Start lacks. The number is kNobody.
    words.insert(words.begin(), {"env", "XDG_RUNTIME_DIR=/run/user/65534", "systemctl", "--user"});
  }
  return Run(words);
}

}  // namespace updater
