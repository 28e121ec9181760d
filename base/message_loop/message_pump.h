#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_H_

#include <stdint.h>

#include <memory>

#include "base/core/time_ticks.h"

namespace base {

class IOWatcher;

enum class MessagePumpType : int32_t {
  kDefault = 0,
  // Like kNSRunLoop. But on the main thread, the pump also dispatches the events of the
  // application.
  kUI = 1,
  // A pump that its user has written. `MessagePump::Create` can't make it.
  kCustom = 2,
  // Also watches file descriptors and message ports.
  kIO = 3,
  // Works inside the native run loop of the thread (see platform/run_loop).
  kNSRunLoop = 4,
};

// The loop that keeps a thread going: it asks its delegate for work, and sleeps when there is none.
class MessagePump {
 public:
  class Delegate {
   public:
    struct NextWorkInfo {
      // The time at which the next work is due. Null means now. The maximum means that there is
      // none.
      TimeTicks delayed_run_time = TimeTicks();
      TimeDelta leeway;
      // The time that the delegate has last read from its clock.
      TimeTicks recent_now = TimeTicks();

      bool is_immediate() const { return delayed_run_time.is_null(); }
      TimeDelta remaining_delay() const {
        return delayed_run_time.is_max() ? TimeDelta::Max() : delayed_run_time - recent_now;
      }
    };

    virtual ~Delegate() = default;

    // Runs some tasks, and returns when the next ones are due.
    virtual NextWorkInfo DoWork() = 0;

    // Called when there is no more work. May call `Quit`.
    virtual void DoIdleWork() = 0;
    // Called just before the pump sleeps.
    virtual void BeforeWait() = 0;

    // Returns whether `DoIdleWork` might call `Quit` now. If so, the pump may call `DoIdleWork`
    // only when it has no work of its own left, such as calling watchers.
    virtual bool MayQuitWhenIdle() { return true; }

    // The pump calls these functions around work of its own, such as calling a watcher. It reads
    // `RunDepth` at the beginning of the work, and passes the value to `OnEndWorkItem`.
    virtual void BeginNativeWorkBeforeDoWork() = 0;
    virtual int RunDepth() = 0;
    virtual void OnBeginWorkItem() = 0;
    virtual void OnEndWorkItem(int run_level_depth) = 0;
  };

  // Makes a pump for the calling thread. Ends the process if `type` is kCustom.
  static std::unique_ptr<MessagePump> Create(MessagePumpType type);

  virtual ~MessagePump() = default;

  // Runs until `Quit` is called. A task may call `Run` again.
  virtual void Run(Delegate* delegate) = 0;

  // Makes the innermost `Run` return when the current call of the delegate has returned. Must be
  // called on the pump's thread.
  virtual void Quit() = 0;

  // Makes the pump call `DoWork` soon. Thread-safe.
  virtual void ScheduleWork() = 0;

  // Must be called when the time of the next delayed work has changed outside `DoWork`. Must be
  // called on the pump's thread.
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
