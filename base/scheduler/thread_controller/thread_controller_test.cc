/*
 * Tests the thread controller mostly through fakes. The fixture puts a `ThreadControllerImpl`
 * between a `TestPump` and a `TestTaskSource`, with a clock that stands still. `Run` on the
 * controller leads to the function stored in `TestPump::run`, which plays the pump's part and
 * calls `DoWork` or `DoIdleWork` itself. The controller then takes closures from the source, and
 * the fakes record what it asked of them. Two tests do without the fixture: one checks
 * `WorkDeduplicator`, the other uses a native run loop.
 */
#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "base/functional/bind.h"
#include "base/scheduler/thread_controller/thread_controller_impl.h"
#include "base/scheduler/thread_controller/work_deduplicator.h"
#include "platform/run_loop/native_run_loop.h"

namespace base::sequence_manager {
namespace {

TEST(WorkDeduplicatorTest, AsksOneCallerToWakeThePump) {
  using enum WorkDeduplicator::Answer;
  WorkDeduplicator deduplicator;
  // The state starts at 0, which isn't `kIdle`, so a request before binding only sets `kPending`.
  // Binding finds that bit and asks for the wake-up. The state is then 6, so the next request adds
  // nothing.
  EXPECT_EQ(deduplicator.OnWorkRequested(), kNotNeeded);
  EXPECT_EQ(deduplicator.BindToCurrentThread(), kScheduleNow);
  EXPECT_EQ(deduplicator.OnWorkRequested(), kNotNeeded);

  // If work is requested before the check, the check finds it.
  deduplicator.OnWorkStarted();
  EXPECT_EQ(deduplicator.OnWorkRequested(), kNotNeeded);
  // Resets the state from 7 to 5. This drops the earlier request, whose task the check will find.
  // As no request follows, `DidCheckForMoreWork` leaves 4, which is `kIdle`.
  deduplicator.WillCheckForMoreWork();
  EXPECT_EQ(deduplicator.OnDelayedWorkRequested(), kNotNeeded);
  EXPECT_EQ(deduplicator.DidCheckForMoreWork(/*next_is_immediate=*/false), kNotNeeded);

  // A delayed request doesn't change the state, so the immediate request after it still gets
  // `kScheduleNow`. That one turns 4 into 6, and the later requests rely on its wake-up.
  EXPECT_EQ(deduplicator.OnDelayedWorkRequested(), kScheduleNow);
  EXPECT_EQ(deduplicator.OnWorkRequested(), kScheduleNow);
  EXPECT_EQ(deduplicator.OnWorkRequested(), kNotNeeded);
  EXPECT_EQ(deduplicator.OnDelayedWorkRequested(), kNotNeeded);

  // If work is requested during the check, another batch is needed. `DidCheckForMoreWork` returns
  // `kScheduleNow` for this, so the request itself needn't wake the pump.
  deduplicator.OnWorkStarted();
  deduplicator.WillCheckForMoreWork();
  EXPECT_EQ(deduplicator.OnWorkRequested(), kNotNeeded);
  EXPECT_EQ(deduplicator.DidCheckForMoreWork(/*next_is_immediate=*/false), kScheduleNow);
  EXPECT_EQ(deduplicator.OnWorkRequested(), kNotNeeded);
}

class TestClock : public TickClock {
 public:
  TimeTicks NowTicks() const override { return now; }
  TimeTicks now = TimeTicks() + Days(100);
};

// A pump whose `Run` only calls the function that the test has set.
class TestPump : public MessagePump {
 public:
  // Empties `run` before the call, so the running function can store another one for a nested loop
  // without destroying itself. It must do so before it starts that loop, since calling an empty
  // `std::function` throws.
  void Run(Delegate* delegate) override { std::exchange(run, nullptr)(); }
  void Quit() override { ++quits; }
  void ScheduleWork() override { ++schedules; }
  void ScheduleDelayedWork(const Delegate::NextWorkInfo& info) override { next_work = info; }

  std::function<void()> run;
  int quits = 0;
  int schedules = 0;
  std::optional<Delegate::NextWorkInfo> next_work;
};

class TestTaskSource : public SequencedTaskSource {
 public:
  void SetRunTaskSynchronouslyAllowed(bool allowed) override { sync_allowed = allowed; }
  // Moves the closure out of `tasks` first, so that a running task may add others. Tasks of nested
  // loops are put behind the outer one in `running`, and `DidRunTask` removes the innermost first.
  std::optional<SelectedTask> SelectNextTask(LazyNow&, SelectTaskOption) override {
    if (tasks.empty()) return std::nullopt;
    running.push_back(PendingTask(FROM_HERE, BindOnce(std::move(tasks.front()))));
    tasks.pop_front();
    return SelectedTask{running.back(), 0, ThreadType::kRealtime};
  }
  void DidRunTask(LazyNow&) override { running.pop_back(); }
  // While tasks are left, a default `WakeUp` reports work that is due at once. Otherwise
  // `std::nullopt` means that nothing is planned.
  std::optional<WakeUp> GetPendingWakeUp(LazyNow*, SelectTaskOption) override {
    return tasks.empty() ? next_wake_up : WakeUp();
  }
  void OnBeginWork() override { idle = false; }
  bool OnIdle() override {
    idle = true;
    return false;
  }

  std::deque<std::function<void()>> tasks;
  std::deque<PendingTask> running;
  std::optional<WakeUp> next_wake_up;
  bool sync_allowed = false;
  bool idle = true;
};

class ThreadControllerTest : public testing::Test {
 protected:
  ThreadControllerTest() {
    controller_.SetTaskSource(&source_);
    controller_.BindToCurrentThread(std::unique_ptr<MessagePump>(pump_));
  }

  TestClock clock_;
  TestTaskSource source_;
  // Owned by the controller once the constructor has passed it on. It must be initialized before
  // that, so it can't be created in the constructor's body.
  TestPump* const pump_ = new TestPump;
  ThreadControllerImpl controller_{&clock_};
};

TEST_F(ThreadControllerTest, RunsBatchesOfTasks) {
  int ran = 0;
  const auto count = [&ran] { ++ran; };
  // The batch size is 1 at first, so the first two calls run 1 and 3 tasks. The third call runs
  // the fifth counter and then `Quit`, and leaves the last counter in the queue.
  source_.tasks = {count, count, count, count, count, [&] { controller_.Quit(); }, count};
  EXPECT_TRUE(controller_.DoWork().is_immediate());
  EXPECT_EQ(ran, 1);
  controller_.SetWorkBatchSize(3);
  EXPECT_TRUE(controller_.DoWork().is_immediate());
  EXPECT_EQ(ran, 4);
  // A task that quits the loop ends the batch. `DoWork` then doesn't ask to be called again at
  // once, although there are more tasks.
  EXPECT_FALSE(controller_.DoWork().is_immediate());
  EXPECT_EQ(ran, 5);
  EXPECT_EQ(pump_->quits, 1);
}

TEST_F(ThreadControllerTest, TellsWhenTheNextWorkIsDue) {
  const TimeTicks now = clock_.now;
  // The earlier of wake-up and timeout counts: a wake-up in 2 s with a timeout of 1 s gives 1 s,
  // but keeps the wake-up's leeway of 8 ms. A precise wake-up has no leeway, and one in 3 days is
  // cut to 1 day.
  const struct {
    std::optional<WakeUp> wake_up;
    TimeDelta timeout;
    TimeTicks run_time;
    TimeDelta leeway;
  } kCases[] = {
      {std::nullopt, TimeDelta::Max(), TimeTicks::Max(), TimeDelta()},
      {std::nullopt, Seconds(1), now + Seconds(1), TimeDelta()},
      // The timeout has already passed, so the loop ends when the thread is idle.
      {std::nullopt, TimeDelta(), TimeTicks::Max(), TimeDelta()},
      {WakeUp{now + Seconds(2), Milliseconds(8)}, TimeDelta::Max(), now + Seconds(2),
       Milliseconds(8)},
      {WakeUp{now + Seconds(2), Milliseconds(8), DelayPolicy::kPrecise}, TimeDelta::Max(),
       now + Seconds(2), TimeDelta()},
      {WakeUp{now + Seconds(2), Milliseconds(8)}, Seconds(1), now + Seconds(1), Milliseconds(8)},
      {WakeUp{now + Days(3), Milliseconds(8)}, TimeDelta::Max(), now + Days(1), Milliseconds(8)},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    source_.next_wake_up = c.wake_up;
    pump_->run = [&] {
      pump_->run = [] {};
      // The timeout of an inner loop doesn't change that of the outer one.
      controller_.Run(/*application_tasks_allowed=*/true, Milliseconds(1));
      const auto next_work = controller_.DoWork();
      EXPECT_EQ(next_work.delayed_run_time, c.run_time);
      EXPECT_EQ(next_work.leeway, c.leeway);
      EXPECT_EQ(next_work.remaining_delay(), c.run_time - now);
      EXPECT_EQ(pump_->quits, 0);
      controller_.DoIdleWork();
      EXPECT_EQ(std::exchange(pump_->quits, 0), c.timeout.is_zero());
    };
    controller_.Run(/*application_tasks_allowed=*/true, c.timeout);
  }
}

TEST_F(ThreadControllerTest, NestedRunsTakeTasksOnlyIfAllowed) {
  for (const bool allowed : {false, true}) {
    int ran = 0;
    // The first task starts a nested loop that calls `DoWork` once. If `allowed` is false, that
    // call leaves the second task in the queue, and the outer loop runs it later. So `ran` is 0 or
    // 1 after the nested loop, but 1 at the end.
    source_.tasks = {[&] {
                       pump_->run = [&] { controller_.DoWork(); };
                       controller_.Run(allowed, TimeDelta::Max());
                       EXPECT_EQ(ran, allowed);
                       EXPECT_FALSE(controller_.TaskExecutionAllowed());
                       EXPECT_TRUE(source_.sync_allowed);
                     },
                     [&] { ++ran; }};
    pump_->run = [&] {
      while (controller_.DoWork().is_immediate()) {
      }
    };
    controller_.Run(/*application_tasks_allowed=*/true, TimeDelta::Max());
    EXPECT_EQ(ran, 1);
    EXPECT_FALSE(source_.sync_allowed);
  }
}

TEST_F(ThreadControllerTest, IsBusyAgainAfterALoopThatAWatcherRan) {
  pump_->run = [&] {
    // This work item stays open while the inner loop goes idle. So the source must hear that work
    // has resumed by the time the inner `Run` returns.
    controller_.OnBeginWorkItem();
    pump_->run = [&] {
      controller_.DoWork();
      controller_.DoIdleWork();
      EXPECT_TRUE(source_.idle);
    };
    controller_.Run(/*application_tasks_allowed=*/true, TimeDelta::Max());
    EXPECT_FALSE(source_.idle);
  };
  controller_.Run(/*application_tasks_allowed=*/true, TimeDelta::Max());
}

TEST_F(ThreadControllerTest, NoticesLoopsThatNobodyAnnounced) {
  source_.tasks = {[&] {
    const int depth = controller_.RunDepth();
    // A work item that begins while a task is running shows that the task has started a loop
    // without `Run`. That loop counts as one more level until `OnEndWorkItem` gets the old depth.
    controller_.OnBeginWorkItem();
    EXPECT_EQ(controller_.RunDepth(), depth + 1);
    controller_.OnEndWorkItem(depth);
    EXPECT_EQ(controller_.RunDepth(), depth);
  }};
  pump_->run = [&] {
    EXPECT_EQ(controller_.RunDepth(), 1);
    controller_.OnBeginWorkItem();
    EXPECT_EQ(controller_.RunDepth(), 1);
    controller_.OnEndWorkItem(1);
    controller_.DoWork();
  };
  controller_.Run(/*application_tasks_allowed=*/true, TimeDelta::Max());
  EXPECT_EQ(controller_.RunDepth(), 0);
}

TEST_F(ThreadControllerTest, SchedulesWorkOnlyWhenTheThreadWouldMissIt) {
  LazyNow lazy_now(&clock_);
  const WakeUp wake_up = {clock_.now + Seconds(1)};
  source_.tasks = {[&] {
    controller_.ScheduleWork();
    controller_.ScheduleDelayedDoWork(lazy_now, wake_up);
  }};
  controller_.DoWork();
  EXPECT_EQ(pump_->schedules, 0);
  EXPECT_FALSE(pump_->next_work);

  // Outside `DoWork`, the pump must be told. The delayed request comes first, because a pending
  // immediate wake-up would make it needless.
  controller_.ScheduleDelayedDoWork(lazy_now, wake_up);
  EXPECT_EQ(pump_->next_work->delayed_run_time, wake_up.time);
  controller_.ScheduleWork();
  controller_.ScheduleWork();
  EXPECT_EQ(pump_->schedules, 1);
}

TEST(NativeNestedLoopTest, RunsTasksOnlyWhileThatIsAllowed) {
  TestTaskSource source;
  // The controller must be on the heap: its class is aligned to 64 bytes, and the address sanitizer
  // of g++ 12 doesn't align such objects correctly on the stack.
  const auto controller = std::make_unique<ThreadControllerImpl>(DefaultTickClock::GetInstance());
  controller->SetTaskSource(&source);
  controller->BindToCurrentThread(MessagePump::Create(MessagePumpType::kNSRunLoop));
  const auto run_native_loop = [] { platform::NativeRunLoop::Current()->RunOnce(TimeTicks()); };
  int nested_tasks = 0;
  // The nested task is added while the outer one runs, so until `Quit` it can only run inside a
  // native loop. The first pass must leave it alone, and the second takes it.
  source.tasks.push_back([&] {
    source.tasks.push_back([&] { ++nested_tasks; });
    EXPECT_FALSE(controller->TaskExecutionAllowed());
    run_native_loop();
    EXPECT_EQ(nested_tasks, 0);
    controller->AllowTasksInNativeNestedLoop(true);
    run_native_loop();
    controller->AllowTasksInNativeNestedLoop(false);
    EXPECT_FALSE(controller->TaskExecutionAllowed());
    controller->Quit();
  });
  controller->Run(/*application_tasks_allowed=*/true, TimeDelta::Max());
  EXPECT_EQ(nested_tasks, 1);
  EXPECT_EQ(controller->RunDepth(), 0);
}

}  // namespace
}  // namespace base::sequence_manager
