/*
 * Sends the numbers 1 to 1000 through a guarded queue to three consumer threads, and compares the
 * sum they collect.
 */
#include "base/synchronization/condition_variable.h"

#include <gtest/gtest.h>

#include <deque>
#include <thread>
#include <vector>

namespace base {
namespace {

TEST(ConditionVariableTest, HandsThingsFromThreadToThread) {
  constexpr int kThings = 1000, kConsumers = 3;
  Lock lock;
  ConditionVariable changed(&lock);
  std::deque<int> queue;
  bool closed = false;
  int sum = 0;
  std::vector<std::thread> consumers;
  for (int i = 0; i < kConsumers; ++i) {
    consumers.emplace_back([&] {
      const AutoLock hold(lock);
      while (true) {
        while (queue.empty() && !closed) changed.Wait();
        // The inner loop ends with an empty queue only after `closed` is set, so numbers still
        // queued are taken before the threads return.
        if (queue.empty()) return;
        sum += queue.front();
        queue.pop_front();
      }
    });
  }
  for (int i = 1; i <= kThings; ++i) {
    const AutoLock hold(lock);
    queue.push_back(i);
    changed.Signal();
  }
  {
    const AutoLock hold(lock);
    closed = true;
  }
  // All three consumers may be waiting, so `Signal` could leave two asleep, and `join` would hang.
  changed.Broadcast();
  for (std::thread& consumer : consumers) consumer.join();
  EXPECT_EQ(sum, kThings * (kThings + 1) / 2);
}

}  // namespace
}  // namespace base
