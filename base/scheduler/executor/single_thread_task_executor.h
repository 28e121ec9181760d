#ifndef BASE_SCHEDULER_EXECUTOR_SINGLE_THREAD_TASK_EXECUTOR_H_
#define BASE_SCHEDULER_EXECUTOR_SINGLE_THREAD_TASK_EXECUTOR_H_

#include <memory>

#include "base/message_loop/message_pump.h"
#include "base/scheduler/sequence_manager/sequence_manager.h"
#include "base/task/single_thread_task_runner.h"

namespace base {

// Lets a thread run tasks. While an object of this class exists, the thread has a default task
// runner, whose tasks run whenever the thread runs a `RunLoop`. The object must be destroyed on
// that thread. Its destructor destroys the tasks that are still waiting. From then on, the task
// runner refuses tasks.
class SingleThreadTaskExecutor {
 public:
  using Settings = sequence_manager::SequenceManager::Settings;

  // Makes an executor for the calling thread. Only one executor in the process may set
  // `is_main_thread`.
  explicit SingleThreadTaskExecutor(MessagePumpType type = MessagePumpType::kDefault,
                                    bool is_main_thread = false);

  // Makes an executor for a thread that isn't running yet. The executor's task runner accepts tasks
  // at once. When the thread is running, it has to call `BindToCurrentThread`. If that never
  // happens, the executor may be destroyed on any thread.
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
