/*
 * Passes fatal messages of Abseil's raw logging on to this program's log, under the file and line
 * that Abseil reports.
 */
#include <absl/base/config.h>
#include <absl/base/internal/raw_logging.h>

#include "base/diagnostics/logging.h"

namespace base {
namespace {

#if ABSL_LTS_RELEASE_VERSION > 20220623
namespace raw_logging = absl::raw_log_internal;
#else
namespace raw_logging = absl::raw_logging_internal;
#endif

void ReportFatalError(const char* file, int line, const char* buffer, const char* message,
                      const char* buffer_end) {
  std::string_view text = message;
  // The log would write a final newline as a visible `\n`.
  if (text.ends_with('\n')) text.remove_suffix(1);
  LogMessageFatal(file, line).stream() << "NOTREACHED hit. " << text;
}

}  // namespace

void InstallRawLogAbortHook() { raw_logging::RegisterAbortHook(&ReportFatalError); }

}  // namespace base
