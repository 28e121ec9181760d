#include "base/diagnostics/log_limit.h"

#include <stdint.h>

#include <map>
#include <string>
#include <utility>

#include "base/core/lock.h"
#include "base/core/time_ticks.h"
#include "base/diagnostics/logging.h"

namespace base {
namespace {

struct Period {
  TimeTicks end;
  int64_t records = 0;
};
// Records are counted separately for each origin. An origin is either a source line, given by its
// file and number, or a text that was passed to `IsNewInLog`, with the number 0.
using Origin = std::pair<std::string, int>;

constinit Lock g_periods_lock;

std::map<Origin, Period>& Periods() {
  static auto& periods = *new std::map<Origin, Period>;
  return periods;
}

// Counts a record from `origin`. Returns the number of records in the current period, including
// this one.
int64_t CountRecord(const Origin& origin) {
  const TimeTicks now = TimeTicks::Now();
  const AutoLock lock(g_periods_lock);
  Period& period = Periods()[origin];
  if (now >= period.end) period = {.end = now + kLogLimitPeriod};
  return ++period.records;
}

}  // namespace

bool IsWithinLogLimit(const char* file, int line) {
  const int64_t records = CountRecord({file, line});
  if (records == kLogLimitRecords + 1 && LOG_IS_ON(WARNING)) {
    LogMessage(file, line, log_severity::WARNING).stream()
        << "Too many records from this line. Leaving out the rest for up to an hour.";
  }
  return records <= kLogLimitRecords;
}

bool IsNewInLog(std::string_view text) { return CountRecord({std::string(text), 0}) == 1; }

void ResetLogLimitsForTesting() {
  const AutoLock lock(g_periods_lock);
  Periods().clear();
}

}  // namespace base
