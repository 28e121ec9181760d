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

// Told when each outermost task ran, if it comes from a queue that notifies observers.
class TaskTimeObserver : public CheckedObserver {
 public:
  virtual void WillProcessTask(TimeTicks start_time) = 0;
  virtual void DidProcessTask(TimeTicks start_time, TimeTicks end_time) = 0;
};

// A clock that a manager runs on instead of real time, and that may jump ahead when nothing is
// left to do.
class TimeDomain : public TickClock {
 public:
  virtual const char* GetName() const = 0;
  // From now on `manager` runs on this clock.
  virtual void OnAssignedToSequenceManager(SequenceManager* manager) {}
  // The thread is idle. Answers whether time has moved on so that there is work now.
  virtual bool MaybeFastForwardToWakeUp(std::optional<WakeUp> next_wake_up,
                                        bool quit_when_idle_requested) = 0;
};

// The scheduler of a thread that runs a loop: owns the thread's tasks, decides which one runs
// next, and knows when the thread has to wake up.
//
// Life of a manager: it is created on any thread, gets its queues and its default task runner, and
// is bound to the thread that will run it. From then on it is used, and in the end destroyed, on
// that thread. Tasks may be posted all the time.
class SequenceManager {
 public:
  struct Settings {
    // That of the pump which the manager is going to be bound to.
    MessagePumpType message_pump_type = MessagePumpType::kDefault;
    // Its default runner becomes that of the main thread. A process has at most one such manager.
    bool is_main_thread = false;
    // The thread that makes the manager gets a `LockMetricsRecorder`.
    bool records_lock_metrics = false;
    // The manager is in the `ExecutionFenceRegistry` while it lives.
    bool registers_with_execution_fences = false;
    const TickClock* clock = DefaultTickClock::GetInstance();
    // Notes for each task when it was posted.
    bool adds_queue_time_to_tasks = false;
    // Measures also the processor time of some of those tasks that are timed.
    bool samples_thread_time = false;
    // 0 is the most urgent one.
    uint8_t priority_count = 1;
    uint8_t default_priority = 0;
    // The thread type that suits tasks of a priority; higher than that of the thread has no effect.
    ThreadType (*thread_type_of_priority)(uint8_t priority) = [](uint8_t) {
      return ThreadType::kRealtime;
    };
    // What traces say of tasks of a priority.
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
    // The manager is about to go, with all tasks that still wait. Its queues are already closed.
    virtual void WillDestroyCurrentMessageLoop() = 0;

   protected:
    virtual ~DestructionObserver() = default;
  };

  // Of the calling thread; null when it has none that is bound to a message pump.
  static SequenceManager* GetCurrent();

  virtual ~SequenceManager() = default;

  virtual const Settings& settings() const = 0;

  // Queues may be created before binding, and must not be used after the manager.
  virtual TaskQueue::Handle CreateTaskQueue(const TaskQueue::Spec& spec) = 0;

  // What the thread's tasks find as their current default runner.
  virtual void SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) = 0;
  void SetDefaultTaskQueue(TaskQueue* queue) { SetDefaultTaskRunner(queue->task_runner()); }

  // Binds the manager to the calling thread, with or without a pump that runs it.
  virtual void BindToMessagePump(std::unique_ptr<MessagePump> pump) = 0;
  virtual void BindToCurrentThread() = 0;
  virtual MessagePump* GetMessagePump() const = 0;

  // Observers must be removed before they go. Null takes the observer of nested loops away.
  virtual void SetObserver(Observer* observer) = 0;
  virtual void AddDestructionObserver(DestructionObserver* observer) = 0;
  virtual void RemoveDestructionObserver(DestructionObserver* observer) = 0;
  virtual void AddTaskObserver(TaskObserver* observer) = 0;
  virtual void RemoveTaskObserver(TaskObserver* observer) = 0;
  virtual void AddTaskTimeObserver(TaskTimeObserver* observer) = 0;
  virtual void RemoveTaskTimeObserver(TaskTimeObserver* observer) = 0;

  // The most tasks that run before the message pump gets its turn; 1 unless set.
  virtual void SetWorkBatchSize(int size) = 0;

  // Reserves a crash key for the manager. `name` must live for ever.
  virtual void EnableCrashKeys(const char* name) = 0;

  // Runs the manager on other time; null brings back the clock of the settings.
  virtual void SetTimeDomain(TimeDomain* time_domain) = 0;
  virtual const TickClock* GetTickClock() const = 0;

  virtual std::optional<WakeUp> GetNextDelayedWakeUp() const = 0;

  // Destroys cancelled tasks. Happens by itself from time to time when the thread is idle.
  virtual void ReclaimMemory() = 0;

  // Whether no task of a queue that monitors quiescence has started since the last call.
  virtual bool GetAndClearSystemIsQuiescentBit() = 0;

  // The queues whose priority suits only the lowest thread type.
  virtual std::vector<TaskQueue*> ListLowestThreadTypeQueues() const = 0;

  // The state of the manager with all its tasks, as JSON.
  virtual std::string DescribeAllPendingTasks() const = 0;

  virtual bool IsIdleForTesting() = 0;
  virtual size_t GetPendingTaskCountForTesting() const = 0;
};

// Makes a manager whose thread is run by `controller`.
std::unique_ptr<SequenceManager> CreateUnboundSequenceManager(
    std::unique_ptr<ThreadController> controller, SequenceManager::Settings settings = {});

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_H_
