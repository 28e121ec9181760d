#ifndef BASE_METRICS_STORAGE_INCONSISTENCY_REPORT_H_
#define BASE_METRICS_STORAGE_INCONSISTENCY_REPORT_H_

#include <string>
#include <vector>

#include "base/core/location.h"
#include "base/diagnostics/crash_key.h"

// Metrics never fail visibly. What shouldn't have happened becomes a crash report of the running
// process, and the caller carries on.
namespace base {

struct InconsistencyReport {
  struct Key {
    const char* name;  // A literal.
    std::string value;
    CrashKeySize size = CrashKeySize::k32;
  };

  // Each location is reported once a day at most.
  Location location;
  // Set for this report only.
  std::vector<Key> keys;
  // If not empty, the report is that of a failed check, with this text in the log.
  std::string not_reached_text;
};

// From any thread. Taking a report records a sample; what goes wrong with that one isn't reported
// in turn.
void ReportInconsistency(InconsistencyReport report);

// Holds this thread's reports back until the outermost such scope ends. Stands around the locks
// that recording a sample may need, which a report would otherwise wait for.
class [[nodiscard]] ScopedDeferredReports {
 public:
  ScopedDeferredReports();
  ScopedDeferredReports(const ScopedDeferredReports&) = delete;
  ScopedDeferredReports& operator=(const ScopedDeferredReports&) = delete;
  ~ScopedDeferredReports();

 private:
  std::vector<InconsistencyReport> reports_;
};

}  // namespace base

#endif  // BASE_METRICS_STORAGE_INCONSISTENCY_REPORT_H_
