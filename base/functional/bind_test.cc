/*
 * Tests binding by running callbacks and looking at what they leave behind: a sum, a string, or a
 * count of living arguments. `Job` serves as a reference-counted receiver, `Window` as one that is
 * weak, owned or unretained, and `Tracked` reveals when bound arguments are freed. The lifetime
 * tests compare that count before, during and after a run.
 */
#include "base/functional/bind.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace base {
namespace {

// Counts how many copies of itself exist.
class Tracked {
 public:
  explicit Tracked(int& alive) : alive_(&alive) { ++*alive_; }
  // With this constructor declared, the class has no move constructor, so moving an instance makes
  // a counted copy too.
  Tracked(const Tracked& other) : Tracked(*other.alive_) {}
  ~Tracked() { --*alive_; }

 private:
  int* alive_;
};

struct Job : RefCounted<Job> {
  int Add(int more) { return total += more; }
  int Total() const noexcept { return total; }
  int total = 0;
};

struct Window {
  void Write(std::string_view text, int times) {
    while (times-- > 0) title += text;
  }
  std::string title;
  WeakPtrFactory<Window> factory{this};
};

int Describe(std::unique_ptr<int> owned, const std::string& text, int& counter, int late) {
  ++counter;
  return *owned + static_cast<int>(text.size()) + late;
}

TEST(BindTest, PassesBoundArgumentsBeforeLateOnes) {
  int counter = 0;
  // The result is 1 + 4 + 100, where only 100 arrives in `Run`. The `unique_ptr` can be bound
  // because a once callback moves its arguments on.
  OnceCallback<int(int)> once =
      BindOnce(&Describe, std::make_unique<int>(1), "four", std::ref(counter));
  EXPECT_EQ(std::move(once).Run(100), 105);
  EXPECT_EQ(counter, 1);

  std::string log;
  RepeatingCallback<void(int)> repeating =
      BindRepeating([&log](std::string* out, const std::string& text,
                           int number) { *out += log = text + std::to_string(number); },
                    &log, std::string("n"));
  repeating.Run(1);
  repeating.Run(2);
  // Each run assigns `log` and then appends it to itself, so the second run replaces "n1n1" with
  // "n2n2".
  EXPECT_EQ(log, "n2n2");
}

TEST(BindTest, ReferenceCountedReceiverLivesAsLongAsTheCallback) {
  auto job = MakeRefCounted<Job>();
  // A plain pointer to a receiver with `AddRef` is stored as a `scoped_refptr`, so `total` still
  // has the job after `add` is reset.
  RepeatingCallback<int(int)> add = BindRepeating(&Job::Add, job.get());
  OnceCallback<int()> total = BindOnce(&Job::Total, std::move(job));
  add.Run(3);
  add.Run(4);
  add.Reset();
  EXPECT_EQ(std::move(total).Run(), 7);
}

TEST(BindTest, OtherReceiversMayBeOwnedOrOutliveTheCallback) {
  Window window;
  BindRepeating(&Window::Write, Unretained(&window), "ab").Run(2);
  EXPECT_EQ(window.title, "abab");
  BindOnce(&Window::Write, std::make_unique<Window>(), "x", 1).Reset();
  // With nothing bound, the receiver becomes the first argument of `Run`.
  const RepeatingCallback<int(Job*, int)> unbound = BindRepeating(&Job::Add);
  auto job = MakeRefCounted<Job>();
  EXPECT_EQ(unbound.Run(job.get(), 5), 5);
}

TEST(BindTest, WeakReceiverIsLeftAloneOnceItIsGone) {
  auto window = std::make_unique<Window>();
  // `hello` calls `write`, and `twice` calls `hello`. All three must notice that the window is
  // gone.
  const RepeatingCallback<void(std::string_view, int)> write =
      BindRepeating(&Window::Write, window->factory.GetWeakPtr());
  // A callback bound to another one passes cancellation queries on to it, so a query of `twice`
  // reaches the weak pointer in `write`.
  const RepeatingCallback<void(int)> hello = BindRepeating(write, "hello");
  OnceClosure twice = BindOnce(OnceCallback<void(int)>(hello), 2);
  hello.Run(1);
  EXPECT_EQ(window->title, "hello");
  EXPECT_FALSE(twice.IsCancelled());
  EXPECT_TRUE(twice.MaybeValid());

  window->factory.InvalidateWeakPtrs();
  EXPECT_TRUE(write.IsCancelled() && hello.IsCancelled() && twice.IsCancelled());
  EXPECT_FALSE(write.MaybeValid() || hello.MaybeValid() || twice.MaybeValid());
  hello.Run(1);
  EXPECT_EQ(window->title, "hello");
  window.reset();
  std::move(twice).Run();
}

TEST(BindTest, CallbacksWithoutWeakReceiverAreNeverCancelled) {
  Window window;
  const WeakPtr<Window> weak = window.factory.GetWeakPtr();
  window.factory.InvalidateWeakPtrs();
  // Here the weak pointer is an ordinary argument, not the receiver of a method, so it has no say
  // in cancellation.
  const OnceClosure closure = BindOnce([](WeakPtr<Window> window) {}, weak);
  EXPECT_FALSE(closure.IsCancelled());
  EXPECT_TRUE(closure.MaybeValid());
}

TEST(BindTest, OnceCallbackIsNullWhileItRunsAndFreesItsArgumentsAfterwards) {
  int alive = 0;
  OnceClosure closure;
  closure = BindOnce(
      [](OnceClosure* self, int* alive, const Tracked&) {
        EXPECT_FALSE(*self);
        EXPECT_EQ(*alive, 1);
      },
      &closure, &alive, Tracked(alive));
  EXPECT_EQ(alive, 1);
  // `Run` moves the state into a local variable, which makes `closure` null at once and frees the
  // arguments on return.
  std::move(closure).Run();
  EXPECT_EQ(alive, 0);
}

TEST(BindTest, RepeatingCallbackMayDropItsLastCopyWhileItRuns) {
  int alive = 0;
  auto closure = std::make_unique<RepeatingClosure>();
  *closure = BindRepeating(
      [](std::unique_ptr<RepeatingClosure>* self, int* alive, const Tracked&) {
        // Deletes the callback that is running. The reference held by `Run` keeps the arguments
        // until the lambda returns.
        self->reset();
        EXPECT_EQ(*alive, 1);
      },
      &closure, &alive, Tracked(alive));
  closure->Run();
  EXPECT_EQ(closure, nullptr);
  EXPECT_EQ(alive, 0);
}

TEST(BindTest, CopiesShareWhatIsBound) {
  int alive = 0;
  RepeatingClosure closure = BindRepeating([](const Tracked&) {}, Tracked(alive));
  RepeatingClosure copy = closure;
  const RepeatingClosure& same = copy;
  copy = same;
  EXPECT_EQ(alive, 1);
  closure.Reset();
  EXPECT_EQ(alive, 1);
  OnceClosure once = std::move(copy);
  // The conversion takes its parameter by value, so the move empties `copy` and leaves `once` with
  // the only reference.
  EXPECT_FALSE(copy);  // NOLINT(bugprone-use-after-move)
  std::move(once).Run();
  EXPECT_EQ(alive, 0);
}

TEST(BindTest, CopiesMayRunAndGoOnAnyThread) {
  std::atomic<int> runs = 0;
  std::vector<std::thread> threads;
  {
    // Destroyed before the threads are joined, so their own copies must keep the state alive.
    const RepeatingClosure closure = BindRepeating([](std::atomic<int>* runs) { ++*runs; }, &runs);
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([closure] {
        for (int round = 0; round < 1000; ++round) RepeatingClosure(closure).Run();
      });
    }
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(runs, 8000);
}

// `Invoke` checks for null when running, `Query` when asking, and `Bind` when binding a callback.
TEST(BindDeathTest, NullCallbacksAreFatal) {
  EXPECT_DEATH(OnceClosure().Run(), "");
  EXPECT_DEATH(RepeatingClosure().Run(), "");
  EXPECT_DEATH((void)RepeatingClosure().IsCancelled(), "");
  EXPECT_DEATH(BindOnce(OnceCallback<void(int)>(), 1), "");
}

}  // namespace
}  // namespace base
