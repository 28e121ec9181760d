#ifndef LUMET_UPDATER_APP_CRASH_REPORTING_H_
#define LUMET_UPDATER_APP_CRASH_REPORTING_H_

#include "lumet/updater/util/scope.h"

// Stores a report when a process of the updater crashes. A process that crashes can't safely write
// files any more. So each process starts a child, the crash handler, while it still works. That is
// the same program with the switch "crash-handler". When the process crashes, it sends its report
// to the crash handler through a pipe.
//
// The crash handler writes each report to a file of its own, in the folder "crash_reports" of the
// install directory, and keeps the newest 30. base/diagnostics/crash_reporter.h describes their
// format. The crash handler's own histograms go to the folder "crash_metrics".
namespace updater {

inline constexpr char kCrashHandlerSwitch[] = "crash-handler";

// Starts the crash handler. From now on, crashes of this process are reported, together with the
// version of this program and the switches of its command line. Returns false if that isn't
// possible. Must be called only once.
bool StartCrashReporter(UpdaterScope scope);

// The main function of the crash handler. Reads reports from standard input and stores them, until
// the other process has ended. Returns the exit code.
int CrashReporterMain(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_APP_CRASH_REPORTING_H_
