#ifndef BASE_DIAGNOSTICS_VLOG_H_
#define BASE_DIAGNOSTICS_VLOG_H_

#include "base/diagnostics/logging.h"

// Which records the command line asks for. Only logging itself uses this.
namespace base {

// Reads the switches "v" and "vmodule", the first time that one of them is there.
void InitVlog();

// Records below this severity aren't written. Never above FATAL.
LogSeverity GetMinimumLogLevel();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_VLOG_H_
