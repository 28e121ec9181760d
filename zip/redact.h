#ifndef ZIP_REDACT_H_
#define ZIP_REDACT_H_

#include <ostream>

#include "base/diagnostics/logging.h"
#include "base/files/file_path.h"

namespace zip {

// A path in a log record. What archives hold is told only to those who asked for details.
struct Redact {
  const base::FilePath& path;
};

inline std::ostream& operator<<(std::ostream& out, const Redact& redact) {
  return LOG_IS_ON(INFO) ? out << "'" << redact.path << "'" : out << "(redacted)";
}

}  // namespace zip

#endif  // ZIP_REDACT_H_
