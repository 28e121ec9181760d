/*
 * Tests the callback helpers, mostly by letting closures append to a string or add to a number, so
 * that both the order and the number of runs show in the result. The cancellation tests also ask
 * callbacks whether they are cancelled, and the last tests follow who owns a bound argument or a
 * result.
 */
#include "base/functional/callback_helpers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/functional/task_and_reply.h"

namespace base {
namespace {

// The closure stores plain pointers, so `log` and `text` must outlive it.
OnceClosure Append(std::string& log, const char* text) {
  return BindOnce([](std::string* log, const char* text) { *log += text; }, &log, text);
}

TEST(ScopedClosureRunnerTest, RunsItsClosureOnceAtTheEndOrBeforeTakingAnother) {
  std::string log;
  {
    ScopedClosureRunner runner(Append(log, "a"));
    // Runs "a" before taking "b". The temporary is left with a null closure, so its destructor
    // runs nothing.
    runner = ScopedClosureRunner(Append(log, "b"));
    EXPECT_EQ(log, "a");
    runner.RunAndReset();
    runner.RunAndReset();
    EXPECT_EQ(log, "ab");
    ScopedClosureRunner last(Append(log, "c"));
    // `runner` is already empty here, so nothing runs until the scope ends, when it appends "c".
    runner = std::move(last);
    EXPECT_EQ(log, "ab");
  }
  EXPECT_EQ(log, "abc");
}

TEST(BarrierClosureTest, RunsDoneOnTheLastExpectedRun) {
  std::string log;
  const RepeatingClosure barrier = BarrierClosure(3, Append(log, "done"));
  // The fourth run takes the counter from 0 to -1, so "done" isn't appended again.
  for (const char* expected : {"", "", "done", "done"}) {
    barrier.Run();
    EXPECT_EQ(log, expected);
  }
}

TEST(BarrierClosureTest, OfNothingIsDoneAtOnceAndMustNotRun) {
  std::string log;
  const RepeatingClosure barrier = BarrierClosure(0, Append(log, "done"));
  EXPECT_EQ(log, "done");
  EXPECT_DEATH(barrier.Run(), "");
  EXPECT_DEATH(BarrierClosure(0, OnceClosure()), "");
  // 2^31 is one more than `INT32_MAX`, the largest count allowed.
  EXPECT_DEATH(BarrierClosure(size_t{1} << 31, DoNothing()), "");
  // A null `done` is noticed only when the last expected run calls it.
  EXPECT_DEATH(BarrierClosure(1, OnceClosure()).Run(), "");
}

TEST(BarrierClosureTest, DoneSeesWhatAllThreadsDidBefore) {
  constexpr int kThreads = 8;
  int written[kThreads] = {};
  std::atomic<int> sum = 0;
  const RepeatingClosure barrier = BarrierClosure(kThreads, BindOnce([&] {
                                                    for (int value : written) sum += value;
                                                  }));
  std::vector<std::thread> threads;
  for (int& value : written) {
    threads.emplace_back([&value, barrier] {
      // A plain write. The barrier's counter orders it before `done`, which reads all eight values
      // on whichever thread passes last.
      value = 1;
      barrier.Run();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(sum, kThreads);
}

TEST(CancelableOnceCallbackTest, FirstRunCancelsTheOthers) {
  int result = 0;
  CancelableOnceCallback<void(int)> cancelable(BindOnce([&](int value) { result += value; }));
  OnceCallback<void(int)> first = cancelable.callback();
  OnceCallback<void(int)> second = cancelable.callback();
  std::move(first).Run(1);
  EXPECT_TRUE(second.IsCancelled());
  std::move(second).Run(10);
  EXPECT_EQ(result, 1);
  // A new callback isn't cancelled, but the first run has moved the wrapped callback out, so this
  // one runs a null callback.
  EXPECT_DEATH(cancelable.callback().Run(1), "");
}

TEST(CancelableOnceCallbackTest, ResetAndDestructionCancel) {
  std::string log;
  auto cancelable = std::make_unique<CancelableOnceClosure>(Append(log, "old"));
  OnceClosure old = cancelable->callback();
  cancelable->Reset(Append(log, "new"));
  std::move(old).Run();
  EXPECT_EQ(log, "");
  cancelable->callback().Run();
  EXPECT_EQ(log, "new");

  // Nothing is wrapped any more, but the callback is still bound to the object, whose destruction
  // cancels it.
  OnceClosure orphan = cancelable->callback();
  cancelable.reset();
  EXPECT_TRUE(orphan.IsCancelled());
}

TEST(CancelableOnceCallbackTest, MayBeDestroyedByWhatItRuns) {
  auto cancelable = std::make_unique<CancelableOnceClosure>();
  // The lambda destroys the object whose `Forward` is running. That works because `Forward`
  // touches no member after the call, and `Run` holds the lambda's state itself.
  cancelable->Reset(BindOnce([&] { cancelable.reset(); }));
  cancelable->callback().Run();
  EXPECT_EQ(cancelable, nullptr);
}

TEST(DoNothingTest, KeepsBoundArgumentsUntilDestroyed) {
  auto shared = std::make_shared<int>(1);
  OnceClosure closure = DoNothingWithBoundArgs(shared, std::make_unique<int>(2));
  EXPECT_EQ(shared.use_count(), 2);
  // Binding only moves `closure` into `task`. Its arguments are freed when the function's
  // parameter is destroyed during the run.
  OnceClosure task = BindOnce(&DestroyCallbackOnSequence<OnceClosure>, std::move(closure));
  std::move(task).Run();
  EXPECT_EQ(shared.use_count(), 1);
  RepeatingCallback<void(int, std::string)>(DoNothing()).Run(1, "text");
}

TEST(RelayResultTest, HandsTheResultToTheReplyOrFreesItWithTheReply) {
  int received = 0;
  auto relay = [&received] {
    return RelayResult(BindOnce([] { return std::make_unique<int>(7); }),
                       BindOnce([&received](std::unique_ptr<int> value) { received += *value; }));
  };
  TaskAndReply answered = relay();
  std::move(answered.task).Run();
  std::move(answered.reply).Run();
  EXPECT_EQ(received, 7);

  TaskAndReply dropped = relay();
  std::move(dropped.task).Run();
  // The task has already made its result, but without a reply nothing adds it, so `received` stays
  // 7 instead of becoming 14.
  dropped.reply.Reset();
  EXPECT_EQ(received, 7);
  // Here the reply runs although its task never did.
  EXPECT_DEATH(relay().reply.Run(), "");
}

}  // namespace
}  // namespace base
