#ifndef BASE_METRICS_STORAGE_INCONSISTENCY_REPORT_H_
#define BASE_METRICS_STORAGE_INCONSISTENCY_REPORT_H_

#include <string>
#include <vector>

#include "base/core/location.h"
#include "base/diagnostics/crash_key.h"

// Reports inconsistent data in the metrics. This must not disturb the program. So a crash report of
// the running process is written, and the caller carries on.
namespace base {

struct InconsistencyReport {
  struct Key {
    const char* name;  // Must be a string literal.
    std::string value;
    CrashKeySize size = CrashKeySize::k32;
  };

  // For each location, at most one report a day is written. If `not_reached_text` is set, at most
  // one report in 30 days is written.
  Location location;
  // The crash keys of this report. They are cleared after it was written.
  std::vector<Key> keys;
  // If this isn't empty, the report looks like that of a failed `NOTREACHED`, and the text is also
  // logged.
  std::string not_reached_text;
};

// Writes a report. Thread-safe. Writing a report also records a sample. Inconsistencies that are
// found while this is done are not reported.
void ReportInconsistency(InconsistencyReport report);

// Delays the reports of this thread until the outermost object of this class is destroyed.
//
// Writing a report also records a sample. So code that takes a lock which is needed to record
// samples must create this object first. Otherwise a report could wait for a lock that its own
// thread holds.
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
