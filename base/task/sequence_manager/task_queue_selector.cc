/*
 * Chooses between the front entries of `delayed_` and `immediate_`, both ordered by priority and
 * then task order, and keeps delayed work from starving immediate work of equal priority.
 */
#include "base/task/sequence_manager/task_queue_selector.h"

namespace base::sequence_manager {
namespace {

constexpr int kMaxImmediateStarvation = 3;

}  // namespace

WorkQueue* TaskQueueSelector::SelectWorkQueueToService(SelectTaskOption option) {
  if (!HasWork(option)) return nullptr;
  if (option == SelectTaskOption::kSkipDelayedTask) return immediate_.begin()->second;

  const bool delayed_is_first =
      immediate_.empty() ||
      (!delayed_.empty() && delayed_.begin()->first < immediate_.begin()->first);
  const bool immediate_starves = delayed_is_first && !immediate_.empty() &&
                                 immediate_.begin()->first.first == delayed_.begin()->first.first;
  // If both fronts share a priority and the delayed one is always earlier, three calls pick
  // delayed and raise the count to 3, then the fourth picks immediate.
  if (!delayed_is_first ||
      (immediate_starves && immediate_starvation_count_ >= kMaxImmediateStarvation)) {
    immediate_starvation_count_ = 0;
    return immediate_.begin()->second;
  }
  immediate_starvation_count_ = immediate_starves ? immediate_starvation_count_ + 1 : 0;
  return delayed_.begin()->second;
}

}  // namespace base::sequence_manager
