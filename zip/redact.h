#ifndef ZIP_REDACT_H_
#define ZIP_REDACT_H_

#include <ostream>

#include "base/diagnostics/logging.h"
#include "base/files/file_path.h"

namespace zip {

// Prints a path in a log record. The names in an archive may be private, so "(redacted)" is printed
// instead of the path unless INFO records are logged.
struct Redact {
  const base::FilePath& path;
};

inline std::ostream& operator<<(std::ostream& out, const Redact& redact) {
  return LOG_IS_ON(INFO) ? out << "'" << redact.path << "'" : out << "(redacted)";
}

}  // namespace zip

#endif  // ZIP_REDACT_H_
