/*
 * Checks that nested muting changes a thread's byte count once, and that thread slots are cleared,
 * reused and kept distinct across chunks.
 */
#include <gtest/gtest.h>

#include <latch>
#include <set>
#include <thread>
#include <vector>

#include "base/allocator/dispatcher/poisson_allocation_sampler.h"
#include "base/allocator/dispatcher/tls.h"

namespace base {
namespace {

TEST(PoissonAllocationSamplerTest, OnlyTheOutermostMuteScopeCounts) {
  SamplerThreadState& state = PoissonAllocationSampler::CurrentThreadState();
  state.accumulated_bytes = 7;
  {
    const PoissonAllocationSampler::ScopedMuteThreadSamples outer;
    state.accumulated_bytes += 100;
    { const PoissonAllocationSampler::ScopedMuteThreadSamples inner; }
    EXPECT_TRUE(state.muted);
    // The inner scope found the thread already muted, so it neither subtracted the offset again
    // nor restored the count when it ended.
    EXPECT_EQ(state.accumulated_bytes, 107 - 0x20000000);
  }
  EXPECT_FALSE(state.muted);
  EXPECT_EQ(state.accumulated_bytes, 7);
}

TEST(TlsSystemTest, AThreadThatEndsLeavesItsSlotClearedToTheNext) {
  TlsSystem system("test");
  SamplerThreadState* first = nullptr;
  std::thread([&] { (first = &system.GetThreadSlot())->muted = true; }).join();
  std::thread([&] {
    // `join` returned after the first thread had released its slot, so the search finds that slot
    // first.
    EXPECT_EQ(&system.GetThreadSlot(), first);
    EXPECT_FALSE(first->muted);
  }).join();
}

TEST(TlsSystemTest, GrowsForMoreThreadsThanAChunkHolds) {
  TlsSystem system("test");
  std::vector<SamplerThreadState*> slots(TlsSystem::kSlotsPerChunk + 3);
  // Keeps each thread alive until all 514 have a slot. Otherwise a thread could reuse the slot of
  // one that ended.
  std::latch all_have_one(std::ssize(slots));
  std::vector<std::thread> threads;
  for (SamplerThreadState*& slot : slots) {
    threads.emplace_back([&] {
      slot = &system.GetThreadSlot();
      all_have_one.arrive_and_wait();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(std::set(slots.begin(), slots.end()).size(), slots.size());
}

}  // namespace
}  // namespace base
