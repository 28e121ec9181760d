#include <absl/base/internal/raw_logging.h>

#include "base/diagnostics/logging.h"

namespace base {
namespace {

void ReportFatalError(const char* file, int line, const char* buffer, const char* message,
                      const char* buffer_end) {
  std::string_view text = message;
  if (text.ends_with('\n')) text.remove_suffix(1);
  LogMessageFatal(file, line).stream() << "NOTREACHED hit. " << text;
}

}  // namespace

void InstallRawLogAbortHook() { absl::raw_logging_internal::RegisterAbortHook(&ReportFatalError); }

}  // namespace base
