/*
 * Checks how parcels use blocks of shared memory: the header's layout, the passing of ownership,
 * the bound on a received size, and a put that accepts less room than it asked for. The fixture
 * connects two nodes and takes the memory of their link. The first two tests use `Parcel` directly
 * on it, while the last goes through the portals.
 */
#include "ipc_core/objects/parcel.h"

#include <gtest/gtest.h>
#include <string.h>

#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

class ParcelTest : public testing::Test {
 protected:
  ParcelTest() {
    // The messages are delivered first, so that the link and its memory can be looked up before
    // further memory is refused.
    network_.DeliverAll();
    memory_ = &LinkBetween(a_, b_)->memory();
    network_.RefuseMemory(true);
  }
  ~ParcelTest() override { CloseAll({connection_.portal_a, connection_.portal_b}); }

  TestNetwork network_;
  const Handle a_ = network_.AddBroker();
  const Handle b_ = network_.AddBroker();
  const TestNetwork::Connection connection_ = network_.Connect(a_, b_);
  base::scoped_refptr<NodeLinkMemory> memory_;
};

TEST_F(ParcelTest, BlockBeginsWithTheCommittedSizeAndIsFreedByItsLastOwner) {
  Parcel sent;
  sent.AllocateData(100, false, memory_.get());
  const Fragment block = sent.data_fragment();
  EXPECT_EQ(sent.data().data(), block.address() + 8);
  sent.CommitData(60);
  // 60 is 0x3c, stored little-endian in the first four bytes. The four reserved bytes are zero.
  EXPECT_EQ(memcmp(block.address(), "\x3c\0\0\0\0\0\0\0", 8), 0);
  sent.ReleaseDataFragment();
  {
    Parcel received;
    ASSERT_TRUE(received.SetDataFromFragment(memory_, block));
    EXPECT_EQ(received.data().size(), 60u);
    EXPECT_NE(memory_->AllocateFragment(block.size()).address(), block.address());
  }
  EXPECT_EQ(memory_->AllocateFragment(block.size()).address(), block.address());
}

TEST_F(ParcelTest, RefusesABlockThatClaimsMoreThanItHolds) {
  const Fragment block = memory_->AllocateFragment(64);
  Parcel parcel;
  // The block has room for 64 - 8 = 56 bytes of data, so 57 is one too many. The accepted size
  // comes last, because the parcel owns the block from then on.
  for (const uint32_t size : {UINT32_MAX, 57u, 56u}) {
    memcpy(block.address(), &size, sizeof(size));
    EXPECT_EQ(parcel.SetDataFromFragment(memory_, block), size == 56) << size;
  }
}

TEST_F(ParcelTest, PartialPutMakesDoWithTheLargestBlock) {
  void* data = nullptr;
  size_t size = 10'000;
  Transaction transaction;
  ASSERT_EQ(Api().BeginPut(connection_.portal_a, kBeginPutAllowPartial, nullptr, &data, &size,
                           &transaction),
            Result::kOk);
  // The largest block has 4096 bytes, and the header takes 8 of them.
  ASSERT_EQ(size, 4096u - 8);
  memset(data, 'x', size);
  ASSERT_EQ(Api().EndPut(connection_.portal_a, transaction, size, nullptr, 0, 0, nullptr),
            Result::kOk);
  network_.DeliverAll();
  EXPECT_EQ(GetText(connection_.portal_b), std::string(size, 'x'));
}

}  // namespace
}  // namespace ipc_core
