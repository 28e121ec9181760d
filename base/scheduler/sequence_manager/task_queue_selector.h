#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_SELECTOR_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_SELECTOR_H_

#include <vector>

#include "base/scheduler/sequence_manager/sequenced_task_source.h"
#include "base/scheduler/sequence_manager/work_queue.h"

namespace base::sequence_manager {

// Decides which work queue may run its first task next. The most urgent priority goes first, and
// among equal priorities the oldest task. But when three delayed tasks in a row have run while an
// immediate task of the same priority was waiting, the immediate task is next.
class TaskQueueSelector {
 public:
  using SelectTaskOption = SequencedTaskSource::SelectTaskOption;

  // The work queues whose first task may run. The work queues add and remove themselves.
  std::vector<WorkQueue*>* immediate() { return &immediate_; }
  std::vector<WorkQueue*>* delayed() { return &delayed_; }

  bool HasWork(SelectTaskOption option) const {
    return !immediate_.empty() || (option == SelectTaskOption::kDefault && !delayed_.empty());
  }

  // Returns null if no task may run.
  WorkQueue* SelectWorkQueueToService(SelectTaskOption option);

  // The number of delayed tasks in a row that were selected while an immediate task was waiting.
  int immediate_starvation_count() const { return immediate_starvation_count_; }

 private:
  std::vector<WorkQueue*> immediate_;
  std::vector<WorkQueue*> delayed_;
  int immediate_starvation_count_ = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_SELECTOR_H_
