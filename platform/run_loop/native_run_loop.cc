/*
 * Works in passes: each pass handles the signalled sources, sleeps if there were none and the
 * deadline is still ahead, and then fires the due timers. A signal is a flag in the source itself,
 * while `wake_up_` only cuts the sleep short. Handlers may change the maps during a pass, so they
 * are walked with `ForEach`.
 */
#include "platform/run_loop/native_run_loop.h"

#include <algorithm>

namespace platform {
namespace {

using base::TimeTicks;

// Calls `function` for each member of a map. `function` may add and remove members, which can make
// the iterator invalid. So each next member is found by the key of the one before it.
void ForEach(const auto& members, auto function) {
  for (auto entry = members.begin(); entry != members.end();) {
    // Copied, because `function` may destroy the member and its map entry. If the member at (0, 1)
    // removes the one at (0, 2), the walk goes on at (0, 3).
    const auto place = entry->first;
    function(*entry->second);
    entry = members.upper_bound(place);
  }
}

}  // namespace

const std::shared_ptr<NativeRunLoop>& NativeRunLoop::Current() {
  thread_local const auto loop = std::make_shared<NativeRunLoop>();
  return loop;
}

void NativeRunLoop::RunOnce(TimeTicks deadline) {
  Notify(Activity::kEntry);
  for (bool is_done = false; !is_done;) {
    Notify(Activity::kBeforeSources);
    is_done = HandleSignalledSources() || TimeTicks::Now() >= deadline;
    if (!is_done) {
      Notify(Activity::kBeforeWaiting);
      Sleep(deadline);
      Notify(Activity::kAfterWaiting);
    }
    FireDueTimers();
  }
  Notify(Activity::kExit);
}

void NativeRunLoop::Notify(Activity activity) {
  ForEach(observers_, [activity](const Observer& observer) { observer.handler_.Run(activity); });
}

bool NativeRunLoop::HandleSignalledSources() {
  bool handled = false;
  ForEach(sources_, [&handled](Source& source) {
    // Cleared before the handler runs, so that a signal sent by the handler itself is kept for a
    // later pass.
    if (!source.is_signalled_.exchange(false)) return;
    handled = true;
    source.handler_.Run();
  });
  return handled;
}

void NativeRunLoop::Sleep(TimeTicks deadline) {
  // An observer of `kBeforeWaiting` may just have signalled a source without calling `WakeUp`.
  for (const auto& [place, source] : sources_)
    if (source->is_signalled_) return;
  for (const auto& [place, timer] : timers_) deadline = std::min(deadline, timer->fire_time_);
  const base::TimeDelta timeout = deadline - TimeTicks::Now();
  if (timeout.is_positive()) wake_up_.TimedWait(timeout);
}

void NativeRunLoop::FireDueTimers() {
  ForEach(timers_, [](Timer& timer) {
    if (timer.fire_time_.is_max() || timer.fire_time_ > TimeTicks::Now()) return;
    // Reset first, so that the handler can set a new time.
    timer.fire_time_ = TimeTicks::Max();
    timer.handler_.Run();
  });
}

}  // namespace platform
