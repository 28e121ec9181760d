#ifndef BASE_DIAGNOSTICS_VLOG_H_
#define BASE_DIAGNOSTICS_VLOG_H_

#include "base/diagnostics/logging.h"

// Reads the switches on the command line that decide which log records are written. Only logging.cc
// uses these functions.
namespace base {

// Reads the switches "v" and "vmodule". Once one of them has been found, later calls do nothing.
void InitVlog();

// Returns the lowest severity that is written. The result is never higher than FATAL.
LogSeverity GetMinimumLogLevel();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_VLOG_H_
