#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_SELECTOR_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_SELECTOR_H_

#include <vector>

#include "base/scheduler/sequence_manager/sequenced_task_source.h"
#include "base/scheduler/sequence_manager/work_queue.h"

namespace base::sequence_manager {

// Decides which work queue runs next: the most urgent priority first, and the oldest task within
// it. But after three delayed tasks in a row an immediate one that waits gets its turn.
class TaskQueueSelector {
 public:
  using SelectTaskOption = SequencedTaskSource::SelectTaskOption;

  // Where the work queues of each type register themselves.
  std::vector<WorkQueue*>* immediate() { return &immediate_; }
  std::vector<WorkQueue*>* delayed() { return &delayed_; }

  bool HasWork(SelectTaskOption option) const {
    return !immediate_.empty() || (option == SelectTaskOption::kDefault && !delayed_.empty());
  }

  // Null when nothing can run.
  WorkQueue* SelectWorkQueueToService(SelectTaskOption option);

  // How many delayed tasks in a row were selected although an immediate one waited.
  int immediate_starvation_count() const { return immediate_starvation_count_; }

 private:
  std::vector<WorkQueue*> immediate_;
  std::vector<WorkQueue*> delayed_;
  int immediate_starvation_count_ = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_SELECTOR_H_
