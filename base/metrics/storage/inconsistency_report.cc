/*
 * Writes crash reports about inconsistent data, one at a time across all threads. Two thread-local
 * variables steer each report: it is dropped if this thread is already writing one, queued if a
 * deferring scope is open, and otherwise written at once under a lock.
 */
#include "base/metrics/storage/inconsistency_report.h"

#include <map>
#include <string_view>
#include <utility>

#include "base/core/lock.h"
#include "base/diagnostics/check_error.h"

namespace base {
namespace {

// Only one thread at a time may set crash keys.
constinit Lock g_keys_lock;
constinit thread_local bool t_reporting = false;
constinit thread_local std::vector<InconsistencyReport>* t_deferred = nullptr;

// The caller must hold `g_keys_lock`.
CrashKeyString* FindOrAllocate(const InconsistencyReport::Key& key) {
  static auto& keys = *new std::map<std::string_view, CrashKeyString*>;
  CrashKeyString*& found = keys[key.name];
  if (!found) found = AllocateCrashKeyString(key.name, key.size);
  return found;
}

void TakeReport(const InconsistencyReport& report) {
  const AutoLock hold(g_keys_lock);
  for (const auto& key : report.keys) SetCrashKeyString(FindOrAllocate(key), key.value);
  if (report.not_reached_text.empty()) {
    DumpWithoutCrashing(report.location);
  } else {
    CheckError(CheckError::Kind::kNotReached, CheckError::kNeverFatal, report.location).stream()
        << "NOTREACHED hit. " << report.not_reached_text;
  }
  for (const auto& key : report.keys) ClearCrashKeyString(FindOrAllocate(key));
}

}  // namespace

void ReportInconsistency(InconsistencyReport report) {
  if (t_reporting) return;
  if (t_deferred) {
    t_deferred->push_back(std::move(report));
    return;
  }
  // `TakeReport` holds `g_keys_lock`. Without this flag, an inconsistency found while writing
  // would make the thread wait for its own lock.
  t_reporting = true;
  TakeReport(report);
  t_reporting = false;
}

ScopedDeferredReports::ScopedDeferredReports() {
  if (!t_deferred) t_deferred = &reports_;
}

ScopedDeferredReports::~ScopedDeferredReports() {
  if (t_deferred != &reports_) return;
  // This must happen before the loop. Otherwise `ReportInconsistency` would append to `reports_`
  // while the loop goes through it, and nothing would be written.
  t_deferred = nullptr;
  for (InconsistencyReport& report : reports_) ReportInconsistency(std::move(report));
}

}  // namespace base
