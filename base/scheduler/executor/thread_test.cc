/*
 * Drives real threads through starting, posting, cancelling, sleeping, stopping and restarting,
 * and checks what a caller can see from outside. Two tests hand each task a ticket from a shared
 * counter, which tells after the stop how many tasks ran and whether one was left over. Plain
 * locals that a task changes are read only after a stop, a join, a destructor or a signalled
 * event, because nothing else orders the two threads. Several tests repeat their body for each
 * pump type with a fresh thread. Others turn to the executor: its lock metrics, its role as main
 * thread and its use in a delegate.
 */
#include "base/scheduler/executor/thread.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <array>
#include <atomic>
#include <memory>
#include <random>
#include <thread>
#include <utility>
#include <vector>

#include "base/functional/bind.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/lock_metrics_recorder.h"
#include "base/metrics/statistics_recorder.h"
#include "base/scheduler/executor/current_thread.h"
#include "testing/eventually.h"

namespace base {
namespace {

// The order matters: the wake-up test gives the first two entries to its two threads, so there a
// default pump plays against a UI pump.
constexpr MessagePumpType kPumpTypes[] = {MessagePumpType::kDefault, MessagePumpType::kUI,
                                          MessagePumpType::kIO};

// Counts the tasks that exist, and the tasks that have run.
class TaskCounter {
 public:
  // Each task gets a ticket as an argument. The ticket is destroyed together with the task, whether
  // the task has run or not.
  class Ticket {
   public:
    explicit Ticket(TaskCounter* counter) : counter_(counter) { ++counter_->existing_; }
    ~Ticket() { --counter_->existing_; }
    // A copy would be destroyed as well and lower `existing_` twice for one increment.
    Ticket(const Ticket&) = delete;
    Ticket& operator=(const Ticket&) = delete;
    void Use() {
      // std::exchange returns the old value, so the first run passes and sets the flag, and a
      // second run of the same task fails.
      EXPECT_FALSE(std::exchange(used_, true));
      ++counter_->ran_;
    }

   private:
    TaskCounter* const counter_;
    bool used_ = false;
  };

  std::unique_ptr<Ticket> NewTicket() { return std::make_unique<Ticket>(this); }
  int existing() const { return existing_; }
  int ran() const { return ran_; }

 private:
  // Atomic, because tickets are made on the posting threads and may be destroyed on another one.
  std::atomic<int> existing_ = 0;
  std::atomic<int> ran_ = 0;
};

TEST(ThreadTest, RunsTheTasksOfEachPosterInOrder) {
  constexpr int kPosters = 4;
  constexpr int kBeforeStop = 20000;
  for (const MessagePumpType type : kPumpTypes) {
    TaskCounter counter;
    Thread thread("Test");
    ASSERT_TRUE(thread.StartWithOptions({.message_pump_type = type}));
    // Only tasks touch these, and they all run on the tested thread, so plain ints will do. The
    // zeros make number 1 the right first task of each poster.
    std::array<int, kPosters> last_ran = {};
    std::atomic<int> accepted = 0;
    std::atomic<int> busy_posters = kPosters;
    std::vector<std::thread> posters;
    for (int poster = 0; poster < kPosters; ++poster) {
      // `poster` is copied, because the loop variable changes while the new thread runs.
      posters.emplace_back([&, poster] {
        const auto run = [&last_ran, poster](int number,
                                             std::unique_ptr<TaskCounter::Ticket> ticket) {
          EXPECT_EQ(last_ran[poster] + 1, number);
          last_ran[poster] = number;
          ticket->Use();
        };
        // Post tasks until the thread refuses one. So some tasks are posted while the thread is
        // stopping.
        for (int number = 1;
             thread.task_runner()->PostTask(FROM_HERE, BindOnce(run, number, counter.NewTicket()));
             ++number) {
          // The task may already have run by now, so `accepted` can lag behind `ran()` until the
          // posters are joined.
          ++accepted;
          // Equality makes each poster count itself off just once, after its 20000th accepted
          // task.
          if (number == kBeforeStop) --busy_posters;
          // Without this pause, the thread would never be idle, and so it would never stop.
          if (number > kBeforeStop) std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
      });
    }
    // Waiting for all posters before the stop gives the lower limit below: 4 * 20000 = 80000
    // tasks.
    EXPECT_TRUE(testing::Eventually([&] { return busy_posters == 0; }));
    // The posters go on posting during this call, and each leaves its loop at its first refusal.
    // If a stopped thread still accepted tasks, the joins would never return.
    thread.Stop();
    for (std::thread& poster : posters) poster.join();
    // Zero covers the tasks that ran, any dropped by the stop, and the refused last task of each
    // poster.
    EXPECT_EQ(counter.existing(), 0);
    EXPECT_GE(counter.ran(), kPosters * kBeforeStop);
    EXPECT_LE(counter.ran(), accepted);
  }
}

// One task goes back and forth between two threads. Each thread falls asleep just when the other
// one posts the next task to it. If a single wake-up were lost, both would sleep for ever.
TEST(ThreadTest, NeverMissesAWakeUp) {
  constexpr int kRounds = 50000;
  // On a busy machine, a round may take a millisecond. So the test ends after five seconds, even if
  // it hasn't done all rounds.
  const TimeTicks end = TimeTicks::Now() + Seconds(5);
  struct Player {
    Thread thread{"Player"};
    std::minstd_rand random;
    // Waits for a random time, at most about as long as it takes to post a task.
    void Hesitate() {
      // The counter is atomic so that, in practice, the compiler keeps the empty loop. It takes 0
      // to 127 steps.
      for (std::atomic<int> steps = random() % 128; steps > 0; --steps) {
      }
    }
  };
  std::array<Player, 2> players;
  std::atomic<int> started_rounds = 0;
  WaitableEvent done;
  // The callback posts itself through the reference capture. This works because it first runs when
  // `play` is complete, and because both threads are stopped before `play` goes away.
  const RepeatingCallback<void(int)> play = BindRepeating([&](int round) {
    started_rounds = round;
    if (round == kRounds || TimeTicks::Now() > end) {
      done.Signal();
      return;
    }
    // Round 0 runs on player 0 and posts round 1 to player 1, which posts round 2 back to player
    // 0.
    Player& self = players[round % 2];
    Player& other = players[(round + 1) % 2];
    self.Hesitate();
    other.thread.task_runner()->PostTask(FROM_HERE, BindOnce(play, round + 1));
    // Spins until the other player has begun the next round, so that this thread falls asleep at
    // about the moment when its next task arrives. The limit of 1 ms lets this round end even if
    // the other player is slow to wake.
    const TimeTicks give_up = TimeTicks::Now() + Milliseconds(1);
    while (started_rounds == round && TimeTicks::Now() < give_up) {
    }
    self.Hesitate();
  });
  for (int i = 0; i < 2; ++i)
    ASSERT_TRUE(players[i].thread.StartWithOptions({.message_pump_type = kPumpTypes[i]}));
  players[0].thread.task_runner()->PostTask(FROM_HERE, BindOnce(play, 0));

  // Each timeout must have seen progress since the one before. No round is -1, so the first
  // timeout always passes; if both threads sleep, the second one fails, after about 20 seconds.
  for (int before = -1; !done.TimedWait(Seconds(10)); before = started_rounds)
    ASSERT_NE(started_rounds, before) << "Both threads sleep";
  for (Player& player : players) player.thread.Stop();
}

TEST(ThreadTest, RunsDelayedTasksInTimeUnlessTheyAreCancelled) {
  constexpr int kTasks = 2000;
  constexpr int kLongestDelay = 100;
  for (const MessagePumpType type : kPumpTypes) {
    TaskCounter counter;
    Thread thread("Test");
    ASSERT_TRUE(thread.StartWithOptions({.message_pump_type = type}));
    std::vector<DelayedTaskHandle> handles(kTasks);
    int cancelled = 0;
    // Runs as a single task on the tested thread, so none of the delayed tasks can start before
    // the loop ends. A task that is cancelled here has therefore not run, which makes the sum at
    // the end exact.
    const auto post_and_cancel = [&] {
      std::minstd_rand random;
      for (DelayedTaskHandle& handle : handles) {
        const TimeDelta delay = Milliseconds(random() % kLongestDelay);
        const auto run = [](TimeTicks due, std::unique_ptr<TaskCounter::Ticket> ticket) {
          EXPECT_GE(TimeTicks::Now(), due);
          ticket->Use();
        };
        // The due time is computed before the call, so it is never later than the posting time
        // plus the delay. A task may run late, but not early.
        handle = thread.task_runner()->PostCancelableDelayedTask(
            FROM_HERE, BindOnce(run, TimeTicks::Now() + delay, counter.NewTicket()), delay);
        // The victim may be the task just posted, one cancelled before, or a slot that is still
        // unfilled. Only a valid handle counts, and it must be asked before the cancelling.
        DelayedTaskHandle& victim = handles[random() % kTasks];
        cancelled += victim.IsValid();
        victim.CancelTask();
      }
    };
    thread.task_runner()->PostTask(FROM_HERE, BindOnce(post_and_cancel));
    WaitableEvent done;
    // Runs on the tested thread, so the handles are destroyed where they were filled, before that
    // thread ends.
    const auto finish = [&] {
      // This task was due last. So by now, all other tasks have run or were cancelled.
      handles.clear();
      done.Signal();
    };
    // Posts the last task. Its delay begins only when all other tasks are posted, so it is due
    // after them, however long the posting takes.
    const auto finish_later = [&] {
      // The random delays end at 99 ms, so 200 ms leave a margin of about 100 ms.
      SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(FROM_HERE, BindOnce(finish),
                                                                Milliseconds(kLongestDelay + 100));
    };
    thread.task_runner()->PostTask(FROM_HERE, BindOnce(finish_later));
    done.Wait();
    thread.Stop();
    // A slot can be hit only once it is filled, so about 37% of the tasks, some 735 of 2000,
    // should be cancelled. More than 500 shows that cancelling was really put to the test.
    EXPECT_GT(cancelled, kTasks / 4);
    EXPECT_EQ(counter.ran(), kTasks - cancelled);
    EXPECT_EQ(counter.existing(), 0);
  }
}

TEST(ThreadTest, SleepsWhileThereIsNothingToDo) {
  for (const MessagePumpType type : kPumpTypes) {
    Thread thread("Test");
    ASSERT_TRUE(thread.StartWithOptions({.message_pump_type = type}));
    // RUSAGE_THREAD covers only the calling thread, so the reading has to happen in a task.
    // `ru_nvcsw` counts voluntary context switches, which occur when a thread blocks.
    const auto count_sleeps = [&thread] {
      long sleeps = 0;
      WaitableEvent done;
      const auto count = [&] {
        rusage usage;
        getrusage(RUSAGE_THREAD, &usage);
        sleeps = usage.ru_nvcsw;
        done.Signal();
      };
      thread.task_runner()->PostTask(FROM_HERE, BindOnce(count));
      done.Wait();
      return sleeps;
    };
    // A task in the far future gives the pump a time to wait for, so the test covers a sleep with
    // a time limit too.
    thread.task_runner()->PostDelayedTask(FROM_HERE, BindOnce([] {}), Seconds(100));
    const long before = count_sleeps();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    // One sleep lies between the two readings, and one more is tolerated. A thread that polled
    // every 10 ms would show about 30.
    EXPECT_LE(count_sleeps() - before, 2);
  }
}

TEST(ThreadTest, CanBeStoppedByItselfAndStartedAgain) {
  Thread thread("Test");
  // Before the first start, the question and both kinds of stop must return without a thread to
  // talk to.
  EXPECT_FALSE(thread.WaitUntilThreadStarted());
  thread.StopSoon();
  thread.Stop();
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(thread.Start());
    EXPECT_TRUE(thread.WaitUntilThreadStarted());
    bool ran = false;
    // Runs on the thread that it stops. The task posted after StopSoon() must still be accepted
    // and run.
    const auto stop_and_go_on = [&] {
      thread.StopSoon();
      thread.task_runner()->PostTask(FROM_HERE, BindOnce([&] { ran = true; }));
    };
    thread.task_runner()->PostTask(FROM_HERE, BindOnce(stop_and_go_on));
    thread.Stop();
    EXPECT_TRUE(ran);
    EXPECT_FALSE(thread.task_runner()->PostTask(FROM_HERE, BindOnce([] {})));
    // A repeated stop must return too, and must leave the object fit for the next start.
    thread.Stop();
  }
}

TEST(ThreadTest, AnybodyMayAskForItWhileItStarts) {
  Thread thread("Test");
  PlatformThreadId id = 0;
  // This may begin before Start(), when the answer is still false, so it asks again until the
  // thread is there.
  std::thread asker([&] {
    while (!thread.WaitUntilThreadStarted()) std::this_thread::yield();
    id = thread.GetThreadId();
  });
  ASSERT_TRUE(thread.Start());
  asker.join();
  EXPECT_EQ(id, thread.GetThreadId());
}

TEST(ThreadTest, SurvivesThatItCannotStart) {
  Thread thread("Test");
  // 1 << 60 bytes is an exbibyte, more than a process can map on common 64-bit systems, so the
  // thread can't be created. `size_t{1}` is needed because an int can't be shifted that far.
  ASSERT_FALSE(thread.StartWithOptions({.stack_size = size_t{1} << 60}));
  EXPECT_FALSE(thread.WaitUntilThreadStarted());
  EXPECT_FALSE(thread.task_runner()->PostTask(FROM_HERE, BindOnce([] {})));
  thread.Stop();
  // The failure must not stick: a start with default options works afterwards.
  EXPECT_TRUE(thread.Start());
}

TEST(ThreadTest, CallsItsHooksOnTheThreadAroundItsTasks) {
  struct HookedThread : Thread {
    HookedThread() : Thread("hooked") {}
    // Has to happen in this destructor. When the one of Thread runs, the overrides and `log` are
    // already gone.
    ~HookedThread() override { StopAndWait(); }
    void Init() override { Note("init "); }
    void Run(RunLoop* loop) override {
      Note("run ");
      Thread::Run(loop);
    }
    void CleanUp() override { Note("clean-up"); }
    void Note(const char* step) {
      EXPECT_TRUE(CurrentIOThread::IsSet());
      EXPECT_FALSE(CurrentUIThread::IsSet());
      // Each step overwrites `id`, so the comparison at the end checks the last one, the clean-up.
      id = PlatformThread::CurrentId();
      log += step;
    }
    PlatformThreadId id = 0;
    std::string log;
  } thread;
  EXPECT_EQ(thread.GetThreadId(), 0u);
  ASSERT_TRUE(thread.StartWithOptions({.message_pump_type = MessagePumpType::kIO}));
  const PlatformThreadId id = thread.GetThreadId();
  thread.task_runner()->PostTask(FROM_HERE, BindOnce([&] { thread.Note("task "); }));
  thread.Stop();
  EXPECT_EQ(thread.log, "init run task clean-up");
  EXPECT_EQ(thread.id, id);
}

TEST(ThreadTest, OneThatIsNotJoinableIsWaitedForOnlyByTheDestructor) {
  WaitableEvent stopped;
  int priorities = 0;
  {
    Thread thread("detached");
    ASSERT_TRUE(thread.StartWithOptions(
        {.joinable = false, .sequence_manager_settings = {{.priority_count = 3}}}));
    thread.task_runner()->PostTask(FROM_HERE, BindOnce([&] {
                                     stopped.Wait();
                                     // The 3 shows that the settings reached the executor of the
                                     // new thread.
                                     priorities = CurrentThread::Get()->settings().priority_count;
                                   }));
    // Must return while the task still waits. If it waited for the thread, the signal in the next
    // line would never come.
    thread.Stop();
    stopped.Signal();
  }
  EXPECT_EQ(priorities, 3);
}

TEST(ThreadTest, ADerivedOneThatIsNotJoinableEndsWhileItIsWhole) {
  struct DerivedThread : Thread {
    explicit DerivedThread(bool& cleaned_up) : Thread("derived"), cleaned_up(cleaned_up) {}
    ~DerivedThread() override {
      StopAndWait();
      EXPECT_TRUE(cleaned_up);
    }
    void CleanUp() override {
      // The pause makes it likely that a destructor or restart that doesn't wait finds the flag
      // still false.
      PlatformThread::Sleep(Milliseconds(20));
      cleaned_up = true;
    }
    bool& cleaned_up;
  };
  bool cleaned_up = false;
  DerivedThread thread(cleaned_up);
  ASSERT_TRUE(thread.StartWithOptions({.joinable = false}));
  thread.Stop();
  // The stop above need not wait for the thread, so this start has to wait for the first clean-up.
  ASSERT_TRUE(thread.StartWithOptions({.joinable = false}));
  // Resets the flag, so that the destructor checks the second clean-up and not the first.
  EXPECT_TRUE(std::exchange(cleaned_up, false));
}

TEST(LockMetricsTest, AnExecutorThatIsToldSoRecordsTheWaitsOfItsThreadWhenIdle) {
  const StatisticsRecorder::ScopedForTesting histograms;
  // The recorder and the name belong to a thread, so the test uses a new one. The temporary
  // jthread joins at the end of this statement, while `histograms` still exists.
  std::jthread([] {
    PlatformThread::SetName("Measured");
    { const SingleThreadTaskExecutor plain; }
    EXPECT_FALSE(LockMetricsRecorder::ForCurrentThread());
    SingleThreadTaskExecutor executor(
        SingleThreadTaskExecutor::Unbound{{.records_lock_metrics = true}});
    executor.BindToCurrentThread(MessagePump::Create(MessagePumpType::kDefault));
    LockMetricsRecorder* const recorder = LockMetricsRecorder::ForCurrentThread();
    ASSERT_TRUE(recorder);
    recorder->RecordLockAcquisitionTime(Milliseconds(1), LockMetricsRecorder::LockType::kBaseLock);
    RunLoop loop;
    loop.QuitWhenIdle();
    loop.Run();
    const HistogramBase* const waits = StatisticsRecorder::FindHistogram(
        HashMetricName("Scheduling.ContendedLockAcquisitionTime.BaseLock.Measured"));
    ASSERT_TRUE(waits);
    // The recorded 1 ms appears as 1000 microseconds. Real waits may fall into the same bucket,
    // hence "at least".
    EXPECT_GE(waits->SnapshotSamples()->GetCount(1000), 1);
  });
}

TEST(MainThreadTest, AProcessHasAtMostOne) {
  {
    const SingleThreadTaskExecutor executor(MessagePumpType::kDefault, /*is_main_thread=*/true);
    EXPECT_EQ(SingleThreadTaskRunner::GetMainThreadDefault(), executor.task_runner());
    // The death happens in a child process, so this one goes on with its first handle intact.
    EXPECT_DEATH(SingleThreadTaskRunner::MainThreadDefaultHandle{executor.task_runner()}, "");
  }
  // The block has ended the main executor, and an ordinary one must not take over its role.
  const SingleThreadTaskExecutor executor;
  EXPECT_FALSE(SingleThreadTaskRunner::GetMainThreadDefault());
}

TEST(ThreadTest, RunsOnceWithTheDelegateItWasGiven) {
  class Delegate : public ThreadDelegate {
   public:
    explicit Delegate(std::vector<PlatformThreadId>* calls) : calls_(calls) {}
    ~Delegate() override { calls_->push_back(PlatformThread::CurrentId()); }
    scoped_refptr<SingleThreadTaskRunner> GetDefaultTaskRunner() override {
      return executor_.task_runner();
    }
    void BindToCurrentThread() override {
      executor_.BindToCurrentThread(MessagePump::Create(MessagePumpType::kDefault));
      calls_->push_back(PlatformThread::CurrentId());
    }

   private:
    std::vector<PlatformThreadId>* const calls_;
    // Made on the test's thread but bound on the new one, so it can take tasks before that thread
    // exists.
    SingleThreadTaskExecutor executor_{SingleThreadTaskExecutor::Unbound{}};
  };
  std::vector<PlatformThreadId> calls;
  auto delegate = std::make_unique<Delegate>(&calls);
  delegate->GetDefaultTaskRunner()->PostTask(
      FROM_HERE, BindOnce([](std::vector<PlatformThreadId>* calls) { calls->push_back(0); },
                          Unretained(&calls)));
  Thread thread("Test", std::move(delegate));
  ASSERT_TRUE(thread.Start());
  const PlatformThreadId id = thread.GetThreadId();
  thread.Stop();
  // The delegate went with the first run. This start must succeed without it and add nothing to
  // `calls`.
  ASSERT_TRUE(thread.Start());
  thread.Stop();
  // Binding on the thread, then the early task as 0, then the delegate's destruction on the same
  // thread.
  EXPECT_EQ(calls, (std::vector<PlatformThreadId>{id, 0, id}));
}

}  // namespace
}  // namespace base
