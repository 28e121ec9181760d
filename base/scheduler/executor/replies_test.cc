#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <optional>

#include "base/functional/bind.h"
#include "base/scheduler/executor/thread.h"
#include "base/task/bind_post_task.h"

namespace base {
namespace {

// Checks in its destructor that it is destroyed on the thread that has made it. Counts the
// destroyed objects in `gone`.
class Affine {
 public:
  explicit Affine(std::atomic<int>& gone) : gone_(gone) {}
  ~Affine() {
    EXPECT_EQ(PlatformThread::CurrentId(), thread_);
    ++gone_;
  }

 private:
  std::atomic<int>& gone_;
  const PlatformThreadId thread_ = PlatformThread::CurrentId();
};

// The thread "Home" posts tasks with replies to the thread "Away". One of the two threads ends
// before, while or after this happens. In any case, a reply must be run and destroyed on "Home" or
// not at all.
TEST(RepliesTest, NeverGoOnAnotherThreadWhicheverEndsFirst) {
  constexpr int kRounds = 150, kPosts = 20;
  // This variable is static because some callbacks are never destroyed, and refer to it until the
  // process ends.
  static std::atomic<int> gone = 0;
  for (int round = 0; round < kRounds; ++round) {
    std::optional<Thread> home("Home"), away("Away");
    ASSERT_TRUE(home->Start() && away->Start());
    home->task_runner()->PostTask(
        FROM_HERE, BindOnce([runner = away->task_runner()] {
          for (int i = 0; i < kPosts; ++i) {
            const auto keep = [](std::unique_ptr<Affine>) {};
            runner->PostTaskAndReply(FROM_HERE, BindOnce([] {}),
                                     BindOnce(keep, std::make_unique<Affine>(gone)));
            const auto run = [](OnceClosure callback) { std::move(callback).Run(); };
            runner->PostTask(FROM_HERE, BindOnce(run, BindPostTaskToCurrentDefault(BindOnce(
                                                          keep, std::make_unique<Affine>(gone)))));
          }
        }));
    std::optional<Thread>& first = round % 2 ? home : away;
    if (round % 3) first->WaitUntilThreadStarted();
    first.reset();
  }
  EXPECT_GT(gone, 0);
}

}  // namespace
}  // namespace base
