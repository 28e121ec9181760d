/*
 * Runs a task after a delay, once or repeatedly, on a sequenced task runner. Each `Start` stores
 * the task before `Reset` cancels the pending run and posts a new one.
 */
#include "base/timer/timer.h"

#include <algorithm>
#include <utility>

#include "base/functional/bind.h"

namespace base {

void TimerBase::Stop() { pending_run_.CancelTask(); }

void TimerBase::StartInternal(const Location& from_here, TimeDelta delay) {
  posted_from_ = from_here;
  delay_ = std::max(delay, TimeDelta());
  Reset();
}

void TimerBase::Reset() {
  CHECK(HasUserTask());
  pending_run_.CancelTask();
  const scoped_refptr<SequencedTaskRunner> runner =
      runner_ ? runner_ : SequencedTaskRunner::GetCurrentDefault();
  pending_run_ = runner->PostCancelableDelayedTask(
      posted_from_, BindOnce(&TimerBase::RunUserTask, Unretained(this)), delay_);
  desired_run_time_ = (clock_ ? clock_->NowTicks() : TimeTicks::Now()) + delay_;
}

void OneShotTimer::Start(const Location& from_here, TimeDelta delay, OnceClosure task) {
  task_ = std::move(task);
  StartInternal(from_here, delay);
}

void OneShotTimer::Stop() {
  TimerBase::Stop();
  task_.Reset();
}

void OneShotTimer::RunUserTask() {
  // `Stop` clears `task_`, so the task is moved out first. It runs last, so it can start this
  // timer again.
  OnceClosure task = std::move(task_);
  Stop();
  std::move(task).Run();
}

void RepeatingTimer::Start(const Location& from_here, TimeDelta delay, RepeatingClosure task) {
  task_ = std::move(task);
  StartInternal(from_here, delay);
}

void RepeatingTimer::RunUserTask() {
  // The copy lets the task replace `task_` while it runs. `Reset` comes first, so the task can
  // still stop the next run.
  const RepeatingClosure task = task_;
  Reset();
  task.Run();
}

}  // namespace base
