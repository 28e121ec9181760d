#include "base/diagnostics/check_error.h"

#include <atomic>
#include <map>
#include <string>

#include "base/core/histogram_functions.h"
#include "base/core/lock.h"
#include "base/core/time_ticks.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/crash_key.h"
#include "base/strings/string_number_conversions.h"

namespace base {
namespace {

// The current release. Checks that are fatal only from a later release on don't end the process.
constexpr int kCurrentMilestone = 151;
constexpr TimeDelta kCheckReportInterval = Days(30);

constinit std::atomic<DumpFunction> g_dump_function = nullptr;

// This lock is held while the crash keys of a report are set.
constinit Lock g_dump_lock;
constinit thread_local bool t_dumping = false;

constinit StaticCrashKey<CrashKeySize::k1024> g_check_key("Logging-DUMP_WILL_BE_CHECK_MESSAGE");
constinit StaticCrashKey<CrashKeySize::k1024> g_not_reached_key("Logging-NOTREACHED_MESSAGE");
constinit StaticCrashKey<CrashKeySize::k32> g_milestone_key("Logging-FATAL_MILESTONE");
constinit StaticCrashKey<CrashKeySize::k256> g_file_key("DumpWithoutCrashing-file");
constinit StaticCrashKey<CrashKeySize::k32> g_line_key("DumpWithoutCrashing-line");

// Returns false if the last report for `location` was written less than `interval` ago. Otherwise
// remembers the time of the new report. The caller must hold `g_dump_lock`.
bool ClaimReport(const Location& location, TimeDelta interval) {
  static auto& last_reports = *new std::map<const void*, TimeTicks>;
  const TimeTicks now = TimeTicks::Now();
  const auto [last, is_new] = last_reports.try_emplace(location.program_counter(), now);
  if (!is_new && now - last->second < interval) return false;
  last->second = now;
  return true;
}

// What a failed check adds to its crash report.
struct CheckDetails {
  CrashKeyString* message_key = nullptr;
  std::string_view message;
  std::string milestone;
};

bool Dump(const Location& location, TimeDelta interval, const CheckDetails& check = {}) {
  const ScopedTraceSlice slice("base", "DumpWithoutCrashing");
  const DumpFunction dump_function = g_dump_function;
  bool taken = false;
  // The dump function may call this function again on the same thread. Taking the lock a second
  // time would be a deadlock.
  if (dump_function && !t_dumping) {
    const AutoLock lock(g_dump_lock);
    t_dumping = true;
    if (ClaimReport(location, interval)) {
      CHECK(location.file_name());
      const ScopedCrashKeyString message(check.message_key, check.message);
      const ScopedCrashKeyString milestone(&g_milestone_key, check.milestone);
      const ScopedCrashKeyString file(&g_file_key, location.file_name());
      const ScopedCrashKeyString line(&g_line_key, NumberToString(location.line_number()));
      dump_function();
      taken = true;
    }
    t_dumping = false;
  }
  // `g_dump_lock` must not be held here: recording a sample takes other locks, and may itself fail
  // a check that calls this function.
  UmaHistogramExactLinear("Stability.DumpWithoutCrashingStatus", taken, 2);
  return taken;
}

LogSeverity CheckSeverity(int fatal_milestone) {
  return fatal_milestone != CheckError::kNeverFatal && fatal_milestone <= kCurrentMilestone
             ? log_severity::FATAL
             : log_severity::ERROR;
}

}  // namespace

bool DumpWithoutCrashing(const Location& location, TimeDelta interval) {
  return Dump(location, interval);
}

void SetDumpWithoutCrashingFunction(DumpFunction function) { g_dump_function = function; }

CheckError::CheckError(Kind kind, int fatal_milestone, const Location& location)
    : LogMessage(location.file_name(), location.line_number(), CheckSeverity(fatal_milestone)),
      kind_(kind),
      fatal_milestone_(fatal_milestone),
      location_(location) {}

CheckError::~CheckError() {
  const std::string milestone =
      fatal_milestone_ == kNeverFatal ? std::string() : NumberToString(fatal_milestone_);
  if (CheckSeverity(fatal_milestone_) == log_severity::FATAL) {
    // `g_milestone_key` keeps its value for the report of the crash that follows. This thread
    // doesn't take `g_dump_lock`, because another thread could hold the lock for ever.
    g_milestone_key.Set(milestone);
    return;
  }
  char summary[kSummarySize];
  Dump(location_, kCheckReportInterval,
       {kind_ == Kind::kCheck ? &g_check_key : &g_not_reached_key, Summarize(summary), milestone});
}

}  // namespace base
