#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_

#include <vector>

#include "base/core/lock.h"

namespace base::sequence_manager {

class SequenceManager;

// Lists the sequence managers of the process that take part in execution fences, as their settings
// ask for. A manager adds and removes itself. Thread-safe.
class ExecutionFenceRegistry {
 public:
  static ExecutionFenceRegistry& Get();

  // Adding a manager twice ends the process, and so does removing one that isn't listed.
  void Add(SequenceManager* manager);
  void Remove(SequenceManager* manager);

  std::vector<SequenceManager*> managers();

 private:
  Lock lock_;
  std::vector<SequenceManager*> managers_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_
