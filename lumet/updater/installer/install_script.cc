#include "lumet/updater/installer/install_script.h"

#include <unistd.h>

#include <algorithm>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"
#include "base/strings/string_split.h"
#include "lumet/updater/installer/app_lock.h"
#include "lumet/updater/installer/application_installer.h"

namespace updater {
namespace {

constexpr int64_t kMaxLoggedOutput = 64 * 1024;

// Creates a file for the script's output, and deletes its name at once. A pipe wouldn't do: a
// process that the script leaves running would be killed by SIGPIPE if it wrote something after the
// updater has closed the pipe.
base::File CreateOutputFile() {
  base::FilePath directory, path;
  if (!base::GetTempDir(&directory)) return {};
  base::File file = base::CreateAndOpenTemporaryFileInDir(directory, &path);
  if (file.IsValid()) base::DeleteFile(path);
  return file;
}

// Returns the last `kMaxLoggedOutput` bytes. Uses `pread` because it doesn't change the file
// position: processes that the script has left running use the same position, and may still write.
std::string ReadEnd(const base::File& file) {
  const int64_t length = file.GetLength();
  std::string end(std::clamp<int64_t>(length, 0, kMaxLoggedOutput), '\0');
  const ssize_t count = pread(file.GetPlatformFile(), end.data(), end.size(), length - end.size());
  end.resize(std::max<ssize_t>(count, 0));
  return end;
}

}  // namespace

int32_t RunInstallScript(const std::vector<std::string>& argv, std::vector<std::string> environment,
                         const base::FilePath& directory, int lock, base::TimeTicks deadline) {
  const base::File output = CreateOutputFile();
  base::LaunchOptions options;
  options.fds_to_remap = {{output.GetPlatformFile(), STDOUT_FILENO},
                          {output.GetPlatformFile(), STDERR_FILENO}};
  if (lock >= 0) options.fds_to_remap.emplace_back(lock, AppLock::kDescriptorInScripts);
  options.exact_environment = std::move(environment);
  options.working_directory = directory;
  options.new_process_group = true;
  const base::Process script =
      output.IsValid() ? base::LaunchProcess(argv, std::move(options)) : base::Process();
  if (!script.IsValid()) {
    PLOG(ERROR) << "Cannot start " << argv.front();
    return kInstallerUnusable;
  }
  const std::optional<int> exit_code = base::WaitForGroupLeader(script, deadline);
  const int32_t result = !exit_code       ? kInstallerTimedOut
                         : *exit_code < 0 ? kScriptEndedBySignal
                                          : *exit_code;
  VLOG(1) << argv.front() << " ended with " << result << ". Output:";
  for (const std::string& line : base::SplitString(
           ReadEnd(output), "\n", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty)) {
    VLOG(1) << line;
  }
  return result;
}

}  // namespace updater
