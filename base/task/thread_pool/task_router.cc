/*
 * Passes a posted task through the tracker's checks and on to a thread group. A task without delay
 * goes there at once; a delayed one waits in the delayed task manager, whose callback brings it to
 * `PostTaskNow` when it is due, so both end on the same path. What a group receives is the
 * registered sequence, with the task inside it. The sequence's priority and thread policy pick the
 * group anew at each push.
 */
#include "base/task/thread_pool/task_router.h"

#include <algorithm>
#include <utility>

#include "base/features.h"
#include "base/functional/bind.h"
#include "base/task/keep_forever.h"

namespace base {
namespace {

constexpr struct {
  ThreadType type;
  const char* label;
  Feature* feature;  // Null: always there.
} kGroups[] = {
    {ThreadType::kBackground, "Background", nullptr},
    {ThreadType::kUtility, "Utility", &kUseUtilityThreadGroup},
    {ThreadType::kDefault, "Foreground", nullptr},
    {ThreadType::kPresentation, "Presentation", &kUseHighPriorityThreadGroup},
    {ThreadType::kAudio, "Audio", &kUseHighPriorityThreadGroup},
};

}  // namespace

TaskRouter::TaskRouter(const std::string& pool_name)
    : delayed_tasks_(BindRepeating(
          [](TaskRouter* router, PendingTask task, scoped_refptr<Sequence> sequence) {
            router->PostTaskNow(std::move(task), std::move(sequence));
          },
          this)) {
  for (const auto& [type, label, feature] : kGroups) {
    // The place stays null then, and `GroupFor` steps past it.
    if (feature && !FeatureList::IsEnabled(*feature)) continue;
    const std::string histogram_label = pool_name.empty() ? "" : pool_name + "." + label;
    groups_[static_cast<size_t>(type)] =
        std::make_unique<ThreadGroup>(label, histogram_label, type, tracker_, *this);
  }
}

bool TaskRouter::PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay,
                                 scoped_refptr<Sequence> sequence) {
  const TimeTicks now = TimeTicks::Now();
  // A null time marks a task without delay, here and in the tracker. Zero and negative delays
  // count as none.
  const TimeTicks run_time = delay.is_positive() ? now + delay : TimeTicks();
  return PostTask(PendingTask(from_here, std::move(task), now, run_time, kDefaultTaskLeeway),
                  std::move(sequence));
}

bool TaskRouter::PostTask(PendingTask task, scoped_refptr<Sequence> sequence) {
  CHECK(task.task);
  if (!tracker_.WillPostTask(&task, sequence->traits().shutdown_behavior())) {
    KeepForever(std::move(task.task));
    return false;
  }
  if (task.delayed_run_time.is_null()) return PostTaskNow(std::move(task), std::move(sequence));
  // Passed without a move, as the callback is still needed below if this fails.
  if (delayed_tasks_.Add(task, std::move(sequence))) return true;
  KeepForever(std::move(task.task));
  return false;
}

bool TaskRouter::PostTaskNow(PendingTask task, scoped_refptr<Sequence> sequence) {
  RegisteredSequence registered;
  bool accepted = tracker_.WillPostTaskNow(task, sequence->priority());
  if (accepted) {
    // Held from the check to the push, so that no other post to this sequence gets in between. A
    // sequence that is scheduled already keeps its registration and isn't queued a second time.
    const AutoLock hold(sequence->lock());
    if (!sequence->is_scheduled()) {
      registered = tracker_.RegisterSequence(sequence);
      accepted = static_cast<bool>(registered);
    }
    if (accepted) sequence->PushTask(std::move(task));
  }
  if (!accepted) KeepForever(std::move(task.task));
  // The group is looked up before the move empties `registered`, and without the sequence's lock.
  if (registered) GroupFor(*registered).Push(std::move(registered));
  return accepted;
}

void TaskRouter::UpdatePriority(Sequence& sequence, TaskPriority priority) {
  // Must come before the new priority is set, since the lookup depends on it. A sequence that
  // doesn't wait there, perhaps because it runs, is led to its new group by
  // `SwapProcessedSequence`.
  ThreadGroup& previous_group = GroupFor(sequence);
  sequence.set_priority(static_cast<ThreadType>(priority));
  if (RegisteredSequence queued = previous_group.Remove(sequence))
    GroupFor(sequence).Push(std::move(queued));
}

// Priorities above the last place share that one. From a missing group the search goes towards the
// foreground group, which always exists and so ends it: without the optional groups, audio passes
// presentation and lands in the foreground.
ThreadGroup& TaskRouter::GroupFor(const Sequence& sequence) const {
  constexpr auto kForeground = static_cast<size_t>(ThreadType::kDefault);
  size_t type = std::min(static_cast<size_t>(sequence.priority()), groups_.size() - 1);
  if (sequence.traits().thread_policy() == ThreadPolicy::kMustUseForeground)
    type = std::max(type, kForeground);
  while (!groups_[type]) type += type < kForeground ? 1 : -1;
  return *groups_[type];
}

}  // namespace base
