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

// Runs the tasks of a sequence manager on a thread. When the manager asks for it, the controller
// wakes the thread, takes tasks from the manager and runs them. Owned by the manager.
class ThreadController {
 public:
  virtual ~ThreadController() = default;

  // Sets how many tasks may run before the message pump does work of its own, such as calling
  // watchers.
  virtual void SetWorkBatchSize(int batch_size) = 0;

  // Must be called for each task just before it is queued. Thread-safe.
  virtual void WillQueueTask(PendingTask* task) = 0;

  // Makes the thread look for tasks soon. Thread-safe.
  virtual void ScheduleWork() = 0;

  // Sets the time at which the thread has to wake up for delayed tasks. std::nullopt means that
  // there are none. Must be called on the bound thread whenever this time changes.
  virtual void ScheduleDelayedDoWork(LazyNow& lazy_now, std::optional<WakeUp> wake_up) = 0;

  virtual void SetTaskSource(SequencedTaskSource* source) = 0;
  virtual void BindToCurrentThread(std::unique_ptr<MessagePump> pump) = 0;

  // Replaces the clock from which all times are read.
  virtual void SetTickClock(const TickClock* clock) = 0;

  // A task may run the native run loop itself, without a `RunLoop`. This function sets whether
  // other tasks may run in such a nested loop.
  virtual void AllowTasksInNativeNestedLoop(bool allowed) = 0;
  virtual bool TaskExecutionAllowed() const = 0;

  virtual MessagePump* BoundPump() const = 0;
  virtual bool ShouldQuitWhenIdle() = 0;

  // The default task runner of the thread. Of these two functions, only `DefaultTaskRunner` is
  // thread-safe.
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
