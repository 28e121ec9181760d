#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_

#include <stdint.h>

#include <memory>

#include "base/core/time_ticks.h"

namespace base {

class IOWatcher;

enum class MessagePumpType : int32_t {
  kDefault = 0,
  // Like kNSRunLoop; on the main thread it also sends the application's events.
  kUI = 1,
  // Handed in by its owner, never made by `MessagePump::Create`.
  kCustom = 2,
  // Also watches descriptors and ports.
  kIO = 3,
  // Works inside the thread's native run loop.
  kNSRunLoop = 4,
};

// The innermost loop of a thread: asks its delegate for work and sleeps when there is none.
class MessagePump {
 public:
  class Delegate {
   public:
    struct NextWorkInfo {
      // Null: there is work to do at once. The maximum: none is known.
      TimeTicks delayed_run_time = TimeTicks();
      TimeDelta leeway;
      // The delegate's latest reading of the clock.
      TimeTicks recent_now = TimeTicks();

      bool is_immediate() const { return delayed_run_time.is_null(); }
      TimeDelta remaining_delay() const {
        return delayed_run_time.is_max() ? TimeDelta::Max() : delayed_run_time - recent_now;
      }
    };

    virtual ~Delegate() = default;

    // Runs a batch of tasks and tells when the next ones are due.
    virtual NextWorkInfo DoWork() = 0;

    // Called when the pump is about to sleep. May quit the pump.
    virtual void DoIdleWork() = 0;
    virtual void BeforeWait() = 0;

    // Whether `DoIdleWork` might quit the pump now. If not, the pump needn't make sure that none of
    // its own work is ready before it calls that.
    virtual bool MayQuitWhenIdle() { return true; }

    // Around work that the pump does by itself, such as telling watchers.
    virtual void BeginNativeWorkBeforeDoWork() = 0;
    virtual int RunDepth() = 0;
    virtual void OnBeginWorkItem() = 0;
    virtual void OnEndWorkItem(int run_level_depth) = 0;
  };

  // Makes a pump for the calling thread. The type kCustom ends the process.
  static std::unique_ptr<MessagePump> Create(MessagePumpType type);

  virtual ~MessagePump() = default;

  // Runs until `Quit`. May be entered again from inside a task.
  virtual void Run(Delegate* delegate) = 0;

  // Makes the innermost `Run` return after the current call of the delegate. Called on the pump's
  // thread.
  virtual void Quit() = 0;

  // Makes the pump call `DoWork` soon. May be called from any thread.
  virtual void ScheduleWork() = 0;

  // Tells, on the pump's thread and outside `DoWork`, that the next delayed work has changed.
  virtual void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) = 0;

  // The time between `earliest` and `latest` at which the pump wants to wake up for work that is
  // due at `run_time`.
  virtual TimeTicks AdjustDelayedRunTime(TimeTicks earliest, TimeTicks run_time, TimeTicks latest) {
    return run_time;
  }

  // For watching descriptors and ports on this thread; null unless the pump is of type kIO.
  virtual IOWatcher* GetIOWatcher() { return nullptr; }
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_
