#include "lumet/updater/util/installed_versions.h"

#include <algorithm>

#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"
#include "lumet/updater/util/paths.h"

namespace updater {

bool IsInstalledBesides(UpdaterScope scope, const base::Version& version) {
  return std::ranges::any_of(
      GetOtherVersionDirectories(scope), [&](const base::FilePath& directory) {
        return base::Version(directory.BaseName().value()) >= version &&
               base::PathExists(directory.Append(GetExecutableRelativePath()));
      });
}

int RunSelfTest(const base::FilePath& program) {
  constexpr base::TimeDelta kTimeout = base::Seconds(10);
  const base::Process test =
      base::LaunchProcess({program.value(), "--test"}, {.new_process_group = true});
  if (!test.IsValid()) return -1;
  return base::WaitForGroupLeader(test, base::TimeTicks::Now() + kTimeout).value_or(-1);
}

}  // namespace updater
