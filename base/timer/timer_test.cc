/*
 * Runs both kinds of timer against a fake task runner, which also serves as their clock, so that
 * even a delay of many days takes no real waiting. The fixture makes this runner the default of
 * the sequence and counts the runs of its task. `RunTasks` moves time forward, and the tests then
 * compare the count with the runs that were due. `CheckBehavior` is for tasks that stop, restart,
 * reset or destroy the timer that is running them.
 */
#include "base/timer/timer.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "base/functional/bind.h"
#include "base/task/fake_task_runner.h"

namespace base {
namespace {

class TimerTest : public testing::Test {
 protected:
  void CallTest() { on_run_(); }
  // `Unretained` is enough because the timers are locals of the test bodies, so they are gone
  // before the fixture is destroyed.
  auto Task() { return BindRepeating(&TimerTest::CallTest, Unretained(this)); }

  // Must stay above `default_`, which is initialized from it.
  const scoped_refptr<FakeTaskRunner> runner_ = MakeRefCounted<FakeTaskRunner>();
  const SequencedTaskRunner::CurrentDefaultHandle default_{runner_};
  int runs_ = 0;
  std::function<void()> on_run_ = [this] { ++runs_; };
};

TEST_F(TimerTest, RunsOnceOrAgainAndAgain) {
  OneShotTimer once(runner_.get());
  RepeatingTimer repeating(runner_.get());
  once.Start(FROM_HERE, Seconds(10), Task());
  runner_->RunTasks(Seconds(9));
  EXPECT_EQ(runs_, 0);
  // Starts the ten seconds afresh at second 9, so the task is due at second 19: still not at 18,
  // but by 38.
  once.Reset();
  EXPECT_EQ(once.desired_run_time(), runner_->NowTicks() + Seconds(10));
  runner_->RunTasks(Seconds(9));
  EXPECT_EQ(runs_, 0);
  runner_->RunTasks(Seconds(20));
  EXPECT_EQ(runs_, 1);
  EXPECT_FALSE(once.IsRunning());
  // The run has used up the task, so there is nothing left to start again.
  EXPECT_DEATH(once.Reset(), "");

  repeating.Start(FROM_HERE, Seconds(10), Task());
  // Covers the runs due after 10, 20 and 30 seconds, which raise the count from 1 to 4.
  runner_->RunTasks(Seconds(35));
  EXPECT_EQ(runs_, 4);
  repeating.Stop();
  runner_->RunTasks(Seconds(35));
  EXPECT_EQ(runs_, 4);
  // Stopping a repeating timer keeps its task, so unlike above, `Reset` works here.
  repeating.Reset();
  runner_->RunTasks(Seconds(10));
  EXPECT_EQ(runs_, 5);
}

TEST_F(TimerTest, TakesAnyDelay) {
  OneShotTimer timer(runner_.get());
  timer.Start(FROM_HERE, Seconds(-5), Task());
  EXPECT_EQ(timer.desired_run_time(), runner_->NowTicks());
  runner_->RunTasks();
  EXPECT_EQ(runs_, 1);
  // The due time stays at the maximum instead of overflowing, so it isn't reached even after
  // 100000 days.
  timer.Start(FROM_HERE, TimeDelta::Max(), Task());
  EXPECT_TRUE(timer.desired_run_time().is_max());
  runner_->RunTasks(Days(100000));
  EXPECT_EQ(runs_, 1);
  timer.Stop();
  EXPECT_DEATH(timer.Reset(), "");
}

// `act` is what a task does with its own timer when it runs for the first time. `runs` is how often
// the task runs within ten seconds, if the timer was started with a delay of one second.
template <typename Timer>
struct Behavior {
  // Gets the owning pointer by reference, so that it can destroy the timer as well as call it.
  std::function<void(std::unique_ptr<Timer>&, const RepeatingClosure& task)> act;
  int runs;
};

template <typename Timer>
void CheckBehavior(FakeTaskRunner& runner, bool running_inside, const Behavior<Timer>& behavior) {
  auto timer = std::make_unique<Timer>(&runner);
  int runs = 0;
  RepeatingClosure task;
  // If the task were destroyed while it still runs, its copy of `text` would be damaged.
  const std::string text(100, 'x');
  task = BindRepeating([&, text] {
    // While the task runs, a repeating timer already has its next run pending, but a one-shot
    // timer has none.
    EXPECT_EQ(timer->IsRunning(), running_inside);
    if (++runs == 1) behavior.act(timer, task);
    EXPECT_EQ(text, std::string(100, 'x'));
  });
  timer->Start(FROM_HERE, Seconds(1), task);
  runner.RunTasks(Seconds(10));
  EXPECT_EQ(runs, behavior.runs);
  task.Reset();
}

TEST_F(TimerTest, TheTaskMayDoAnythingToItsTimer) {
  const auto stop = [](auto& timer, const auto&) { timer->Stop(); };
  const auto destroy = [](auto& timer, const auto&) { timer.reset(); };
  // The runs come at seconds 1 and 6. A repeating timer would run next at 11, after the ten
  // seconds are over.
  const auto restart = [](auto& timer, const auto& task) {
    timer->Start(FROM_HERE, Seconds(5), task);
  };
  const auto reset = [](auto& timer, const auto&) { timer->Reset(); };
  for (const auto& behavior : {Behavior<OneShotTimer>{stop, 1}, {destroy, 1}, {restart, 2}})
    CheckBehavior(*runner_, /*running_inside=*/false, behavior);
  // Only this list has `reset`, which needs a task that is still there. Each reset at second n
  // makes the next run due at n + 1, hence ten runs.
  for (const auto& behavior :
       {Behavior<RepeatingTimer>{stop, 1}, {destroy, 1}, {restart, 2}, {reset, 10}})
    CheckBehavior(*runner_, /*running_inside=*/true, behavior);
}

TEST_F(TimerTest, RunsNothingOnceItIsGoneOrRefused) {
  const auto other_runner = MakeRefCounted<FakeTaskRunner>();
  {
    RepeatingTimer timer;
    timer.SetTaskRunner(other_runner);
    timer.Start(FROM_HERE, Seconds(1), Task());
    other_runner->RunTasks(Seconds(1));
    EXPECT_EQ(runs_, 1);
  }
  // The next run was pending when the timer left its scope, and its destructor has cancelled it.
  other_runner->RunTasks(Seconds(5));
  EXPECT_EQ(runs_, 1);

  // From here on the runner accepts no tasks, so `Start` gets no valid handle.
  other_runner->End();
  OneShotTimer timer;
  timer.SetTaskRunner(other_runner);
  timer.Start(FROM_HERE, Seconds(1), Task());
  EXPECT_FALSE(timer.IsRunning());
}

}  // namespace
}  // namespace base
