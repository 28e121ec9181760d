/*
 * Runs a real `ThreadPoolImpl` with real threads and checks the order of tasks in a sequence, the
 * lifetime of their closures, and which tasks shutdown runs, drops or refuses. The fixture makes a
 * pool that isn't started, so each test calls `Start` before it posts. Two tests put a new pool in
 * its place for each round or case. Closures made by `Fate::Bind` report to a `Fate`, whose final
 * counts are read when the pool is gone.
 */
#include "base/task/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/core/scoped_blocking_call.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool/pooled_sequenced_task_runner.h"
#include "base/task/thread_pool/thread_pool_impl.h"
#include "base/threading/sequence_checker.h"

namespace base {
namespace {

constexpr TaskTraits kMayWait = {MayBlock(), WithBaseSyncPrimitives()};
constexpr auto kContinue = TaskShutdownBehavior::kContinueOnShutdown;
constexpr auto kSkip = TaskShutdownBehavior::kSkipOnShutdown;
constexpr auto kBlock = TaskShutdownBehavior::kBlockShutdown;

// Counts how often it runs and whether it was destroyed.
struct Fate {
  std::atomic<int> runs = 0;
  std::atomic<int> destroyed = 0;

  struct Witness {
    explicit Witness(Fate& fate) : fate(fate) {}
    ~Witness() { ++fate.destroyed; }
    void Run() { ++fate.runs; }
    Fate& fate;
  };
  // The closure owns the witness, so `destroyed` goes up when the closure is destroyed, whether it
  // has run or not. The `Fate` must outlive the closure, unless the closure is leaked.
  OnceClosure Bind() { return BindOnce(&Witness::Run, std::make_unique<Witness>(*this)); }
};

class ThreadPoolTest : public testing::Test {
 protected:
  void Start(size_t foreground_threads) {
    pool().Start(ThreadPoolInstance::InitParams(foreground_threads));
  }
  ThreadPoolImpl& pool() { return *pool_; }

  template <typename Function>
  bool Post(const TaskTraits& traits, Function function, TimeDelta delay = TimeDelta()) {
    return pool().PostDelayedTask(FROM_HERE, traits, BindOnce(std::move(function)), delay);
  }

  // A task that runs until `released_` is signalled; returns once it runs.
  void Occupy(const TaskTraits& traits) {
    WaitableEvent running;
    Post(traits, [this, &running] {
      running.Signal();
      // Unlike a wait for an event this doesn't tell the pool that the thread is blocked.
      while (!released_) std::this_thread::yield();
    });
    running.Wait();
  }

  std::atomic<bool> released_ = false;
  std::unique_ptr<ThreadPoolImpl> pool_ = std::make_unique<ThreadPoolImpl>("test");
};

TEST_F(ThreadPoolTest, RunsTasksOfASequenceOneByOneInTheOrderOfEachPoster) {
  constexpr int kPosters = 4, kTasks = 5000;
  Start(4);
  const auto runner = pool().CreateSequencedTaskRunner({});
  const SequenceToken main_token = SequenceToken::GetForCurrentThread();

  // Only the sequence uses these: without it the sanitizer would complain.
  int running = 0, done = 0, next[kPosters] = {};
  std::set<int32_t> tokens;
  WaitableEvent all_done;
  std::vector<std::thread> posters;
  for (int poster = 0; poster < kPosters; ++poster)
    posters.emplace_back([&, poster] {
      for (int i = 0; i < kTasks; ++i)
        runner->PostTask(FROM_HERE, BindOnce([&, poster, i] {
                           EXPECT_EQ(++running, 1);
                           // Tasks of different posters may mix, so each poster has its own count:
                           // its tasks must find 0, 1, 2 and so on up to 4999.
                           EXPECT_EQ(next[poster]++, i);
                           EXPECT_TRUE(runner->RunsTasksInCurrentSequence());
                           EXPECT_EQ(SequencedTaskRunner::GetCurrentDefault(), runner);
                           tokens.insert(SequenceToken::GetForCurrentThread().ToInternalValue());
                           --running;
                           // `done` needs no lock, as tasks of a sequence don't overlap. The last
                           // of the 4 * 5000 = 20000 tasks wakes the test.
                           if (++done == kPosters * kTasks) all_done.Signal();
                         }));
    });
  for (std::thread& poster : posters) poster.join();
  all_done.Wait();
  EXPECT_EQ(tokens.size(), 1u);
  EXPECT_FALSE(tokens.contains(main_token.ToInternalValue()));
  EXPECT_FALSE(runner->RunsTasksInCurrentSequence());
}

// Tasks post further ones until the pool is destroyed in the middle of it.
TEST_F(ThreadPoolTest, RunsOrDestroysEachAcceptedTaskOnce) {
  constexpr int kPosters = 3;
  for (int round = 0; round < 20; ++round) {
    pool_ = std::make_unique<ThreadPoolImpl>("");
    Start(4);
    const auto runner = pool().CreateSequencedTaskRunner({});
    std::atomic<bool> stop = false;
    // A deque doesn't move its elements when it grows at the end, so the reference in each witness
    // stays valid.
    std::deque<Fate> accepted[kPosters];
    std::vector<std::thread> posters;
    for (std::deque<Fate>& fates : accepted)
      posters.emplace_back([&] {
        while (!stop) {
          fates.emplace_back();
          if (!runner->PostTask(FROM_HERE, fates.back().Bind())) {
            // A refused closure is leaked, not destroyed. Only for this reason can its `Fate` be
            // removed here: a witness destroyed later would write to freed memory.
            EXPECT_EQ(fates.back().destroyed, 0);
            fates.pop_back();
          }
        }
      });
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    // The posters go on until `stop` is set afterwards, so posts can arrive before, during and
    // after the destruction of the pool.
    pool_.reset();
    stop = true;
    for (std::thread& poster : posters) poster.join();
    for (const std::deque<Fate>& fates : accepted)
      for (const Fate& fate : fates) {
        ASSERT_EQ(fate.destroyed, 1);
        ASSERT_LE(fate.runs, 1);
      }
  }
}

enum When { kQueued, kRunning, kPostedDuring, kPostedAfter, kDelayed };

struct ShutdownCase {
  TaskShutdownBehavior behavior;
  When when;
  bool accepted;
  // How often it has run when shutdown is complete, and when the pool is gone.
  int runs;
  // Differs from `runs` only for a running `kContinue` task: shutdown returns without it (0), but
  // the destructor of the pool waits for it (1).
  int runs_in_the_end;
};

constexpr ShutdownCase kShutdownCases[] = {
    {kContinue, kQueued, true, 0, 0},        {kSkip, kQueued, true, 0, 0},
    {kBlock, kQueued, true, 1, 1},           {kContinue, kRunning, true, 0, 1},
    {kSkip, kRunning, true, 1, 1},           {kBlock, kRunning, true, 1, 1},
    {kContinue, kPostedDuring, false, 0, 0}, {kSkip, kPostedDuring, false, 0, 0},
    {kBlock, kPostedDuring, true, 1, 1},     {kContinue, kPostedAfter, false, 0, 0},
    {kSkip, kPostedAfter, false, 0, 0},      {kBlock, kPostedAfter, false, 0, 0},
    {kContinue, kDelayed, true, 0, 0},       {kSkip, kDelayed, true, 0, 0},
    {kBlock, kDelayed, true, 0, 0},
};

TEST_F(ThreadPoolTest, ShutsDownByTheBehaviourOfTasks) {
  // Refused tasks are kept for ever, and know theirs.
  static std::deque<Fate> fates;
  for (const auto& [behavior, when, accepted, runs, runs_in_the_end] : kShutdownCases) {
    SCOPED_TRACE(testing::Message() << "behaviour " << int(behavior) << ", when " << when);
    pool_ = std::make_unique<ThreadPoolImpl>("");
    Start(1);
    Fate& fate = fates.emplace_back();
    std::atomic<bool> release = false;
    // Spins, because the pool could start a surplus thread in place of one that it knows to be
    // blocked, and that thread would run the queued task too early.
    const auto wait_for_release = [&release] {
      while (!release) std::this_thread::yield();
    };
    bool was_accepted = false;
    const auto post = [&, behavior = behavior](TimeDelta delay = TimeDelta()) {
      was_accepted = pool().PostDelayedTask(FROM_HERE, {behavior}, fate.Bind(), delay);
    };

    WaitableEvent busy;
    if (when == kQueued || when == kPostedDuring) {
      // `Shutdown` waits for this `kBlock` task, so the write to `was_accepted` in `post` is
      // finished before the test thread reads the variable.
      Post({kBlock}, [&, when = when] {
        busy.Signal();
        wait_for_release();
        if (when == kQueued) return;
        while (Post({kContinue}, [] {})) std::this_thread::yield();
        // The loop above ends when a `kContinue` task is refused, which shows that shutdown has
        // begun.
        post();
      });
      busy.Wait();
    }
    if (when == kQueued) post();
    if (when == kDelayed) post(Hours(1));
    if (when == kRunning) {
      was_accepted = Post({behavior}, [&] {
        busy.Signal();
        wait_for_release();
        ++fate.runs;
      });
      busy.Wait();
    }

    // A running `kContinue` task must still be spinning when `runs` is checked, so its release
    // comes later. Where another task spins, `Shutdown` waits for it and would hang without the
    // releaser thread.
    const bool shutdown_waits = !(when == kRunning && behavior == kContinue);
    std::thread releaser([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      if (shutdown_waits) release = true;
    });
    pool().Shutdown();
    if (when == kPostedAfter) post();
    EXPECT_EQ(was_accepted, accepted);
    EXPECT_EQ(fate.runs, runs);
    // If the `kContinue` task were still spinning, the destructor of the pool would wait for ever.
    release = true;
    releaser.join();
    pool_.reset();
    EXPECT_EQ(fate.runs, runs_in_the_end);
    EXPECT_EQ(fate.destroyed, when == kRunning ? 0 : int{accepted});
  }
}

}  // namespace
}  // namespace base
