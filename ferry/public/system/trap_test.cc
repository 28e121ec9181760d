/*
 * Checks when a trap reports events and when it refuses to be armed. A typical test adds triggers,
 * arms the trap, changes a pipe and compares the events. The handler appends them to `events_`,
 * but an event that keeps `Arm` from arming goes to `ready_`. The single-threaded tests rely on
 * events being handled before the call that causes them returns. The last three tests use a second
 * thread to make such calls overlap.
 */
#include "ferry/public/system/trap.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <latch>
#include <set>
#include <thread>

#include "ferry/public/system/data_pipe.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/public/system/message_pipe.h"
#include "ferry/testing/pipes.h"

namespace ferry {
namespace {

using enum FerryResult;
using namespace test;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

class TrapTest : public testing::Test {
 protected:
  TrapTest() { current_ = this; }

  FerryResult Add(const ScopedHandle& handle, Signals signals, uintptr_t context) {
    return FerryAddTrigger(trap_.get(), handle.get(), signals, TriggerCondition::kSignalsSatisfied,
                           context, nullptr);
  }
  // Arms the trap. If a trigger's condition is already met, stores the event in `ready_` instead.
  FerryResult Arm() {
    uint32_t count = 1;
    return FerryArmTrap(trap_.get(), nullptr, &count, &ready_);
  }
  auto TakeEvents() { return std::exchange(events_, {}); }

  static void OnEvent(const TrapEvent* event) {
    // The exchange returns the old value, so a call that is nested in another, or overlaps it on
    // another thread, fails the test.
    EXPECT_FALSE(current_->in_handler_.exchange(true));
    current_->events_.emplace_back(event->trigger_context, event->result);
    current_->signalled_ = event->signals_state.satisfied;
    // The action is taken out before it runs, so it runs for one event only, while `in_handler_`
    // is still true.
    if (const auto action = std::exchange(current_->on_next_event_, nullptr)) action();
    current_->in_handler_ = false;
  }

  static inline TrapTest* current_;
  const IpcSupportThread ipc_;
  std::atomic<bool> in_handler_ = false;
  std::vector<std::pair<uintptr_t, FerryResult>> events_;
  // The satisfied signals of the last event.
  Signals signalled_ = 0;
  std::function<void()> on_next_event_;
  TrapEvent ready_;
  MessagePipe pipe_;
  // Declared last, so it is destroyed first. Triggers that are left then send kCancelled to
  // `OnEvent`, which still needs the members above.
  ScopedTrapHandle trap_ = CreateTrap(&OnEvent);
};

TEST_F(TrapTest, FiresOnceForEachArming) {
  EXPECT_EQ(Arm(), kNotFound);
  ASSERT_EQ(Add(pipe_.handle0, kSignalReadable, 1), kOk);
  ASSERT_EQ(Arm(), kOk);
  Write(pipe_.handle1, "a");
  Write(pipe_.handle1, "b");
  EXPECT_THAT(TakeEvents(), ElementsAre(Pair(1, kOk)));

  EXPECT_EQ(FerryArmTrap(trap_.get(), nullptr, nullptr, nullptr), kFailedPrecondition);
  EXPECT_EQ(Arm(), kFailedPrecondition);
  EXPECT_EQ(ready_.signals_state, (SignalsState{3, 55}));
  // Both messages must be read. One left in the queue would keep the handle readable, and `Arm`
  // would fail again.
  Read(pipe_.handle0);
  Read(pipe_.handle0);
  ASSERT_EQ(Arm(), kOk);
  pipe_.handle1.reset();
  EXPECT_THAT(TakeEvents(), ElementsAre(Pair(1, kFailedPrecondition)));
}

TEST_F(TrapTest, DoesNotArmForWhatIsDecidedAlready) {
  MessagePipe closed;
  closed.handle1.reset();
  DataPipe data, ended;
  uint32_t count = 1;
  FerryWriteData(data.producer.get(), "x", &count, nullptr);
  // `QuerySignalsState` removes the notice of the new byte from the consumer's queue. The trap must
  // still know that there is a byte to read.
  data.consumer.QuerySignalsState();
  ended.producer.reset();
  // `Arm` fails for each row, and `result` is what `ready_` then holds: kOk if the handle has the
  // signals now, kFailedPrecondition if it can never have them. For instance, `closed.handle0` has
  // lost its peer, so it will never be writable, but kSignalPeerClosed is met.
  const struct {
    const ScopedHandle& handle;
    Signals signals;
    FerryResult result;
  } kCases[] = {{pipe_.handle0, kSignalWritable, kOk},
                {pipe_.handle0, 0, kFailedPrecondition},
                {closed.handle0, kSignalWritable, kFailedPrecondition},
                {closed.handle0, kSignalPeerClosed, kOk},
                {data.producer, kSignalWritable, kOk},
                {data.producer, kSignalReadable, kFailedPrecondition},
                {data.consumer, kSignalReadable, kOk},
                {ended.consumer, kSignalReadable, kFailedPrecondition}};
  uintptr_t row = 0;
  for (const auto& [handle, signals, result] : kCases) {
    ASSERT_EQ(Add(handle, signals, ++row), kOk);
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Arm(), kFailedPrecondition) << row;
      EXPECT_EQ(ready_.trigger_context, row);
      EXPECT_EQ(ready_.result, result) << row;
    }
    FerryRemoveTrigger(trap_.get(), row, nullptr);
  }
}

TEST_F(TrapTest, EventsOfADataPipeTellWhatItsPeerHasJustDone) {
  // With room for one byte, the write below fills the pipe. So the producer isn't writable, and
  // its trigger doesn't fire, until the byte is read.
  DataPipe data({.capacity = 1});
  char byte = 'x';
  uint32_t count = 1;
  Add(data.consumer, kSignalReadable, 1);
  ASSERT_EQ(Arm(), kOk);
  FerryWriteData(data.producer.get(), &byte, &count, nullptr);
  EXPECT_EQ(signalled_, kSignalReadable | kSignalNewDataReadable);

  // The byte is still unread, so this trigger would keep the trap from being armed again.
  FerryRemoveTrigger(trap_.get(), 1, nullptr);
  Add(data.producer, kSignalWritable, 2);
  ASSERT_EQ(Arm(), kOk);
  FerryReadData(data.consumer.get(), nullptr, &byte, &count);
  EXPECT_EQ(signalled_, kSignalWritable);
}

TEST_F(TrapTest, RefusesBadTriggers) {
  ASSERT_EQ(Add(pipe_.handle0, kSignalReadable, 1), kOk);
  EXPECT_EQ(Add(pipe_.handle1, kSignalReadable, 1), kAlreadyExists);
  EXPECT_EQ(Add(trap_, kSignalReadable, 2), kInvalidArgument);
  EXPECT_EQ(FerryAddTrigger(trap_.get(), pipe_.handle1.get(), kSignalReadable,
                            TriggerCondition::kSignalsUnsatisfied, 2, nullptr),
            kUnimplemented);
  EXPECT_EQ(FerryRemoveTrigger(trap_.get(), 2, nullptr), kNotFound);
  EXPECT_THAT(events_, IsEmpty());
}

TEST_F(TrapTest, EachTriggerEndsWithOneEventHoweverItGoes) {
  MessagePipe removed, closed, fused, other;
  DataPipe data;
  uintptr_t context = 0;
  for (const ScopedHandle* handle : std::initializer_list<const ScopedHandle*>{
           &removed.handle0, &closed.handle0, &fused.handle0, &data.consumer, &pipe_.handle0}) {
    ASSERT_EQ(Add(*handle, kSignalReadable, ++context), kOk);
  }
  ASSERT_EQ(Arm(), kOk);
  FerryRemoveTrigger(trap_.get(), 1, nullptr);
  Write(removed.handle1, "unwatched");
  removed.handle0.reset();
  closed.handle0.reset();
  FerryFuseMessagePipes(fused.handle0.release(), other.handle0.release(), nullptr);
  data.consumer.reset();
  EXPECT_EQ(events_.size(), 4u);
  // Closing the trap ends trigger 5, the only one left, so closing its pipe afterwards must add no
  // event.
  trap_.reset();
  pipe_.handle0.reset();
  EXPECT_THAT(events_, ElementsAre(Pair(1, kCancelled), Pair(2, kCancelled), Pair(3, kCancelled),
                                   Pair(4, kCancelled), Pair(5, kCancelled)));
}

TEST_F(TrapTest, TriggerAddedToAnArmedTrapFiresAtOnce) {
  Add(pipe_.handle0, kSignalReadable, 1);
  ASSERT_EQ(Arm(), kOk);
  // The new trigger's condition is met already. Its event disarms the trap, so the message below
  // isn't reported for trigger 1.
  Add(pipe_.handle1, kSignalWritable, 2);
  Write(pipe_.handle1, "unarmed");
  EXPECT_THAT(TakeEvents(), ElementsAre(Pair(2, kOk)));
}

TEST_F(TrapTest, ReadyTriggersTakeTurns) {
  for (const uintptr_t context : {30, 10, 20}) Add(pipe_.handle0, kSignalWritable, context);
  std::set<uintptr_t> reported;
  // `Arm` has room for one event, so three calls must name three different triggers, in whatever
  // order.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Arm(), kFailedPrecondition);
    reported.insert(ready_.trigger_context);
  }
  EXPECT_THAT(reported, ElementsAre(10, 20, 30));
}

TEST_F(TrapTest, WhatTheHandlerCausesWaitsUntilItReturns) {
  MessagePipe other;
  Add(pipe_.handle0, kSignalPeerClosed, 1);
  Add(other.handle0, kSignalReadable, 2);
  ASSERT_EQ(Arm(), kOk);
  on_next_event_ = [&] {
    // The peer stays closed, so with this trigger in place `Arm` would report it instead of arming
    // the trap.
    FerryRemoveTrigger(trap_.get(), 1, nullptr);
    EXPECT_EQ(Arm(), kOk);
    // The event of this message is dropped, because its trigger is removed before the handler
    // returns.
    Write(other.handle1, "");
    trap_.reset();
  };
  pipe_.handle1.reset();
  EXPECT_THAT(events_, ElementsAre(Pair(1, kOk), Pair(1, kCancelled), Pair(2, kCancelled)));
}

// A message pipe with a trap. When the first message arrives, the trap's handler waits until the
// handler of the `other` side is running as well, and then writes to the other side's pipe.
struct Side {
  FerryResult Arm() const { return FerryArmTrap(trap.get(), nullptr, nullptr, nullptr); }

  static void OnEvent(const TrapEvent* event) {
    if (event->result != kOk) return;
    Side* const side = reinterpret_cast<Side*>(event->trigger_context);
    if (++side->num_events > 1) return;
    // An unread message would keep the trap from being armed, and the other side's message would
    // then cause no event.
    Read(side->pipe.handle0);
    EXPECT_EQ(side->Arm(), kOk);
    // Neither handler writes before the other has started. If a trap held a lock during its
    // handler, the two threads could block each other here.
    side->both_run->arrive_and_wait();
    Write(side->other->pipe.handle1, "");
  }

  MessagePipe pipe;
  ScopedTrapHandle trap = CreateTrap(&OnEvent);
  Side* other = nullptr;
  std::latch* both_run = nullptr;
  int num_events = 0;
};

TEST_F(TrapTest, TwoHandlersMayWriteToEachOthersPipesAtOnce) {
  for (int round = 0; round < 100; ++round) {
    std::latch both_run(2);
    Side a, b;
    a.other = &b;
    b.other = &a;
    for (Side* side : {&a, &b}) {
      side->both_run = &both_run;
      FerryAddTrigger(side->trap.get(), side->pipe.handle0.get(), kSignalReadable,
                      TriggerCondition::kSignalsSatisfied, reinterpret_cast<uintptr_t>(side),
                      nullptr);
      ASSERT_EQ(side->Arm(), kOk);
    }
    // Each handler runs inside the write that causes it and blocks at the latch, so one thread
    // alone would wait forever.
    std::thread other_thread([&] { Write(b.pipe.handle1, ""); });
    Write(a.pipe.handle1, "");
    other_thread.join();
    ASSERT_EQ(a.num_events, 2);
    ASSERT_EQ(b.num_events, 2);
  }
}

TEST_F(TrapTest, NothingFollowsTheEndOfATriggerThatAnotherThreadFires) {
  for (int round = 0; round < 500; ++round) {
    MessagePipe pipe;
    Add(pipe.handle0, kSignalReadable, 1);
    ASSERT_EQ(Arm(), kOk);
    std::thread writer([&] { Write(pipe.handle1, ""); });
    // Between 0 and 19 yields shift the removal relative to the write from round to round.
    for (int i = 0; i < round % 20; ++i) std::this_thread::yield();
    FerryRemoveTrigger(trap_.get(), 1, nullptr);
    // Taken before the join, because kCancelled must have been handled when `FerryRemoveTrigger`
    // returns, and the writer may add nothing after that.
    const auto events = TakeEvents();
    writer.join();
    ASSERT_THAT(events, testing::AnyOf(ElementsAre(Pair(1, kCancelled)),
                                       ElementsAre(Pair(1, kOk), Pair(1, kCancelled))));
    ASSERT_THAT(events_, IsEmpty());
    trap_ = CreateTrap(&OnEvent);
  }
}

TEST_F(TrapTest, PipeMayBeClosedWhileItsTriggerGoes) {
  for (int round = 0; round < 500; ++round) {
    MessagePipe pipe;
    Add(pipe.handle0, kSignalReadable, 1);
    // Of four rounds in a row, the first two arm the trap, and the second and fourth remove the
    // trigger explicitly, which gives all four combinations.
    if (round % 4 < 2) {
      ASSERT_EQ(Arm(), kOk);
    }
    std::thread closer([&] { pipe.handle0.reset(); });
    for (int i = 0; i < round % 20; ++i) std::this_thread::yield();
    if (round % 2) FerryRemoveTrigger(trap_.get(), 1, nullptr);
    trap_.reset();
    closer.join();
    // Removing the trigger, closing the pipe and closing the trap can each end the trigger, but
    // only one of them may cause an event.
    ASSERT_THAT(TakeEvents(), ElementsAre(Pair(1, kCancelled)));
    trap_ = CreateTrap(&OnEvent);
  }
}

}  // namespace
}  // namespace ferry
