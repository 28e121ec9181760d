#ifndef LUMET_UPDATER_APP_CRASH_REPORTING_H_
#define LUMET_UPDATER_APP_CRASH_REPORTING_H_

#include "lumet/updater/util/scope.h"

// A process that dies can't be trusted to write files. So it hands its report to a child, which was
// started for that while all was well: the same program with this switch. The child keeps
// the last reports of its scope, one file each, in "crash_reports" in the install directory. They
// are described in base/diagnostics/crash_reporter.h. Its own histograms are kept in
// "crash_metrics" there.
namespace updater {

inline constexpr char kCrashHandlerSwitch[] = "crash-handler";

// Starts the child. From now on crashes are reported, with this build's version and the switches of
// the command line. False when there can't be reports. Call it once.
bool StartCrashReporter(UpdaterScope scope);

// The child's work: keeps the reports that come in through standard input until the other process
// has ended. Returns the exit code.
int CrashReporterMain(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_APP_CRASH_REPORTING_H_
