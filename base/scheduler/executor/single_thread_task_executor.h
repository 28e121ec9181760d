#ifndef BASE_SCHEDULER_EXECUTOR_SINGLE_THREAD_TASK_EXECUTOR_H_
#define BASE_SCHEDULER_EXECUTOR_SINGLE_THREAD_TASK_EXECUTOR_H_

#include <memory>

#include "base/message_loop/message_pump.h"
#include "base/scheduler/sequence_manager/sequence_manager.h"
#include "base/task/single_thread_task_runner.h"

namespace base {

// Gives a thread tasks: while it lives the thread has a default runner, whose tasks run whenever
// the thread runs a `RunLoop`. Destroyed on that thread, together with the tasks that still wait;
// later posts are refused.
class SingleThreadTaskExecutor {
 public:
  using Settings = sequence_manager::SequenceManager::Settings;

  // For the calling thread. At most one executor of a process says that this is the main thread.
  explicit SingleThreadTaskExecutor(MessagePumpType type = MessagePumpType::kDefault,
                                    bool is_main_thread = false);

  // For a thread that doesn't run yet. The runner takes tasks at once. An executor that was never
  // bound may be destroyed anywhere.
  struct Unbound {
    Settings settings;
  };
  explicit SingleThreadTaskExecutor(const Unbound& unbound);
  void BindToCurrentThread(std::unique_ptr<MessagePump> pump);

  scoped_refptr<SingleThreadTaskRunner> task_runner() const {
    return default_queue_->task_runner();
  }

 private:
  const std::unique_ptr<sequence_manager::SequenceManager> sequence_manager_;
  const sequence_manager::TaskQueue::Handle default_queue_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_EXECUTOR_SINGLE_THREAD_TASK_EXECUTOR_H_
