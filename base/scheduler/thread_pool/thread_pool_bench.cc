/*
 * Posts the same flood of tiny tasks to this pool and to `boost::asio::thread_pool`, each with the
 * same number of threads, and hands both runs to `testing::CompareWith`.
 */
#include <atomic>
#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

#include "base/functional/bind.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/synchronization/waitable_event.h"
#include "testing/bench.h"

namespace base {
namespace {

constexpr int kTasks = 100'000;
constexpr size_t kThreads = 7;

// Calls `post(task)` for each of the tasks, and waits until all of them have run.
template <typename Post>
void RunTasks(Post post) {
  std::atomic<int> remaining = kTasks;
  WaitableEvent done;
  for (int i = 0; i < kTasks; ++i)
    post([&remaining, &done] {
      // `fetch_sub` returns the old value, so only the task that takes the counter from 1 to 0
      // signals.
      if (remaining.fetch_sub(1, std::memory_order_acq_rel) == 1) done.Signal();
    });
  // The tasks refer to the two locals above, so this function mustn't return earlier.
  done.Wait();
}

}  // namespace
}  // namespace base

int main() {
  base::ThreadPoolImpl ours("");
  ours.Start(base::ThreadPoolInstance::InitParams(base::kThreads));
  boost::asio::thread_pool theirs(base::kThreads);
  testing::CompareWith(
      "boost::asio::thread_pool",
      [&] {
        base::RunTasks([&](auto task) {
          ours.PostDelayedTask(FROM_HERE, {}, base::BindOnce(task), base::TimeDelta());
        });
      },
      [&] { base::RunTasks([&](auto task) { boost::asio::post(theirs, task); }); });
}
