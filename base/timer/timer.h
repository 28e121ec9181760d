#ifndef BASE_TIMER_TIMER_H_
#define BASE_TIMER_TIMER_H_

#include "base/core/location.h"
#include "base/core/raw_ptr.h"
#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/task/sequenced_task_runner.h"
#include "base/time/tick_clock.h"

namespace base {

// The base class of `OneShotTimer` and `RepeatingTimer`. A timer belongs to one sequence: it must
// be used and destroyed there, and its task runs there. The task may stop, restart and destroy the
// timer.
class TimerBase {
 public:
  TimerBase(const TimerBase&) = delete;
  TimerBase& operator=(const TimerBase&) = delete;

  // Cancels the pending run of the task, if there is one.
  virtual void Stop();

  // Returns whether a run of the task is pending.
  bool IsRunning() const { return pending_run_.IsValid(); }

  // Cancels the pending run, if there is one, and starts the timer again with the same task and the
  // same delay.
  void Reset();

  // The time at which the task should run next. If no run is pending, this is the time at which the
  // last run was due.
  TimeTicks desired_run_time() const { return desired_run_time_; }

  // Sets the task runner on which the task runs. This takes effect when the timer is started next.
  // Without this call, the timer uses the default task runner of the sequence that starts it.
  void SetTaskRunner(scoped_refptr<SequencedTaskRunner> runner) { runner_ = std::move(runner); }

 protected:
  // If `clock` is null, the timer uses `TimeTicks::Now`.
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
  // Destroying this handle cancels the pending run.
  DelayedTaskHandle pending_run_;
};

// Runs a task once, after a delay:
//
//   timer_.Start(FROM_HERE, Seconds(5), BindOnce(&Fetcher::OnTimeout, Unretained(this)));
//
// `Unretained` is safe here if `timer_` is a member of the object, since destroying the timer
// cancels the task.
class OneShotTimer : public TimerBase {
 public:
  explicit OneShotTimer(const TickClock* clock = nullptr) : TimerBase(clock) {}

  // Starts the timer. If a run is still pending, cancels it first. A negative delay counts as 0.
  void Start(const Location& from_here, TimeDelta delay, OnceClosure task);

  // Cancels the pending run and destroys the task. `Reset` must not be called after this, or after
  // the task has run: it needs a task, and ends the process if there is none.
  void Stop() override;

 private:
  void RunUserTask() override;
  bool HasUserTask() const override { return static_cast<bool>(task_); }

  OnceClosure task_;
};

// Runs a task again and again. The next delay begins when the task starts to run, not when it ends.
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
