/*
 * Drives the current thread's run loop and the shared application, and checks which handlers ran
 * and in what order. Handlers append words to `log_`, which is compared with the expected
 * sequence. The loop outlives a single test, but the sources, timers and observers made here are
 * local and leave it when their test ends.
 */
#include "platform/run_loop/native_run_loop.h"

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <thread>

#include "base/functional/bind.h"
#include "platform/run_loop/native_application.h"

namespace platform {
namespace {

using base::BindRepeating;
using base::TimeTicks;
using Activity = NativeRunLoop::Activity;

class NativeRunLoopTest : public testing::Test {
 protected:
  base::RepeatingClosure Log(const char* text) {
    return BindRepeating([this, text] { log_ += text; });
  }

  NativeRunLoop& loop_ = *NativeRunLoop::Current();
  std::string log_;
};

TEST_F(NativeRunLoopTest, HandlesSignalledSourcesInTheirOrderWhileTheyChange) {
  std::optional<NativeRunLoop::Source> doomed(std::in_place, 2, Log("doomed "));
  NativeRunLoop::Source last(3, Log("last")), silent(0, Log("silent "));
  NativeRunLoop::Source first(1, BindRepeating([&] {
                                log_ += "first ";
                                // Destroys a signalled source that is next in order, while the
                                // loop is still walking through its sources.
                                doomed.reset();
                              }));
  for (NativeRunLoop::Source* source : {&last, &*doomed, &first, &last}) source->Signal();
  loop_.RunOnce();
  // Finds no signal left: `last` was signalled twice before the first run, but is handled once.
  loop_.RunOnce(/*deadline=*/TimeTicks());
  EXPECT_EQ(log_, "first last");
}

TEST_F(NativeRunLoopTest, TellsObserversWhatItDoesAndFiresATimerOnce) {
  NativeRunLoop::Source source(0, Log("source "));
  NativeRunLoop::Timer timer(BindRepeating([&] {
    log_ += "timer ";
    source.Signal();
  }));
  const NativeRunLoop::Observer observer(BindRepeating([&](Activity activity) {
    // Indexed by `Activity`, so the order must match that of the enumerators.
    constexpr const char* kNames[] = {"entry ", "sources ", "sleep ", "awake ", "exit"};
    log_ += kNames[static_cast<int>(activity)];
    // Makes the timer due before the loop sleeps. The timer's handler signals the source, which is
    // handled in a second pass, so "sources" is logged twice but "entry" once.
    if (activity == Activity::kBeforeWaiting) timer.SetFireTime(TimeTicks::Now());
  }));
  loop_.RunOnce();
  EXPECT_EQ(log_, "entry sources sleep awake timer sources source exit");
}

TEST_F(NativeRunLoopTest, SleepsUntilItsDeadlineOrUntilAnotherThreadSignals) {
  const TimeTicks deadline = TimeTicks::Now() + base::Milliseconds(20);
  loop_.RunOnce(deadline);
  EXPECT_GE(TimeTicks::Now(), deadline);

  NativeRunLoop::Source source(0, Log("source"));
  // Declared after `source`, so the thread is joined before `source` is destroyed.
  const std::jthread other([&] {
    EXPECT_NE(NativeRunLoop::Current().get(), &loop_);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    source.Signal();
    loop_.WakeUp();
  });
  loop_.RunOnce();
  EXPECT_EQ(log_, "source");
}

TEST_F(NativeRunLoopTest, TheApplicationSendsEventsUntilItIsStopped) {
  NativeApplication& application = NativeApplication::Shared();
  // `Run` resets the flag at its start, so this early call doesn't end it.
  application.Stop();
  application.PostEvent({Log("b")});
  application.PostEvent({BindRepeating([&] {
    EXPECT_TRUE(application.is_running() && application.is_handling_send_event());
    application.Stop();
  })});
  application.PostEvent({Log("c")});
  application.PostEvent({Log("a")}, /*at_start=*/true);
  // The queue now holds a, b, the stopping event and c. The third event ends the run, and c stays
  // queued.
  application.Run();
  EXPECT_EQ(log_, "ab");
  EXPECT_FALSE(application.is_running() || application.is_handling_send_event());
  application.SendEvent(application.NextEvent().value());
  EXPECT_EQ(log_, "abc");
}

}  // namespace
}  // namespace platform
