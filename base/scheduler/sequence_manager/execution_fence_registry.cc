/*
 * Keeps one list of sequence managers for the whole process; each access holds the lock from start
 * to end, and readers get a copy that they can walk without it.
 */
#include "base/scheduler/sequence_manager/execution_fence_registry.h"

#include <algorithm>

#include "base/diagnostics/milestone_check.h"

namespace base::sequence_manager {

ExecutionFenceRegistry& ExecutionFenceRegistry::Get() {
  // Never deleted, so it still exists for managers destroyed late in the process.
  static auto* const registry = new ExecutionFenceRegistry;
  return *registry;
}

void ExecutionFenceRegistry::Add(SequenceManager* manager) {
  const AutoLock hold(lock_);
  const bool inserted = std::ranges::count(managers_, manager) == 0;
  CHECK_NOT_FATAL_UNTIL(145, inserted);
  managers_.push_back(manager);
}

void ExecutionFenceRegistry::Remove(SequenceManager* manager) {
  const AutoLock hold(lock_);
  const size_t erased = std::erase(managers_, manager);
  CHECK_OP_NOT_FATAL_UNTIL(145, EQ, erased, 1u);
}

std::vector<SequenceManager*> ExecutionFenceRegistry::managers() {
  const AutoLock hold(lock_);
  return managers_;
}

}  // namespace base::sequence_manager
