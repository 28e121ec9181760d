#ifndef LUMET_UPDATER_APP_CRASH_REPORTING_H_
#define LUMET_UPDATER_APP_CRASH_REPORTING_H_

#include "lumet/updater/util/scope.h"

// Stores a report when a process of the updater crashes. A process that is crashing can't safely
// write files. So each process starts a child process early, the crash handler. When the process
// crashes, it sends its report to the crash handler through a pipe. The crash handler is the
// updater's own program, started with "--crash-handler".
//
// The crash handler writes each report to a file of its own, in the folder "crash_reports" of the
// install directory, and keeps the newest 30 reports. base/diagnostics/crash_reporter.h describes
// their format. The histograms of the crash handler itself are stored in the folder
// "crash_metrics".
namespace updater {

inline constexpr char kCrashHandlerSwitch[] = "crash-handler";

// Starts the crash handler for this process. From now on, crashes of this process are reported,
// together with the version of this program and the switches of its command line. Returns false if
// the crash handler can't be started. Must be called only once.
bool StartCrashReporter(UpdaterScope scope);

// The main function of the crash handler. Reads reports from standard input and stores them, until
// the process that has started the crash handler ends. Returns the exit code.
int CrashReporterMain(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_APP_CRASH_REPORTING_H_
