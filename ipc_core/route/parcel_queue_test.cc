/*
 * Tests the queue through its public methods: random arrival compared with a simple model, then
 * the limits for parcel numbers and the final length, and early termination. Parcels go in through
 * a helper that also checks who owns them afterwards.
 */
#include "ipc_core/route/parcel_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

namespace ipc_core {
namespace {

using enum ParcelQueue::Outcome;

ParcelQueue::Outcome Push(ParcelQueue& queue, SequenceNumber number, size_t size = 0) {
  auto parcel = std::make_unique<Parcel>(number);
  parcel->AllocateData(size, false, nullptr);
  const ParcelQueue::Outcome outcome = queue.Push(parcel);
  EXPECT_EQ(parcel == nullptr, outcome == kAccepted) << "a refused parcel is handed back";
  return outcome;
}

TEST(ParcelQueueTest, HandsOutInOrderWhatArrivesInAny) {
  constexpr SequenceNumber kBase = 70;
  std::vector<size_t> order(300);
  std::iota(order.begin(), order.end(), 0);
  // The fixed seed repeats the same order in each run, so a failure can be reproduced.
  std::ranges::shuffle(order, std::mt19937(1));

  ParcelQueue queue(kBase);
  std::vector<bool> arrived(order.size());
  size_t popped = 0;
  for (const size_t i : order) {
    ASSERT_EQ(Push(queue, kBase + i, i), kAccepted);
    arrived[i] = true;
    // Finds the first missing index from `popped` on. Parcel `i` has `i` bytes, so the expected
    // byte count is the sum of the indices before it.
    size_t end = popped;
    uint64_t bytes = 0;
    for (; end < arrived.size() && arrived[end]; ++end) bytes += end;
    ASSERT_EQ(queue.available_count(), end - popped);
    ASSERT_EQ(queue.available_bytes(), bytes);
    if (const auto parcel = queue.Pop()) {
      ASSERT_EQ(parcel->sequence_number(), kBase + popped++);
    }
  }
  // Popped parcels count too, so the length is 370 even if some parcels are still in the queue.
  EXPECT_EQ(queue.current_length(), kBase + order.size());
}

TEST(ParcelQueueTest, RefusesParcelsWithoutAPlace) {
  ParcelQueue queue(10);
  ASSERT_EQ(Push(queue, 10, 1), kAccepted);
  ASSERT_EQ(Push(queue, 12, 2), kAccepted);
  // Only 11 is missing below 12. The highest number allowed is 10 + 1'000'000, and that limit is
  // itself included.
  constexpr struct {
    SequenceNumber number;
    ParcelQueue::Outcome outcome;
  } kCases[] = {{9, kRefused},
                {10, kRefused},
                {12, kRefused},
                {1'000'011, kTooFarAhead},
                {UINT64_MAX, kTooFarAhead},
                {1'000'010, kAccepted}};
  for (const auto& [number, outcome] : kCases)
    EXPECT_EQ(Push(queue, number, 100), outcome) << number;

  ASSERT_EQ(Push(queue, 11, 4), kAccepted);
  // 1 + 4 + 2 bytes. The parcel 1'000'010 still waits behind a gap, so its 100 bytes don't count.
  EXPECT_EQ(queue.available_bytes(), 7u) << "the first copies stay";
}

TEST(ParcelQueueTest, TakesOneFinalLengthBeyondItsParcels) {
  ParcelQueue queue(5);
  EXPECT_EQ(queue.SetFinalLength(4), kRefused);
  ASSERT_EQ(Push(queue, 6), kAccepted);
  EXPECT_EQ(queue.SetFinalLength(6), kRefused);
  // This is 1'000'001 above the base, one more than the window allows.
  EXPECT_EQ(queue.SetFinalLength(1'000'006), kTooFarAhead);
  EXPECT_EQ(queue.SetFinalLength(7), kAccepted);
  EXPECT_EQ(queue.SetFinalLength(7), kRefused);
  EXPECT_EQ(Push(queue, 7), kRefused);

  EXPECT_TRUE(queue.ExpectsMore());
  ASSERT_EQ(Push(queue, 5), kAccepted);
  EXPECT_FALSE(queue.ExpectsMore());
  queue.Pop();
  EXPECT_FALSE(queue.IsFullyConsumed());
  queue.Pop();
  EXPECT_TRUE(queue.IsFullyConsumed());
  // The queue is empty, but the sequence has ended at 7, so no number is left to skip.
  EXPECT_FALSE(queue.TrySkipNext());
}

TEST(ParcelQueueTest, TerminatesAtTheFirstGap) {
  ParcelQueue queue;
  for (const SequenceNumber number : {0, 1, 3}) ASSERT_EQ(Push(queue, number), kAccepted);
  ASSERT_EQ(queue.SetFinalLength(9), kAccepted);

  // Parcel 2 is missing, so the final length drops from 9 to 2.
  const auto removed = queue.TerminateAtCurrentLength();
  ASSERT_EQ(removed.size(), 1u);
  EXPECT_EQ(removed[0]->sequence_number(), 3u);
  EXPECT_EQ(queue.final_length(), 2u);
  EXPECT_EQ(queue.available_count(), 2u);
}

}  // namespace
}  // namespace ipc_core
