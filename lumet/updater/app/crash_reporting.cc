#include "lumet/updater/app/crash_reporting.h"

#include <limits.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/crash_reporter.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/metrics/global_histogram_allocator.h"
#include "base/process/launch.h"
#include "base/strings/stringprintf.h"
#include "base/time/time.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr size_t kMaxReports = 30;
constexpr size_t kMaxReportSize = 1 << 20;
constexpr std::string_view kEndOfReport = "\nend\n";

bool StartCrashHandler(UpdaterScope scope, int report_fd) {
  const base::CommandLine handler =
      MakeUpdaterCommandLine(base::GetExecutablePath(), kCrashHandlerSwitch, scope);
  base::LaunchOptions options;
  options.fds_to_remap = {{report_fd, STDIN_FILENO}};
  // In a process group of its own, the crash handler doesn't get the signals of a terminal, such as
  // the one that Ctrl+C sends.
  options.new_process_group = true;
  return base::LaunchProcess(handler, std::move(options)).IsValid();
}

void AddCrashKey(const char* name, std::string_view value) {
  base::SetCrashKeyString(base::AllocateCrashKeyString(name, base::CrashKeySize::k256), value);
}

// Stores the histograms of this process in a file that is mapped into its memory, so that they
// outlive the process. If the file can't be created, the histograms are lost when the process ends.
void KeepHistogramsInFiles(const base::FilePath& directory) {
  constexpr char kName[] = "CrashKitMetrics";
  constexpr size_t kFileSize = 1 << 20;
  // If the size of files is limited, a write beyond the limit sends this signal, which would kill
  // the process. If the signal is ignored, only the write fails.
  signal(SIGXFSZ, SIG_IGN);
  // `mkdir` creates only the last folder of the path. If the install directory is missing, the
  // updater has just been uninstalled, and the directory must not be created again.
  mkdir(directory.value().c_str(), 0700);
  if (base::GlobalHistogramAllocator::CreateWithActiveFileInDir(directory, kFileSize, 0, kName))
    base::GlobalHistogramAllocator::Get()->CreateTrackingHistograms(kName);
}

// Deletes the oldest reports until `kMaxReports` are left. The file names begin with the time of
// the report. `newest` has just been written. If the name of another report contains a later time,
// the clock was wrong when that report was written. Such reports are deleted first. Otherwise they
// would always count as the newest, and would never be deleted.
void DeleteOldReports(const base::FilePath& directory, const base::FilePath& newest) {
  std::vector<base::FilePath> reports;
  base::FileEnumerator(directory, /*recursive=*/false, base::FileEnumerator::FILES)
      .ForEach([&](const base::FilePath& path) { reports.push_back(path); });
  std::ranges::sort(reports);
  std::rotate(reports.begin(), std::ranges::upper_bound(reports, newest), reports.end());
  for (size_t i = 0; i + kMaxReports < reports.size(); ++i) base::DeleteFile(reports[i]);
}

void KeepReport(const base::FilePath& directory, std::string_view report) {
  // `mkdir` creates only the last folder of the path. If the install directory is missing, the
  // updater has just been uninstalled, and the directory must not be created again.
  mkdir(directory.value().c_str(), 0700);
  const auto time = (base::Time::Now() - base::Time::UnixEpoch()).InMicroseconds();
  const base::FilePath path =
      directory.Append(base::StringPrintf("%lld-%d.txt", static_cast<long long>(time), getpid()));
  if (!base::WriteFile(path, report)) {
    PLOG(ERROR) << "A crash report can't be kept as " << path;
    // Deletes the incomplete report. Otherwise it would count as one of the newest `kMaxReports`
    // reports, and an older, complete report would be deleted instead.
    base::DeleteFile(path);
    return;
  }
  LOG(ERROR) << "There is a new crash report: " << path;
  DeleteOldReports(directory, path);
}

}  // namespace

bool StartCrashReporter(UpdaterScope scope) {
  base::Pipe reports;
  if (!reports.read_end.is_valid() || !StartCrashHandler(scope, reports.read_end.get()))
    return false;

  base::InstallCrashReporter(std::move(reports.write_end));
  AddCrashKey("version", GetUpdaterVersion());
  const base::CommandLine shown = WithoutSecrets(*base::CommandLine::ForCurrentProcess());
  const size_t switches = shown.argv().size() - shown.arguments().size();
  for (size_t i = 1; i < switches; ++i) AddCrashKey("switch", shown.argv()[i]);
  return true;
}

int CrashReporterMain(UpdaterScope scope) {
  const std::optional<base::FilePath> directory = GetCrashReportDirectory(scope);
  if (!directory) return EXIT_FAILURE;
  KeepHistogramsInFiles(directory->DirName().Append("crash_metrics"));

  std::string text;
  char chunk[PIPE_BUF];
  ssize_t size;
  while ((size = TEMP_FAILURE_RETRY(read(STDIN_FILENO, chunk, sizeof(chunk)))) > 0) {
    text.append(chunk, static_cast<size_t>(size));
    for (size_t end; (end = text.find(kEndOfReport)) != std::string::npos;) {
      KeepReport(*directory, text.substr(0, end + kEndOfReport.size()));
      text.erase(0, end + kEndOfReport.size());
    }
    if (text.size() > kMaxReportSize) KeepReport(*directory, std::exchange(text, {}));
  }
  // The process has died while it sent its report. The part that has arrived is stored.
  if (!text.empty()) KeepReport(*directory, text);
  return size == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace updater
