#ifndef BASE_TASK_FAKE_TASK_RUNNER_H_
#define BASE_TASK_FAKE_TASK_RUNNER_H_

#include <algorithm>
#include <map>
#include <utility>

#include "base/task/single_thread_task_runner.h"
#include "base/threading/sequence_token.h"
#include "base/time/tick_clock.h"

namespace base {

// A task runner for tests. Its tasks run on the thread of the test, and only when the test calls
// `RunTasks`. It is also a clock, which only `RunTasks` moves forward.
class FakeTaskRunner : public SingleThreadTaskRunner, public TickClock {
 public:
  bool PostDelayedTask(const Location&, OnceClosure task, TimeDelta delay) override {
    if (!ended_) tasks_.emplace(now_ + delay, std::move(task));
    return !ended_;
  }
  bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                  TimeDelta delay) override {
    return PostDelayedTask(from_here, std::move(task), delay);
  }
  bool RunsTasksInCurrentSequence() const override {
    return token_ == SequenceToken::GetForCurrentThread();
  }
  bool BelongsToCurrentThread() const override { return RunsTasksInCurrentSequence(); }
  TimeTicks NowTicks() const override { return now_; }

  // Calls `function` as if it were a task of this sequence.
  void Run(auto function) {
    const TaskScope scope(token_);
    const auto current_default = OverrideCurrentDefault(this);
    function();
  }

  // Moves the clock forward by `duration`. Runs all tasks that become due in this period, including
  // tasks that other tasks post in the meantime.
  void RunTasks(TimeDelta duration = TimeDelta()) {
    const TimeTicks end = now_ + duration;
    while (!tasks_.empty() && tasks_.begin()->first <= end) {
      now_ = std::max(now_, tasks_.begin()->first);
      auto task = tasks_.extract(tasks_.begin());
      Run([&] { std::move(task.mapped()).Run(); });
    }
    now_ = end;
  }

  // Destroys all waiting tasks on this sequence, and refuses tasks from now on.
  void End() {
    ended_ = true;
    Run([this] { std::exchange(tasks_, {}).clear(); });
  }

 private:
  const SequenceToken token_ = SequenceToken::Create();
  TimeTicks now_ = TimeTicks() + Days(1);
  std::multimap<TimeTicks, OnceClosure> tasks_;
  bool ended_ = false;
};

}  // namespace base

#endif  // BASE_TASK_FAKE_TASK_RUNNER_H_
