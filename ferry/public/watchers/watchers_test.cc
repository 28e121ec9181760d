/*
 * Tests how watchers of pipes, handles and events report readiness, a closed peer and their own
 * destruction. `SimpleWatcher` and `DataPipeDrainer` deliver through the task loop, so their tests
 * prepare a pipe and then run the loop. The tests of blocking waits run no loop: their signal was
 * given earlier, or comes from another thread or a nested callback. Many of these waits end only
 * when the expected signal arrives, so a lost signal can show as a hang instead of a failed
 * expectation.
 */
#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/functional/callback_helpers.h"
#include "ferry/public/message/test_support.h"
#include "ferry/public/system/data_pipe.h"
#include "ferry/public/watchers/data_pipe_drainer.h"
#include "ferry/public/watchers/simple_watcher.h"
#include "ferry/public/watchers/sync_watchers.h"
#include "ferry/public/watchers/wait.h"

namespace ferry::test {
namespace {

using enum FerryResult;
using enum SimpleWatcher::ArmingPolicy;
using testing::ElementsAre;

class SimpleWatcherTest : public IpcTest {
 protected:
  // Starts to watch the pipe. Each time that the pipe is readable, the callback reads one message.
  FerryResult Watch(SimpleWatcher& watcher) {
    return watcher.Watch(pipe_.handle0.get(), kSignalReadable,
                         base::BindRepeating([this](FerryResult result) {
                           results_.push_back(result);
                           // Reading takes the message out. Otherwise the pipe would stay readable
                           // and an automatic watcher would notify without end.
                           if (result == kOk) ReadWords(pipe_.handle0);
                         }));
  }

  MessagePipe pipe_;
  std::vector<FerryResult> results_;
};

TEST_F(SimpleWatcherTest, NotifiesWhileReadableAndOnceAtTheEnd) {
  SimpleWatcher watcher(FROM_HERE, kAutomatic);
  WriteWords(pipe_.handle1, Header(0));
  ASSERT_EQ(Watch(watcher), kOk);
  WriteWords(pipe_.handle1, Header(0));
  pipe_.handle1.reset();
  // One message was there before `Watch`, but the callback must wait for the task loop and not run
  // inside `Watch`.
  EXPECT_THAT(results_, ElementsAre());
  RunUntilIdle();
  // Closing the peer doesn't discard unread messages: both are read before the end is reported.
  EXPECT_THAT(results_, ElementsAre(kOk, kOk, kFailedPrecondition));

  pipe_.handle0.reset();
  RunUntilIdle();
  EXPECT_THAT(results_, ElementsAre(kOk, kOk, kFailedPrecondition, kCancelled));
  EXPECT_FALSE(watcher.IsWatching());
  // `handle0` is empty after `reset`, so this call passes an invalid handle. The failed call must
  // not leave the watcher in the watching state.
  EXPECT_EQ(Watch(watcher), kInvalidArgument);
  EXPECT_FALSE(watcher.IsWatching());
}

TEST_F(SimpleWatcherTest, DropsWhatWasPostedForACancelledWatch) {
  SimpleWatcher watcher(FROM_HERE, kManual);
  Watch(watcher);
  EXPECT_EQ(watcher.Arm(), kOk);
  // The first write fires the armed trap and so posts a notification. The second finds the trap
  // disarmed and posts nothing.
  WriteWords(pipe_.handle1, Header(0));
  WriteWords(pipe_.handle1, Header(0));
  watcher.Cancel();
  // The new watch uses the same watcher, handle and callback, so the posted notification must be
  // told apart by the watch it belongs to. The new watch is not armed and stays silent itself.
  Watch(watcher);
  RunUntilIdle();
  EXPECT_THAT(results_, ElementsAre());
  watcher.ArmOrNotify();
  RunUntilIdle();
  // Both messages are still unread, but a manual watcher notifies once per arming. The callback
  // reads one message, and the other causes no second kOk.
  EXPECT_THAT(results_, ElementsAre(kOk));
}

TEST_F(SimpleWatcherTest, MissesNothingWhenItStartsOverWhileAnotherThreadWritesAndCloses) {
  constexpr int kCount = 3000;
  std::jthread writer([end = std::move(pipe_.handle1)]() mutable {
    for (int i = 0; i < kCount; ++i) WriteWords(end, Header(0));
    end.reset();
  });
  SimpleWatcher watcher(FROM_HERE, kAutomatic);
  base::RunLoop loop;
  int received = 0;
  SimpleWatcher::ReadyCallback on_ready = base::BindRepeating([&](FerryResult result) {
    // The first result other than kOk comes when the writer has closed its end and no message is
    // left.
    if (result != kOk) return loop.Quit();
    if (!ReadWords(pipe_.handle0).empty()) ++received;
    // Starts over zero, one or two times, depending on the count: after message 4 once, after
    // message 5 twice, after message 6 not at all. Each restart may fall between a write and its
    // notification. If that message were missed, the loop would never quit.
    for (int i = 0; i < received % 3; ++i) {
      watcher.Cancel();
      watcher.Watch(pipe_.handle0.get(), kSignalReadable, on_ready);
    }
  });
  watcher.Watch(pipe_.handle0.get(), kSignalReadable, on_ready);
  loop.Run();
  EXPECT_EQ(received, kCount);
}

using WaitTest = IpcTest;

TEST_F(WaitTest, EndsWhenTheConditionIsMetOrNeverWillBe) {
  MessagePipe pipe;
  SignalsState state;
  // The write may come before or after the wait begins. `Wait` must return kOk in both cases.
  std::jthread writer([&] { WriteWords(pipe.handle1, Header(0)); });
  EXPECT_EQ(Wait(pipe.handle0.get(), kSignalReadable, TriggerCondition::kSignalsSatisfied, &state),
            kOk);
  EXPECT_TRUE(state.satisfied & kSignalReadable);
  // The writer must be done with `handle1` before another thread closes it. The read then empties
  // the pipe, because a message left in it would make the next wait return kOk.
  writer.join();
  ReadWords(pipe.handle0);

  std::jthread closer([&] { pipe.handle1.reset(); });
  EXPECT_EQ(Wait(pipe.handle0.get(), kSignalReadable), kFailedPrecondition);
  EXPECT_EQ(Wait(kInvalidHandle, kSignalReadable), kInvalidArgument);
}

TEST_F(WaitTest, EventsOfASetTakeTurnsAndRemovedHandlesAreNotReported) {
  WaitSet set;
  // An empty set has nothing to wait for, so this call must return instead of blocking.
  EXPECT_TRUE(set.Wait(1).handles.empty());

  MessagePipe first, second;
  EXPECT_EQ(set.AddHandle(first.handle0.get(), kSignalReadable), kOk);
  EXPECT_EQ(set.AddHandle(first.handle0.get(), kSignalReadable), kAlreadyExists);
  EXPECT_EQ(set.AddHandle(second.handle0.get(), kSignalReadable), kOk);
  base::WaitableEvent events[2];
  for (base::WaitableEvent& event : events) {
    event.Signal();
    set.AddEvent(&event);
  }
  std::vector<base::WaitableEvent*> reported;
  // The set rotates over three entries: its own event for handles and the two events here. Both
  // events stay signalled, so three rounds must report each of them at least once, in whatever
  // order.
  for (int i = 0; i < 3; ++i) reported.push_back(set.Wait(1).event);
  EXPECT_THAT(reported, testing::IsSupersetOf({&events[0], &events[1]}));

  // The trap is still armed from the waits above, so this write already marks the handle as ready.
  // Removing the handle must drop that mark too.
  WriteWords(first.handle1, Header(0));
  EXPECT_EQ(set.RemoveHandle(first.handle0.get()), kOk);
  EXPECT_EQ(set.RemoveHandle(first.handle0.get()), kNotFound);
  second.handle1.reset();
  const WaitSet::Ready ready = set.Wait(2);
  // An event is signalled as well, but the result carries ready handles even if an event ended the
  // wait.
  ASSERT_EQ(ready.handles.size(), 1u);
  EXPECT_EQ(ready.handles[0].handle, second.handle0.get());
  EXPECT_EQ(ready.handles[0].result, kFailedPrecondition);
}

class DataPipeDrainerTest : public IpcTest, public DataPipeDrainer::Client {
 protected:
  void OnDataAvailable(std::span<const uint8_t> bytes) override {
    text_.append(bytes.begin(), bytes.end());
    // Destroys the drainer while it is calling this method. The comparison uses the collected
    // text, so it also works if the bytes arrive in pieces.
    if (text_ == "stop") drainer_.reset();
  }
  void OnDataComplete() override { text_ += "."; }

  void Produce(std::string_view text) {
    uint32_t count = text.size();
    FerryWriteData(pipe_.producer.get(), text.data(), &count, nullptr);
  }

  DataPipe pipe_{{.capacity = 8}};
  // Takes the consumer out of `pipe_`, which must therefore be declared first.
  std::optional<DataPipeDrainer> drainer_{std::in_place, this, std::move(pipe_.consumer)};
  std::string text_;
};

TEST_F(DataPipeDrainerTest, DeliversAllBytesAroundTheRingAndThenTheEnd) {
  Produce("abcde");
  RunUntilIdle();
  // The ring holds 8 bytes and 5 have passed through it. Of these 6 bytes, "fgh" fills the ring up
  // to its end and "ijk" wraps around to the start.
  Produce("fghijk");
  pipe_.producer.reset();
  RunUntilIdle();
  EXPECT_EQ(text_, "abcdefghijk.");
}

TEST_F(DataPipeDrainerTest, MayBeDestroyedByItsClient) {
  Produce("stop");
  RunUntilIdle();
  // No "." follows, because a destroyed drainer must not report completion. Its consumer is closed
  // with it, which the producer sees.
  EXPECT_EQ(text_, "stop");
  EXPECT_TRUE(IsPeerClosed(pipe_.producer));
}

TEST_F(DataPipeDrainerTest, EndsWhenItWasGivenSomethingElse) {
  MessagePipe pipe;
  WriteWords(pipe.handle1, Header(0));
  // The wrapper's type promises a data pipe, but the handle belongs to a message pipe. The drainer
  // must report the end, as it must for the empty handle below. Each adds one ".".
  drainer_.emplace(this, ScopedDataPipeConsumerHandle(std::move(pipe.handle0)));
  RunUntilIdle();
  drainer_.emplace(this, ScopedDataPipeConsumerHandle());
  RunUntilIdle();
  EXPECT_EQ(text_, "..");
}

using SyncWatcherTest = IpcTest;
using Watcher = SequenceLocalSyncEventWatcher;

TEST_F(SyncWatcherTest, AWatcherThatHadToStandBackRunsWhenItsWaitIsInnermostAgain) {
  std::string order;
  bool outer_done = false, inner_done = false;
  std::optional<Watcher> outer;
  Watcher inner(base::BindRepeating([&] {
    order += "inner ";
    inner_done = true;
  }));
  outer.emplace(base::BindRepeating([&] {
    order += "outer ";
    if (inner_done) {
      outer_done = true;
      return;
    }
    // Signals `outer` during its own callback. The nested wait is now the innermost one, so this
    // signal has to be kept until that wait is over. If it were dropped, the outer wait would
    // never end.
    outer->SignalEvent();
    std::jthread other([&] { inner.SignalEvent(); });
    EXPECT_TRUE(inner.SyncWatch(&inner_done));
  }));
  outer->SignalEvent();
  EXPECT_TRUE(outer->SyncWatch(&outer_done));
  EXPECT_EQ(order, "outer inner outer ");
}

TEST_F(SyncWatcherTest, ANestedWaitReturnsThoughItsSignalCameBeforeIt) {
  bool outer_done = false, inner_done = false;
  Watcher inner(base::BindRepeating([&] { inner_done = true; }));
  inner.SignalEvent();
  base::WaitableEvent event;
  event.Signal();
  int runs = 0;
  // `outer.SyncWatch` runs this callback again and again, because `event` stays signalled. The
  // third run starts a nested wait, `inner.SyncWatch`. `inner` was signalled before, but its
  // callback may only run during the nested wait. So the nested wait must still find the signal and
  // run the callback of `inner`, which ends the wait. If the signal is lost, the callback below
  // ends the nested wait in its 20th run.
  SyncEventWatcher outer(&event, base::BindRepeating([&] {
    ++runs;
    if (runs == 3) outer_done = inner.SyncWatch(&inner_done);
    if (runs == 20) inner_done = true;
  }));
  EXPECT_TRUE(outer.SyncWatch({&outer_done}));
  // Both flags become true even if the signal is lost, so only the number of runs shows the
  // difference.
  EXPECT_LT(runs, 20) << "The nested wait has missed its signal.";
}

TEST_F(SyncWatcherTest, AWatcherThatIsDestroyedInANestedWaitEndsItsOwnAndNeverRuns) {
  const bool never = false;
  bool inner_done = false;
  int victim_runs = 0;
  auto victim = std::make_unique<Watcher>(Count(&victim_runs));
  victim->SetCanWakeUpDuringAnySyncWait(true);
  std::unique_ptr<Watcher> outer;
  Watcher inner(base::BindRepeating([&] {
    // `victim` is signalled and may run in any wait, but it is destroyed before its turn. `outer`
    // is destroyed while its own callback is still on the stack, below this nested wait.
    victim.reset();
    outer.reset();
    inner_done = true;
  }));
  outer = std::make_unique<Watcher>(base::BindRepeating([&] {
    inner.SignalEvent();
    victim->SignalEvent();
    EXPECT_TRUE(inner.SyncWatch(&inner_done));
  }));
  outer->SignalEvent();
  // `never` stays false, so only the destruction of `outer` can end this wait.
  EXPECT_FALSE(outer->SyncWatch(&never));
  EXPECT_EQ(victim_runs, 0);
}

TEST_F(SyncWatcherTest, AHandlesCallbackMayDestroyAnEventThatIsReadyToo) {
  MessagePipe pipe;
  WriteWords(pipe.handle1, Header(0));
  // `WaitSet` reports the event together with the handle only if the event comes first in the set's
  // rotating list. This happens in one round of three.
  for (int turn = 0; turn < 3; ++turn) {
    auto event = std::make_unique<base::WaitableEvent>();
    event->Signal();
    auto event_watcher =
        std::make_unique<SyncEventWatcher>(event.get(), base::BindRepeating([] { ADD_FAILURE(); }));
    SyncHandleWatcher handle_watcher(pipe.handle0.get(), kSignalReadable,
                                     base::BindRepeating([&](FerryResult) {
                                       // The watcher goes first, because the event must outlive
                                       // it.
                                       event_watcher.reset();
                                       event.reset();
                                     }));
    handle_watcher.AllowWokenUpBySyncWatchOnSameThread();
    // Without flags, the wait ends only when the watcher is destroyed. The message is never read,
    // so the handle is ready in each round.
    EXPECT_FALSE(event_watcher->SyncWatch({}));
  }
}

}  // namespace
}  // namespace ferry::test
