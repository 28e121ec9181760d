#include "components/exe_delta/byte_view.h"

#include <gtest/gtest.h>

#include <vector>

#include "base/allocator/partition_arena/partition.h"

namespace exe_delta {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(ByteViewTest, EndsTheProcessRatherThanReadOutside) {
  const Bytes bytes(8);
  const ByteView view = bytes;
  EXPECT_EQ(view.SubView(8, 0).size(), 0u);
  EXPECT_DEATH(view.SubView(4, SIZE_MAX), "");
  EXPECT_DEATH(view.Read<uint32_t>(5), "");
  EXPECT_DEATH(view[8], "");
}

TEST(BufferCursorTest, SkipsWhatThereIs) {
  const Bytes bytes(4);
  BufferCursor cursor(bytes);
  EXPECT_FALSE(cursor.Skip(10));
  EXPECT_TRUE(cursor.empty());
  EXPECT_TRUE(BufferCursor(bytes, 5).empty());
}

TEST(BufferCursorTest, FailedReadsConsumeNothing) {
  const Bytes bytes = {0x80, 0x81, 0x82};
  BufferCursor cursor(bytes);
  uint32_t word = 0;
  int32_t number = 0;
  ByteView region;
  EXPECT_FALSE(cursor.ReadValue(word));
  EXPECT_FALSE(cursor.ReadRegion(4, region));
  EXPECT_FALSE(cursor.TakeBytes(Bytes{0x80, 0x82}));
  EXPECT_FALSE(cursor.ReadUleb128(word));
  EXPECT_FALSE(cursor.ReadSleb128(number));
  EXPECT_FALSE(cursor.SkipLeb128());
  EXPECT_EQ(cursor.size(), 3u);
}

TEST(BufferCursorTest, ReadsLeb128) {
  const struct {
    Bytes bytes;
    uint32_t value;
    int32_t signed_value;
  } kCases[] = {
      {{0x80, 0x7F}, 0x3F80, -128},
      {{0x7F}, 0x7F, -1},
      {{0x3F}, 0x3F, 0x3F},
      {{0xFF, 0xFF, 0xFF, 0xFF, 0x7F}, 0xFFFFFFFF, -1},
      {{0x80, 0x80, 0x80, 0x80, 0x07}, 0x70000000, 0x70000000},
  };
  for (const auto& [bytes, value, signed_value] : kCases) {
    uint32_t read = 0;
    int32_t signed_read = 0;
    EXPECT_TRUE(BufferCursor(bytes).ReadUleb128(read));
    EXPECT_TRUE(BufferCursor(bytes).ReadSleb128(signed_read));
    EXPECT_EQ(read, value);
    EXPECT_EQ(signed_read, signed_value);
  }
  const Bytes endless(6, 0x80);
  EXPECT_FALSE(BufferCursor(endless).SkipLeb128());
}

TEST(BufferCursorTest, AlignsFromTheStartOfTheImage) {
  const Bytes bytes(10);
  const ByteView image = bytes;
  BufferCursor cursor(image, 5);
  EXPECT_TRUE(cursor.AlignTo(image, 4));
  EXPECT_EQ(cursor.size(), 2u);
  EXPECT_TRUE(cursor.AlignTo(image, 4));
  EXPECT_EQ(cursor.size(), 2u);
  cursor.Skip(1);
  EXPECT_FALSE(cursor.AlignTo(image, 4));
  EXPECT_EQ(cursor.size(), 1u);
}

TEST(ByteViewDeathTest, NoneReachesBeyondItsAllocation) {
  auto* const bytes = static_cast<uint8_t*>(partition_arena::InternalPartition().Alloc(32));
  EXPECT_EQ(ByteView(bytes + 1, 31).size(), 31u);
  EXPECT_DEATH(ByteView(bytes + 1, 32), "");
  partition_arena::Partition::Free(bytes);
}

}  // namespace
}  // namespace exe_delta
