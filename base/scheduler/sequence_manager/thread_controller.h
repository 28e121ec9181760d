#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_THREAD_CONTROLLER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_THREAD_CONTROLLER_H_

#include <memory>
#include <optional>

#include "base/memory/ref_counted.h"
#include "base/message_loop/message_pump.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/sequence_manager/lazy_now.h"
#include "base/scheduler/sequence_manager/wake_up.h"
#include "base/task/pending_task.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/associated_thread_id.h"

namespace base::sequence_manager {

class SequencedTaskSource;

// What a sequence manager sees of its thread: it asks for work to be scheduled, and the
// controller then takes tasks from the manager and runs them. Owned by the manager.
class ThreadController {
 public:
  virtual ~ThreadController() = default;

  // The most tasks that are run before the message pump gets its turn.
  virtual void SetWorkBatchSize(int batch_size) = 0;

  // Announces a task that is about to be queued. From any thread.
  virtual void WillQueueTask(PendingTask* task) = 0;

  // From any thread.
  virtual void ScheduleWork() = 0;

  // The next delayed work has changed; none when there is none. On the bound thread.
  virtual void ScheduleDelayedDoWork(LazyNow& lazy_now, std::optional<WakeUp> wake_up) = 0;

  virtual void SetTaskSource(SequencedTaskSource* source) = 0;
  virtual void BindToCurrentThread(std::unique_ptr<MessagePump> pump) = 0;

  // Replaces the clock that all times are read from.
  virtual void SetTickClock(const TickClock* clock) = 0;

  // Lets tasks run inside a loop that the running task starts without `RunLoop`, and ends that.
  virtual void AllowTasksInNativeNestedLoop(bool allowed) = 0;
  virtual bool TaskExecutionAllowed() const = 0;

  virtual MessagePump* BoundPump() const = 0;
  virtual bool ShouldQuitWhenIdle() = 0;

  // The thread's default runner. From any thread.
  virtual void SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) = 0;
  virtual scoped_refptr<SingleThreadTaskRunner> DefaultTaskRunner() = 0;

  virtual bool RunsTasksInCurrentSequence() = 0;
  virtual void AddNestingObserver(RunLoop::NestingObserver* observer) = 0;
  virtual void RemoveNestingObserver(RunLoop::NestingObserver* observer) = 0;

  const scoped_refptr<AssociatedThreadId>& associated_thread() const { return associated_thread_; }

 protected:
  const scoped_refptr<AssociatedThreadId> associated_thread_ = MakeRefCounted<AssociatedThreadId>();
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_THREAD_CONTROLLER_H_
