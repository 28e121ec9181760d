#ifndef BASE_TIMER_TIMER_H_
#define BASE_TIMER_TIMER_H_

#include "base/core/location.h"
#include "base/core/raw_ptr.h"
#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/task/sequenced_task_runner.h"
#include "base/time/tick_clock.h"

namespace base {

// What both timers have in common. A timer is used and destroyed on one sequence, where its task
// runs. The task may stop, restart and destroy its timer.
class TimerBase {
 public:
  TimerBase(const TimerBase&) = delete;
  TimerBase& operator=(const TimerBase&) = delete;

  // The pending run, if any, doesn't happen.
  virtual void Stop();

  // Whether a run is pending.
  bool IsRunning() const { return pending_run_.IsValid(); }

  // Starts the delay anew, with the same task.
  void Reset();

  // When the pending or last run was meant to happen.
  TimeTicks desired_run_time() const { return desired_run_time_; }

  // For the next start. Without one, the task runs on the default runner of the sequence that
  // starts the timer.
  void SetTaskRunner(scoped_refptr<SequencedTaskRunner> runner) { runner_ = std::move(runner); }

 protected:
  // Without a `clock` it is the system's.
  explicit TimerBase(const TickClock* clock) : clock_(clock) {}
  virtual ~TimerBase() = default;

  void StartInternal(const Location& from_here, TimeDelta delay);

 private:
  virtual void RunUserTask() = 0;
  virtual bool HasUserTask() const = 0;

  scoped_refptr<SequencedTaskRunner> runner_;
  Location posted_from_;
  TimeDelta delay_;
  TimeTicks desired_run_time_;
  const raw_ptr<const TickClock> clock_;
  // Cancels the run when it goes.
  DelayedTaskHandle pending_run_;
};

// Runs a task once, after a delay:
//
//   timer_.Start(FROM_HERE, Seconds(5), BindOnce(&Fetcher::OnTimeout, Unretained(this)));
//
// As long as the timer belongs to the receiver, the latter needs no weak pointer.
class OneShotTimer : public TimerBase {
 public:
  explicit OneShotTimer(const TickClock* clock = nullptr) : TimerBase(clock) {}

  // Replaces a run that is still pending. A negative delay is none.
  void Start(const Location& from_here, TimeDelta delay, OnceClosure task);

  // Also forgets the task: to reset the timer after this, or after it has fired, ends the process.
  void Stop() override;

 private:
  void RunUserTask() override;
  bool HasUserTask() const override { return static_cast<bool>(task_); }

  OnceClosure task_;
};

// Runs a task again and again. Each run starts the delay until the next one.
class RepeatingTimer : public TimerBase {
 public:
  explicit RepeatingTimer(const TickClock* clock = nullptr) : TimerBase(clock) {}

  void Start(const Location& from_here, TimeDelta delay, RepeatingClosure task);

 private:
  void RunUserTask() override;
  bool HasUserTask() const override { return static_cast<bool>(task_); }

  RepeatingClosure task_;
};

}  // namespace base

#endif  // BASE_TIMER_TIMER_H_
