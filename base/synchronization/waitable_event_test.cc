/*
 * Tests which signals remain after a wait, and what happens when threads race for them. Two of the
 * tests run five ways to wait with both reset policies. The racing tests show that signals are
 * neither lost nor counted twice, and that an event may be destroyed while `Signal` is still
 * returning. The last test counts blocking calls with an observer.
 */
#include "base/synchronization/waitable_event.h"

#include <gtest/gtest.h>
#include <sys/time.h>

#include <array>
#include <memory>
#include <thread>
#include <vector>

#include "base/core/scoped_blocking_call.h"
#include "base/core/time_ticks.h"

namespace base {
namespace {

constexpr auto kManual = WaitableEvent::ResetPolicy::kManual;
constexpr auto kAutomatic = WaitableEvent::ResetPolicy::kAutomatic;

using Wait = bool (*)(WaitableEvent&);
constexpr Wait kWaysToWait[] = {
    [](WaitableEvent& event) { return event.IsSignaled(); },
    [](WaitableEvent& event) { return event.TimedWait(TimeDelta()); },
    [](WaitableEvent& event) { return event.TimedWait(Seconds(60)); },
    [](WaitableEvent& event) { return event.Wait(), true; },
    [](WaitableEvent& event) { return WaitableEvent::WaitMany(std::array{&event}) == 0; },
};

TEST(WaitableEventTest, OnlyAnAutomaticEventForgetsItsSignalWithAWait) {
  for (const auto policy : {kManual, kAutomatic}) {
    for (const Wait wait : kWaysToWait) {
      WaitableEvent event(policy, WaitableEvent::InitialState::kSignaled);
      event.Signal();
      EXPECT_TRUE(wait(event));
      // The constructor and `Signal` have raised the eventfd's counter to 2. For an automatic
      // event, the wait has read the counter, which sets it to 0 at once, so both signals are
      // gone. A manual event is only polled and stays signalled.
      EXPECT_EQ(event.IsSignaled(), policy == kManual);
      event.Signal();
      EXPECT_TRUE(wait(event));
      event.Signal();
      event.Reset();
      EXPECT_FALSE(event.IsSignaled());
      EXPECT_FALSE(event.TimedWait(Microseconds(1)));
      EXPECT_FALSE(event.TimedWait(Seconds(-1)));
    }
  }
}

TEST(WaitableEventTest, WaitsItsTimeOutThroughInterruptions) {
  struct sigaction action = {};
  // Without a handler, SIGALRM would end the process.
  action.sa_handler = [](int) {};
  struct sigaction old_action;
  ASSERT_EQ(sigaction(SIGALRM, &action, &old_action), 0);
  // The timer fires every 1000 microseconds, so a wait of 30 ms is interrupted about 30 times. A
  // wait that started over with its full time at each interruption would never end.
  const itimerval every_millisecond = {{0, 1000}, {0, 1000}};
  ASSERT_EQ(setitimer(ITIMER_REAL, &every_millisecond, nullptr), 0);
  WaitableEvent event;
  const TimeTicks start = TimeTicks::Now();
  EXPECT_FALSE(event.TimedWait(Milliseconds(30)));
  EXPECT_GE(TimeTicks::Now() - start, Milliseconds(30));
  // The timer must stop before the old action is back, since a late SIGALRM could then end the
  // process.
  const itimerval never = {};
  ASSERT_EQ(setitimer(ITIMER_REAL, &never, nullptr), 0);
  ASSERT_EQ(sigaction(SIGALRM, &old_action, nullptr), 0);
}

TEST(WaitableEventTest, WaitManyTakesTheFirstOfSeveralSignals) {
  WaitableEvent never, automatic(kAutomatic), manual(kManual);
  WaitableEvent* const events[] = {&never, &automatic, &manual};
  std::thread signaler([&] { manual.Signal(); });
  EXPECT_EQ(WaitableEvent::WaitMany(events), 2u);
  signaler.join();
  automatic.Signal();
  EXPECT_EQ(WaitableEvent::WaitMany(events), 1u);
  // The previous call has reset the automatic event, while the manual one is still signalled by
  // the thread.
  EXPECT_EQ(WaitableEvent::WaitMany(events), 2u);
}

// One thread signals the event again while another thread is taking the previous signal. The other
// thread may take both signals at once. If it takes only the first one, `WaitMany` has to find the
// second one.
TEST(WaitableEventTest, WaitManyFindsASignalThatCameWhileAnotherWasTaken) {
  constexpr int kRounds = 5000;
  WaitableEvent first(kAutomatic), second(kManual, WaitableEvent::InitialState::kSignaled);
  WaitableEvent* const events[] = {&first, &second};
  std::atomic<int> started = 0, taken = 0;
  std::thread taker([&] {
    for (int round = 1; round <= kRounds; ++round) {
      while (started != round) std::this_thread::yield();
      first.IsSignaled();
      taken = round;
    }
  });
  int missed = 0;
  for (int round = 1; round <= kRounds; ++round) {
    first.Signal();
    started = round;
    first.Signal();
    while (taken != round) std::this_thread::yield();
    // `second` is always signalled, so `WaitMany` never blocks here. A result of 1 is right only
    // if the taker got both signals. If `first` is still signalled then, `WaitMany` has overlooked
    // it.
    missed += WaitableEvent::WaitMany(events) == 1 && first.IsSignaled();
  }
  taker.join();
  EXPECT_EQ(missed, 0);
}

// Several threads compete for each signal. The next signal is sent only when one of these threads
// has taken the previous one. So if a signal is lost, the test hangs. If a signal ends two waits,
// the count is wrong.
TEST(WaitableEventTest, EachSignalOfAnAutomaticEventEndsOneWait) {
  constexpr int kSignals = 3000;
  WaitableEvent work(kAutomatic), taken(kAutomatic), stop(kManual);
  std::atomic<int> waits_ended = 0;
  const auto consume = [&](bool wait_for_many) {
    WaitableEvent* const events[] = {&work, &stop};
    while (true) {
      if (wait_for_many) {
        if (WaitableEvent::WaitMany(events) == 1) return;
      } else {
        if (stop.IsSignaled()) return;
        // This wait doesn't watch `stop`, so it must time out now and then for the loop to check
        // it.
        if (!work.TimedWait(Milliseconds(5))) continue;
      }
      ++waits_ended;
      taken.Signal();
    }
  };
  std::vector<std::thread> consumers;
  for (int i = 0; i < 4; ++i) consumers.emplace_back(consume, i % 2 == 0);
  for (int i = 0; i < kSignals; ++i) {
    work.Signal();
    // Without this wait, two signals could merge into one, and fewer than 3000 waits would end.
    taken.Wait();
  }
  stop.Signal();
  for (std::thread& consumer : consumers) consumer.join();
  EXPECT_EQ(waits_ended, kSignals);
}

TEST(WaitableEventTest, MayBeDestroyedAsSoonAsAWaitReturns) {
  struct Job {
    explicit Job(WaitableEvent::ResetPolicy policy) : done(policy) {}
    int result = 0;
    WaitableEvent done;
  };
  for (const auto policy : {kManual, kAutomatic}) {
    for (const Wait wait : kWaysToWait) {
      std::atomic<Job*> next = nullptr;
      std::atomic<bool> stop = false;
      std::thread worker([&] {
        while (!stop) {
          Job* const job = next.exchange(nullptr);
          if (!job) continue;
          job->result = 42;
          job->done.Signal();
        }
      });
      for (int i = 0; i < 300; ++i) {
        // The job is destroyed at the end of each round, when the worker may still be inside
        // `Signal`.
        const auto job = std::make_unique<Job>(policy);
        next = job.get();
        // The two ways that don't block return false until the signal arrives, so they are
        // repeated.
        while (!wait(job->done)) {
        }
        ASSERT_EQ(job->result, 42);
      }
      stop = true;
      worker.join();
    }
  }
}

TEST(WaitableEventTest, CountsAsBlockingUnlessSignaledOrIdle) {
  struct Counter : BlockingObserver {
    void BlockingStarted(BlockingType type) override {
      EXPECT_EQ(type, BlockingType::kWillBlock);
      ++started;
    }
    void BlockingTypeUpgraded() override {}
    void BlockingEnded() override { ++ended; }
    int started = 0;
    int ended = 0;
  } counter;
  SetBlockingObserverForCurrentThread(&counter);
  WaitableEvent event;
  event.TimedWait(Microseconds(1));
  EXPECT_EQ(counter.started, 1);
  EXPECT_EQ(counter.ended, 1);
  event.Signal();
  // The signal is found before a blocking call is declared, so `started` stays 1.
  event.Wait();
  event.Reset();
  event.DeclareOnlyUsedWhileIdle();
  event.TimedWait(Microseconds(1));
  EXPECT_EQ(counter.started, 1);
  // The observer is a local variable, so it must be removed before the test returns.
  SetBlockingObserverForCurrentThread(nullptr);
}

}  // namespace
}  // namespace base
