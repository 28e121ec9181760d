/*
 * Sets up a sequence manager with one default queue, in two steps: the queue exists and takes
 * tasks first, and a message pump is bound later, on the thread that will run them.
 */
#include "base/scheduler/executor/single_thread_task_executor.h"

#include <utility>

#include "base/scheduler/thread_controller/thread_controller_impl.h"

namespace base {

using sequence_manager::CreateUnboundSequenceManager;
using sequence_manager::ThreadControllerImpl;

SingleThreadTaskExecutor::SingleThreadTaskExecutor(MessagePumpType type, bool is_main_thread)
    : SingleThreadTaskExecutor(
          Unbound{{.message_pump_type = type, .is_main_thread = is_main_thread}}) {
  // The delegated constructor has already made the queue, so only the binding is left to do here.
  BindToCurrentThread(MessagePump::Create(type));
}

SingleThreadTaskExecutor::SingleThreadTaskExecutor(const Unbound& unbound)
    : sequence_manager_(CreateUnboundSequenceManager(
          std::make_unique<ThreadControllerImpl>(unbound.settings.clock,
                                                 unbound.settings.is_main_thread,
                                                 unbound.settings.records_lock_metrics),
          unbound.settings)),
      default_queue_(sequence_manager_->CreateTaskQueue({})) {
  // Makes this queue's task runner the thread's current default once the manager is bound.
  sequence_manager_->SetDefaultTaskQueue(default_queue_.get());
}

void SingleThreadTaskExecutor::BindToCurrentThread(std::unique_ptr<MessagePump> pump) {
  sequence_manager_->BindToMessagePump(std::move(pump));
}

}  // namespace base
