#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_

#include <vector>

#include "base/core/lock.h"

namespace base::sequence_manager {

class SequenceManager;

// Lists the sequence managers that have the setting `registers_with_execution_fences`. A manager
// adds itself when it is created, and removes itself when it is destroyed. At present, no program
// uses the setting, so the list is empty. Thread-safe.
class ExecutionFenceRegistry {
 public:
  static ExecutionFenceRegistry& Get();

  // The process ends if a manager is added twice, or if a manager is removed that isn't listed.
  void Add(SequenceManager* manager);
  void Remove(SequenceManager* manager);

  std::vector<SequenceManager*> managers();

 private:
  Lock lock_;
  std::vector<SequenceManager*> managers_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_
