/*
 * Directs the log of this process to "updater.log" in the scope's install directory. If there is
 * no such directory, the default destination stays in use.
 */
#include "lumet/updater/app/logging.h"

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

// This is 1,048,575, one less than 1 << 20.
constexpr int64_t kMaxLogSize = 0xFFFFF;

}  // namespace

void InitLogging(UpdaterScope scope) {
  base::LoggingSettings settings;
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  if (directory) {
    const base::FilePath path = directory->Append("updater.log");
    // Done before logging is initialized, while this process doesn't yet write to the file.
    base::RotateFile(path, kMaxLogSize);
    settings.destination |= base::kLogToFile;
    settings.log_file_path = path.value();
  }
  base::SetLogItems(/*process_id=*/true, /*thread_id=*/true, /*timestamp=*/true,
                    /*tick_count=*/false);
  base::InitLogging(settings);
  // Reported only now, so that the message already follows the settings above.
  LOG_IF(ERROR, !directory) << "Error getting base dir.";
}

}  // namespace updater
