#ifndef BASE_SCHEDULER_THREAD_CONTROLLER_RUN_LEVEL_TRACKER_H_
#define BASE_SCHEDULER_THREAD_CONTROLLER_RUN_LEVEL_TRACKER_H_

#include <vector>

#include "base/core/time_ticks.h"
#include "base/scheduler/sequence_manager/lazy_now.h"
#include "base/time/thread_ticks.h"

namespace base::sequence_manager {

// Tracks for each run loop of a thread whether the loop works or sleeps. If run loops are nested,
// each of them has a level of its own, and the innermost loop has the last level. If a nested loop
// was started without `OnRunLoopStarted`, the tracker adds a level when a work item starts while
// another one is running.
//
// The trace shows when the levels are active. For a small random share of the time, histograms also
// show how long the thread works and sleeps. Only used on that thread.
class RunLevelTracker {
 public:
  void OnRunLoopStarted(LazyNow& lazy_now);
  void OnRunLoopEnded(LazyNow& lazy_now);

  // Must be called before and after each work item, which is a task or a call of a watcher. `depth`
  // is the value that `depth()` had after `OnWorkItemStarted`.
  void OnWorkItemStarted(LazyNow& lazy_now);
  void OnWorkItemEnded(LazyNow& lazy_now, int depth);

  void OnIdle(LazyNow& lazy_now);

  int depth() const { return static_cast<int>(levels_.size()); }

 private:
  enum class State { kIdle, kBetweenWorkItems, kRunningWorkItem };

  // The histograms record only some of the periods in which the loop works. During such a period,
  // `active_start` is the time at which the period began. While the loop sleeps after such a
  // period, `active_end` is the time at which the period ended. Otherwise, these times are null.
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
