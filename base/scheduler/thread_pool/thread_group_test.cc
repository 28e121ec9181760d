#include <dlfcn.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <utility>

#include "base/core/scoped_blocking_call.h"
#include "base/functional/bind.h"
#include "base/scheduler/thread_pool/task_router.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/scheduler/thread_pool/worker_thread.h"
#include "base/synchronization/waitable_event.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace {

// The number of threads that `pthread_create` will still start. When this is 0, `pthread_create`
// fails.
std::atomic<int> g_available_threads = 1000;
std::atomic<int> g_refusals = 0;
// If set, the next `pthread_create` that fails calls this function, and resets this pointer.
std::atomic<const std::function<void()>*> g_on_refusal = nullptr;

}  // namespace

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                              void* (*function)(void*), void* argument) {
  static const auto real =
      reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  if (g_available_threads == 0) {
    ++g_refusals;
    if (const auto* on_refusal = g_on_refusal.exchange(nullptr)) (*on_refusal)();
    return EAGAIN;
  }
  --g_available_threads;
  return real(thread, attributes, function, argument);
}

namespace base {
namespace {

using testing::Eventually;

constexpr int kServiceThread = 1, kForegroundThread = 1;

class ThreadGroupTest : public testing::Test {
 protected:
  ~ThreadGroupTest() override { g_available_threads = 1000; }

  void Start(size_t foreground_threads, TimeDelta reclaim_time = Seconds(30)) {
    ThreadPoolInstance::InitParams params(foreground_threads);
    params.suggested_reclaim_time = reclaim_time;
    pool_.Start(params);
  }

  template <typename Function>
  void Post(Function function, const TaskTraits& traits = {}) {
    pool_.PostDelayedTask(FROM_HERE, traits, BindOnce(std::move(function)), TimeDelta());
  }

  // Checks that exactly `expected` tasks with these traits run at once.
  void ExpectConcurrency(int expected, const TaskTraits& traits = {}) {
    std::atomic<int> running = 0, most = 0;
    const auto task = [&] {
      const int now = ++running;
      for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) {
      }
      // Gives the other threads time to start.
      const TimeTicks deadline = TimeTicks::Now() + Seconds(5);
      while (most < expected && TimeTicks::Now() < deadline) PlatformThread::YieldCurrentThread();
      PlatformThread::Sleep(Milliseconds(10));
      --running;
    };
    for (int i = 0; i < 3 * expected; ++i) Post(task, traits);
    pool_.FlushForTesting();
    EXPECT_EQ(most, expected);
  }

  ThreadPoolImpl pool_{"test"};
};

TEST_F(ThreadGroupTest, RunsAsManyTasksAtOnceAsAllowed) {
  Start(4);
  ExpectConcurrency(4);
  ExpectConcurrency(2, {TaskPriority::kBestEffort});
  ExpectConcurrency(2, {TaskPriority::kBestEffort, ThreadPolicy::kMustUseForeground});
}

TEST_F(ThreadGroupTest, RunsFewerTasksAtOnceWhileRestricted) {
  Start(4);
  pool_.BeginRestrictedTasks();
  ExpectConcurrency(2);
  ExpectConcurrency(1, {TaskPriority::kBestEffort});
  pool_.EndRestrictedTasks();
  ExpectConcurrency(4);
}

// Three tasks are posted. Each of them blocks until all three have started, although normally only
// one task may run at a time.
TEST_F(ThreadGroupTest, RunsOtherTasksWhileSomeAreBlocked) {
  Start(1);
  const struct {
    const char* what;
    BlockingType outer;
    BlockingType inner;
    TimeDelta least, most;
  } kCases[] = {
      {"will block", BlockingType::kWillBlock, BlockingType::kMayBlock, TimeDelta(), Seconds(2)},
      {"turns out to", BlockingType::kMayBlock, BlockingType::kWillBlock, TimeDelta(), Seconds(2)},
      {"may block", BlockingType::kMayBlock, BlockingType::kMayBlock, Seconds(1), Seconds(10)},
  };
  for (const auto& [what, outer, inner, least, most] : kCases) {
    SCOPED_TRACE(what);
    const TimeTicks start = TimeTicks::Now();
    std::atomic<int> arrived = 0;
    for (int i = 0; i < 3; ++i)
      Post([&, outer = outer, inner = inner] {
        ++arrived;
        const ScopedBlockingCall outer_scope(FROM_HERE, outer);
        const ScopedBlockingCall inner_scope(FROM_HERE, inner);
        EXPECT_TRUE(Eventually([&] { return arrived == 3; }));
      });
    pool_.FlushForTesting();
    EXPECT_GE(TimeTicks::Now() - start, least);
    EXPECT_LT(TimeTicks::Now() - start, most);
    ExpectConcurrency(1);
  }
}

// The first task blocks until the second one has run, although normally only one task may run at a
// time.
TEST_F(ThreadGroupTest, HeedsItsOwnThresholdForBlockedTasks) {
  const SingleThreadTaskExecutor service;
  const auto router = MakeRefCounted<TaskRouter>("");
  ThreadGroup& group = router->GroupFor(ThreadType::kDefault, ThreadPolicy::kMustUseForeground);
  group.Start({.max_tasks = 1,
               .service_runner = service.task_runner(),
               .may_block_threshold = TimeDelta()});
  WaitableEvent blocked, second_ran;
  const auto post = [&](auto task) {
    router->PostTask(PooledTask(MakePendingTask(FROM_HERE, BindOnce(task), TimeDelta()), {}));
  };
  post([&] {
    const ScopedBlockingCall may_block(FROM_HERE, BlockingType::kMayBlock);
    blocked.Signal();
    second_ran.Wait();
  });
  post([&] { second_ran.Signal(); });
  blocked.Wait();
  group.AdjustMaxTasks();
  EXPECT_TRUE(second_ran.TimedWait(Seconds(10)));
  second_ran.Signal();
  router->Close();
}

// When tasks are blocked, surplus threads run other tasks in their place. Later, these threads must
// not increase the number of tasks that run at once.
TEST_F(ThreadGroupTest, IsBackToItsLimitOnceNoTaskIsBlocked) {
  Start(1);
  std::atomic<int> arrived = 0;
  for (int i = 0; i < 3; ++i)
    Post([&] {
      const ScopedBlockingCall will_block(FROM_HERE, BlockingType::kWillBlock);
      ++arrived;
      EXPECT_TRUE(Eventually([&] { return arrived == 3; }));
    });
  ExpectConcurrency(1);
}

// Two tasks occupy both threads: one for which shutdown doesn't wait, and one that is blocked.
// Shutdown has to run two more tasks, so the group has to start two more threads. It must do so by
// itself, because the service thread, which usually decides this, has ended.
TEST_F(ThreadGroupTest, FinishesWhatBlocksShutdownWhileOtherTasksOccupyTheThreads) {
  Start(2);
  WaitableEvent abandoned_runs, blocked_runs;
  std::atomic<bool> shut_down = false, abandoned_ended = false;
  std::atomic<int> last_tasks = 0;
  const auto wait_for_last_tasks = [&] {
    EXPECT_TRUE(Eventually([&] { return last_tasks == 2; }));
  };
  Post(
      [&] {
        abandoned_runs.Signal();
        EXPECT_TRUE(Eventually([&] { return shut_down.load(); }));
        abandoned_ended = true;
      },
      {TaskShutdownBehavior::kContinueOnShutdown});
  Post([&] {
    const ScopedBlockingCall may_block(FROM_HERE, BlockingType::kMayBlock);
    blocked_runs.Signal();
    wait_for_last_tasks();
  });
  abandoned_runs.Wait();
  blocked_runs.Wait();
  for (int i = 0; i < 2; ++i)
    Post(
        [&] {
          ++last_tasks;
          wait_for_last_tasks();
        },
        {TaskShutdownBehavior::kBlockShutdown});
  pool_.Shutdown();
  EXPECT_EQ(last_tasks, 2);
  shut_down = true;
  EXPECT_TRUE(Eventually([&] { return abandoned_ended.load(); }));
}

size_t CountThreads() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

TEST_F(ThreadGroupTest, EndsSurplusThreadsWithoutWork) {
  Start(2, Milliseconds(50));
  ExpectConcurrency(2);
  const size_t threads = CountThreads();
  std::atomic<int> arrived = 0;
  std::atomic<bool> counted = false;
  for (int i = 0; i < 10; ++i)
    Post([&] {
      const ScopedBlockingCall will_block(FROM_HERE, BlockingType::kWillBlock);
      ++arrived;
      EXPECT_TRUE(Eventually([&] { return counted.load(); }));
    });
  EXPECT_TRUE(Eventually([&] { return arrived == 10; }));
  EXPECT_GE(CountThreads(), threads + 8);
  counted = true;
  pool_.FlushForTesting();
  // The threads that were added for blocked tasks must end after some time. One of them may stay:
  // the pool always keeps one idle thread, which gets the next task.
  EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads + 1; }));
}

// Returns how often the threads of the pool have fallen asleep so far.
int CountWakeUps() {
  int wake_ups = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream status(thread.path() / "status");
    const std::string text(std::istreambuf_iterator<char>(status), {});
    const std::string key = "\nvoluntary_ctxt_switches:";
    if (text.starts_with("Name:\tThreadPool"))
      wake_ups += std::stoi(text.substr(text.find(key) + key.size()));
  }
  return wake_ups;
}

TEST_F(ThreadGroupTest, SleepsWhileThereIsNothingToDo) {
  Start(4);
  ExpectConcurrency(4);
  EXPECT_GT(CountWakeUps(), 0);
  const auto wakes_up = [] {
    const int before = CountWakeUps();
    PlatformThread::Sleep(Milliseconds(300));
    return CountWakeUps() > before;
  };
  // On a busy machine, it takes a while until all threads have fallen asleep.
  int tries = 0;
  while (wakes_up()) ASSERT_LT(++tries, 20);
}

TEST_F(ThreadGroupTest, MakesDoWithTheThreadsThatItCanHave) {
  // At first, only the service thread of the pool can be started.
  g_available_threads = kServiceThread;
  Start(4);
  g_available_threads = 2;
  ExpectConcurrency(2);
  g_available_threads = 1000;
  ExpectConcurrency(4);
}

// The group fails to start a second thread. In the meantime, the first thread has become idle and a
// new task has arrived. So the group has to wake the first thread.
TEST_F(ThreadGroupTest, WakesAFreeThreadInPlaceOfOneThatCanNotBeHad) {
  // This executor never runs its tasks. So the group's delayed call of `AdjustMaxTasks` never
  // happens. That call would wake the thread, too, and so hide the fault that this test looks for.
  const SingleThreadTaskExecutor service;
  const auto router = MakeRefCounted<TaskRouter>("");
  ThreadGroup& group = router->GroupFor(ThreadType::kDefault, ThreadPolicy::kMustUseForeground);
  const auto post = [&](OnceClosure task) {
    router->PostTask(PooledTask(MakePendingTask(FROM_HERE, std::move(task), TimeDelta()), {}));
  };
  WaitableEvent ran;
  const std::function<void()> on_refusal = [&] {
    EXPECT_TRUE(Eventually([&] { return group.IsIdleForTesting(); }));
    post(BindOnce([&] { ran.Signal(); }));
  };
  g_on_refusal = &on_refusal;
  g_available_threads = 1;
  // Because two tasks are waiting, `Start` tries to start both threads at once.
  for (int i = 0; i < 2; ++i) post(BindOnce([] {}));
  group.Start({.max_tasks = 2, .service_runner = service.task_runner()});
  EXPECT_FALSE(g_on_refusal.exchange(nullptr));
  EXPECT_TRUE(ran.TimedWait(Seconds(30)));
  router->Close();
}

TEST_F(ThreadGroupTest, DoesNotAskForAThreadWithEveryTask) {
  g_available_threads = kServiceThread + kForegroundThread;
  Start(4);
  g_refusals = 0;
  for (int i = 0; i < 1000; ++i) Post([] {});
  pool_.FlushForTesting();
  EXPECT_LT(g_refusals, 100);
}

TEST_F(ThreadGroupTest, TriesAgainToStartThreadsDuringShutdown) {
  g_available_threads = kServiceThread + kForegroundThread;
  Start(2);
  std::atomic<bool> second_ran = false;
  const auto first = [&] {
    EXPECT_TRUE(Eventually([] { return g_refusals > 0; }));
    PlatformThread::Sleep(Milliseconds(100));
    g_available_threads = 1000;
    EXPECT_TRUE(Eventually([&] { return second_ran.load(); }));
  };
  g_refusals = 0;
  Post(first, {TaskShutdownBehavior::kBlockShutdown});
  Post([&] { second_ran = true; }, {TaskShutdownBehavior::kBlockShutdown});
  pool_.Shutdown();
  EXPECT_TRUE(second_ran);
}

TEST_F(ThreadGroupTest, StartsThreadsWithoutDescriptors) {
  Start(4);
  // The service thread needs file descriptors itself, and has opened all of them by the time it
  // runs a delayed task. So wait for a delayed task before forbidding new descriptors.
  WaitableEvent due;
  pool_.PostDelayedTask(FROM_HERE, {}, BindOnce([&] { due.Signal(); }), Milliseconds(1));
  due.Wait();
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  const rlimit none = {0, limit.rlim_max};
#ifdef TARVEL_SANITIZE
  GTEST_SKIP() << "the sanitizers need descriptors themselves";
#endif
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  ExpectConcurrency(4);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
}

TEST_F(ThreadGroupTest, ARefusedTaskIsNotSaidToWait) {
  Start(2);
  const auto sequence = pool_.CreateSequencedTaskRunner({});
  pool_.Shutdown();
  EXPECT_FALSE(sequence->PostCancelableDelayedTask(FROM_HERE, BindOnce([] {}), Days(1)).IsValid());
}

TEST_F(ThreadGroupTest, FlushesPastFencesButOnlyWhatIsWaitedFor) {
  Start(2);
  pool_.BeginBestEffortFence();
  bool ran = false;
  Post([&] { ran = true; }, {TaskPriority::kBestEffort});
  pool_.FlushForTesting();
  EXPECT_TRUE(ran);
  Post([] { ADD_FAILURE() << "The fence is gone"; }, {TaskPriority::kBestEffort});

  static std::atomic<bool> runs, may_end;
  runs = may_end = false;
  const auto run_on = [] {
    runs = true;
    EXPECT_TRUE(Eventually([] { return may_end.load(); }));
  };
  Post(run_on, {TaskShutdownBehavior::kContinueOnShutdown});
  EXPECT_TRUE(Eventually([] { return runs.load(); }));
  pool_.Shutdown();
  pool_.FlushForTesting();
  may_end = true;
}

TEST_CHILD(PostWithoutBackgroundThreads) {
  ThreadPoolImpl pool("");
  g_available_threads = kServiceThread + kForegroundThread;
  pool.Start(ThreadPoolInstance::InitParams(4));
  pool.PostDelayedTask(FROM_HERE, {TaskPriority::kBestEffort}, BindOnce([] {}), TimeDelta());
  return 0;
}

TEST(ThreadGroupDeathTest, EndsTheProcessWhenNobodyCanRunItsTasks) {
  EXPECT_LT(testing::Child("PostWithoutBackgroundThreads").Wait(), 0);
}

TEST(WorkerThreadTest, PurgesLateWhileTheProcessIsYoungAndOnWholeSeconds) {
  const TimeTicks first = TimeTicks() + Seconds(1000.25);
  const struct {
    TimeDelta since_first_sleep, before_purge;
  } kCases[] = {{TimeDelta(), Seconds(60.75)},
                {Seconds(0.75), Seconds(60)},
                {Seconds(60), Seconds(60.75)},
                {Seconds(61), Seconds(1.75)},
                {Seconds(61.75), Seconds(1)}};
  for (const auto& [since_first_sleep, before_purge] : kCases)
    EXPECT_EQ(SleepBeforePurge(first + since_first_sleep, first), before_purge);
}

}  // namespace
}  // namespace base
