#include "base/scheduler/executor/single_thread_task_executor.h"

#include <utility>

#include "base/scheduler/thread_controller/thread_controller_impl.h"
#include "base/time/tick_clock.h"

namespace base {

using sequence_manager::CreateUnboundSequenceManager;
using sequence_manager::ThreadControllerImpl;

SingleThreadTaskExecutor::SingleThreadTaskExecutor(MessagePumpType type)
    : SingleThreadTaskExecutor(Unbound()) {
  BindToCurrentThread(MessagePump::Create(type));
}

SingleThreadTaskExecutor::SingleThreadTaskExecutor(Unbound)
    : sequence_manager_(CreateUnboundSequenceManager(
          std::make_unique<ThreadControllerImpl>(DefaultTickClock::GetInstance()))),
      default_queue_(sequence_manager_->CreateTaskQueue({})) {
  sequence_manager_->SetDefaultTaskRunner(task_runner());
}

void SingleThreadTaskExecutor::BindToCurrentThread(std::unique_ptr<MessagePump> pump) {
  sequence_manager_->BindToMessagePump(std::move(pump));
}

}  // namespace base
