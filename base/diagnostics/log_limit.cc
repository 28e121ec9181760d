#include "base/diagnostics/log_limit.h"

#include <stdint.h>

#include <map>
#include <string_view>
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
using SourceLine = std::pair<std::string_view, int>;

constinit Lock g_periods_lock;

std::map<SourceLine, Period>& Periods() {
  static auto& periods = *new std::map<SourceLine, Period>;
  return periods;
}

// Answers how many its period has had, with this one.
int64_t CountRecord(const SourceLine& source) {
  const TimeTicks now = TimeTicks::Now();
  const AutoLock lock(g_periods_lock);
  Period& period = Periods()[source];
  if (now >= period.end) period = {.end = now + kLogLimitPeriod};
  return ++period.records;
}

}  // namespace

bool IsWithinLogLimit(const char* file, int line) {
  const int64_t records = CountRecord({file, line});
  if (records == kLogLimitRecords + 1 && LOG_IS_ON(WARNING)) {
    LogMessage(file, line, log_severity::WARNING).stream()
        << "Too many records from here. Leaving them out for a while.";
  }
  return records <= kLogLimitRecords;
}

void ResetLogLimitsForTesting() {
  const AutoLock lock(g_periods_lock);
  Periods().clear();
}

}  // namespace base
