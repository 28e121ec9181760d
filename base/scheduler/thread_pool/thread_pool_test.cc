/*
 * Tests the pool through its public functions, mostly with a fixture that holds a pool that isn't
 * started yet. So a test can first post tasks or begin fences, and only then let threads run,
 * which makes the order of events certain. Tasks report through variables of the test that they
 * capture by reference. The fixture's pool outlives these variables, so a test has to wait, flush
 * or shut down before it returns.
 */
#include "base/task/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/diagnostics/stack_trace.h"
#include "base/features.h"
#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/task/current_task_priority.h"
#include "base/task/scoped_fizzle_block_shutdown_tasks.h"
#include "base/threading/thread_restrictions.h"
#include "testing/eventually.h"

namespace base {
namespace {

using testing::Eventually;

constexpr auto kContinue = TaskShutdownBehavior::kContinueOnShutdown;
constexpr auto kSkip = TaskShutdownBehavior::kSkipOnShutdown;
constexpr auto kBlock = TaskShutdownBehavior::kBlockShutdown;

// Makes a callback with `Bind`. Counts how often the callback runs, and how often it is destroyed.
struct Fate {
  // Both counters are atomic, because pool threads change them while the test's thread may read
  // them.
  std::atomic<int> runs = 0;
  std::atomic<int> destroyed = 0;

  // The callback owns its `Witness` through a `unique_ptr`, so moving the callback doesn't count
  // as destroying it. A task that ran ends with one run and one destruction, a dropped task with 0
  // and 1, and a leaked one with 0 and 0. The `Fate` must outlive the callback.
  struct Witness {
    explicit Witness(Fate& fate) : fate(fate) {}
    ~Witness() { ++fate.destroyed; }
    void Run() { ++fate.runs; }
    Fate& fate;
  };
  OnceClosure Bind() { return BindOnce(&Witness::Run, std::make_unique<Witness>(*this)); }
};

class ThreadPoolTest : public testing::Test {
 protected:
  ThreadPoolImpl& pool() { return *pool_; }
  void Start(size_t foreground_threads) {
    pool().Start(ThreadPoolInstance::InitParams(foreground_threads));
  }

  template <typename Function>
  bool Post(const TaskTraits& traits, Function function, TimeDelta delay = TimeDelta()) {
    // Returns whether the pool accepted the task.
    return pool().PostDelayedTask(FROM_HERE, traits, BindOnce(std::move(function)), delay);
  }

  // Each test gets a new pool. If a test assigns another one, that pool is constructed first, and
  // only then is the old one shut down and destroyed.
  std::unique_ptr<ThreadPoolImpl> pool_ = std::make_unique<ThreadPoolImpl>("test");
};

TEST_F(ThreadPoolTest, RunsTasksOfASequenceOneByOneInTheOrderOfEachPoster) {
  constexpr int kPosters = 4, kTasks = 5000;
  Start(4);
  const auto runner = pool().CreateSequencedTaskRunner({});
  const SequenceToken main_token = SequenceToken::GetForCurrentThread();

  // These variables have no lock. If tasks of the sequence ran at the same time, the thread
  // sanitizer would report a data race.
  int running = 0, done = 0, next[kPosters] = {};
  std::set<int32_t> tokens;
  WaitableEvent all_done;
  std::vector<std::thread> posters;
  for (int poster = 0; poster < kPosters; ++poster)
    posters.emplace_back([&, poster] {
      for (int i = 0; i < kTasks; ++i)
        runner->PostTask(FROM_HERE, BindOnce([&, poster, i] {
                           // A second task that ran at the same time would make this 2.
                           EXPECT_EQ(++running, 1);
                           // `next` holds the expected number for each poster. The order between
                           // posters is open, but the tasks of each one must come as 0, 1, 2 and
                           // so on.
                           EXPECT_EQ(next[poster]++, i);
                           EXPECT_TRUE(runner->RunsTasksInCurrentSequence());
                           EXPECT_EQ(SequencedTaskRunner::GetCurrentDefault(), runner);
                           tokens.insert(SequenceToken::GetForCurrentThread().ToInternalValue());
                           --running;
                           // The last of the 4 * 5000 = 20000 tasks signals.
                           if (++done == kPosters * kTasks) all_done.Signal();
                         }));
    });
  for (std::thread& poster : posters) poster.join();
  all_done.Wait();
  // All tasks saw the same token, and it isn't the one of the main thread, which is outside the
  // sequence.
  EXPECT_EQ(tokens.size(), 1u);
  EXPECT_FALSE(tokens.contains(main_token.ToInternalValue()));
  EXPECT_FALSE(runner->RunsTasksInCurrentSequence());
}

// Several threads post tasks without a pause, while the pool is being destroyed.
TEST_F(ThreadPoolTest, RunsOrDestroysEachAcceptedTaskOnce) {
  constexpr int kPosters = 3;
  // Each round hits the destruction of the pool at a slightly different moment.
  for (int round = 0; round < 20; ++round) {
    pool_ = std::make_unique<ThreadPoolImpl>("");
    Start(4);
    const auto runner = pool().CreateSequencedTaskRunner({});
    std::atomic<bool> stop = false;
    // Tasks keep references to their `Fate`. A deque doesn't move its elements when it grows or
    // shrinks at the end. Each poster has its own deque, so no lock is needed.
    std::deque<Fate> accepted[kPosters];
    std::vector<std::thread> posters;
    for (std::deque<Fate>& fates : accepted)
      posters.emplace_back([&] {
        while (!stop) {
          // The `Fate` has to exist before the post, because the task may run before `PostTask`
          // returns.
          fates.emplace_back();
          if (!runner->PostTask(FROM_HERE, fates.back().Bind())) {
            // The refused callback hasn't been destroyed, and nothing refers to this `Fate` any
            // longer through a task that could still run. So the entry can go, and only accepted
            // tasks remain in the deque.
            EXPECT_EQ(fates.back().destroyed, 0);
            fates.pop_back();
          }
        }
      });
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    // The posters go on during and after this call. Their runner still exists, but from some point
    // on it refuses their tasks.
    pool_.reset();
    stop = true;
    // The deques may only be read once their posters have ended.
    for (std::thread& poster : posters) poster.join();
    for (const std::deque<Fate>& fates : accepted)
      for (const Fate& fate : fates) {
        // Whether an accepted task ran or was dropped by shutdown, it is destroyed exactly once by
        // the time the pool is gone.
        ASSERT_EQ(fate.destroyed, 1);
        ASSERT_LE(fate.runs, 1);
      }
  }
}

// The moment at which the task of a case is posted. `kQueued` waits behind a busy thread, and
// `kRunning` has already begun when shutdown starts. The names with `During` are posted by another
// task once shutdown has begun, `kPostedAfter` once `Shutdown` has returned. `kDelayed` is posted
// before shutdown, but is due only an hour later.
enum When {
  kQueued,
  kRunning,
  kPostedDuring,
  kPostedByContinueDuring,
  kFizzlingDuring,
  kDelayedDuring,
  kPostedAfter,
  kDelayed,
};

struct ShutdownCase {
  TaskShutdownBehavior behavior;
  When when;
  // Whether the pool takes the task, which is what posting returns.
  bool accepted;
  // How often the task has run when shutdown is complete.
  int runs;
  // How often the task has run when the pool has been destroyed.
  int runs_in_the_end;
};

// For example, a running `kContinue` task has 0 and then 1 runs: shutdown completes without it,
// but the destructor waits for its thread. A delayed `kBlock` task is accepted but never runs,
// because it isn't due when shutdown begins. During shutdown, the pool only takes `kBlock` tasks,
// and refuses even these if they are delayed, posted within a `ScopedFizzleBlockShutdownTasks` or
// posted by a `kContinue` task.
constexpr ShutdownCase kShutdownCases[] = {
    {kContinue, kQueued, true, 0, 0},        {kSkip, kQueued, true, 0, 0},
    {kBlock, kQueued, true, 1, 1},           {kContinue, kRunning, true, 0, 1},
    {kSkip, kRunning, true, 1, 1},           {kBlock, kRunning, true, 1, 1},
    {kContinue, kPostedDuring, false, 0, 0}, {kSkip, kPostedDuring, false, 0, 0},
    {kBlock, kPostedDuring, true, 1, 1},     {kContinue, kPostedAfter, false, 0, 0},
    {kSkip, kPostedAfter, false, 0, 0},      {kBlock, kPostedAfter, false, 0, 0},
    {kContinue, kDelayed, true, 0, 0},       {kSkip, kDelayed, true, 0, 0},
    {kBlock, kDelayed, true, 0, 0},          {kBlock, kFizzlingDuring, false, 0, 0},
    {kBlock, kDelayedDuring, false, 0, 0},   {kBlock, kPostedByContinueDuring, false, 0, 0},
};

TEST_F(ThreadPoolTest, ShutsDownByTheBehaviourOfTasks) {
  // The pool never destroys the tasks that it refuses, and each of these tasks refers to its
  // `Fate`. So the `Fate` objects must live until the process ends.
  static std::deque<Fate> fates;
  for (const auto& [behavior, when, accepted, runs, runs_in_the_end] : kShutdownCases) {
    SCOPED_TRACE(testing::Message() << "behaviour " << int(behavior) << ", when " << when);
    pool_ = std::make_unique<ThreadPoolImpl>("");
    // With a single thread, one busy task is enough to keep the next one in the queue.
    Start(1);
    Fate& fate = fates.emplace_back();
    std::atomic<bool> release = false, has_posted = false;
    const auto wait_for_release = [&release] {
      EXPECT_TRUE(Eventually([&] { return release.load(); }));
    };
    // Has no lock, though a pool thread may write it. The write comes before the end of a task for
    // which shutdown waits, or before `has_posted` is set, so the test reads it only afterwards.
    bool was_accepted = false;
    const auto post = [&, behavior = behavior](TimeDelta delay = TimeDelta()) {
      was_accepted = pool().PostDelayedTask(FROM_HERE, {behavior}, fate.Bind(), delay);
    };

    WaitableEvent busy;
    const bool is_posted_during = when == kPostedDuring || when == kPostedByContinueDuring ||
                                  when == kFizzlingDuring || when == kDelayedDuring;
    if (when == kQueued || is_posted_during) {
      // This task occupies the only thread. It is `kBlock`, so that shutdown waits for it, except
      // in the one case that needs a `kContinue` task as the poster.
      Post({when == kPostedByContinueDuring ? kContinue : kBlock}, [&, when = when] {
        busy.Signal();
        wait_for_release();
        // Waits until shutdown has begun. From then on, the pool refuses `kContinue` tasks.
        EXPECT_TRUE(Eventually([&] { return !Post({kContinue}, [] {}); }));
        std::optional<ScopedFizzleBlockShutdownTasks> fizzle;
        // Lives until the end of the task, so it covers the post below.
        if (when == kFizzlingDuring) fizzle.emplace();
        if (is_posted_during) post(when == kDelayedDuring ? Hours(1) : TimeDelta());
        has_posted = true;
      });
      // Shutdown mustn't begin before the task runs, or a `kContinue` task would be dropped and
      // never post anything.
      busy.Wait();
    }
    // Shutdown doesn't wait for the `kContinue` task above, which posts the task that this case is
    // about. So this `kBlock` task keeps shutdown from completing until the other task is posted.
    // Otherwise, the pool might refuse that task only because shutdown is complete.
    if (when == kPostedByContinueDuring)
      Post({kBlock}, [&] { EXPECT_TRUE(Eventually([&] { return has_posted.load(); })); });
    // The only thread is busy by now, so this task can't have begun when shutdown starts.
    if (when == kQueued) post();
    if (when == kDelayed) post(Hours(1));
    if (when == kRunning) {
      // Counts the run directly instead of using `Bind`, so in this case `destroyed` stays 0.
      was_accepted = Post({behavior}, [&] {
        busy.Signal();
        wait_for_release();
        ++fate.runs;
      });
      busy.Wait();
    }

    // Shutdown ignores a running `kContinue` task. If the releaser let that one go on, it might
    // end before the check of `fate.runs`, which expects 0.
    const bool shutdown_waits = !(when == kRunning && behavior == kContinue);
    // `Shutdown` blocks this thread, so another one has to release the tasks for which it waits.
    // The pause gives shutdown time to begin while they still run.
    std::thread releaser([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      if (shutdown_waits) release = true;
    });
    pool().Shutdown();
    if (when == kPostedAfter) post();
    EXPECT_EQ(was_accepted, accepted);
    EXPECT_EQ(fate.runs, runs);
    // Only matters for the running `kContinue` task. Without this line, the destructor of the pool
    // would wait for it until `Eventually` gives up.
    release = true;
    releaser.join();
    pool_.reset();
    EXPECT_EQ(fate.runs, runs_in_the_end);
    // An accepted task is destroyed once, whether it ran or not, and a refused one never.
    EXPECT_EQ(fate.destroyed, when == kRunning ? 0 : int{accepted});
  }
}

// Checks in its destructor that it is destroyed as a part of `sequence`. Counts the destroyed
// objects in `gone`.
struct BelongsTo {
  // `sequence` must outlive this object, which keeps only a reference to it.
  BelongsTo(SequencedTaskRunner& sequence, int& gone) : sequence(sequence), gone(gone) {}
  ~BelongsTo() {
    EXPECT_TRUE(sequence.RunsTasksInCurrentSequence());
    EXPECT_EQ(SequencedTaskRunner::GetCurrentDefault(), &sequence);
    ++gone;
  }
  SequencedTaskRunner& sequence;
  int& gone;
};

TEST_F(ThreadPoolTest, DropsWaitingTasksAsAPartOfTheirSequence) {
  // Plain integers suffice, because the pool has no threads of its own here: the main thread runs
  // and destroys the tasks itself.
  int gone = 0;
  int block_shutdown_tasks = 0;
  const scoped_refptr<SequencedTaskRunner> runners[] = {pool().CreateSequencedTaskRunner({}),
                                                        pool().CreateDedicatedTaskRunner({})};
  for (const auto& runner : runners) {
    const auto post = [&](TimeDelta delay) {
      // These tasks aren't `kBlock`, and the pool never starts, so none of them may run. They only
      // carry a `BelongsTo` that checks where it is destroyed.
      const auto task = [](std::unique_ptr<BelongsTo>) { ADD_FAILURE(); };
      runner->PostDelayedTask(FROM_HERE, BindOnce(task, std::make_unique<BelongsTo>(*runner, gone)),
                              delay);
    };
    post(TimeDelta());
    post(TimeDelta());
    post(Hours(1));
  }
  // The pool is never started. Still, before it is destroyed, it has to run these `kBlock` tasks
  // and the tasks that they post.
  const auto post_two = [&](auto create_runner) {
    // Creates a new runner for each of the two tasks and lets go of it at once. So the second task
    // comes from a running task and goes to a runner that shutdown hasn't seen before.
    create_runner()->PostTask(FROM_HERE, BindOnce([&, create_runner] {
                                ++block_shutdown_tasks;
                                create_runner()->PostTask(
                                    FROM_HERE, BindOnce([&] { ++block_shutdown_tasks; }));
                              }));
  };
  post_two([&pool = pool()] { return pool.CreateSequencedTaskRunner({kBlock}); });
  post_two([&pool = pool()] { return pool.CreateSharedThreadTaskRunner({kBlock}); });
  post_two([&pool = pool()] { return pool.CreateDedicatedTaskRunner({kBlock}); });
  // Gives the main thread a task runner of its own. The checks in `BelongsTo` then show that the
  // pool puts another one in its place while it drops tasks.
  const SingleThreadTaskExecutor executor;
  pool_.reset();
  // Two runners with three tasks each make 6. Three kinds of runners with two `kBlock` tasks each
  // make 6 as well.
  EXPECT_EQ(gone, 6);
  EXPECT_EQ(block_shutdown_tasks, 6);
}

TEST_F(ThreadPoolTest, RefusesTasksForAPoolThatIsGone) {
  const auto runner = pool().CreateSequencedTaskRunner({kBlock});
  // The old pool is gone after this line. Its runner must neither reach the new pool nor accept a
  // task, not even a `kBlock` one.
  pool_ = std::make_unique<ThreadPoolImpl>("");
  EXPECT_FALSE(runner->PostTask(
      FROM_HERE, BindOnce([](std::unique_ptr<int>) { ADD_FAILURE(); }, std::make_unique<int>(1))));
}

TEST_F(ThreadPoolTest, RunsDelayedTasksInTheOrderOfTheirTimes) {
  const auto runner = pool().CreateSequencedTaskRunner({});
  const TimeTicks start = TimeTicks::Now();
  std::vector<int> order;
  WaitableEvent done;
  const auto task = [&](int milliseconds) {
    // Checks only that no task comes too early. On a busy machine, it may come later.
    EXPECT_GE(TimeTicks::Now(), start + Milliseconds(milliseconds));
    order.push_back(milliseconds);
    if (order.size() == 5) done.Signal();
  };
  // These tasks are posted before the pool starts. Otherwise, their order could depend on how long
  // posting takes.
  for (const int milliseconds : {60, 20, 40}) {
    runner->PostDelayedTaskAt(FROM_HERE, BindOnce(task, milliseconds),
                              start + Milliseconds(milliseconds), DelayPolicy::kFlexibleNoSooner);
  }
  runner->PostTask(FROM_HERE, BindOnce(task, 0));
  // Due between the tasks for 20 and 40, so it would run long before the test ends if it weren't
  // cancelled.
  DelayedTaskHandle cancelled = runner->PostCancelableDelayedTask(
      FROM_HERE, BindOnce([] { ADD_FAILURE(); }), Milliseconds(30));
  // The handle dies with this task, which is due at once. That cancels the task above before its
  // time.
  runner->PostTask(FROM_HERE, BindOnce([](DelayedTaskHandle) {}, std::move(cancelled)));
  Start(2);
  // Posted to a started pool, so both ways of adding a delayed task are covered. It is due no
  // earlier than `start` plus 100 ms, which the check in `task` needs.
  runner->PostDelayedTask(FROM_HERE, BindOnce(task, 100), Milliseconds(100));
  done.Wait();
  EXPECT_EQ(order, (std::vector<int>{0, 20, 40, 60, 100}));
}

TEST_F(ThreadPoolTest, ChoosesThreadsAndRestrictionsByTheTraits) {
  Start(2);
  constexpr auto kBackground = "ThreadPoolBackgroundWorker";
  constexpr auto kForeground = "ThreadPoolForegroundWorker";
  // The three flags forbid blocking, waiting and singletons. `MayBlock` clears the first,
  // `WithBaseSyncPrimitives` clears the second, and `kContinue` sets the third, because such a
  // task may still run while the process ends.
  const struct {
    TaskTraits traits;
    const char* thread_name;
    ThreadType thread_type;
    ThreadRestrictions restrictions;
  } kCases[] = {
      {{}, kForeground, ThreadType::kDefault, {true, true, false}},
      {{MayBlock()}, kForeground, ThreadType::kDefault, {false, true, false}},
      {{TaskPriority::kUserVisible, WithBaseSyncPrimitives()},
       kForeground,
       ThreadType::kUtility,
       {true, false, false}},
      {{TaskPriority::kBestEffort, MayBlock(), kContinue},
       kBackground,
       ThreadType::kBackground,
       {false, true, true}},
      {{TaskPriority::kBestEffort, ThreadPolicy::kMustUseForeground},
       kForeground,
       ThreadType::kBackground,
       {true, true, false}},
  };
  for (const auto& [traits, thread_name, thread_type, restrictions] : kCases) {
    // `expected` refers to a row of the table, which outlives the flush below.
    Post(traits, [&, thread_name = thread_name, type = thread_type, &expected = restrictions] {
      EXPECT_STREQ(PlatformThread::GetName(), thread_name);
      EXPECT_EQ(GetTaskThreadTypeForCurrentThread(), type);
      const ThreadRestrictions& actual = ThreadRestrictions::ForCurrentThread();
      EXPECT_EQ(actual.blocking_disallowed, expected.blocking_disallowed);
      EXPECT_EQ(actual.base_sync_primitives_disallowed, expected.base_sync_primitives_disallowed);
      EXPECT_EQ(actual.singletons_disallowed, expected.singletons_disallowed);
      // A task that is posted directly to the pool belongs to no sequence that others could post
      // to.
      EXPECT_FALSE(SequencedTaskRunner::HasCurrentDefault());
    });
    pool().FlushForTesting();
  }
}

TEST_F(ThreadPoolTest, HasFurtherGroupsWhenTheirFeaturesAreOn) {
  kUseUtilityThreadGroup.enabled_by_default = true;
  kUseHighPriorityThreadGroup.enabled_by_default = true;
  // Only the constructor sees the features switched on. They are reset before the start, so that
  // pools of other tests don't get these groups.
  pool_ = std::make_unique<ThreadPoolImpl>("");
  kUseUtilityThreadGroup.enabled_by_default = false;
  kUseHighPriorityThreadGroup.enabled_by_default = false;
  Start(2);
  // A task with a `ThreadType` never becomes more important than the thread that posts it. So an
  // important thread has to post these tasks.
  std::thread([this] {
    PlatformThread::SetCurrentThreadType(ThreadType::kAudio);
    // Each row leads to a different group, five in all. `kMustUseForeground` keeps a task out of
    // the utility group that its priority would choose, and the request for `kRealtime` ends up on
    // an audio worker.
    const std::pair<TaskTraits, const char*> kCases[] = {
        {{TaskPriority::kBestEffort}, "ThreadPoolBackgroundWorker"},
        {{TaskPriority::kUserVisible}, "ThreadPoolUtilityWorker"},
        {{TaskPriority::kUserVisible, ThreadPolicy::kMustUseForeground},
         "ThreadPoolForegroundWorker"},
        {{ThreadType::kPresentation}, "ThreadPoolPresentationWorker"},
        {{ThreadType::kRealtime}, "ThreadPoolAudioWorker"}};
    for (const auto& [traits, name] : kCases)
      Post(traits, [name = name] { EXPECT_STREQ(PlatformThread::GetName(), name); });
  }).join();
  pool().FlushForTesting();
}

TEST_F(ThreadPoolTest, RunsImportantTasksFirst) {
  std::vector<int> order;
  const auto post = [&](int number, TaskPriority priority) {
    const auto runner =
        pool().CreateSequencedTaskRunner({priority, ThreadPolicy::kMustUseForeground});
    runner->PostTask(FROM_HERE, BindOnce([&order, number] { order.push_back(number); }));
    return runner;
  };
  post(1, TaskPriority::kBestEffort);
  post(2, TaskPriority::kUserVisible);
  post(3, TaskPriority::kUserBlocking);
  post(4, TaskPriority::kUserBlocking);
  const auto promoted = post(5, TaskPriority::kBestEffort);
  // The cast holds because `CreateSequencedTaskRunner` makes a `PooledSequencedTaskRunner`. The
  // task is already waiting, so the queue has to move its sequence.
  static_cast<PooledSequencedTaskRunner&>(*promoted).UpdatePriority(TaskPriority::kUserBlocking);
  // Everything is posted before this line. The single thread then chooses from the full queue, and
  // `order` needs no lock.
  Start(1);
  pool().FlushForTesting();
  // The three user-blocking tasks come first. Among them, the promoted one is last, since it was
  // posted after the other two.
  EXPECT_EQ(order, (std::vector<int>{3, 4, 5, 2, 1}));
}

TEST_F(ThreadPoolTest, ADelayedTaskFollowsTheNewPriorityOfItsSequence) {
  // This fence is never ended. The task can only run if the new priority applies to it, although
  // it was posted as a best-effort one.
  pool().BeginBestEffortFence();
  Start(1);
  const auto runner = pool().CreateSequencedTaskRunner({TaskPriority::kBestEffort});
  WaitableEvent ran;
  runner->PostDelayedTask(FROM_HERE, BindOnce([&] { ran.Signal(); }), Milliseconds(20));
  // The task isn't due yet, so it waits with the delayed tasks and not in a group when the
  // priority changes.
  static_cast<PooledSequencedTaskRunner&>(*runner).UpdatePriority(TaskPriority::kUserBlocking);
  // The time limit only turns a task that never runs into a failure instead of a hang.
  EXPECT_TRUE(ran.TimedWait(Minutes(1)));
}

// The pool has only one thread. A task of the sequence always posts the next one, so the sequence
// could keep the thread busy for ever.
TEST_F(ThreadPoolTest, ABusySequenceDoesNotHoldUpOtherTasks) {
  constexpr int kRounds = 1000;
  const auto runner = pool().CreateSequencedTaskRunner({});
  // Starts at `kRounds`, so the test also fails if the other task never runs.
  int round = 0, round_of_other_task = kRounds;
  const RepeatingClosure work = BindRepeating([&] {
    // The first round posts the other task, which notes how far the sequence has come by then. If
    // the sequence kept the thread, the note would be 1000, and 1000 < 1000 is false.
    if (++round == 1) Post({}, [&] { round_of_other_task = round; });
    // `work` captures itself by reference, so it has to live until the flush ends.
    if (round < kRounds) runner->PostTask(FROM_HERE, work);
  });
  runner->PostTask(FROM_HERE, work);
  Start(1);
  pool().FlushForTesting();
  EXPECT_LT(round_of_other_task, kRounds);
}

TEST_F(ThreadPoolTest, HoldsTasksBackBehindFences) {
  Start(2);
  std::atomic<bool> best_effort_ran = false, other_ran = false;
  // Two fences at once: the policy is `kNone` now, and no task may start.
  pool().BeginFence();
  pool().BeginBestEffortFence();
  Post({TaskPriority::kBestEffort}, [&] { best_effort_ran = true; });
  Post({TaskPriority::kUserVisible}, [&] { other_ran = true; });
  // A sleep can't prove that a task stays behind the fence, but it gives a wrongly started one
  // time to show itself. A slow machine can't make the check fail.
  PlatformThread::Sleep(Milliseconds(20));
  EXPECT_FALSE(other_ran);

  // Leaves only the best-effort fence, so the policy goes from `kNone` to `kAllButBestEffort`.
  pool().EndFence();
  EXPECT_TRUE(Eventually([&] { return other_ran.load(); }));
  PlatformThread::Sleep(Milliseconds(20));
  EXPECT_FALSE(best_effort_ran);

  pool().EndBestEffortFence();
  pool().FlushForTesting();
  EXPECT_TRUE(best_effort_ran);

  // Shutdown has to wait for `kBlock` tasks, so it runs them despite the fence.
  pool().BeginFence();
  std::atomic<int> ran = 0;
  Post({kBlock}, [&] { ++ran; });
  // The thread of a dedicated runner belongs to no group and has to hear of the shutdown
  // separately.
  pool().CreateDedicatedTaskRunner({kBlock})->PostTask(FROM_HERE, BindOnce([&] { ++ran; }));
  pool().Shutdown();
  EXPECT_EQ(ran, 2);
}

TEST_F(ThreadPoolTest, HasRunnersWhoseTasksAllRunOnOneThread) {
  constexpr int kTasks = 1000;
  Start(4);
  const auto shared = [this](const TaskTraits& traits) {
    return pool().CreateSharedThreadTaskRunner(traits);
  };
  const auto dedicated = [this](const TaskTraits& traits) {
    return pool().CreateDedicatedTaskRunner(traits);
  };
  const auto best_effort = TaskPriority::kBestEffort;
  // Both dedicated runners have a thread of their own. The shared runners for `{}` and `{kBlock}`
  // use one thread together, but `kContinue` and best-effort tasks each get another one. So six
  // runners use five threads.
  const struct {
    scoped_refptr<SingleThreadTaskRunner> runner;
    // Task runners with the same number run their tasks on the same thread.
    int thread;
  } cases[] = {{dedicated({}), 0},    {dedicated({}), 1},       {shared({}), 2},
               {shared({kBlock}), 2}, {shared({kContinue}), 3}, {shared({best_effort}), 4}};
  // The shared thread must not end when one of its task runners is destroyed.
  shared({}).reset();
  std::map<int, std::set<PlatformThreadId>> ids;
  std::set<PlatformThreadId> all_ids;
  for (const auto& [runner, thread] : cases) {
    // Needs no lock, because one thread runs all tasks of this runner.
    int next = 0;
    for (int i = 0; i < kTasks; ++i) {
      // `ids[thread]` is looked up here, on the main thread, so the tasks never change the map
      // itself, only the set of their thread.
      runner->PostTask(FROM_HERE, BindOnce([&, &runner = runner, &ids = ids[thread], i] {
                         EXPECT_EQ(next++, i);
                         ids.insert(PlatformThread::CurrentId());
                         EXPECT_TRUE(runner->BelongsToCurrentThread());
                         EXPECT_TRUE(runner->RunsTasksInCurrentSequence());
                         EXPECT_EQ(SingleThreadTaskRunner::GetCurrentDefault(), runner);
                         EXPECT_EQ(SequencedTaskRunner::GetCurrentDefault(), runner);
                       }));
    }
    // Has to happen in each round, because the tasks refer to `next`, which ends with the round.
    pool().FlushForTesting();
    EXPECT_EQ(next, kTasks);
    EXPECT_FALSE(runner->BelongsToCurrentThread());
  }
  for (const auto& [thread, ids_of_thread] : ids) {
    EXPECT_EQ(ids_of_thread.size(), 1u) << thread;
    all_ids.insert(ids_of_thread.begin(), ids_of_thread.end());
  }
  // Each set has one id. If two numbers shared a thread, the union would have fewer than five ids.
  EXPECT_EQ(all_ids.size(), ids.size());
}

TEST_F(ThreadPoolTest, ASingleThreadHeedsFencesAndShutdown) {
  // In each case, the first task is running when shutdown begins, and the second is waiting behind
  // it. `kContinue` doesn't even make shutdown wait for the first, `kSkip` makes it wait but drops
  // the second, and `kBlock` lets both run.
  const struct {
    TaskShutdownBehavior behavior;
    bool shutdown_waits;
    bool second_task_runs;
  } kCases[] = {{kContinue, false, false}, {kSkip, true, false}, {kBlock, true, true}};
  for (const bool shared : {false, true}) {
    for (const auto& [behavior, shutdown_waits, second_task_runs] : kCases) {
      SCOPED_TRACE(testing::Message() << "behaviour " << int(behavior) << ", shared " << shared);
      pool_ = std::make_unique<ThreadPoolImpl>("");
      // Begun before the start, so that the thread can't take the first task too early.
      pool().BeginFence();
      auto runner = shared ? pool().CreateSharedThreadTaskRunner({behavior})
                           : pool().CreateDedicatedTaskRunner({behavior});
      std::atomic<bool> release = false, first_ended = false, second_ran = false;
      WaitableEvent busy;
      runner->PostTask(FROM_HERE, BindOnce([&] {
                         busy.Signal();
                         EXPECT_TRUE(Eventually([&] { return release.load(); }));
                         first_ended = true;
                       }));
      runner->PostTask(FROM_HERE, BindOnce([&] { second_ran = true; }));
      // The waiting tasks keep the task runner alive, so it can be released here.
      runner.reset();
      Start(1);
      // The fence must also stop threads that belong to no group.
      EXPECT_FALSE(busy.TimedWait(Milliseconds(10)));
      pool().EndFence();
      // Shutdown may only begin once the first task runs. Otherwise, it could drop that one too.
      busy.Wait();

      std::thread releaser([&, shutdown_waits = shutdown_waits] {
        // Waits until shutdown has begun. From then on, the pool refuses `kSkip` tasks.
        EXPECT_TRUE(Eventually([&] { return !Post({kSkip}, [] {}); }));
        // Released only after shutdown has begun, so a `kSkip` task that waits behind the first
        // one can't slip through before it.
        if (shutdown_waits) release = true;
      });
      pool().Shutdown();
      // For `kContinue`, the first task is still waiting for `release` here, which shows that
      // `Shutdown` didn't wait for it.
      EXPECT_EQ(first_ended, shutdown_waits);
      EXPECT_EQ(second_ran, second_task_runs);
      release = true;
      releaser.join();
      // Joins the thread, so a `kContinue` task ends by now at the latest.
      pool_.reset();
      EXPECT_TRUE(first_ended);
      // The end of the first task must not let the dropped second one start.
      EXPECT_EQ(second_ran, second_task_runs);
    }
  }
}

TEST_F(ThreadPoolTest, DoesJobsOnSeveralThreadsWhichYieldToImportantTasks) {
  std::atomic<int> threads = 0;
  std::atomic<bool> both_came = false, important_task_ran = false, done = false;
  const auto work = [&](Job& job) {
    // The second thread to arrive finds both threads of the pool taken by the job. The task it
    // posts is more important, but can only run once one of them leaves.
    if (++threads == 2) {
      both_came = true;
      Post({}, [&] { important_task_ran = true; });
    }
    EXPECT_LE(threads, 2);
    // A thread stays until it is told to yield or the important task has run. If the job were
    // never told to yield, the task would never run, and this check would fail.
    EXPECT_TRUE(Eventually([&] { return both_came && (important_task_ran || job.ShouldYield()); }));
    if (important_task_ran) done = true;
    --threads;
  };
  const auto job = pool().CreateJob(
      {TaskPriority::kUserVisible},
      {BindRepeating(work), BindRepeating([&] { return done ? size_t{0} : size_t{2}; })});
  EXPECT_TRUE(job->Enqueue());
  Start(2);
  pool().FlushForTesting();
  EXPECT_TRUE(done);
}

TEST_F(ThreadPoolTest, AJobIsToldEachTimeThatThePoolRefusesIt) {
  Start(1);
  pool().Shutdown();
  const auto job =
      pool().CreateJob({}, {BindRepeating([](Job&) {}), BindRepeating([] { return size_t{1}; })});
  // The second call shows that a refused job isn't taken for one that is already waiting.
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(job->Enqueue());
}

TEST_F(ThreadPoolTest, OnlyOneThreadOfAJobYieldsAndOnlyIfItHasFarMore) {
  for (const int threads : {1, 2, 3}) {
    SCOPED_TRACE(threads);
    // Each number of threads needs a pool of its own. The fixture's pool stays unused.
    ThreadPoolImpl pool("");
    pool.Start(ThreadPoolInstance::InitParams(threads));
    std::atomic<int> arrived = 0, asked = 0, told_to_yield = 0;
    std::atomic<bool> other_task_waits = false;
    const auto work = [&](Job& job) {
      // Threads may come back while the job still asks for them. Only the first `threads` turns
      // count.
      if (++arrived > threads) return;
      EXPECT_TRUE(Eventually([&] { return other_task_waits.load(); }));
      told_to_yield += job.ShouldYield();
      ++asked;
      // Nobody leaves before all have asked. A thread that left early would take the other task,
      // and the later ones would have no reason to yield.
      EXPECT_TRUE(Eventually([&] { return asked == threads; }));
    };
    // Falls to 0 together with the flag, so the job doesn't take back a thread that has yielded.
    const auto wanted = [&]() -> size_t { return other_task_waits ? 0 : threads; };
    pool.CreateJob({}, {BindRepeating(work), BindRepeating(wanted)})->Enqueue();
    EXPECT_TRUE(Eventually([&] { return arrived >= threads; }));
    pool.PostDelayedTask(FROM_HERE, {}, BindOnce([] {}), TimeDelta());
    // Set only after the post, so `ShouldYield` is asked while the other task really waits.
    other_task_waits = true;
    pool.FlushForTesting();
    // The job and the other task are equally important. A job on a single thread keeps it, while
    // on two or three threads exactly one of them is told to yield.
    EXPECT_EQ(told_to_yield, threads > 1 ? 1 : 0);
  }
}

TEST_F(ThreadPoolTest, AJobThatChangesItsPriorityMovesToTheOtherGroup) {
  Start(2);
  std::atomic<int> turns = 0;
  const auto work = [&](Job& job) {
    // In the first turn, the job begins as a user-visible one, lowers its priority, and so has to
    // leave the thread. In the second turn, it is already a best-effort one, so the same call
    // changes nothing, and it may stay.
    EXPECT_EQ(GetTaskPriorityForCurrentThread(),
              turns == 0 ? TaskPriority::kUserVisible : TaskPriority::kBestEffort);
    job.UpdatePriority(TaskPriority::kBestEffort);
    EXPECT_EQ(job.ShouldYield(), turns == 0);
    ++turns;
  };
  // Gives 1 for the first two turns and then 0, so the job never has two threads at once.
  const auto wanted = [&]() -> size_t { return turns < 2; };
  pool()
      .CreateJob({TaskPriority::kUserVisible}, {BindRepeating(work), BindRepeating(wanted)})
      ->Enqueue();
  pool().FlushForTesting();
  EXPECT_EQ(turns, 2);
}

TEST_F(ThreadPoolTest, AWaitingJobFollowsItsNewPriorityPastAFence) {
  ThreadPoolInstance& instance = pool();
  // Never ended, so as a best-effort job it would wait for ever. The event is only signalled if
  // the new priority reaches the job where it waits.
  instance.BeginBestEffortFence();
  Start(2);
  std::atomic<int> turns = 0;
  WaitableEvent worked;
  const auto work = [&](Job&) {
    EXPECT_EQ(GetTaskPriorityForCurrentThread(), TaskPriority::kUserBlocking);
    ++turns;
    worked.Signal();
  };
  const auto job = pool().CreateJob(
      {TaskPriority::kBestEffort},
      {BindRepeating(work), BindRepeating([&]() -> size_t { return turns == 0; })});
  job->Enqueue();
  job->UpdatePriority(TaskPriority::kUserBlocking);
  EXPECT_TRUE(worked.TimedWait(Minutes(1)));
  // The flush lifts the fence for a while. Still, the job mustn't get a second turn.
  instance.FlushForTesting();
  EXPECT_EQ(turns, 1);
}

TEST_F(ThreadPoolTest, JoiningWaitsEvenForTasksThatShutdownDoesNot) {
  Start(2);
  WaitableEvent began;
  // Needs no lock, because the test reads it only after the thread has been joined.
  bool ended = false;
  Post({kContinue}, [&] {
    began.Signal();
    // Long enough for shutdown to complete while the task still runs, so that only the join can
    // wait for it.
    PlatformThread::Sleep(Milliseconds(50));
    ended = true;
  });
  // A `kContinue` task that hadn't begun would be dropped by shutdown, and `ended` would stay
  // false.
  began.Wait();
  pool().JoinForTesting();
  EXPECT_TRUE(ended);
  EXPECT_FALSE(Post({kBlock}, [] {}));
}

TEST_F(ThreadPoolTest, AStackTraceTellsTheKindOfThreadAndOfTask) {
  const struct {
    TaskTraits traits;
    // The three thread frames are in the same order as `runners` below: pooled, shared, dedicated.
    // For the best-effort row and `i` = 1, the trace has to contain "::RunSkipOnShutdown" and
    // "::RunBackgroundSharedWorker".
    const char *task_frame, *thread_frames[3];
  } cases[] = {
      {{kContinue},
       "::RunContinueOnShutdown",
       {"::RunPooledWorker", "::RunSharedWorker", "::RunDedicatedWorker"}},
      {{kSkip, TaskPriority::kBestEffort},
       "::RunSkipOnShutdown",
       {"::RunBackgroundPooledWorker", "::RunBackgroundSharedWorker",
        "::RunBackgroundDedicatedWorker"}},
      {{kBlock},
       "::RunBlockShutdown",
       {"::RunPooledWorker", "::RunSharedWorker", "::RunDedicatedWorker"}},
  };
  Start(2);
  for (const auto& [traits, task_frame, thread_frames] : cases) {
    const scoped_refptr<SequencedTaskRunner> runners[] = {
        pool().CreateSequencedTaskRunner(traits), pool().CreateSharedThreadTaskRunner(traits),
        pool().CreateDedicatedTaskRunner(traits)};
    for (size_t i = 0; i < std::size(runners); ++i) {
      std::string trace;
      // The trace is taken inside the task, so it shows the frames of the worker that called it.
      runners[i]->PostTask(FROM_HERE, BindOnce([&] { trace = StackTrace().ToString(); }));
      pool().FlushForTesting();
      EXPECT_NE(trace.find(task_frame), trace.npos) << trace;
      EXPECT_NE(trace.find(thread_frames[i]), trace.npos) << trace;
    }
  }
}

TEST_F(ThreadPoolTest, TellsWhenItIsFlushed) {
  Start(2);
  std::atomic<int> flushes = 0;
  std::atomic<bool> may_end = false, ended = false;
  pool().FlushAsyncForTesting(BindOnce([&] { ++flushes; }));
  // The pool is idle, so `FlushAsyncForTesting` runs the callback before it returns.
  EXPECT_EQ(flushes, 1);
  Post({}, [&] {
    EXPECT_TRUE(Eventually([&] { return may_end.load(); }));
    ended = true;
  });
  pool().FlushAsyncForTesting(BindOnce([&] {
    EXPECT_TRUE(ended);
    ++flushes;
  }));
  // Set only after the flush was requested, so the second callback can't be run by the call itself
  // and has to come from a later poll.
  may_end = true;
  EXPECT_TRUE(Eventually([&] { return flushes == 2; }));
}

// The observer is told on the threads of the pool, hence the atomic counters.
TEST(ThreadPoolInstanceTest, TellsItsObserverOfEveryWorker) {
  struct : WorkerThreadObserver {
    void OnWorkerThreadMainEntry() override { ++entries; }
    void OnWorkerThreadMainExit() override { ++exits; }
    std::atomic<int> entries = 0, exits = 0;
  } observer;
  ThreadPoolInstance::Create("test");
  ThreadPoolInstance::Get()->Start(ThreadPoolInstance::InitParams(300), &observer);
  // The request for 300 threads is cut to 256.
  EXPECT_EQ(ThreadPoolInstance::Get()->GetMaxConcurrentNonBlockedTasksDeprecated({}), 256u);
  // Destroys the pool and so waits for its threads. Only then are the counts final, and the
  // observer may go out of scope.
  ThreadPoolInstance::Set(nullptr);
  // No task was posted, so just two workers have begun, far fewer than the limit allows.
  EXPECT_EQ(observer.entries, 2);
  EXPECT_EQ(observer.exits, 2);
}

TEST(ThreadPoolInstanceTest, ADedicatedThreadEndsWithItsRunner) {
  struct : WorkerThreadObserver {
    void OnWorkerThreadMainEntry() override {}
    void OnWorkerThreadMainExit() override { ++exits; }
    std::atomic<int> exits = 0;
  } observer;
  // Declared after the observer, so the pool is destroyed first and can still tell it of the last
  // exits.
  ThreadPoolImpl pool("");
  pool.Start(ThreadPoolInstance::InitParams(1), &observer);
  for (int runners = 1; runners <= 3; ++runners) {
    // The runner is released at the end of this statement. Its thread must still run the task and
    // then end, although the pool itself goes on.
    pool.CreateDedicatedTaskRunner({})->PostTask(FROM_HERE, BindOnce([] {}));
    // Only dedicated threads end here, so the count rises by exactly one in each round.
    EXPECT_TRUE(Eventually([&] { return observer.exits == runners; }));
  }
}

TEST(ThreadPoolInstanceTest, AnswersOnTheSequenceThatAsked) {
  ThreadPoolInstance::Set(std::make_unique<ThreadPoolImpl>("test"));
  ThreadPoolInstance::Get()->Start(ThreadPoolInstance::InitParams(2));
  // Gives the main thread a task runner, to which the reply is posted.
  const SingleThreadTaskExecutor executor;
  const PlatformThreadId main_thread = PlatformThread::CurrentId();
  int answer = 0;
  RunLoop run_loop;
  ThreadPool::PostTaskAndReplyWithResult(FROM_HERE, {MayBlock()}, BindOnce([main_thread] {
                                           EXPECT_NE(PlatformThread::CurrentId(), main_thread);
                                           return 42;
                                         }),
                                         BindOnce([&](int result) {
                                           // Only the main thread writes and reads `answer`, so it
                                           // needs no lock.
                                           EXPECT_EQ(PlatformThread::CurrentId(), main_thread);
                                           answer = result;
                                           run_loop.Quit();
                                         }));
  // Replies run inside this loop. It ends when the reply calls `Quit`.
  run_loop.Run();
  EXPECT_EQ(answer, 42);
  // Removes the global pool, so that the next test starts without one.
  ThreadPoolInstance::Set(nullptr);
  EXPECT_EQ(ThreadPoolInstance::Get(), nullptr);
}

}  // namespace
}  // namespace base
