/*
 * Tests the manager without a real run loop or real time. The fixture connects a manager to a
 * `TestThreadController`, which runs tasks when a test asks for it and records the wake-ups that
 * the manager requests, and to a `TestClock`, which moves when a test advances it. Most tasks
 * append their name to `log_`, so a string such as "abc" shows which tasks ran and in what order.
 * Tests that need a second thread start one and usually join it at once, so that the result
 * doesn't depend on timing.
 */
#include "base/scheduler/sequence_manager/sequence_manager.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/core/histogram_functions.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/hash/metrics_hashes.h"
#include "base/scheduler/sequence_manager/execution_fence_registry.h"
#include "base/scheduler/sequence_manager/sequenced_task_source.h"
#include "base/scheduler/sequence_manager/task_deque.h"
#include "base/scheduler/sequence_manager/thread_controller.h"
#include "base/values/json_reader.h"
#include "testing/eventually.h"

namespace base::sequence_manager {
namespace {

using SelectTaskOption = SequencedTaskSource::SelectTaskOption;

// Starts at 1000 s, so that the current time differs from the null `TimeTicks`. The value is
// atomic because threads that post tasks read it. `Advance` reads and writes in two steps, so just
// one thread may call it at a time.
class TestClock : public TickClock {
 public:
  TimeTicks NowTicks() const override { return now_; }
  void Advance(TimeDelta delta) { now_ = now_.load() + delta; }

 private:
  std::atomic<TimeTicks> now_ = TimeTicks() + Seconds(1000);
};

// A controller that runs tasks only when the test calls it. It records when the manager asks to be
// woken up.
class TestThreadController : public ThreadController {
 public:
  // Runs the next task. Returns false if no task is ready.
  bool RunTask(const TickClock* clock) {
    // Has to come before the selection, because `SelectNextTask` checks that the manager isn't
    // idle when it hands out a task.
    source_->OnBeginWork();
    LazyNow lazy_now(clock);
    const auto selected = source_->SelectNextTask(lazy_now, SelectTaskOption::kDefault);
    if (!selected) return false;
    // `selected` refers to the task that the manager keeps, so this runs that very task, and
    // `DidRunTask` destroys what is left of it.
    std::move(selected->task.task).Run();
    // The task may have advanced the clock, and `lazy_now` may still hold the time before the run.
    // A new `LazyNow` gives the correct end time.
    LazyNow after_run(clock);
    source_->DidRunTask(after_run);
    return true;
  }
  // Doesn't return as long as tasks keep posting immediate tasks.
  void RunReadyTasks(const TickClock* clock) {
    while (RunTask(clock)) {
    }
  }
  // Imitates a nested loop by telling the manager of its begin and end. The manager must be bound,
  // or there is no observer to tell. With `most` = 1, one task runs, and then the count of 0 ends
  // the loop before another one is taken.
  void RunReadyTasksInNestedLoop(const TickClock* clock, int most = 1000) {
    nesting_observer_->OnBeginNestedRunLoop();
    while (most-- > 0 && RunTask(clock)) {
    }
    nesting_observer_->OnExitNestedRunLoop();
  }
  SequencedTaskSource& source() { return *source_; }

  // Both `Take` functions also clear what they return, so a test sees just what has happened since
  // its previous call.
  int TakeScheduleWorkCount() { return schedule_work_count_.exchange(0); }
  std::vector<std::optional<WakeUp>> TakeDelayedWakeUps() {
    return std::exchange(delayed_wake_ups_, {});
  }

  void SetWorkBatchSize(int) override {}
  void WillQueueTask(PendingTask*) override {}
  // May be called on any thread that posts a task, hence the atomic counter. Delayed wake-ups are
  // reported on the manager's thread, so a plain vector is enough for them.
  void ScheduleWork() override { ++schedule_work_count_; }
  void ScheduleDelayedDoWork(LazyNow&, std::optional<WakeUp> wake_up) override {
    delayed_wake_ups_.push_back(wake_up);
  }
  void SetTaskSource(SequencedTaskSource* source) override { source_ = source; }
  void BindToCurrentThread(std::unique_ptr<MessagePump>) override {}
  void SetTickClock(const TickClock*) override {}
  void AllowTasksInNativeNestedLoop(bool) override {}
  bool TaskExecutionAllowed() const override { return true; }
  // Without a pump, `SequenceManager::GetCurrent` doesn't return the managers of these tests.
  MessagePump* BoundPump() const override { return nullptr; }
  bool ShouldQuitWhenIdle() override { return false; }
  void SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) override {
    default_task_runner_ = std::move(runner);
  }
  scoped_refptr<SingleThreadTaskRunner> DefaultTaskRunner() override {
    return default_task_runner_;
  }
  bool RunsTasksInCurrentSequence() override { return true; }
  void AddNestingObserver(RunLoop::NestingObserver* observer) override {
    nesting_observer_ = observer;
  }
  void RemoveNestingObserver(RunLoop::NestingObserver*) override { nesting_observer_ = nullptr; }

 private:
  SequencedTaskSource* source_ = nullptr;
  RunLoop::NestingObserver* nesting_observer_ = nullptr;
  scoped_refptr<SingleThreadTaskRunner> default_task_runner_;
  std::atomic<int> schedule_work_count_ = 0;
  std::vector<std::optional<WakeUp>> delayed_wake_ups_;
};

// Calls a function when it is destroyed.
class CallsWhenDestroyed {
 public:
  explicit CallsWhenDestroyed(std::function<void()> call) : call_(std::move(call)) {}
  // A moved-from `std::function` may still hold its target. Setting it to null makes sure that
  // just the last owner makes the call, however often the task's arguments are moved.
  CallsWhenDestroyed(CallsWhenDestroyed&& other) : call_(std::exchange(other.call_, nullptr)) {}
  ~CallsWhenDestroyed() {
    // The function is null after a move, or if the test passed none. Calling it then would throw
    // an exception.
    if (call_) call_();
  }

 private:
  std::function<void()> call_;
};

// The order of the members matters when a test ends: the queue's handle goes first, then the
// manager with its waiting tasks, and last the log and the clock, to which these tasks and the
// manager point. `controller_` is a bare pointer, since the manager owns the controller.
class SequenceManagerTest : public testing::Test {
 public:
  SequenceManagerTest() { CreateManager({}); }

  void CreateManager(SequenceManager::Settings settings) {
    // Closes the old queue while its manager still exists. The old manager is destroyed further
    // down, when `manager_` gets its new value.
    queue_.reset();
    // Replaces a clock that the caller may have set, so that each manager follows `clock_`.
    settings.clock = &clock_;
    auto controller = std::make_unique<TestThreadController>();
    controller_ = controller.get();
    manager_ = CreateUnboundSequenceManager(std::move(controller), settings);
    queue_ = manager_->CreateTaskQueue({});
    manager_->SetDefaultTaskRunner(queue_->task_runner());
    manager_->BindToCurrentThread();
  }

  // Returns a task that adds `name` to the log.
  OnceClosure Log(std::string name) {
    return BindOnce([](std::string* log, std::string name) { *log += name; }, &log_, name);
  }
  // Also checks that the queue accepts the task. So this can't be used after the queue was closed;
  // such tests call the task runner directly.
  void Post(const std::string& name, TimeDelta delay = TimeDelta()) {
    EXPECT_TRUE(queue_->task_runner()->PostDelayedTask(FROM_HERE, Log(name), delay));
  }
  void Post(OnceClosure task, TimeDelta delay = TimeDelta()) {
    EXPECT_TRUE(queue_->task_runner()->PostDelayedTask(FROM_HERE, std::move(task), delay));
  }

  // Runs all tasks that are ready, and returns their names.
  std::string RunReadyTasks() {
    controller_->RunReadyTasks(&clock_);
    return std::exchange(log_, "");
  }
  std::string RunReadyTasksAfter(TimeDelta delay) {
    clock_.Advance(delay);
    return RunReadyTasks();
  }
  // Asks in the way a controller does before it lets the thread sleep. This may destroy cancelled
  // tasks and fetch new ones from the incoming queues.
  std::optional<WakeUp> GetPendingWakeUp() {
    LazyNow lazy_now(&clock_);
    return controller_->source().GetPendingWakeUp(&lazy_now, SelectTaskOption::kDefault);
  }

  // Returns a task that is already cancelled. When the task is destroyed, it calls
  // `when_destroyed`.
  OnceClosure Cancelled(std::function<void()> when_destroyed = nullptr) {
    // This factory ends with the function, which invalidates the weak pointer in the returned
    // task. So the task counts as cancelled before it is even posted, and `Ignore` isn't called.
    WeakPtrFactory<SequenceManagerTest> weak_factory(this);
    return BindOnce(&SequenceManagerTest::Ignore, weak_factory.GetWeakPtr(),
                    CallsWhenDestroyed(std::move(when_destroyed)));
  }
  void Ignore(CallsWhenDestroyed) {}

  TestClock clock_;
  std::string log_;
  TestThreadController* controller_ = nullptr;
  std::unique_ptr<SequenceManager> manager_;
  TaskQueue::Handle queue_;
};

// In contrast to `Cancelled`, this task is valid and may run. The call is made when the task is
// destroyed, whether it has run or not.
OnceClosure WhenDestroyed(std::function<void()> call) {
  return DoNothingWithBoundArgs(CallsWhenDestroyed(std::move(call)));
}

TEST_F(SequenceManagerTest, RunsTheOldestTaskOfAllQueues) {
  const TaskQueue::Handle other = manager_->CreateTaskQueue({});
  Post("1");
  other->task_runner()->PostTask(FROM_HERE, Log("2"));
  Post("3");
  other->task_runner()->PostTask(FROM_HERE, Log("4"));
  EXPECT_EQ(RunReadyTasks(), "1234");
}

TEST_F(SequenceManagerTest, RunsDelayedTasksWhenTheyAreDue) {
  Post("c", Milliseconds(20));
  Post("a", Milliseconds(10));
  Post("b", Milliseconds(10));
  // The delayed tasks were posted out of order. "a" and "b" are due at the same time, so the order
  // of posting decides between them, while "c" comes last although it was posted first.
  Post("now");
  EXPECT_EQ(RunReadyTasks(), "now");
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(9)), "");
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(1)), "ab");
  EXPECT_EQ(RunReadyTasksAfter(Days(1)), "c");
}

TEST_F(SequenceManagerTest, TakesDelayedTasksFromOtherThreads) {
  // A task from another thread isn't known to the manager's thread until the next selection. Its
  // delay still counts from the time of posting.
  std::thread([&] { Post("b", Milliseconds(10)); }).join();
  EXPECT_EQ(RunReadyTasks(), "");
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(10)), "b");

  std::thread([&] { Post("late", Milliseconds(10)); }).join();
  Post("immediate");
  // After a day, both tasks are ready. "late" was posted first, but a delayed task gets its place
  // in the order when the manager notices that it is due, and "immediate" had its place by then.
  EXPECT_EQ(RunReadyTasksAfter(Days(1)), "immediatelate");
}

TEST_F(SequenceManagerTest, LetsAnImmediateTaskRunAfterThreeOlderDelayedOnes) {
  Post(BindOnce([this] { Post("i"); }), Milliseconds(1));
  for (const char* name : {"1", "2", "3", "4", "5"}) Post(name, Milliseconds(1));
  // All delayed tasks become due together, and the first of them posts "i". They are older than
  // "i", but after "1", "2" and "3" the immediate task gets its turn, so a flood of due tasks
  // can't hold it up for long.
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(1)), "123i45");
}

TEST_F(SequenceManagerTest, RunsUrgentQueuesFirst) {
  CreateManager({.priority_count = 3, .default_priority = 1});
  const TaskQueue::Handle urgent = manager_->CreateTaskQueue({});
  const TaskQueue::Handle background = manager_->CreateTaskQueue({});
  background->task_runner()->PostTask(FROM_HERE, Log("c"));
  Post("b");
  urgent->task_runner()->PostTask(FROM_HERE, Log("a"));
  // The tasks are already waiting when the priorities change, and the new priorities apply to them
  // as well. The queue of the fixture keeps the default priority 1, between the two others.
  urgent->SetQueuePriority(0);
  background->SetQueuePriority(2);
  EXPECT_EQ(RunReadyTasks(), "abc");

  background->task_runner()->PostTask(FROM_HERE, Log("b"));
  for (int i = 0; i < 5; ++i)
    urgent->task_runner()->PostDelayedTask(FROM_HERE, Log("a"), Milliseconds(1));
  // The turn that an immediate task gets after three delayed ones exists only within a priority.
  // Here five urgent delayed tasks run first, although an immediate one waits in the background
  // queue.
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(1)), "aaaaab");
}

TEST_F(SequenceManagerTest, KeepsNonNestableTasksForTheOutermostLoop) {
  Post(BindOnce([this] {
    queue_->task_runner()->PostNonNestableTask(FROM_HERE, Log("x"));
    queue_->task_runner()->PostNonNestableTask(FROM_HERE, Log("y"));
    Post("a");
    Post("b");
    controller_->RunReadyTasksInNestedLoop(&clock_, /*most=*/1);
    log_ += "|";
  }));
  // The nested loop meets "x" and "y" first, sets them aside and runs "a", which uses up its one
  // task. When the loop ends, "x" and "y" return to the front of the queue, ahead of "b".
  EXPECT_EQ(RunReadyTasks(), "a|xyb");

  Post(BindOnce([this] {
    queue_->task_runner()->PostNonNestableTask(FROM_HERE, Log("x"));
    controller_->RunReadyTasksInNestedLoop(&clock_);
    Post("a");
  }));
  // The nested loop finds nothing that it may run. "x" returns to the queue when the loop ends and
  // is older than "a", which is posted after that.
  EXPECT_EQ(RunReadyTasks(), "xa");
}

TEST_F(SequenceManagerTest, ATaskKeptForTheOutermostLoopGoesWithItsQueue) {
  TaskQueue::Handle other = manager_->CreateTaskQueue({});
  Post(BindOnce([&] {
    other->task_runner()->PostNonNestableTask(FROM_HERE, Log("x"));
    // When this runs, "x" has already been set aside for the outer loop and is no longer in its
    // queue. Closing the queue must still prevent "x" from running, and the end of the nested loop
    // must not touch a deleted queue.
    Post(BindOnce([&] { other.reset(); }));
    controller_->RunReadyTasksInNestedLoop(&clock_);
    Post("a");
  }));
  EXPECT_EQ(RunReadyTasks(), "a");
}

TEST_F(SequenceManagerTest, WakesTheThreadOnceForManyTasks) {
  Post("a");
  Post("b");
  // The first task wakes the thread. The second one finds a task already waiting, so another call
  // would be useless.
  EXPECT_EQ(controller_->TakeScheduleWorkCount(), 1);
  EXPECT_EQ(RunReadyTasks(), "ab");
  std::thread([this] { Post("c"); }).join();
  // The queue has run empty in between, so the next task has to wake the thread again.
  EXPECT_EQ(controller_->TakeScheduleWorkCount(), 1);
}

TEST_F(SequenceManagerTest, ReportsTheNextWakeUpWhenItChanges) {
  const TimeTicks now = clock_.NowTicks();
  Post("a", Milliseconds(20));
  Post("b", Milliseconds(30));
  Post("c", Milliseconds(10));
  auto wake_ups = controller_->TakeDelayedWakeUps();
  // "b" is due after "a", so it doesn't change the next wake-up and isn't reported. "c" is due
  // before both and is.
  ASSERT_EQ(wake_ups.size(), 2u);
  EXPECT_EQ(wake_ups[0]->time, now + Milliseconds(20));
  EXPECT_EQ(wake_ups[1]->time, now + Milliseconds(10));
  EXPECT_EQ(GetPendingWakeUp(), wake_ups[1]);

  clock_.Advance(Milliseconds(10));
  // The clock stands exactly at the due time of "c", which is enough for it to be due.
  EXPECT_TRUE(GetPendingWakeUp()->is_immediate());
  EXPECT_EQ(RunReadyTasks(), "c");
  EXPECT_EQ(GetPendingWakeUp(), wake_ups[0]);
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(20)), "ab");
  EXPECT_EQ(GetPendingWakeUp(), std::nullopt);
  Post("d");
  // A `WakeUp` without a time means that there is work right now.
  EXPECT_EQ(GetPendingWakeUp(), WakeUp());
}

// A flexible task may run a little later than it is due, and a precise one may not. So the flexible
// task "a" waits until the precise task "b" is due, and the thread wakes up only once for both.
TEST_F(SequenceManagerTest, MergesWakeUpsWithinTheLeeway) {
  const TimeTicks now = clock_.NowTicks();
  const auto post_at = [&](const char* name, int milliseconds, DelayPolicy policy) {
    queue_->task_runner()->PostDelayedTaskAt(FROM_HERE, Log(name), now + Milliseconds(milliseconds),
                                             policy);
  };
  post_at("a", 20, DelayPolicy::kFlexibleNoSooner);
  post_at("b", 25, DelayPolicy::kPrecise);
  // "a" could run from 20 ms on, but it can wait for "b" at 25 ms, so the wake-up of "b" serves
  // both.
  EXPECT_EQ(GetPendingWakeUp()->time, now + Milliseconds(25));
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(20)), "");
  // Both run at 25 ms, and the precise task runs first although "a" has the earlier due time.
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(5)), "ba");

  post_at("early", 125, DelayPolicy::kFlexiblePreferEarly);
  // The clock stood at 25 ms, so this brings it to 116 ms, which is still too early. One more
  // millisecond makes it 117 ms, and "early" runs 8 ms before its time of 125 ms.
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(91)), "");
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(1)), "early");

  // A task with a delay of 36 ms or more is flexible, even if it was posted as precise.
  post_at("c", 500, DelayPolicy::kPrecise);
  EXPECT_EQ(GetPendingWakeUp()->delay_policy, DelayPolicy::kFlexibleNoSooner);
}

TEST_F(SequenceManagerTest, RunsNonWakingQueuesOnlyWhenAwake) {
  const TaskQueue::Handle sleepy = manager_->CreateTaskQueue({.non_waking = true});
  sleepy->task_runner()->PostDelayedTask(FROM_HERE, Log("a"), Milliseconds(10));
  // The delayed task asks for no wake-up, and even when it is due, there is none pending. It runs
  // once the thread looks for tasks for another reason, which the test imitates by running the
  // loop.
  EXPECT_TRUE(controller_->TakeDelayedWakeUps().empty());
  clock_.Advance(Milliseconds(10));
  EXPECT_EQ(GetPendingWakeUp(), std::nullopt);
  EXPECT_EQ(RunReadyTasks(), "a");
}

TEST_F(SequenceManagerTest, CancelsDelayedTasks) {
  const auto post = [&](const char* name) {
    return queue_->task_runner()->PostCancelableDelayedTask(FROM_HERE, Log(name), Milliseconds(10));
  };
  DelayedTaskHandle runs = post("runs");
  DelayedTaskHandle cancelled = post("cancelled");
  DelayedTaskHandle elsewhere = post("elsewhere");
  DelayedTaskHandle when_due = post("when_due");
  // The returned handle is destroyed at the end of this statement, which cancels the task. That is
  // why 4 tasks are pending below, not 5.
  post("handle destroyed");
  EXPECT_EQ(queue_->GetNumberOfPendingTasks(), 4u);

  cancelled.CancelTask();
  EXPECT_FALSE(cancelled.IsValid());
  EXPECT_EQ(queue_->GetNumberOfPendingTasks(), 3u);

  // If another thread cancels a task, this only marks the task as cancelled. The task stays in the
  // queue.
  std::thread([&] { elsewhere.CancelTask(); }).join();
  EXPECT_FALSE(elsewhere.IsValid());
  EXPECT_EQ(queue_->GetNumberOfPendingTasks(), 3u);

  // At 10 ms all of these tasks are due, and this one, due at 9 ms, runs first. So it cancels
  // `when_due` after that task became due, but before its turn.
  Post(BindOnce([&] { when_due.CancelTask(); }), Milliseconds(9));
  EXPECT_TRUE(runs.IsValid());
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(10)), "runs");
  EXPECT_FALSE(runs.IsValid());
  EXPECT_TRUE(queue_->IsEmpty());

  DelayedTaskHandle running;
  running = queue_->task_runner()->PostCancelableDelayedTask(FROM_HERE, BindOnce([&] {
                                                               log_ += "a";
                                                               // The handle is no longer valid once its task has
                                                               // begun to run, so a task can't be cancelled by
                                                               // itself.
                                                               EXPECT_FALSE(running.IsValid());
                                                             }),
                                                             Milliseconds(10));
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(10)), "a");

  DelayedTaskHandle dropped = post("dropped");
  queue_.reset();
  EXPECT_FALSE(dropped.IsValid());
  // Closing the queue has invalidated the handle. Using it afterwards must do no harm.
  dropped.CancelTask();
}

// The thread doesn't wake up for a task that was cancelled.
TEST_F(SequenceManagerTest, ForgetsTheWakeUpOfACancelledTask) {
  auto handle = queue_->task_runner()->PostCancelableDelayedTask(FROM_HERE, Log("a"), Seconds(1));
  // Drops the report of the wake-up after one second, so that just the effect of the cancellation
  // is left to check. The empty wake-up tells the controller to forget the earlier one.
  controller_->TakeDelayedWakeUps();
  handle.CancelTask();
  EXPECT_EQ(controller_->TakeDelayedWakeUps(), std::vector<std::optional<WakeUp>>{std::nullopt});

  // This task is cancelled by its weak pointer, and nothing informs the queue about that. The
  // manager finds out when it looks for the next wake-up.
  Post(Cancelled(), Seconds(1));
  EXPECT_EQ(GetPendingWakeUp(), std::nullopt);
}

// The manager destroys a cancelled task in several situations. In each of them, the destructors of
// the task's arguments may use the manager.
TEST_F(SequenceManagerTest, DestroysTasksOutsideItsLocks) {
  // Each `drop` makes the manager destroy the cancelled task in a different way. The delay decides
  // whether the task waits among the immediate or the delayed ones.
  const struct {
    const char* what;
    TimeDelta delay;
    std::function<void()> drop;
  } kCases[] = {
      {"sweep of the incoming queue", TimeDelta(), [&] { queue_->RemoveCancelledTasks(); }},
      {"selection", TimeDelta(), [&] { RunReadyTasks(); }},
      {"selection when due", Milliseconds(1), [&] { RunReadyTasksAfter(Milliseconds(1)); }},
      {"search for the next wake-up", Milliseconds(1), [&] { GetPendingWakeUp(); }},
      {"reclaiming of memory", Milliseconds(1), [&] { manager_->ReclaimMemory(); }},
      {"end of the queue", TimeDelta(), [&] { queue_.reset(); }},
  };
  for (const auto& [what, delay, drop] : kCases) {
    // The last case closes the queue, and the tasks posted by the destructor are left over in
    // others. A new manager keeps the cases apart.
    CreateManager({});
    int destroyed = 0;
    // Posts to the same queue from a destructor. If the manager held the queue's lock at this
    // moment, the thread would block itself. The runner is captured by value, because `queue_` is
    // already empty in the case that closes the queue.
    Post(Cancelled([&, runner = queue_->task_runner()] {
           ++destroyed;
           runner->PostTask(FROM_HERE, Log("x"));
           runner->PostDelayedTask(FROM_HERE, Log("y"), Milliseconds(1));
         }),
         delay);
    drop();
    EXPECT_EQ(destroyed, 1) << what;
  }
}

TEST_F(SequenceManagerTest, RefusesTasksOnceTheQueueIsGone) {
  // A task runner may outlive its queue. From then on it must refuse tasks in each way of posting,
  // and not keep them or crash.
  const auto runner = queue_->task_runner();
  bool destroyed = false;
  Post(WhenDestroyed([&] { destroyed = true; }));
  Post("waiting", Milliseconds(1));
  queue_.reset();
  EXPECT_TRUE(destroyed);
  EXPECT_FALSE(runner->PostTask(FROM_HERE, Log("a")));
  EXPECT_FALSE(runner->PostDelayedTask(FROM_HERE, Log("a"), Milliseconds(1)));
  EXPECT_FALSE(runner->RunOrPostTask(FROM_HERE, Log("a")));
  EXPECT_FALSE(runner->PostCancelableDelayedTask(FROM_HERE, Log("a"), Milliseconds(1)).IsValid());
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(1)), "");
}

TEST_F(SequenceManagerTest, AQueueKnowsWhetherItsManagerIsGone) {
  EXPECT_FALSE(queue_->IsUnregistered());
  EXPECT_EQ(queue_->GetSequenceManagerWeakPointer().get(), manager_.get());
  manager_.reset();
  // The handle still owns the queue object after the manager has closed it, so these questions are
  // allowed. The weak pointer is null by now.
  EXPECT_TRUE(queue_->IsUnregistered());
  EXPECT_FALSE(queue_->GetSequenceManagerWeakPointer());
}

TEST_F(SequenceManagerTest, EndsAQueueInItsOwnTask) {
  Post(BindOnce([this] {
    // The task goes on after its queue is closed, because the manager keeps the closed queue until
    // the task has ended. "b" is still waiting at this time and is destroyed with the other tasks
    // of the queue.
    queue_.reset();
    log_ += "a";
  }));
  Post("b");
  EXPECT_EQ(RunReadyTasks(), "a");

  // A task may own the queue in which it waits. Destroying the task then closes the queue.
  TaskQueue::Handle queue = manager_->CreateTaskQueue({});
  TaskQueue::Handle owned = manager_->CreateTaskQueue({});
  owned->task_runner()->PostTask(FROM_HERE, Log("c"));
  // Taken before the handle moves into the task, since `queue` is null afterwards.
  TaskQueue& last = *queue;
  last.task_runner()->PostTask(FROM_HERE,
                               DoNothingWithBoundArgs(std::move(queue), std::move(owned)));
  // There is nothing to compare here; the manager just has to survive it. While it closes one
  // queue, the destroyed task releases the handles of both queues. Which queue comes first depends
  // on their addresses.
  manager_.reset();
}

TEST_F(SequenceManagerTest, RunsOrDestroysEachTaskOncePostedWhileTheQueueEnds) {
  for (int round = 0; round < 30; ++round) {
    TaskQueue::Handle queue = manager_->CreateTaskQueue({});
    std::atomic<int> accepted = 0, refused = 0, run = 0, destroyed = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&, runner = queue->task_runner()] {
        // The threads share the counter of refused tasks. None is refused before the queue is
        // closed, so they go on posting throughout the closing, and stop when 100 refusals have
        // come together.
        for (int n = 0; refused < 100; ++n) {
          const bool posted = runner->PostDelayedTask(
              FROM_HERE,
              BindOnce([](std::atomic<int>* run, CallsWhenDestroyed) { ++*run; }, &run,
                       CallsWhenDestroyed([&] { ++destroyed; })),
              Milliseconds(n % 3));
          ++(posted ? accepted : refused);
        }
      });
    }
    // Runs tasks while the others post, until at least 50 were accepted. The clock moves along, so
    // that delayed tasks become due as well.
    while (accepted < 50) {
      clock_.Advance(Milliseconds(1));
      controller_->RunTask(&clock_);
    }
    queue.reset();
    const int run_before_end = run;
    for (std::thread& thread : threads) thread.join();
    // No task may start once the queue is closed, even if it was accepted just before.
    EXPECT_EQ(run, run_before_end);
    // Each closure has to be destroyed exactly once, whether it ran, was still waiting or was
    // refused. A smaller number would mean a leak.
    EXPECT_EQ(destroyed, accepted + refused);
    RunReadyTasks();
  }
}

TEST_F(SequenceManagerTest, HoldsTasksBackBehindAFence) {
  Post("a");
  queue_->InsertFence(TaskQueue::FencePosition::kNow);
  Post("b");
  controller_->TakeScheduleWorkCount();
  EXPECT_EQ(RunReadyTasks(), "a");
  EXPECT_TRUE(queue_->BlockedByFence());
  Post("c");
  // "c" can't run behind the fence, so waking the thread for it would be useless.
  EXPECT_EQ(controller_->TakeScheduleWorkCount(), 0);

  // The new fence replaces the old one and stands behind "c". That releases "b" and "c", so the
  // thread has to be woken, while "d" is posted behind the fence and has to wait.
  queue_->InsertFence(TaskQueue::FencePosition::kNow);
  EXPECT_EQ(controller_->TakeScheduleWorkCount(), 1);
  Post("d");
  EXPECT_EQ(RunReadyTasks(), "bc");
  queue_->RemoveFence();
  EXPECT_EQ(controller_->TakeScheduleWorkCount(), 1);
  Post("e");
  // This kind of fence holds back all tasks, including "d" and "e", which were posted before it.
  queue_->InsertFence(TaskQueue::FencePosition::kBeginningOfTime);
  EXPECT_EQ(RunReadyTasks(), "");
  queue_->RemoveFence();
  EXPECT_EQ(RunReadyTasks(), "de");
}

TEST_F(SequenceManagerTest, RaisesADelayedFenceWithTheFirstTaskAfterItsTime) {
  const TaskQueue::Handle queue = manager_->CreateTaskQueue({.allows_delayed_fences = true});
  const TimeTicks now = clock_.NowTicks();
  // This fence doesn't act before its time: at 5 ms, "a" and "b" still run.
  queue->InsertFenceAt(now + Milliseconds(10));
  queue->task_runner()->PostTask(FROM_HERE, Log("a"));
  queue->task_runner()->PostDelayedTask(FROM_HERE, Log("b"), Milliseconds(5));
  queue->task_runner()->PostDelayedTask(FROM_HERE, Log("c"), Milliseconds(10));
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(5)), "ab");
  EXPECT_FALSE(queue->HasActiveFence());
  clock_.Advance(Milliseconds(6));
  // The clock is at 11 ms, past the time of the fence. So "d" is held back, and so is "c", which
  // was due at 10 ms but hasn't been picked up yet.
  EXPECT_TRUE(queue->HasActiveFence());
  queue->task_runner()->PostTask(FROM_HERE, Log("d"));
  EXPECT_EQ(RunReadyTasks(), "");
  queue->RemoveFence();
  // "d" got its place when it was posted at 11 ms, and "c" when the manager picked it up later.
  EXPECT_EQ(RunReadyTasks(), "dc");

  queue->InsertFenceAt(clock_.NowTicks() + Milliseconds(10));
  queue->task_runner()->PostDelayedTask(FROM_HERE, Log("e"), Milliseconds(10));
  // "e" is due at exactly the time of the fence, and that is late enough to be held back.
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(10)), "");
  queue->RemoveFence();
  EXPECT_EQ(RunReadyTasks(), "e");
}

TEST_F(SequenceManagerTest, AsksTheThrottlerForWakeUps) {
  struct TestThrottler : TaskQueue::Throttler {
    void OnWakeUp(LazyNow&) override { ++wake_ups; }
    void OnHasImmediateTask() override { ++immediate_tasks; }
    std::optional<WakeUp> GetNextAllowedWakeUp(LazyNow&, std::optional<WakeUp> desired,
                                               bool) override {
      // Moves each wake-up by 100 ms. So "a", due at 10 ms, doesn't run before 110 ms, while the
      // immediate task "b" needs no wake-up and isn't delayed.
      if (desired) desired->time = desired->time + Milliseconds(100);
      return desired;
    }
    int wake_ups = 0;
    int immediate_tasks = 0;
  } throttler;
  queue_->SetThrottler(&throttler);
  Post("a", Milliseconds(10));
  Post("b");
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(109)), "b");
  EXPECT_EQ(throttler.immediate_tasks, 1);
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(1)), "a");
  EXPECT_EQ(throttler.wake_ups, 1);
  Post("c", Milliseconds(10));
  // Without the throttler, "c" runs at its own time again. This also ends the use of `throttler`,
  // which is a local variable and is destroyed before the queue.
  queue_->ResetThrottler();
  EXPECT_EQ(RunReadyTasksAfter(Milliseconds(10)), "c");
}

TEST_F(SequenceManagerTest, RunsATaskOnThePostingThreadWhenIdle) {
  // Offers a task from another thread. If the task runs there, its name is returned. An empty
  // string means that it was posted to the queue instead. The thread is joined before the log is
  // read, so the two don't touch it at the same time.
  const auto run_or_post = [&](const char* name) {
    std::thread([&] {
      queue_->task_runner()->RunOrPostTask(
          FROM_HERE, BindOnce(
                         [](SequenceManagerTest* test, std::string name) {
                           // The task counts as part of the queue's sequence even on a foreign
                           // thread, but that thread doesn't get a default task runner from it.
                           EXPECT_TRUE(test->queue_->task_runner()->RunsTasksInCurrentSequence());
                           EXPECT_FALSE(SingleThreadTaskRunner::HasCurrentDefault());
                           test->log_ += name;
                         },
                         this, name));
    }).join();
    return std::exchange(log_, "");
  };
  EXPECT_EQ(run_or_post("not allowed"), "");
  EXPECT_EQ(RunReadyTasks(), "not allowed");

  controller_->source().SetRunTaskSynchronouslyAllowed(true);
  // Synchronous running is allowed now, but the manager has begun work and hasn't reported that it
  // is idle since.
  EXPECT_EQ(run_or_post("not idle"), "");
  EXPECT_EQ(RunReadyTasks(), "not idle");

  controller_->source().OnIdle();
  EXPECT_EQ(run_or_post("a"), "a");
  // A waiting task ends the idle state. If "c" ran directly, it would overtake "b".
  Post("b");
  EXPECT_EQ(run_or_post("c"), "");
  EXPECT_EQ(RunReadyTasks(), "bc");

  // The nested loop is idle, but the task that runs this loop hasn't ended. So another thread must
  // not run a task of the same sequence at the same time.
  Post(BindOnce([&] {
    controller_->RunReadyTasksInNestedLoop(&clock_);
    controller_->source().OnIdle();
    EXPECT_EQ(run_or_post("d"), "");
  }));
  EXPECT_EQ(RunReadyTasks(), "d");

  queue_->InsertFence(TaskQueue::FencePosition::kBeginningOfTime);
  Post("e");
  EXPECT_EQ(RunReadyTasks(), "");
  // The manager becomes idle although "e" is waiting, because the fence blocks it. Removing the
  // fence must end the idle state, or "f" would overtake "e".
  controller_->source().OnIdle();
  queue_->RemoveFence();
  EXPECT_EQ(run_or_post("f"), "");
  EXPECT_EQ(RunReadyTasks(), "ef");
}

TEST_F(SequenceManagerTest, WaitsForATaskThatRunsInItsPlace) {
  controller_->source().SetRunTaskSynchronouslyAllowed(true);
  std::atomic<bool> started = false, ended = false;
  std::thread thread([&] {
    queue_->task_runner()->RunOrPostTask(
        FROM_HERE, BindOnce([&] {
          started = true;
          // Gives `OnBeginWork` time to return too early if it didn't wait. Without this pause,
          // the task might have ended by chance.
          std::this_thread::sleep_for(std::chrono::milliseconds(20));
          ended = true;
        }));
  });
  // Makes sure that the task is already running on the other thread, so that there is something to
  // wait for.
  EXPECT_TRUE(testing::Eventually([&] { return started.load(); }));
  controller_->source().OnBeginWork();
  EXPECT_TRUE(ended);
  thread.join();
}

TEST_F(SequenceManagerTest, TellsObserversOfTasks) {
  struct TestObserver : TaskObserver, TaskTimeObserver {
    void WillProcessTask(const PendingTask&, bool was_held_back) override {
      *log += was_held_back ? "(held " : "(";
    }
    void DidProcessTask(const PendingTask&) override { *log += ")"; }
    void WillProcessTask(TimeTicks) override { *log += "["; }
    void DidProcessTask(TimeTicks start, TimeTicks end) override {
      *log += std::to_string((end - start).InMilliseconds()) + "]";
    }
    std::string* log;
  } observer;
  observer.log = &log_;
  manager_->AddTaskObserver(&observer);
  manager_->AddTaskTimeObserver(&observer);
  Post(BindOnce([this] {
    clock_.Advance(Milliseconds(7));
    Post("a");
    controller_->RunReadyTasksInNestedLoop(&clock_);
  }));
  // Round brackets come from the task observer, square ones from the time observer. The outer task
  // opens both, and "a" has only round ones, since time observers don't hear of nested tasks. The
  // clock moved by 7 ms during the outer task.
  EXPECT_EQ(RunReadyTasks(), "([(a)7])");

  manager_->RemoveTaskTimeObserver(&observer);
  queue_->InsertFence(TaskQueue::FencePosition::kNow);
  Post("b");
  // "b" was posted behind the fence and still counts as held back after the fence is gone. "c" was
  // posted later and doesn't.
  queue_->RemoveFence();
  Post("c");
  const TaskQueue::Handle silent = manager_->CreateTaskQueue({.notifies_observers = false});
  silent->task_runner()->PostTask(FROM_HERE, Log("d"));
  EXPECT_EQ(RunReadyTasks(), "(held b)(c)d");
  // The observer is a local variable and the manager outlives it, so it has to be removed here.
  manager_->RemoveTaskObserver(&observer);
}

TEST_F(SequenceManagerTest, ReclaimsMemoryOfCancelledTasksWhenIdle) {
  Post("first", Days(1));
  auto handle = queue_->task_runner()->PostCancelableDelayedTask(FROM_HERE, Log("a"), Days(2));
  std::thread([&] { handle.CancelTask(); }).join();
  // The fence keeps the next task out of reach of the selection, which would otherwise remove it
  // as cancelled before memory is reclaimed.
  queue_->InsertFence(TaskQueue::FencePosition::kNow);
  Post(Cancelled());
  controller_->source().OnIdle();
  // The interval of 30 seconds hasn't passed yet, so being idle alone doesn't remove the two
  // cancelled tasks. After the interval, just "first" is left.
  EXPECT_EQ(queue_->GetNumberOfPendingTasks(), 3u);
  RunReadyTasksAfter(Seconds(30));
  controller_->source().OnIdle();
  EXPECT_EQ(queue_->GetNumberOfPendingTasks(), 1u);
}

TEST_F(SequenceManagerTest, NoTaskOvertakesThoseThatADestroyedTaskLeavesBehind) {
  controller_->source().SetRunTaskSynchronouslyAllowed(true);
  // Stands in front of the cancelled task, which is due a day later. Cancelled tasks are otherwise
  // removed only from the front, so the one below stays until memory is reclaimed.
  Post("late", Days(1));
  Post(Cancelled([this] {
         Post("a");
         Post("b");
         controller_->RunReadyTasksInNestedLoop(&clock_, /*most=*/1);
       }),
       Days(2));
  EXPECT_EQ(RunReadyTasksAfter(Seconds(30)), "");
  controller_->source().OnIdle();
  EXPECT_EQ(std::exchange(log_, ""), "a");
  // The reclaiming destroyed a task whose destructor posted "a" and "b" and ran "a" in a nested
  // loop. "b" is still waiting, so the manager must not count as idle, and "c" has to line up
  // behind it.
  std::thread([this] { queue_->task_runner()->RunOrPostTask(FROM_HERE, Log("c")); }).join();
  EXPECT_EQ(RunReadyTasks(), "bc");
}

TEST_F(SequenceManagerTest, AQueueRunsOnlyWhileNoVoterIsAgainstIt) {
  const auto first = queue_->CreateQueueEnabledVoter();
  auto second = queue_->CreateQueueEnabledVoter();
  Post("a");
  Post("b");
  Post("c", Seconds(1));
  ASSERT_TRUE(controller_->RunTask(&clock_));
  first->SetVoteToEnable(false);
  second->SetVoteToEnable(false);
  // One vote against is enough to stop the queue. `second` still votes against it, so the changed
  // vote of `first` has no effect.
  first->SetVoteToEnable(true);
  EXPECT_FALSE(queue_->IsQueueEnabled());
  EXPECT_EQ(GetPendingWakeUp(), std::nullopt);

  controller_->source().SetRunTaskSynchronouslyAllowed(true);
  controller_->source().OnIdle();
  EXPECT_TRUE(queue_->task_runner()->RunOrPostTask(FROM_HERE, Log("d")));
  // "a" ran before the votes and is still in the log. Nothing else ran: "d" was posted rather than
  // run directly, since the queue is disabled.
  EXPECT_EQ(RunReadyTasksAfter(Seconds(2)), "a");

  controller_->TakeScheduleWorkCount();
  // Destroying a voter withdraws its vote. That enables the queue, so the thread has to be woken
  // for the waiting tasks.
  second.reset();
  EXPECT_GT(controller_->TakeScheduleWorkCount(), 0);
  EXPECT_EQ(RunReadyTasks(), "bdc");

  first->SetVoteToEnable(false);
  Post("e");
  controller_->TakeScheduleWorkCount();
  first->SetVoteToEnable(true);
  EXPECT_GT(controller_->TakeScheduleWorkCount(), 0);
  EXPECT_EQ(RunReadyTasks(), "e");
  queue_.reset();
  // A voter may outlive its queue. Its vote then has nothing to act on.
  first->SetVoteToEnable(false);
}

TEST_F(SequenceManagerTest, HandlersSeeImmediateTasksWithTheTypeOfTheirRunner) {
  std::vector<int> types;
  const auto note = BindRepeating([&](const Task& task) { types.push_back(task.task_type); });
  auto handle = queue_->AddOnTaskPostedHandler(note);
  const auto typed = queue_->CreateTaskRunner(7);
  Post("a");
  typed->PostTask(FROM_HERE, Log("b"));
  Post("later", Seconds(1));
  std::thread([&] { typed->PostDelayedTask(FROM_HERE, Log("later"), Seconds(1)); }).join();
  handle.reset();
  Post("c");
  // The values belong to "a", to "b" and to the delayed task from the other thread, which first
  // arrives as an immediate task. The delayed task posted on the manager's own thread isn't
  // reported.
  EXPECT_EQ(types, std::vector({0, 7, 7}));
  EXPECT_EQ(RunReadyTasks(), "abc");

  handle = queue_->AddOnTaskPostedHandler(note);
  // Closes the queue while a handler is registered. `handle` is destroyed after that, at the end
  // of the test, and must cope with it.
  queue_.reset();
  EXPECT_FALSE(typed->PostTask(FROM_HERE, Log("d")));
}

TEST_F(SequenceManagerTest, TakesPartInExecutionFencesOnlyIfAsked) {
  EXPECT_TRUE(ExecutionFenceRegistry::Get().managers().empty());
  CreateManager({.registers_with_execution_fences = true});
  EXPECT_EQ(ExecutionFenceRegistry::Get().managers(), std::vector({manager_.get()}));
  // Creates a manager that doesn't take part and destroys the previous one, which has to leave the
  // registry.
  CreateManager({});
  EXPECT_TRUE(ExecutionFenceRegistry::Get().managers().empty());
}

TEST(QueueNameTest, HasATextForEveryNumber) {
  EXPECT_STREQ(QueueNameToString(QueueName::kDefault), "DEFAULT_TQ");
  // The enumeration has no name for 67, but the trace protocol does. For 68 there is none, and the
  // fallback text is returned instead of null.
  EXPECT_STREQ(QueueNameToString(QueueName{67}), "NETWORK_SERVICE_THREAD_HIGHEST_TQ");
  EXPECT_STREQ(QueueNameToString(QueueName{68}), "PBZERO_UNKNOWN_ENUM_VALUE");
}

TEST_F(SequenceManagerTest, RunsOnOtherTime) {
  struct TestDomain : TimeDomain {
    TimeTicks NowTicks() const override { return now; }
    const char* GetName() const override { return "test"; }
    bool MaybeFastForwardToWakeUp(std::optional<WakeUp> wake_up, bool) override {
      if (!wake_up) return false;
      // Jumps straight to the next wake-up, so the test doesn't have to wait or to advance a
      // clock.
      now = wake_up->time;
      return true;
    }
    void OnAssignedToSequenceManager(SequenceManager* assigned) override { manager = assigned; }
    SequenceManager* manager = nullptr;
    TimeTicks now = TimeTicks() + Seconds(5);
  } domain;
  manager_->SetTimeDomain(&domain);
  EXPECT_EQ(domain.manager, manager_.get());
  Post("a", Days(1));
  controller_->RunReadyTasks(&domain);
  EXPECT_EQ(log_, "");
  // Nothing was due, so the manager asked the domain, which jumped ahead by a day. The result true
  // means that "a" can run now. The second call finds no further wake-up and returns false.
  EXPECT_TRUE(controller_->source().OnIdle());
  controller_->RunReadyTasks(&domain);
  EXPECT_EQ(log_, "a");
  EXPECT_FALSE(controller_->source().OnIdle());
  // `domain` is a local variable, so the manager must stop using it before the test ends.
  manager_->SetTimeDomain(nullptr);
}

TEST_F(SequenceManagerTest, DescribesItself) {
  Post("a");
  Post("b", Milliseconds(1500));
  const TaskQueue::Handle fenced = manager_->CreateTaskQueue({.name = QueueName::kTest});
  fenced->InsertFence(TaskQueue::FencePosition::kBeginningOfTime);
  std::optional<Value::Dict> description =
      JSONReader::ReadDict(manager_->DescribeAllPendingTasks(), 0);
  ASSERT_TRUE(description);
  Value::List& queues = *description->FindList("active_queues");
  ASSERT_EQ(queues.size(), 2u);
  // The test makes no assumption about the order of the queues and recognizes each one by its
  // name.
  for (Value& queue : queues) {
    const Value::Dict& dict = queue.GetDict();
    const bool is_fenced = *dict.FindString("name") == "TEST_TQ";
    EXPECT_EQ(dict.contains("current_fence"), is_fenced);
    // No selection has taken place, so "a" is still in the incoming queue and not yet in a work
    // queue.
    EXPECT_EQ(dict.FindList("immediate_incoming_queue")->size(), is_fenced ? 0u : 1u);
    EXPECT_EQ(dict.FindDouble("delay_to_next_task_ms").value_or(0), is_fenced ? 0 : 1500);
  }
  EXPECT_EQ(description->FindDict("wake_up_queue")->FindDouble("next_delay_ms"), 1500);
}

TEST(TaskDequeTest, ForgetsTakenTasksAlsoWhenItNeverRunsEmpty) {
  const auto used_memory = [] {
    const struct mallinfo2 info = mallinfo2();
    // Adds the large blocks that the allocator maps separately, which aren't part of the first
    // number.
    return info.uordblks + info.hblkhd;
  };
  TaskDeque deque;
  const size_t before = used_memory();
  // This extra task keeps the deque from running empty: its size alternates between 1 and 2, so it
  // can't rely on an empty moment to free its memory.
  deque.push_back(Task());
  for (int i = 0; i < 100000; ++i) {
    deque.push_back(Task());
    deque.pop_front();
  }
  EXPECT_EQ(deque.size(), 1u);
  // Allows less than one byte for each of the 100000 tasks that passed through, so keeping even a
  // small part of each would fail.
  EXPECT_LT(used_memory(), before + 100000);
}

TEST_F(SequenceManagerTest, SomeTasksThatWaitVeryLongAreCountedByWhoPostedThem) {
  // Static, because the recorder below is a lambda without captures and can't reach local
  // variables.
  static std::vector<int32_t> samples;
  SetHistogramRecorder([](const NamedSample& recorded) {
    if (recorded.name == "Scheduling.DelayedTask.LongDelayedTaskPostedLocation")
      samples.push_back(recorded.sample);
  });
  const auto post_many = [this](TimeDelta delay) {
    // Just a random share of the tasks is counted, so many are needed for at least one sample to
    // be practically certain.
    for (int i = 0; i < 30'000; ++i)
      queue_->task_runner()->PostDelayedTask(Location::Current("Run", "a.cc"), Log(""), delay);
    return std::exchange(samples, {});
  };
  // The limit is exactly 25 minutes: one microsecond less isn't counted, and 25 minutes are.
  EXPECT_TRUE(post_many(Minutes(25) - Microseconds(1)).empty());
  const std::vector<int32_t> recorded = post_many(Minutes(25));
  SetHistogramRecorder(nullptr);
  ASSERT_FALSE(recorded.empty());
  // Fewer than 300 of 30000 means that less than one percent of the tasks is recorded.
  EXPECT_LT(recorded.size(), 300u);
  // The sample is the hash of file and function, joined by a colon, from the location given to the
  // task.
  EXPECT_EQ(recorded[0], static_cast<int32_t>(HashMetricNameAs32Bits("a.cc:Run")));
}

}  // namespace
}  // namespace base::sequence_manager
