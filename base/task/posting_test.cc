/*
 * Tests how tasks, replies and bound objects move between sequences, and above all where they are
 * destroyed. A posted task waits until the test calls `RunTasks` or `End`, so one thread can
 * replay an order of events exactly. Tables of stories go through `CheckStory`, which compares a
 * text log written by `Witness` objects; the other tests drive the runners directly.
 */
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/functional/bind.h"
#include "base/task/bind_post_task.h"
#include "base/task/fake_task_runner.h"
#include "base/task/ref_counted_delete_on_sequence.h"
#include "base/task/sequence_bound.h"

namespace base {
namespace {

// Two sequences, `here` and `there`, and a log that shows on which sequence callbacks run and are
// destroyed.
struct TwoSequences {
  // An argument of a callback. Logs when the callback runs and when it is destroyed.
  class Witness {
   public:
    Witness(TwoSequences& sequences, std::string name) : log_(sequences), name_(std::move(name)) {}
    ~Witness() { log_.Log(name_ + " gone"); }
    void Run() { log_.Log(name_ + " runs"); }

   private:
    TwoSequences& log_;
    const std::string name_;
  };

  OnceClosure Bind(const std::string& name) {
    // Owned through a pointer, so that moving the callback from place to place logs nothing.
    // "Gone" appears only when the callback's arguments are destroyed.
    return BindOnce(&Witness::Run, std::make_unique<Witness>(*this, name));
  }

  void Log(const std::string& event) {
    log += event + (here->RunsTasksInCurrentSequence() ? " here, " : " there, ");
  }

  const scoped_refptr<FakeTaskRunner> here = MakeRefCounted<FakeTaskRunner>();
  const scoped_refptr<FakeTaskRunner> there = MakeRefCounted<FakeTaskRunner>();
  // Destroyed before the runners. A witness in a task that still waits at that point would write
  // to a dead string, so a test has to run or end its sequences first.
  std::string log;
};

// A failed story shows its steps as these numbers: `kUse, kRunThere, kEndHere` is printed as "0 2
// 3".
enum Step { kUse, kRunHere, kRunThere, kEndHere, kEndThere };

struct Story {
  std::vector<Step> steps;
  std::string log;
};

// Performs the steps of `story`, and compares the log with the expected one. In the step `kUse`,
// calls `use` on the sequence `here`.
void CheckStory(const Story& story, const std::function<void(TwoSequences&)>& use) {
  TwoSequences sequences;
  std::string steps;
  for (const Step step : story.steps) {
    steps += std::to_string(step) + " ";
    // `Run` makes `here` the current default, which tells `PostTaskAndReply` where the reply goes.
    // It also works after `End`, which only refuses new tasks.
    if (step == kUse) sequences.here->Run([&] { use(sequences); });
    if (step == kRunHere) sequences.here->RunTasks();
    if (step == kRunThere) sequences.there->RunTasks();
    if (step == kEndHere) sequences.here->End();
    if (step == kEndThere) sequences.there->End();
  }
  EXPECT_EQ(sequences.log, story.log) << "Steps " << steps;
}

TEST(PostTaskAndReplyTest, DestroysRepliesWhereTheyWouldRun) {
  const std::string task_ran = "task runs there, task gone there, ";
  // If `there` refuses or drops the task, both callbacks are destroyed on `here`: at once if the
  // post was refused, otherwise when `here` runs or ends.
  const std::string both_dropped = "reply gone here, task gone here, ";
  const Story kStories[] = {
      {{kUse, kRunThere, kRunHere}, task_ran + "reply runs here, reply gone here, "},
      {{kUse, kRunThere, kEndHere}, task_ran + "reply gone here, "},
      {{kEndThere, kUse}, both_dropped},
      {{kUse, kEndThere, kRunHere}, both_dropped},
      {{kUse, kEndThere, kEndHere}, both_dropped},
      // The reply may only be destroyed on the sequence `here`. If that sequence has ended, the
      // reply is never destroyed.
      {{kUse, kEndHere, kRunThere}, task_ran},
      {{kUse, kEndHere, kEndThere}, ""},
  };
  for (const Story& story : kStories) {
    CheckStory(story, [](TwoSequences& sequences) {
      sequences.there->PostTaskAndReply(FROM_HERE, sequences.Bind("task"), sequences.Bind("reply"));
    });
  }
}

TEST(PostTaskAndReplyTest, HandsTheResultToTheReply) {
  TwoSequences sequences;
  std::unique_ptr<int> result;
  sequences.here->Run([&] {
    sequences.there->PostTaskAndReplyWithResult(
        FROM_HERE, BindOnce([] { return std::make_unique<int>(3); }),
        BindOnce([](std::unique_ptr<int>* result,
                    std::unique_ptr<int> value) { *result = std::move(value); },
                 &result));
  });
  // This order is needed: the task on `there` posts the reply to `here`, and `result` is null
  // until the reply has run.
  sequences.there->RunTasks();
  sequences.here->RunTasks();
  EXPECT_EQ(*result, 3);
}

TEST(PostTaskAndReplyTest, NeedsASequenceToReplyToOnceATaskIsAccepted) {
  const auto runner = MakeRefCounted<FakeTaskRunner>();
  // Outside of `Run` there is no current default to reply to. The death happens in a child
  // process, so the runner is unchanged here.
  EXPECT_DEATH(runner->PostTaskAndReply(FROM_HERE, BindOnce([] {}), BindOnce([] {})), "");
  runner->End();
  EXPECT_FALSE(runner->PostTaskAndReply(FROM_HERE, BindOnce([] {}), BindOnce([] {})));
}

TEST(BindPostTaskTest, RunsAndDestroysTheCallbackOnItsSequence) {
  const std::string ran = "callback runs there, callback gone there, ";
  const Story kStories[] = {
      {{kUse, kRunThere}, ran},
      {{kUse, kEndThere}, "callback gone there, "},
      {{kEndThere, kUse}, ""},
  };
  for (const Story& story : kStories) {
    CheckStory(story, [](TwoSequences& sequences) {
      BindPostTask(sequences.there, sequences.Bind("callback")).Run();
    });
  }
  // The same with a callback that is dropped instead of run. Only the first story ends
  // differently: the callback is destroyed on `there` without having run.
  for (const Story& story :
       {Story{{kUse, kRunThere}, "callback gone there, "}, kStories[1], kStories[2]}) {
    CheckStory(story, [](TwoSequences& sequences) {
      BindPostTask(sequences.there, sequences.Bind("callback")).Reset();
    });
  }
}

TEST(BindPostTaskTest, TheTaskIsCancelledWithTheCallback) {
  // Holds on to the posted task instead of queuing it, so that the test can ask for its state.
  struct Keeper : FakeTaskRunner {
    bool PostDelayedTask(const Location&, OnceClosure posted, TimeDelta) override {
      task = std::move(posted);
      return true;
    }
    void Take(int) {}
    OnceClosure task;
  };
  const auto runner = MakeRefCounted<Keeper>();
  WeakPtrFactory<Keeper> weak_factory(runner.get());
  BindPostTask(runner, BindOnce(&Keeper::Take, weak_factory.GetWeakPtr())).Run(1);
  // Weak pointers are checked, and the callback is destroyed, on the sequence they belong to,
  // hence all of this is inside `Run`.
  runner->Run([&] {
    EXPECT_FALSE(runner->task.IsCancelled());
    weak_factory.InvalidateWeakPtrs();
    EXPECT_TRUE(runner->task.IsCancelled());
    runner->task.Reset();
  });
}

TEST(BindPostTaskTest, PassesArgumentsOn) {
  const auto runner = MakeRefCounted<FakeTaskRunner>();
  std::string text;
  OnceCallback<void(const std::string&, std::unique_ptr<int>)> callback;
  runner->Run([&] {
    callback = BindPostTaskToCurrentDefault(
        BindOnce([](std::string* text, const std::string& word,
                    std::unique_ptr<int> number) { *text = word + std::to_string(*number); },
                 &text));
  });
  // The temporary string is gone when this statement ends, before the task runs. The text below is
  // right only if the posted task has its own copy.
  std::move(callback).Run("seven", std::make_unique<int>(7));
  EXPECT_EQ(text, "");
  runner->RunTasks();
  EXPECT_EQ(text, "seven7");
}

TEST(DeleteSoonTest, DeletesOnTheSequenceOrNever) {
  const Story kStories[] = {
      {{kUse, kRunThere}, "object gone there, "},
      {{kUse, kEndThere}, "object gone there, "},
      {{kEndThere, kUse}, ""},
  };
  for (const Story& story : kStories) {
    CheckStory(story, [](TwoSequences& sequences) {
      // With a `unique_ptr`, a refused object can't go back to the caller. It is never destroyed,
      // rather than destroyed on `here`.
      sequences.there->DeleteSoon(FROM_HERE,
                                  std::make_unique<TwoSequences::Witness>(sequences, "object"));
    });
  }
}

TEST(DeleteSoonTest, LeavesTheObjectToItsCallerWhenTheSequenceHasEnded) {
  TwoSequences sequences;
  sequences.here->End();
  sequences.here->Run([&] {
    auto* object = new TwoSequences::Witness(sequences, "object");
    EXPECT_FALSE(sequences.here->DeleteSoon(FROM_HERE, object));
    // With a raw pointer, the caller still owns the object after a refusal, so it must be alive
    // here.
    object->Run();
  });
  EXPECT_EQ(sequences.log, "object runs here, ");
}

class Shared : public RefCountedDeleteOnSequence<Shared> {
 public:
  explicit Shared(TwoSequences& sequences)
      : RefCountedDeleteOnSequence(sequences.there), witness_(sequences, "object") {}

 private:
  friend class RefCountedDeleteOnSequence<Shared>;
  ~Shared() = default;

  TwoSequences::Witness witness_;
};

TEST(RefCountedDeleteOnSequenceTest, GoesOnItsSequence) {
  TwoSequences sequences;
  auto object = MakeRefCounted<Shared>(sequences);
  // The last reference is dropped on the other sequence, so the deletion is posted. On `there`,
  // further down, it happens at once.
  sequences.here->Run([&] { object.reset(); });
  EXPECT_EQ(sequences.log, "");
  sequences.there->RunTasks();
  EXPECT_EQ(sequences.log, "object gone there, ");
  object = MakeRefCounted<Shared>(sequences);
  sequences.there->Run([&] { object.reset(); });
  EXPECT_EQ(sequences.log, "object gone there, object gone there, ");
}

TEST(SequenceBoundTest, CallsItsObjectInOrderOnTheOtherSequence) {
  class Counter {
   public:
    Counter(TwoSequences& sequences, int start) : witness_(sequences, "counter"), count_(start) {}
    void Add(std::unique_ptr<int> number) { count_ += *number; }
    int Count() const { return count_; }

   private:
    TwoSequences::Witness witness_;
    int count_;
  };
  TwoSequences sequences;
  int count = 0;
  sequences.here->Run([&] {
    // Arguments are copied by default. `std::ref` makes the witness write to the log of this test.
    SequenceBound<Counter> counter(sequences.there, std::ref(sequences), 1);
    counter.AsyncCall(FROM_HERE, &Counter::Add, std::make_unique<int>(2));
    counter.AsyncCallWithReply(FROM_HERE,
                               BindOnce([](int* result, int count) { *result = count; }, &count),
                               &Counter::Count);
    // `counter` is empty after the move, so only `moved` deletes the object, after the last `Add`.
    // On `there`, five tasks run: construct with 1, add 2, count, add 4, delete. The reply gets 3,
    // because the count comes before the second `Add`.
    const SequenceBound<Counter> moved = std::move(counter);
    moved.AsyncCall(FROM_HERE, &Counter::Add, std::make_unique<int>(4));
  });
  sequences.there->RunTasks();
  sequences.here->RunTasks();
  EXPECT_EQ(count, 3);
  EXPECT_EQ(sequences.log, "counter gone there, ");
}

TEST(DelayedTaskHandleTest, CancelsItsTask) {
  const auto runner = MakeRefCounted<FakeTaskRunner>();
  int runs = 0;
  DelayedTaskHandle handle;
  const auto count = [](int* runs, DelayedTaskHandle* handle) {
    ++*runs;
    EXPECT_FALSE(handle->IsValid());
    *handle = DelayedTaskHandle();
  };
  const auto post = [&] {
    handle =
        runner->PostCancelableDelayedTask(FROM_HERE, BindOnce(count, &runs, &handle), Seconds(1));
    EXPECT_TRUE(handle.IsValid());
  };
  post();
  runner->RunTasks(Milliseconds(999));
  EXPECT_TRUE(handle.IsValid());
  // 999 ms and 1 ms reach the delay of 1 s exactly, and a task that is due at the very end of the
  // period runs.
  runner->RunTasks(Milliseconds(1));
  EXPECT_EQ(runs, 1);

  post();
  handle.CancelTask();
  EXPECT_FALSE(handle.IsValid());
  post();
  post();
  // Of the three tasks posted since `runs` was 1, the first was cancelled by hand, and the second
  // when `post` overwrote its handle. Only the third one runs.
  runner->RunTasks(Seconds(1));
  EXPECT_EQ(runs, 2);

  runner->End();
  handle = runner->PostCancelableDelayedTask(FROM_HERE, BindOnce([] {}), Seconds(1));
  EXPECT_FALSE(handle.IsValid());
}

TEST(CurrentDefaultTest, AThreadHasOneAtATime) {
  const auto runner = MakeRefCounted<FakeTaskRunner>();
  const auto check = [](bool has_sequenced, bool has_single_thread) {
    EXPECT_EQ(SequencedTaskRunner::HasCurrentDefault(), has_sequenced);
    EXPECT_EQ(SingleThreadTaskRunner::HasCurrentDefault(), has_single_thread);
  };
  check(false, false);
  EXPECT_DEATH(SequencedTaskRunner::GetCurrentDefault(), "");
  EXPECT_DEATH(SingleThreadTaskRunner::GetCurrentDefault(), "");
  {
    const SequencedTaskRunner::CurrentDefaultHandle sequenced(runner);
    check(true, false);
    // A second handle isn't allowed while a default is set, even if that one is only a sequenced
    // default.
    EXPECT_DEATH(SingleThreadTaskRunner::CurrentDefaultHandle second(runner), "");
  }
  {
    const SingleThreadTaskRunner::CurrentDefaultHandle single(runner);
    check(true, true);
    EXPECT_EQ(SequencedTaskRunner::GetCurrentDefault(), runner);
    EXPECT_EQ(SingleThreadTaskRunner::GetCurrentDefault(), runner);
    {
      // Hides both defaults, so a new handle is allowed inside. The two objects go in reverse
      // order, which brings back the outer default.
      const auto none = SingleThreadTaskRunner::OverrideCurrentDefault(nullptr);
      check(false, false);
      const SingleThreadTaskRunner::CurrentDefaultHandle allowed_again(runner);
      check(true, true);
    }
    check(true, true);
  }
  check(false, false);
}

}  // namespace
}  // namespace base
