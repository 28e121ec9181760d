/*
 * Derives from run loop and work item notifications when each loop is active. State changes go
 * through `Enter`, which acts on the last level and calls `OnActive` or `OnInactive` when that
 * level leaves or reaches `kIdle`. These two write the trace slices and, for sampled periods, the
 * histograms. Work item and idle notifications have no effect while there is no level.
 */
#include "base/scheduler/thread_controller/run_level_tracker.h"

#include <algorithm>
#include <string>

#include "base/core/check.h"
#include "base/core/histogram_functions.h"
#include "base/core/trace_event.h"
#include "base/system/random.h"

namespace base::sequence_manager {
namespace {

constexpr double kSampledShare = 0.001;
constexpr TimeDelta kShort = Milliseconds(1);
constexpr TimeDelta kMedium = Milliseconds(100);

// Returns the name of a histogram. `length` says which periods the histogram counts: "Any" stands
// for all of them, and "Short", for example, for periods of less than a millisecond.
std::string HistogramName(const char* metric, const char* length) {
  return std::string("Scheduling.ThreadController.") + metric + "." + length + ".Other";
}

// `interval` selects the histograms, and `value` is what they record. If a period of 50 ms had 20
// ms on the CPU, the 20 ms go to "Any" and "Medium". For periods of 100 ms or more, only "Any" is
// used.
void RecordTime(const char* metric, TimeDelta value, TimeDelta interval) {
  UmaHistogramTimes(HistogramName(metric, "Any"), value);
  if (interval < kShort) {
    UmaHistogramCustomMicrosecondsTimes(HistogramName(metric, "Short"), value, Microseconds(1),
                                        kShort, 100);
  } else if (interval < kMedium) {
    UmaHistogramCustomTimes(HistogramName(metric, "Medium"), value, kShort, kMedium, 100);
  }
}

void RecordPercentage(const char* metric, int percentage, TimeDelta interval) {
  UmaHistogramPercentage(HistogramName(metric, "Any"), percentage);
  const char* length = interval < kShort ? "Short" : interval < kMedium ? "Medium" : "";
  UmaHistogramPercentage(HistogramName(metric, length), percentage);
}

}  // namespace

void RunLevelTracker::OnRunLoopStarted(LazyNow& lazy_now) {
  Push(State::kBetweenWorkItems, lazy_now);
}

void RunLevelTracker::OnRunLoopEnded(LazyNow& lazy_now) { Pop(lazy_now); }

void RunLevelTracker::OnWorkItemStarted(LazyNow& lazy_now) {
  if (levels_.empty()) return;
  if (levels_.back().state == State::kRunningWorkItem) {
    Push(State::kRunningWorkItem, lazy_now);
  } else {
    Enter(State::kRunningWorkItem, lazy_now);
  }
}

void RunLevelTracker::OnWorkItemEnded(LazyNow& lazy_now, int depth) {
  if (levels_.empty()) return;
  // A level that a nested loop added during this item is dropped here. For example, an outer item
  // starts at depth 1, and a nested item adds level 2. When the outer item ends with depth 1,
  // level 2 is removed, and level 1 changes its state.
  if (this->depth() != depth) Pop(lazy_now);
  Enter(State::kBetweenWorkItems, lazy_now);
}

void RunLevelTracker::OnIdle(LazyNow& lazy_now) {
  if (!levels_.empty()) Enter(State::kIdle, lazy_now);
}

void RunLevelTracker::Push(State state, LazyNow& lazy_now) {
  levels_.emplace_back();
  Enter(state, lazy_now);
}

void RunLevelTracker::Pop(LazyNow& lazy_now) {
  CHECK(!levels_.empty());
  // Closes the trace slice of an active period before its level disappears.
  Enter(State::kIdle, lazy_now);
  levels_.pop_back();
}

void RunLevelTracker::Enter(State state, LazyNow& lazy_now) {
  Level& level = levels_.back();
  const State before = level.state;
  level.state = state;
  if (before == State::kIdle && state != State::kIdle) OnActive(level, lazy_now);
  if (before != State::kIdle && state == State::kIdle) OnInactive(level, lazy_now);
}

void RunLevelTracker::OnActive(Level& level, LazyNow& lazy_now) {
  // Only set if the previous active period was sampled, so other sleeps aren't recorded.
  if (!level.active_end.is_null()) {
    const TimeDelta idle = lazy_now.Now() - level.active_end;
    RecordTime("IdleDuration", idle, idle);
    level.active_end = TimeTicks();
  }
  if (ShouldRecordSubsampledMetric(kSampledShare)) {
    level.active_start = lazy_now.Now();
    level.active_start_thread_time = ThreadTicks::Now();
  }
  TraceSliceBegin("base", "ThreadController active", [this](TraceEventContext& event) {
    // `ThreadControllerImpl::ScheduleWork` starts the flow with the same address.
    if (TraceCategoryEnabled("wakeup.flow")) event.EndFlow(this);
  });
}

void RunLevelTracker::OnInactive(Level& level, LazyNow& lazy_now) {
  if (!level.active_start.is_null()) {
    const TimeDelta active = lazy_now.Now() - level.active_start;
    // The two clocks are read at different moments. The limit keeps the percentage from exceeding
    // 100 and the time off the CPU from being negative. With 8 ms active and 2 ms on the CPU, the
    // results are 25 percent and 6 ms.
    const TimeDelta on_cpu = std::min(active, ThreadTicks::Now() - level.active_start_thread_time);
    const int percentage =
        active.is_zero()
            ? 100
            : static_cast<int>((on_cpu * 100).InMicroseconds() / active.InMicroseconds());
    RecordTime("ActiveIntervalDuration", active, active);
    RecordTime("ActiveIntervalOffCpuDuration", active - on_cpu, active);
    RecordTime("ActiveIntervalOnCpuDuration", on_cpu, active);
    RecordPercentage("ActiveIntervalOnCpuPercentage", percentage, active);
    level.active_start = TimeTicks();
    level.active_end = lazy_now.Now();
  }
  TraceSliceEnd("base");
}

}  // namespace base::sequence_manager
