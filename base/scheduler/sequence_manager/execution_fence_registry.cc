#include "base/scheduler/sequence_manager/execution_fence_registry.h"

#include <algorithm>

#include "base/diagnostics/check_error.h"

namespace base::sequence_manager {

ExecutionFenceRegistry& ExecutionFenceRegistry::Get() {
  static auto* const registry = new ExecutionFenceRegistry;
  return *registry;
}

void ExecutionFenceRegistry::Add(SequenceManager* manager) {
  const AutoLock hold(lock_);
  const bool inserted = std::ranges::count(managers_, manager) == 0;
  CHECK_LOGGED(inserted);
  managers_.push_back(manager);
}

void ExecutionFenceRegistry::Remove(SequenceManager* manager) {
  const AutoLock hold(lock_);
  const size_t erased = std::erase(managers_, manager);
  CHECK_LOGGED(erased == 1u);
}

std::vector<SequenceManager*> ExecutionFenceRegistry::managers() {
  const AutoLock hold(lock_);
  return managers_;
}

}  // namespace base::sequence_manager
