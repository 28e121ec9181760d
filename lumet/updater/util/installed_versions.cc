/*
 * Examines copies of the updater on disk: whether another version is new enough and complete,
 * whether a bundle has the expected signature, and whether a program can start. The version check
 * relies on directory names and on the presence of both files, and doesn't start anything. Both
 * self-tests go through `RunSelfTest`, which limits the waiting time and reduces every outcome to
 * one number.
 */
#include "lumet/updater/util/installed_versions.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "platform/identity/code_identity.h"

namespace updater {
namespace {

// The parentheses matter, because "and" binds more tightly than "or" in this language. Without
// them, a matching identifier alone could satisfy the requirement, whatever the certificate.
constexpr char kUpdaterRequirement[] =
    R"(anchor apple generic and ( identifier "com.tarvel.BrowserUpdater" or )"
    R"(identifier "com.tarvel.Vordell" or identifier "com.tarvel.Vordell.Agent") and )"
    R"(certificate leaf[subject.OU] = "TRVL")";

int RunSelfTest(const std::vector<std::string>& command) {
  constexpr base::TimeDelta kTimeout = base::Seconds(10);
  // A group of its own makes the child the leader that `WaitForGroupLeader` expects.
  const base::Process test = base::LaunchProcess(command, {.new_process_group = true});
  if (!test.IsValid()) return -1;
  // No value means that time ran out, which becomes -1. A signal's -1 becomes 127, the same code
  // as for a missing library. Other codes, such as 0, pass through unchanged.
  const std::optional<int> exit_code =
      base::WaitForGroupLeader(test, base::TimeTicks::Now() + kTimeout);
  // `WaitForGroupLeader` returns -1 if a signal has ended the program.
  return exit_code == -1 ? kCannotBeLoaded : exit_code.value_or(-1);
}

}  // namespace

bool IsInstalledBesides(UpdaterScope scope, const base::Version& version) {
  return std::ranges::any_of(
      GetOtherVersionDirectories(scope), [&](const base::FilePath& directory) {
        return base::Version(directory.BaseName().value()) >= version &&
               base::PathExists(directory.Append(GetExecutableRelativePath())) &&
               base::PathExists(directory.Append(GetLauncherRelativePath()));
      });
}

bool VerifyUpdaterSignature(const base::FilePath& bundle) {
  const auto requirement = platform::RequirementFromString(kUpdaterRequirement);
  if (!requirement) return false;
  const platform::SignatureStatus status =
      platform::CheckCode(bundle.value()).StatusUnder(*requirement);
  LOG_IF(WARNING, status != platform::SignatureStatus::kValid) << bundle << ": " << status;
  return status == platform::SignatureStatus::kValid;
}

int TestLauncher(const base::FilePath& launcher) {
  return RunSelfTest({launcher.value(), "--test"});
}

int TestUpdater(UpdaterScope scope, const base::FilePath& program) {
  // Without "--system", the program would run in the User scope. If this is the machine's updater,
  // the program would then create a log file in root's home directory, which nothing ever deletes.
  return RunSelfTest(MakeUpdaterCommandLine(program, kTestSwitch, scope).argv());
}

}  // namespace updater
