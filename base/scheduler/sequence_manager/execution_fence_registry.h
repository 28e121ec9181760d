#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_

#include <vector>

#include "base/core/lock.h"

namespace base::sequence_manager {

class SequenceManager;

// The sequence managers of the process whose settings ask to take part in execution fences. They
// enter and leave by themselves. Any thread may call anything.
class ExecutionFenceRegistry {
 public:
  static ExecutionFenceRegistry& Get();

  // Adding one twice, or removing one that isn't here, ends the process.
  void Add(SequenceManager* manager);
  void Remove(SequenceManager* manager);

  std::vector<SequenceManager*> managers();

 private:
  Lock lock_;
  std::vector<SequenceManager*> managers_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_EXECUTION_FENCE_REGISTRY_H_
