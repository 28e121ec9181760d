#ifndef BASE_SCHEDULER_THREAD_CONTROLLER_RUN_LEVEL_TRACKER_H_
#define BASE_SCHEDULER_THREAD_CONTROLLER_RUN_LEVEL_TRACKER_H_

#include <vector>

#include "base/core/time_ticks.h"
#include "base/scheduler/sequence_manager/lazy_now.h"
#include "base/time/thread_ticks.h"

namespace base::sequence_manager {

// Knows for each run loop that is active on a thread whether it works or sleeps, also for loops
// that nobody announced: work that begins in the middle of other work must come from one. Tells
// tracing about it, and samples how long the thread works and sleeps. Used on that thread only.
class RunLevelTracker {
 public:
  void OnRunLoopStarted(LazyNow& lazy_now);
  void OnRunLoopEnded(LazyNow& lazy_now);

  // Around each task and each call of a watcher. `depth` is the one after the item started.
  void OnWorkItemStarted(LazyNow& lazy_now);
  void OnWorkItemEnded(LazyNow& lazy_now, int depth);

  void OnIdle(LazyNow& lazy_now);

  int depth() const { return static_cast<int>(levels_.size()); }

 private:
  enum class State { kIdle, kBetweenWorkItems, kRunningWorkItem };

  // The times are null unless this period of work, or the one before this sleep, is sampled.
  struct Level {
    State state = State::kIdle;
    TimeTicks active_start;
    ThreadTicks active_start_thread_time;
    TimeTicks active_end;
  };

  void Push(State state, LazyNow& lazy_now);
  void Pop(LazyNow& lazy_now);
  void Enter(State state, LazyNow& lazy_now);
  void OnActive(Level& level, LazyNow& lazy_now);
  void OnInactive(Level& level, LazyNow& lazy_now);

  std::vector<Level> levels_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_THREAD_CONTROLLER_RUN_LEVEL_TRACKER_H_
