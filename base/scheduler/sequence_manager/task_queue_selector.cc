#include "base/scheduler/sequence_manager/task_queue_selector.h"

#include <algorithm>

namespace base::sequence_manager {
namespace {

constexpr int kMaxImmediateStarvation = 3;

bool RunsBefore(const WorkQueue* a, const WorkQueue* b) {
  if (a->priority() != b->priority()) return a->priority() < b->priority();
  return a->tasks().front().order() < b->tasks().front().order();
}

// Returns null if `queues` is empty.
WorkQueue* First(const std::vector<WorkQueue*>& queues) {
  const auto first = std::ranges::min_element(queues, RunsBefore);
  return first == queues.end() ? nullptr : *first;
}

}  // namespace

WorkQueue* TaskQueueSelector::SelectWorkQueueToService(SelectTaskOption option) {
  WorkQueue* immediate = First(immediate_);
  if (option != SelectTaskOption::kDefault) return immediate;
  WorkQueue* const delayed = First(delayed_);
  if (!immediate && !delayed) return nullptr;
  // An immediate task with a less urgent priority than the delayed task always has to wait.
  // `kMaxImmediateStarvation` only helps immediate tasks of the same priority.
  if (immediate && delayed && immediate->priority() > delayed->priority()) immediate = nullptr;

  const bool immediate_is_next =
      !delayed || (immediate && (immediate_starvation_count_ >= kMaxImmediateStarvation ||
                                 RunsBefore(immediate, delayed)));
  immediate_starvation_count_ =
      immediate && !immediate_is_next ? immediate_starvation_count_ + 1 : 0;
  return immediate_is_next ? immediate : delayed;
}

}  // namespace base::sequence_manager
