#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_

#include <stdint.h>

#include <memory>

#include "base/core/time_ticks.h"

namespace base {

class IOWatcher;

enum class MessagePumpType : int32_t {
  kDefault = 0,
  // On the main thread, a pump that also dispatches the events of the `NativeApplication`. On other
  // threads, the same pump as kNSRunLoop.
  kUI = 1,
  // A pump whose class the caller has written. `MessagePump::Create` can't make it.
  kCustom = 2,
  // A pump that runs tasks, and also watches file descriptors and message ports.
  kIO = 3,
  // A pump that works inside the native run loop of the thread (see platform/run_loop).
  kNSRunLoop = 4,
};

// The loop that keeps a thread going: it asks its delegate for work, and sleeps when there is none.
class MessagePump {
 public:
  class Delegate {
   public:
    struct NextWorkInfo {
      // The time at which the next work is due. Null means that work is due now. The maximum means
      // that there is no work.
      TimeTicks delayed_run_time = TimeTicks();
      TimeDelta leeway;
      // The time that the delegate last read from its clock.
      TimeTicks recent_now = TimeTicks();

      bool is_immediate() const { return delayed_run_time.is_null(); }
      TimeDelta remaining_delay() const {
        return delayed_run_time.is_max() ? TimeDelta::Max() : delayed_run_time - recent_now;
      }
    };

    virtual ~Delegate() = default;

    // Runs some or all of the tasks that are due. Returns the time at which `DoWork` has to be
    // called again.
    virtual NextWorkInfo DoWork() = 0;

    // Called when no task is due. May call `Quit`.
    virtual void DoIdleWork() = 0;
    // Called just before the pump sleeps, except by `MessagePumpDefault`.
    virtual void BeforeWait() = 0;

    // Returns whether `DoIdleWork` might call `Quit` if it were called now. In that case, the pump
    // must first finish work of its own, such as calling watchers.
    virtual bool MayQuitWhenIdle() { return true; }

    // The pump calls these functions for work of its own, such as calling a watcher:
    // 1. `BeginNativeWorkBeforeDoWork` when it has found such work. From then on, the pump must not
    //    sleep before it has called `DoWork`. The pumps in message_pump_native.h don't make this
    //    call.
    // 2. `OnBeginWorkItem` and `RunDepth` before each piece of the work.
    // 3. `OnEndWorkItem` after each piece, with the value that `RunDepth` has returned.
    virtual void BeginNativeWorkBeforeDoWork() = 0;
    virtual int RunDepth() = 0;
    virtual void OnBeginWorkItem() = 0;
    virtual void OnEndWorkItem(int run_level_depth) = 0;
  };

  // Makes a pump for the calling thread. `type` must not be kCustom.
  static std::unique_ptr<MessagePump> Create(MessagePumpType type);

  virtual ~MessagePump() = default;

  // Runs until `Quit` is called. A task may call `Run` again.
  virtual void Run(Delegate* delegate) = 0;

  // Makes the innermost `Run` return when the current call of the delegate has returned. Must be
  // called on the pump's thread.
  virtual void Quit() = 0;

  // Makes the pump call `DoWork` soon. Thread-safe.
  virtual void ScheduleWork() = 0;

  // Tells the pump when the next delayed work is due. Must be called when that time has changed
  // outside `DoWork`, and only on the pump's thread.
  virtual void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) = 0;

  // Returns the time at which the pump wants to wake up for work that is due at `run_time`. The
  // result is between `earliest` and `latest`.
  virtual TimeTicks AdjustDelayedRunTime(TimeTicks earliest, TimeTicks run_time, TimeTicks latest) {
    return run_time;
  }

  // Returns the object that watches file descriptors and message ports on this thread. Returns null
  // unless the pump is of type kIO.
  virtual IOWatcher* GetIOWatcher() { return nullptr; }
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_
