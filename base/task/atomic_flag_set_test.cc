#include "base/task/atomic_flag_set.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "base/functional/bind.h"

namespace base {
namespace {

RepeatingClosure Call(std::function<void()> function) {
  return BindRepeating([function = std::move(function)] { function(); });
}

TEST(AtomicFlagSetTest, RunsTheCallbackOfEachActiveFlagOnce) {
  AtomicFlagSet set;
  std::vector<int> runs(130);
  std::vector<AtomicFlagSet::AtomicFlag> flags;
  for (int& count : runs) flags.push_back(set.AddFlag(Call([&count] { ++count; })));
  for (const int i : {0, 63, 64, 129}) flags[i].SetActive(true);
  flags[0].SetActive(true);
  flags[63].SetActive(false);
  set.RunActiveCallbacks();
  set.RunActiveCallbacks();
  for (int i = 0; i < 130; ++i) EXPECT_EQ(runs[i], i == 0 || i == 64 || i == 129) << i;

  // A new flag is inactive, even if it takes the place of a flag that was active.
  flags[5].SetActive(true);
  flags[5].ReleaseAtomicFlag();
  flags[5] = set.AddFlag(Call([] { FAIL(); }));
  set.RunActiveCallbacks();
}

TEST(AtomicFlagSetTest, CallbacksMayChangeTheSet) {
  AtomicFlagSet set;
  int runs = 0;
  AtomicFlagSet::AtomicFlag again, self, later;
  std::vector<AtomicFlagSet::AtomicFlag> added;
  again = set.AddFlag(Call([&] {
    ++runs;
    again.SetActive(true);
  }));
  self = set.AddFlag(Call([&] {
    self.ReleaseAtomicFlag();
    later.ReleaseAtomicFlag();
    for (int i = 0; i < 200; ++i) added.push_back(set.AddFlag(Call([] { FAIL(); })));
  }));
  later = set.AddFlag(Call([] { FAIL(); }));
  for (auto* flag : {&again, &self, &later}) flag->SetActive(true);
  set.RunActiveCallbacks();
  EXPECT_EQ(runs, 1);
  EXPECT_EQ(added.size(), 200u);
  set.RunActiveCallbacks();
  EXPECT_EQ(runs, 2);
}

TEST(AtomicFlagSetTest, AGroupGoesWithItsLastFlagAlsoDuringASweep) {
  AtomicFlagSet set;
  std::vector<AtomicFlagSet::AtomicFlag> flags;
  for (int i = 0; i < 65; ++i) flags.push_back(set.AddFlag(Call([&flags] { flags.clear(); })));
  EXPECT_EQ(set.group_count_for_testing(), 2u);
  flags.pop_back();
  EXPECT_EQ(set.group_count_for_testing(), 1u);
  flags[0].SetActive(true);
  set.RunActiveCallbacks();
  EXPECT_EQ(set.group_count_for_testing(), 0u);
  flags.push_back(set.AddFlag(Call([] {})));
  EXPECT_EQ(set.group_count_for_testing(), 1u);
}

TEST(AtomicFlagSetTest, LosesNoActivationByOtherThreads) {
  constexpr int kThreads = 3, kMessages = 3000;
  AtomicFlagSet set;
  // `sent` is written and read without any memory ordering. Only the flag makes the last value
  // visible to the thread of the set.
  struct Mailbox {
    std::atomic<int> sent = 0;
    int received = 0;
    AtomicFlagSet::AtomicFlag flag;
  } mailboxes[kThreads];
  std::vector<std::thread> senders;
  for (Mailbox& mailbox : mailboxes) {
    mailbox.flag = set.AddFlag(
        Call([&mailbox] { mailbox.received = mailbox.sent.load(std::memory_order_relaxed); }));
    senders.emplace_back([&mailbox] {
      for (int i = 1; i <= kMessages; ++i) {
        mailbox.sent.store(i, std::memory_order_relaxed);
        mailbox.flag.SetActive(true);
      }
    });
  }
  for (int i = 0; i < 1000; ++i) set.RunActiveCallbacks();
  for (std::thread& sender : senders) sender.join();
  set.RunActiveCallbacks();
  for (const Mailbox& mailbox : mailboxes) EXPECT_EQ(mailbox.received, kMessages);
}

}  // namespace
}  // namespace base
