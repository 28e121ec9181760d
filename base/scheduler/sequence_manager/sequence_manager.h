#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_H_

#include <stddef.h>
#include <stdint.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/memory/weak_ptr.h"
#include "base/message_loop/message_pump.h"
#include "base/scheduler/sequence_manager/task_queue.h"
#include "base/scheduler/sequence_manager/wake_up.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/thread_type.h"
#include "base/time/tick_clock.h"

namespace base::sequence_manager {

class SequenceManager;
class ThreadController;

// Gets called when a task starts and when it has ended, except for tasks in nested run loops and
// tasks of queues whose `notifies_observers` is false.
class TaskTimeObserver : public CheckedObserver {
 public:
  virtual void WillProcessTask(TimeTicks start_time) = 0;
  virtual void DidProcessTask(TimeTicks start_time, TimeTicks end_time) = 0;
};

// A clock that a manager uses instead of the real time, for example in tests. When there is nothing
// to do, the clock may jump to the time at which the next task is due.
class TimeDomain : public TickClock {
 public:
  virtual const char* GetName() const = 0;
  // Called when `manager` begins to use this clock.
  virtual void OnAssignedToSequenceManager(SequenceManager* manager) {}
  // Called when no task is due. May move the clock forward. Returns true if this has made a task
  // due.
  virtual bool MaybeFastForwardToWakeUp(std::optional<WakeUp> next_wake_up,
                                        bool quit_when_idle_requested) = 0;
};

// The scheduler of a thread with a run loop. It owns the thread's tasks, decides which one runs
// next, and knows when the thread has to wake up.
//
// How to use a manager:
// 1. Create the manager on any thread, create its queues, and set its default task runner. From now
//    on, tasks may be posted.
// 2. Bind the manager to the thread that will run the tasks.
// 3. From now on, use the manager only on that thread, and destroy it there.
class SequenceManager {
 public:
  struct Settings {
    // The type of the message pump to which the manager will be bound.
    MessagePumpType message_pump_type = MessagePumpType::kDefault;
    // Whether `SingleThreadTaskRunner::GetMainThreadDefault` returns the manager's default task
    // runner. At most one manager of the process may have this setting.
    bool is_main_thread = false;
    // Whether the thread that creates the manager records how long it waits for locks (see
    // `LockMetricsRecorder`).
    bool records_lock_metrics = false;
    // Whether the manager is listed in the `ExecutionFenceRegistry`.
    bool registers_with_execution_fences = false;
    const TickClock* clock = DefaultTickClock::GetInstance();
    // Whether each task stores the time at which it was posted.
    bool adds_queue_time_to_tasks = false;
    // Whether the CPU time of tasks is measured in addition to their duration. Only a small random
    // share of the tasks is measured in this way.
    bool samples_thread_time = false;
    // The number of priorities. Priority 0 is the most urgent one.
    uint8_t priority_count = 1;
    uint8_t default_priority = 0;
    // Returns the type of thread that suits tasks of this priority. While such a task runs,
    // `GetTaskThreadTypeForCurrentThread` returns this type or the type of the thread itself,
    // whichever is less important.
    ThreadType (*thread_type_of_priority)(uint8_t priority) = [](uint8_t) {
      return ThreadType::kRealtime;
    };
    // Returns the value that stands for this priority in traces.
    int32_t (*trace_value_of_priority)(uint8_t priority) = [](uint8_t) { return 5; };
  };

  class Observer {
   public:
    virtual void OnBeginNestedRunLoop() = 0;
    virtual void OnExitNestedRunLoop() = 0;

   protected:
    virtual ~Observer() = default;
  };

  class DestructionObserver {
   public:
    // Called when the manager is being destroyed. Its queues are already closed.
    virtual void WillDestroyCurrentMessageLoop() = 0;

   protected:
    virtual ~DestructionObserver() = default;
  };

  // Returns the manager that is bound to the calling thread with a message pump, or null if there
  // is none.
  static SequenceManager* GetCurrent();

  virtual ~SequenceManager() = default;

  virtual const Settings& settings() const = 0;

  // Queues may be created before the manager is bound to a thread. After the manager was destroyed,
  // its queues must not be used any more, but their handles may still be destroyed.
  virtual TaskQueue::Handle CreateTaskQueue(const TaskQueue::Spec& spec) = 0;

  // Sets the default task runner of the manager's thread.
  virtual void SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) = 0;
  void SetDefaultTaskQueue(TaskQueue* queue) { SetDefaultTaskRunner(queue->task_runner()); }

  // Binds the manager to the calling thread, where `pump` will run the tasks.
  virtual void BindToMessagePump(std::unique_ptr<MessagePump> pump) = 0;
  // Binds the manager to the calling thread without a message pump, for tests whose
  // `ThreadController` runs the tasks itself.
  virtual void BindToCurrentThread() = 0;
  virtual MessagePump* GetMessagePump() const = 0;

  // Observers must be removed before they are destroyed. `SetObserver(nullptr)` removes the
  // `Observer`.
  virtual void SetObserver(Observer* observer) = 0;
  virtual void AddDestructionObserver(DestructionObserver* observer) = 0;
  virtual void RemoveDestructionObserver(DestructionObserver* observer) = 0;
  virtual void AddTaskObserver(TaskObserver* observer) = 0;
  virtual void RemoveTaskObserver(TaskObserver* observer) = 0;
  virtual void AddTaskTimeObserver(TaskTimeObserver* observer) = 0;
  virtual void RemoveTaskTimeObserver(TaskTimeObserver* observer) = 0;

  // Sets how many tasks may run before the message pump does work of its own, such as calling
  // watchers. The default is 1.
  virtual void SetWorkBatchSize(int size) = 0;

  // Reserves a crash key with this name for the manager. At present, nothing writes to the crash
  // key. `name` must live until the process ends.
  virtual void EnableCrashKeys(const char* name) = 0;

  // Makes the manager use `time_domain` as its clock. Null makes it use the clock of its settings
  // again.
  virtual void SetTimeDomain(TimeDomain* time_domain) = 0;
  virtual const TickClock* GetTickClock() const = 0;

  virtual std::optional<WakeUp> GetNextDelayedWakeUp() const = 0;

  // Destroys cancelled tasks. The manager also does this by itself from time to time, when the
  // thread is idle.
  virtual void ReclaimMemory() = 0;

  // Returns true if no task of a queue with `monitors_quiescence` has started since the last call.
  virtual bool GetAndClearSystemIsQuiescentBit() = 0;

  // Returns the queues whose tasks are the least important: for the priority of such a queue,
  // `Settings::thread_type_of_priority` returns `ThreadType::kBackground`.
  virtual std::vector<TaskQueue*> ListLowestThreadTypeQueues() const = 0;

  // Returns the state of the manager with all its tasks, as JSON.
  virtual std::string DescribeAllPendingTasks() const = 0;

  virtual bool IsIdleForTesting() = 0;
  virtual size_t GetPendingTaskCountForTesting() const = 0;
};

// Makes a manager that isn't bound to a thread yet. `controller` will run its tasks.
std::unique_ptr<SequenceManager> CreateUnboundSequenceManager(
    std::unique_ptr<ThreadController> controller, SequenceManager::Settings settings = {});

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_H_
