/*
 * Tests the shared memory of a link from both of its ends, on a simulated network. `Connect` links
 * two nodes and keeps the memory of each end in `a_` and `b_`. After that, messages wait until a
 * test calls `DeliverAll`, so a test can look at the time in which one node has added a buffer and
 * the other doesn't know it yet.
 */
#include "ipc_core/memory/node_link_memory.h"

#include <gtest/gtest.h>

#include <optional>
#include <vector>

#include "base/functional/bind.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

// Stops growth for the bytes of parcels, so that `AllocateFragment` depends on the existing
// buffers alone. Requests for link states can still add buffers.
constexpr CreateNodeOptions kFixedCapacity{.memory_flags = kMemoryFixedParcelCapacity};
// The region has 94976 / 64 = 1484 blocks, but its first block is never handed out, which leaves
// 1483.
constexpr size_t kLinkStatesInPrimaryBuffer = 94976 / 64 - 1;

class NodeLinkMemoryTest : public testing::Test {
 protected:
  // Connects a broker, on side A, with a non-broker on side B.
  void Connect(const CreateNodeOptions* options_a, const CreateNodeOptions* options_b,
               uint32_t flags_b = 0) {
    const Handle a = network_.AddBroker(options_a);
    const Handle b = network_.AddNonBroker(options_b);
    connection_ = network_.Connect(a, b, 0, flags_b);
    CloseAll({connection_.portal_a, connection_.portal_b});
    network_.DeliverAll();
    // These references keep the memory alive even after a test cuts the connection.
    a_ = &LinkBetween(a, b)->memory();
    b_ = &LinkBetween(b, a)->memory();
  }

  // Allocates all link states of the primary buffer, and requests one more.
  void AskForOneStateTooMany(NodeLinkMemory& memory) {
    // Ends when the blocks of 64 bytes run out, because larger blocks aren't used in their place.
    while (!memory.AllocateFragment(64).is_null()) {
    }
    memory.AllocateRouterLinkState(base::BindOnce([this](FragmentRef state) { answer_ = state; }));
  }

  TestNetwork network_;
  TestNetwork::Connection connection_;
  base::scoped_refptr<NodeLinkMemory> a_;
  base::scoped_refptr<NodeLinkMemory> b_;
  // Empty until the callback has run. A failed request stores a null reference, so the two cases
  // can be told apart.
  std::optional<FragmentRef> answer_;
};

TEST_F(NodeLinkMemoryTest, NodesCountIdsByThemselvesOnlyIfBothCan) {
  const CreateNodeOptions enabled{.enabled_features = &kFeatureLocalIdAllocation,
                                  .num_enabled_features = 1};
  CreateNodeOptions overruled = enabled;
  overruled.disabled_features = &kFeatureLocalIdAllocation;
  overruled.num_disabled_features = 1;

  Connect(&enabled, &overruled);
  // Side B has the feature both enabled and disabled, and disabling wins, so the nodes share one
  // counter. Side B takes 12 and 13, and side A continues with 14.
  EXPECT_EQ(b_->AllocateSublinkIds(2), SublinkId{12});
  EXPECT_EQ(a_->AllocateSublinkIds(1), SublinkId{14});
  EXPECT_EQ(a_->AllocateBufferId(), BufferId{1});
  EXPECT_EQ(b_->AllocateBufferId(), BufferId{2});

  Connect(&enabled, &enabled);
  // Now both nodes start at 12 on their own, and only the bit of side B separates their ids.
  EXPECT_EQ(b_->AllocateSublinkIds(2), SublinkId{12 | kSideBIdBit});
  EXPECT_EQ(a_->AllocateSublinkIds(1), SublinkId{12});
  EXPECT_EQ(b_->AllocateBufferId(), BufferId{1 | kSideBIdBit});
}

TEST_F(NodeLinkMemoryTest, TakesTheSmallestBlockThatExists) {
  Connect(&kFixedCapacity, &kFixedCapacity);
  // Each offset is the start of a region plus one block, such as 1024 + 64 = 1088, because the
  // first block isn't handed out. A request for 100 bytes gets 256, since the primary buffer has
  // no blocks of 128.
  constexpr struct {
    size_t asked;
    uint32_t offset;
    uint32_t size;
  } kCases[] = {{0, 0, 0},
                {1, 1088, 64},
                {100, 96256, 256},
                {257, 98816, 512},
                {1024, 103424, 1024},
                {2000, 108544, 2048},
                {4096, 118784, 4096},
                {4097, 0, 0}};
  for (const auto& [asked, offset, size] : kCases) {
    const Fragment fragment = a_->AllocateFragment(asked);
    EXPECT_EQ(fragment.offset(), offset) << asked;
    EXPECT_EQ(fragment.size(), size) << asked;
    EXPECT_EQ(b_->GetFragment(fragment.descriptor()).address(), fragment.address());
  }
  EXPECT_TRUE(a_->AllocateFragmentBestEffort(2048).is_null());
  // The search falls from 1 MiB to 4096, where two of the four blocks are still free.
  EXPECT_EQ(a_->AllocateFragmentBestEffort(SIZE_MAX).size(), 4096u);
}

TEST_F(NodeLinkMemoryTest, GrowsForPayloadsUpToALimitAndReusesOlderBuffers) {
  Connect(nullptr, nullptr);
  constexpr size_t kSize = 64 << 10;
  std::vector<Fragment> fragments;
  for (int i = 0; i < 100; ++i) {
    // A call that finds no free block returns null but adds a buffer, so the next call succeeds.
    // The 100 calls are more than the 35 successes and 5 additions need.
    if (const Fragment got = a_->AllocateFragment(kSize); !got.is_null()) fragments.push_back(got);
  }
  // Each added buffer has 7 usable blocks. Buffers are added until all blocks of this size together
  // have at least 2 MiB, which takes 5 buffers.
  ASSERT_EQ(fragments.size(), 35u);

  const FragmentDescriptor first = fragments[0].descriptor();
  EXPECT_TRUE(b_->GetFragment(first).is_pending());
  int num_calls = 0;
  b_->WaitForBufferAsync(first.buffer_id, base::BindOnce([&] { ++num_calls; }));
  EXPECT_EQ(num_calls, 0);
  network_.DeliverAll();
  EXPECT_EQ(num_calls, 1);
  EXPECT_TRUE(b_->FreeFragment(b_->GetFragment(first)));
  // The other 34 blocks are in use and the limit is reached, so only the block that side B has
  // just freed can be returned.
  EXPECT_EQ(a_->AllocateFragment(kSize).descriptor(), first);
}

TEST_F(NodeLinkMemoryTest, ResolvesOnlyRangesWithinABuffer) {
  Connect(nullptr, nullptr);
  // 131064 + 8 is exactly the end of the buffer at 131072, and one more byte is too many.
  EXPECT_TRUE(a_->GetFragment({kPrimaryBufferId, 131064, 8}).is_resolved());
  EXPECT_TRUE(a_->GetFragment({kPrimaryBufferId, 131064, 9}).is_null());
  // In 32 bits, this offset plus 16 would wrap around to 8 and seem to be within the buffer.
  EXPECT_TRUE(a_->GetFragment({kPrimaryBufferId, 0xfffffff8, 16}).is_null());
}

TEST_F(NodeLinkMemoryTest, ALinkStateIsFreedOnceByWhicheverNodeLetsGoLast) {
  Connect(&kFixedCapacity, &kFixedCapacity);
  FragmentRef ours = a_->TryAllocateRouterLinkState();
  // The copy raises the count to 2, and `Release` passes that second reference on as a descriptor,
  // as a message would.
  FragmentRef theirs = b_->AdoptRouterLinkState(FragmentRef(ours).Release());
  ours.reset();
  EXPECT_EQ(CountFreeLinkStates(*a_), kLinkStatesInPrimaryBuffer - 1);
  theirs.reset();
  EXPECT_EQ(CountFreeLinkStates(*a_), kLinkStatesInPrimaryBuffer);
}

TEST_F(NodeLinkMemoryTest, ADelegateAllocatesForANodeThatMayNot) {
  Connect(&kFixedCapacity, &kFixedCapacity, kConnectNodeToAllocationDelegate);
  AskForOneStateTooMany(*b_);
  // This request doesn't start another allocation, because one is already running.
  EXPECT_TRUE(b_->TryAllocateRouterLinkState().is_null());
  EXPECT_FALSE(answer_);
  network_.DeliverAll();
  ASSERT_TRUE(answer_);
  EXPECT_TRUE(a_->GetFragment(answer_->descriptor()).is_resolved());
  // The added buffer has 65536 / 64 = 1024 blocks. One is never handed out and one holds the new
  // state. The primary buffer adds nothing, because its blocks are used up.
  EXPECT_EQ(CountFreeLinkStates(*a_), 65536u / 64 - 2);
}

TEST_F(NodeLinkMemoryTest, WhoeverWaitsForMemoryIsToldThatNoneWillCome) {
  for (const bool link_breaks : {false, true}) {
    answer_.reset();
    // The first pass leaves memory refused, but the second needs some to connect.
    network_.RefuseMemory(false);
    Connect(&kFixedCapacity, &kFixedCapacity, kConnectNodeToAllocationDelegate);
    AskForOneStateTooMany(*b_);
    if (link_breaks) {
      network_.Cut(connection_.end_a);
    } else {
      network_.RefuseMemory(true);
    }
    network_.DeliverAll();
    ASSERT_TRUE(answer_);
    EXPECT_TRUE(answer_->is_null());
  }
}

TEST_F(NodeLinkMemoryTest, TakesOnlyUsableBuffers) {
  Connect(nullptr, nullptr);
  // The cases share one pool, so their order matters. The rejected ones leave id 1 unused until
  // the buffer of 512 bytes takes it, and the next case fails only because the id is then in use.
  // 32767 blocks are accepted, and 32768 are one too many.
  constexpr struct {
    BufferId id;
    size_t block_size;
    size_t size;
    bool is_taken;
  } kCases[] = {
      {BufferId{1}, 64, 448, false},        {BufferId{1}, 0, 4096, false},
      {BufferId{1}, 32, 4096, false},       {BufferId{1}, 96, 4096, false},
      {BufferId{1}, 64, 64 * 32768, false}, {kNullBufferId, 64, 512, false},
      {kPrimaryBufferId, 64, 512, false},   {BufferId{1}, 64, 512, true},
      {BufferId{1}, 128, 4096, false},      {BufferId{2}, 64, 64 * 32767, true},
  };
  for (const auto& [id, block_size, size, is_taken] : kCases) {
    EXPECT_EQ(a_->AddBlockBuffer(id, block_size, DriverMemory::Allocate(network_.driver(), size)),
              is_taken)
        << block_size << " in " << size;
  }
}

}  // namespace
}  // namespace ipc_core
