/*
 * Checks how message pumps call their delegate, and what they report about watched descriptors and
 * ports. In the pump tests, a `TestDelegate` counts each call of `DoWork` as a turn and runs the
 * test's function, which calls `Quit` once the awaited turn has come. A pump that fails to ask for
 * work again thus shows up as a `Run` that doesn't return. To check events, `TakeEventsOfOneTurn`
 * runs the loop for a single turn and returns the letters that `TestWatcher` has logged.
 */
#include "base/message_loop/message_pump.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "base/core/scoped_fd.h"
#include "base/functional/bind.h"
#include "base/message_loop/io_watcher.h"
#include "platform/ports/message_port.h"
#include "platform/run_loop/native_application.h"

namespace base {
namespace {

// A delegate that has no work, unless a test sets `do_work`. `turns` counts the calls of `DoWork`.
class TestDelegate : public MessagePump::Delegate {
 public:
  explicit TestDelegate(MessagePump* pump) : pump_(pump) {}

  NextWorkInfo DoWork() override {
    ++turns;
    in_native_work_ = false;
    if (do_work) do_work();
    return {.delayed_run_time = next_run_time, .recent_now = TimeTicks::Now()};
  }
  void DoIdleWork() override {
    if (do_idle_work) do_idle_work();
  }
  // `DoWork` clears the flag, so this fails if the pump goes to sleep after announcing native work
  // without having called `DoWork` in between.
  void BeforeWait() override { EXPECT_FALSE(in_native_work_); }
  void BeginNativeWorkBeforeDoWork() override { in_native_work_ = true; }
  int RunDepth() override { return depth_; }
  void OnBeginWorkItem() override { ++depth_; }
  // The pump must hand back the depth that it read after the matching `OnBeginWorkItem`. Two
  // nested items have the depths 1 and 2, so they have to end in the order 2, 1.
  void OnEndWorkItem(int depth) override { EXPECT_EQ(depth_--, depth); }

  // Lets the pump look for events once, without waiting for them.
  void RunOneTurn() {
    // The turn still counts in `turns`. The test's own function is put back afterwards, because
    // this method may be called while an outer `Run` is using it.
    const auto outer_do_work = std::exchange(do_work, [this] { pump_->Quit(); });
    pump_->Run(this);
    do_work = outer_do_work;
  }

  int turns = 0;
  TimeTicks next_run_time = TimeTicks::Max();
  std::function<void()> do_work;
  std::function<void()> do_idle_work;

 private:
  MessagePump* const pump_;
  int depth_ = 0;
  bool in_native_work_ = false;
};

class AnyMessagePumpTest : public testing::TestWithParam<MessagePumpType> {
 protected:
  // Must be declared before `delegate_`, whose initializer takes the pointer from it.
  const std::unique_ptr<MessagePump> pump_ = MessagePump::Create(GetParam());
  TestDelegate delegate_{pump_.get()};
};

std::string NameOf(const testing::TestParamInfo<MessagePumpType>& info) {
  // The value of the enumerator is the index, so the names must keep the order of
  // `MessagePumpType`. "Custom" holds its place although no suite here uses that type.
  constexpr const char* kNames[] = {"Default", "UI", "Custom", "IO", "NSRunLoop"};
  return kNames[static_cast<int>(info.param)];
}

INSTANTIATE_TEST_SUITE_P(, AnyMessagePumpTest,
                         testing::Values(MessagePumpType::kDefault, MessagePumpType::kUI,
                                         MessagePumpType::kIO, MessagePumpType::kNSRunLoop),
                         NameOf);

TEST_P(AnyMessagePumpTest, SleepsUntilWorkIsDueOrScheduled) {
  const TimeTicks start = TimeTicks::Now();
  delegate_.next_run_time = start + Milliseconds(50);
  delegate_.do_work = [&] {
    // The second turn begins when the delayed work is due. The work stays due, so the third turn
    // follows at once.
    if (delegate_.turns > 2) pump_->Quit();
  };
  pump_->Run(&delegate_);
  EXPECT_GE(TimeTicks::Now(), start + Milliseconds(50));

  // There is no delayed work any more. So the pump sleeps until another thread wakes it.
  delegate_.next_run_time = TimeTicks::Max();
  // Each part of the test counts its turns from zero, as the functions below compare `turns` with
  // fixed numbers.
  delegate_.turns = 0;
  std::thread waker;
  delegate_.do_work = [&] {
    // The first turn starts the thread, and the second one can only come from its `ScheduleWork`.
    // The count of 2 below shows that the pump didn't wake up in between.
    if (delegate_.turns > 1) return pump_->Quit();
    waker = std::thread([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      pump_->ScheduleWork();
    });
  };
  pump_->Run(&delegate_);
  // A `std::thread` that is still joinable when it is destroyed ends the program.
  waker.join();
  EXPECT_EQ(delegate_.turns, 2);

  // Several calls of `ScheduleWork` during one turn lead to only one more turn.
  delegate_.turns = 0;
  // The first turn asks for work twice, and the second turn sets a time 20 ms ahead. If the two
  // calls led to two turns, the third turn would follow at once and quit before that time, and the
  // last check would fail.
  delegate_.do_work = [&] {
    if (delegate_.turns == 1) {
      pump_->ScheduleWork();
      pump_->ScheduleWork();
    }
    if (delegate_.turns == 2) delegate_.next_run_time = TimeTicks::Now() + Milliseconds(20);
    if (delegate_.turns == 3) pump_->Quit();
  };
  pump_->Run(&delegate_);
  EXPECT_GE(TimeTicks::Now(), delegate_.next_run_time);
}

TEST_P(AnyMessagePumpTest, AsksAgainWhenDelayedWorkAppearsInIdleTime) {
  delegate_.do_idle_work = [&] {
    // The delegate itself reports no delayed work, so this call is the only reason for a second
    // turn. If the pump went to sleep after its idle work without regard to it, `Run` wouldn't
    // return.
    if (delegate_.turns == 1) pump_->ScheduleDelayedWork({});
  };
  delegate_.do_work = [&] {
    if (delegate_.turns == 2) pump_->Quit();
  };
  pump_->Run(&delegate_);
}

TEST_P(AnyMessagePumpTest, AsksAgainAfterALoopInIdleTime) {
  delegate_.do_idle_work = [&] {
    // The nested loop takes turn 2 and ends with it. The outer loop was about to sleep, but has to
    // ask for work once more, which is turn 3.
    if (delegate_.turns == 1) delegate_.RunOneTurn();
  };
  delegate_.do_work = [&] {
    if (delegate_.turns == 3) pump_->Quit();
  };
  pump_->Run(&delegate_);
  EXPECT_EQ(delegate_.turns, 3);
}

TEST_P(AnyMessagePumpTest, NestedRunEndsAlone) {
  std::string log;
  delegate_.next_run_time = TimeTicks();
  delegate_.do_work = [&] {
    // A run time of `TimeTicks()` keeps work ready, so turns follow each other without a pause.
    // Turn 2 starts the nested loop, turn 3 does nothing there, and turn 4 quits it. The outer
    // loop then needs a `Quit` of its own in turn 5. If the first `Quit` ended both loops, the
    // last " quit" would be missing from the log.
    if (delegate_.turns == 2) {
      pump_->Run(&delegate_);
      log += " outer";
    } else if (delegate_.turns >= 4) {
      log += " quit";
      pump_->Quit();
    }
  };
  pump_->Run(&delegate_);
  EXPECT_EQ(log, " quit outer quit");
}

class NativeMessagePumpTest : public AnyMessagePumpTest {
 protected:
  // When the test is over, each work item that the pump began must have ended. The delegate
  // belongs to the base class, so it still exists here.
  ~NativeMessagePumpTest() override { EXPECT_EQ(delegate_.RunDepth(), 0); }

  platform::NativeRunLoop& loop_ = *platform::NativeRunLoop::Current();
};

INSTANTIATE_TEST_SUITE_P(, NativeMessagePumpTest,
                         testing::Values(MessagePumpType::kUI, MessagePumpType::kNSRunLoop),
                         NameOf);

TEST_P(NativeMessagePumpTest, WorkThatIsScheduledBeforeRunWaitsForIt) {
  pump_->ScheduleWork();
  // The native loop runs without a delegate and uses up the signal. The pump must not call
  // `DoWork` yet, but has to do so once `Run` provides a delegate.
  loop_.RunOnce();
  EXPECT_EQ(delegate_.turns, 0);
  delegate_.do_idle_work = [&] { pump_->Quit(); };
  pump_->Run(&delegate_);
  EXPECT_EQ(delegate_.turns, 1);
}

TEST_P(NativeMessagePumpTest, AsksForWorkAgainAfterAForeignLoopHasSlept) {
  bool is_nested = false;
  platform::NativeRunLoop::Source end_of_foreign_loop(0, BindRepeating([] {}));
  platform::NativeRunLoop::Source foreign_source(0, BindRepeating([&] {
                                                   // The handler runs inside the work item that the
                                                   // pump opened after the first turn, hence the depth
                                                   // of 1.
                                                   EXPECT_EQ(delegate_.RunDepth(), 1);
                                                   is_nested = true;
                                                   loop_.RunOnce();
                                                   is_nested = false;
                                                 }));
  int foreign_sleeps = 0;
  delegate_.do_idle_work = [&] {
    foreign_sleeps += is_nested;
    // Idle work is called just before the foreign loop sleeps. The signal gives that loop
    // something to handle, so that its `RunOnce` returns.
    if (is_nested) end_of_foreign_loop.Signal();
  };
  delegate_.do_work = [&] {
    EXPECT_FALSE(is_nested);
    if (delegate_.turns == 1)
      foreign_source.Signal();
    else
      pump_->Quit();
  };
  pump_->Run(&delegate_);
  EXPECT_EQ(foreign_sleeps, 1);
}

TEST(ApplicationPumpTest, AModalLoopPutsQuitOff) {
  platform::NativeApplication& application = platform::NativeApplication::Shared();
  const auto pump = MessagePump::Create(MessagePumpType::kUI);
  TestDelegate delegate(pump.get());
  delegate.do_work = [&] {
    if (delegate.turns == 2) pump->Quit();
    if (delegate.turns != 1) return;
    application.set_modal(true);
    for (int i = 0; i < 2; ++i) {
      // Round 1 brings turn 2, whose `Quit` is put off because the application is modal. Round 2
      // brings turn 3, which shows that the pump hasn't stopped. Once the modal state is over, the
      // pending `Quit` ends the outer `Run`.
      pump->ScheduleWork();
      platform::NativeRunLoop::Current()->RunOnce();
    }
    EXPECT_EQ(delegate.turns, 3) << "The pump works on";
    application.set_modal(false);
  };
  pump->Run(&delegate);
  EXPECT_FALSE(application.is_running());
}

struct SocketPair {
  SocketPair() {
    int fds[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, fds), 0);
    near.reset(fds[0]);
    far.reset(fds[1]);
  }
  // The tests don't read the byte, so `near` stays readable, and a persistent watch reports it
  // again in the next turn.
  void SendFromFar() { EXPECT_EQ(write(far.get(), "x", 1), 1); }

  ScopedFD near;
  ScopedFD far;
};

// Logs each event, and calls `on_ready`.
class TestWatcher : public FdWatcher, public MachPortWatcher {
 public:
  void OnFileReadable(int fd) override { Note("r", fd); }
  void OnFileWritable(int fd) override { Note("w", fd); }
  void OnMachMessageReceived(int port) override { Note("m", port); }

  std::string TakeLog() { return std::exchange(log_, ""); }

  std::function<void(int fd)> on_ready;

 private:
  void Note(const char* what, int fd) {
    // The event is logged before the function is called, so events from a loop that the function
    // runs come later in the log.
    log_ += what;
    // Calls a copy, because the function may replace `on_ready` while it runs.
    if (const auto react = on_ready) react(fd);
  }

  std::string log_;
};

class IOWatcherTest : public testing::Test {
 protected:
  bool Watch(int fd, FdWatchController& controller, FdWatchMode mode = FdWatchMode::kRead,
             bool persistent = true) {
    return pump_->GetIOWatcher()->WatchFileDescriptor(fd, persistent, mode, &controller, &watcher_);
  }
  std::string TakeEventsOfOneTurn() {
    delegate_.RunOneTurn();
    return watcher_.TakeLog();
  }

  // Not const, unlike the pump of `AnyMessagePumpTest`, because one test destroys it early.
  std::unique_ptr<MessagePump> pump_ = MessagePump::Create(MessagePumpType::kIO);
  TestDelegate delegate_{pump_.get()};
  TestWatcher watcher_;
};

TEST_F(IOWatcherTest, TellsWhatIsPossible) {
  enum Peer { kSilent, kHasSent, kIsGone };
  // A closed peer makes the descriptor readable, since a read would return the end of the stream
  // at once. If a descriptor is both readable and writable, the reader is told first, so the log
  // says "rw".
  constexpr struct {
    FdWatchMode mode;
    bool persistent;
    Peer peer;
    const char* first_turn;
    const char* second_turn;
  } kCases[] = {
      {FdWatchMode::kRead, true, kSilent, "", ""},
      {FdWatchMode::kRead, true, kHasSent, "r", "r"},
      {FdWatchMode::kRead, false, kHasSent, "r", ""},
      {FdWatchMode::kRead, true, kIsGone, "r", "r"},
      {FdWatchMode::kWrite, true, kSilent, "w", "w"},
      {FdWatchMode::kWrite, false, kIsGone, "w", ""},
      {FdWatchMode::kReadWrite, true, kSilent, "w", "w"},
      {FdWatchMode::kReadWrite, true, kHasSent, "rw", "rw"},
      // A watch that isn't persistent ends with its first event. Here, it ends when the descriptor
      // is readable, and never reports that the descriptor is writable, too.
      {FdWatchMode::kReadWrite, false, kHasSent, "r", ""},
      {FdWatchMode::kReadWrite, false, kIsGone, "r", ""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    SocketPair sockets;
    if (c.peer == kHasSent) sockets.SendFromFar();
    if (c.peer == kIsGone) sockets.far.reset();
    FdWatchController controller;
    watcher_.on_ready = [&](int fd) {
      EXPECT_EQ(fd, sockets.near.get());
      // A watch that isn't persistent must have ended before its watcher is called, so that the
      // watcher can start a new one with the same controller.
      EXPECT_EQ(controller.is_watching(), c.persistent);
    };
    ASSERT_TRUE(Watch(sockets.near.get(), controller, c.mode, c.persistent));
    EXPECT_EQ(TakeEventsOfOneTurn(), c.first_turn);
    EXPECT_EQ(TakeEventsOfOneTurn(), c.second_turn);
    // Stopping succeeds even if the watch has already ended with its first event.
    EXPECT_TRUE(controller.StopWatchingFileDescriptor());
    EXPECT_EQ(TakeEventsOfOneTurn(), "");
  }
}

TEST_F(IOWatcherTest, ReadersAndWritersOfADescriptorAreIndependent) {
  SocketPair sockets;
  sockets.SendFromFar();
  FdWatchController reader, writer, second_reader;
  ASSERT_TRUE(Watch(sockets.near.get(), reader, FdWatchMode::kRead, /*persistent=*/false));
  ASSERT_TRUE(Watch(sockets.near.get(), writer, FdWatchMode::kWrite));
  // A descriptor has one place for a reader and one for a writer, and both are taken. The refused
  // controller must stay unused, so it can be given the reader's place below, after the first
  // reader's only event.
  EXPECT_FALSE(Watch(sockets.near.get(), second_reader, FdWatchMode::kReadWrite));
  EXPECT_FALSE(second_reader.is_watching());
  EXPECT_EQ(TakeEventsOfOneTurn(), "rw");
  EXPECT_EQ(TakeEventsOfOneTurn(), "w");
  ASSERT_TRUE(Watch(sockets.near.get(), second_reader));
  EXPECT_TRUE(writer.StopWatchingFileDescriptor());
  EXPECT_EQ(TakeEventsOfOneTurn(), "r");
}

TEST_F(IOWatcherTest, RefusesWhatItCannotWatch) {
  SocketPair sockets, others;
  FdWatchController controller;
  EXPECT_TRUE(controller.StopWatchingFileDescriptor());
  ASSERT_TRUE(Watch(sockets.near.get(), controller));
  // A controller that watches one descriptor can't take on another, but the next call shows that
  // it accepts a new mode for the same one.
  EXPECT_FALSE(Watch(others.near.get(), controller));
  EXPECT_TRUE(Watch(sockets.near.get(), controller, FdWatchMode::kWrite));
  EXPECT_EQ(TakeEventsOfOneTurn(), "w");

  // This opens the test program itself, a regular file that surely exists. Waiting for such a file
  // to become ready isn't supported, so the watch is refused.
  const ScopedFD file(open("/proc/self/exe", O_RDONLY | O_CLOEXEC));
  FdWatchController file_controller;
  EXPECT_FALSE(Watch(file.get(), file_controller, FdWatchMode::kReadWrite));
  EXPECT_FALSE(file_controller.is_watching());
}

// Two descriptors are ready. When the watcher is called for one of them (`self`), it performs the
// `action` of the test case. `events` is "rr" if the watcher is also called for the other
// descriptor in the same turn of the loop.
TEST_F(IOWatcherTest, WatchersMayChangeAnyWatch) {
  // The controller is declared last and so destroyed first, which ends the watch before the
  // descriptor is closed. It is optional so that an action can destroy it.
  struct Watched {
    SocketPair sockets;
    std::optional<FdWatchController> controller{std::in_place};
  };
  const struct {
    const char* name;
    std::function<void(Watched& self, Watched& other)> action;
    const char* events;
  } kCases[] = {
      {"stop itself", [](Watched& self, Watched&) { self.controller.reset(); }, "rr"},
      {"stop the other", [](Watched&, Watched& other) { other.controller.reset(); }, "r"},
      {"watch itself anew",
       [this](Watched& self, Watched&) {
         EXPECT_TRUE(Watch(self.sockets.near.get(), *self.controller));
       },
       "rr"},
      {"watch the other anew",
       [this](Watched&, Watched& other) {
         EXPECT_TRUE(Watch(other.sockets.near.get(), *other.controller));
       },
       "r"},
      {"replace the other descriptor by one with its number",
       [this](Watched&, Watched& other) {
         const int number = other.sockets.near.get();
         other.controller->StopWatchingFileDescriptor();
         other.sockets.near.reset();
         SocketPair fresh;
         // The system hands out the lowest free number, which is the one just closed. An event
         // gathered for the old socket must not reach the new watch, although the number is the
         // same.
         ASSERT_EQ(fresh.near.get(), number);
         std::swap(other.sockets, fresh);
         EXPECT_TRUE(Watch(number, *other.controller));
       },
       "r"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Watched watched[2];
    for (Watched& w : watched) {
      w.sockets.SendFromFar();
      ASSERT_TRUE(Watch(w.sockets.near.get(), *w.controller));
    }
    watcher_.on_ready = [&](int fd) {
      // Only the first event of the turn performs the action. Which descriptor comes first isn't
      // fixed, so the roles are worked out from `fd`.
      watcher_.on_ready = nullptr;
      const bool is_first = fd == watched[0].sockets.near.get();
      c.action(watched[is_first ? 0 : 1], watched[is_first ? 1 : 0]);
    };
    EXPECT_EQ(TakeEventsOfOneTurn(), c.events);
  }
}

TEST_F(IOWatcherTest, WatchersMayRunTheLoop) {
  SocketPair first, second;
  FdWatchController first_controller, second_controller;
  first.SendFromFar();
  ASSERT_TRUE(Watch(first.near.get(), first_controller));
  ASSERT_TRUE(Watch(second.near.get(), second_controller));
  bool in_nested_run = false;
  watcher_.on_ready = [&](int fd) {
    if (fd == second.near.get()) {
      EXPECT_TRUE(in_nested_run);
      second_controller.StopWatchingFileDescriptor();
      pump_->Quit();
      return;
    }
    // The unread byte would otherwise trigger this watch again in the nested loop. The second
    // descriptor becomes ready only now, so its event has to be found by the nested `Run`, which
    // it then ends.
    first_controller.StopWatchingFileDescriptor();
    second.SendFromFar();
    in_nested_run = true;
    pump_->Run(&delegate_);
    in_nested_run = false;
  };
  delegate_.do_idle_work = [&] {
    // The nested loop must find the second event before it turns idle. Idle time may come only
    // after it has ended, and then ends the outer loop.
    EXPECT_FALSE(in_nested_run);
    pump_->Quit();
  };
  pump_->Run(&delegate_);
  EXPECT_EQ(watcher_.TakeLog(), "rr");
}

TEST_F(IOWatcherTest, ReportsMessagesUntilTheyAreReceivedAndThenTheEndOfSenders) {
  ScopedMachReceiveRight receive;
  ScopedMachSendRight send;
  ASSERT_TRUE(platform::CreateMachPort(&receive, &send));
  MachPortWatchController controller;
  ASSERT_TRUE(pump_->GetIOWatcher()->WatchMachReceivePort(receive, &controller, &watcher_));
  // The controller is already in use, so even the same port is refused.
  EXPECT_FALSE(pump_->GetIOWatcher()->WatchMachReceivePort(receive, &controller, &watcher_));
  EXPECT_EQ(TakeEventsOfOneTurn(), "");

  ASSERT_EQ(platform::SendMachMessage(send, 1, {}), platform::MachResult::kSuccess);
  EXPECT_EQ(TakeEventsOfOneTurn(), "m");
  // Watching doesn't take the message out of the port, so it is reported in each turn until it is
  // received.
  EXPECT_EQ(TakeEventsOfOneTurn(), "m");
  platform::MachMessage message;
  ASSERT_EQ(platform::ReceiveMachMessage(receive, &message), platform::MachResult::kSuccess);
  EXPECT_EQ(TakeEventsOfOneTurn(), "");

  // Without a sender, no more messages can come. The watcher is told so by the same kind of event,
  // although there is nothing to receive.
  send.reset();
  EXPECT_EQ(TakeEventsOfOneTurn(), "m");
  EXPECT_TRUE(controller.StopWatchingMachPort());
  EXPECT_TRUE(controller.StopWatchingMachPort());
  EXPECT_EQ(TakeEventsOfOneTurn(), "");
}

TEST_F(IOWatcherTest, ControllersMayOutliveThePump) {
  SocketPair sockets;
  FdWatchController controller;
  ASSERT_TRUE(Watch(sockets.near.get(), controller));
  pump_.reset();
  // The pump must detach the controller when it is destroyed. Stopping then finds nothing to do
  // and succeeds.
  EXPECT_FALSE(controller.is_watching());
  EXPECT_TRUE(controller.StopWatchingFileDescriptor());
}

TEST(MessagePumpTest, ACustomOneCannotBeCreated) {
  // `EXPECT_DEATH` makes the call in a child process, so the test program itself lives on.
  EXPECT_DEATH(MessagePump::Create(MessagePumpType::kCustom), "");
}

}  // namespace
}  // namespace base
