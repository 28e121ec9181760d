#include "components/exe_delta/pe_relocs.h"

#include <gtest/gtest.h>

#include <vector>

#include "components/exe_delta/testing/log_capture.h"

namespace exe_delta {
namespace {

// The offset of the relocation table. The tests use a file of 0x1000 bytes, which is loaded at the
// address 0x3000.
constexpr ImageOffset kTable = 0x400;

class PeRelocsTest : public ::testing::Test {
 protected:
  PeRelocsTest() : image_(0x1000) {
    EXPECT_EQ(map_.Initialize({{0, 0x1000, 0x3000, 0x1000}}), AddressMapStatus::kOk);
  }

  // Writes a relocation table. Each block consists of the address of its page, its size and its
  // entries.
  void WriteTable(const std::vector<std::vector<uint32_t>>& blocks) {
    size_ = 0;
    const MutableByteView view(image_);
    for (const std::vector<uint32_t>& block : blocks) {
      const size_t begin = kTable + size_;
      view.Write<uint32_t>(begin, block[0]);
      view.Write<uint32_t>(begin + 4, block[1]);
      for (size_t i = 2; i < block.size(); ++i) {
        view.Write<uint16_t>(begin + 4 + i * 2, static_cast<uint16_t>(block[i]));
      }
      size_ += 8 + (block.size() - 2) * 2;
    }
  }

  PeRelocTable Scan() const { return ScanRelocBlocks(image_, {kTable, size_}); }

  std::vector<Reference> Read(uint32_t address_width, ImageOffset lo = 0, ImageOffset hi = 0x1000) {
    const PeRelocTable table = Scan();
    PeRelocReader reader(image_, table, address_width, lo, hi, map_);
    std::vector<Reference> references;
    while (const auto reference = reader.Next()) references.push_back(*reference);
    return references;
  }

  std::vector<uint8_t> image_;
  size_t size_ = 0;
  AddressMap map_;
};

TEST_F(PeRelocsTest, RefusesTablesWithMalformedBlocks) {
  const struct {
    const char* what;
    std::vector<std::vector<uint32_t>> blocks;
    LocationList found;
  } kCases[] = {
      {"none", {}, {}},
      {"without entries", {{0x3000, 8}}, {kTable}},
      {"two", {{0x3000, 12, 0, 0}, {0x4000, 8}}, {kTable, kTable + 12}},
      {"odd number of entries", {{0x3000, 10, 0}}, {}},
      {"less than a header", {{0x3000, 8}, {0x3000, 4}}, {}},
      {"beyond the table", {{0x3000, 8}, {0x3000, 12}}, {}},
      {"bytes left over", {{0x3000, 8, 0, 0}}, {}},
  };
  for (const auto& [what, blocks, found] : kCases) {
    WriteTable(blocks);
    EXPECT_EQ(Scan().blocks, found) << what;
  }
}

TEST_F(PeRelocsTest, ReadsEntriesOfOneTypeThatReferToTheFile) {
  WriteTable({{0x3000, 20, 0x3010, 0xA020, 0x0000, 0x3FFC, 0x3FFD, 0xAFF9},
              {0x4000, 12, 0x3010, 0xA010},
              {0x3000, 8},
              {0x3000, 12, 0xAFF8, 0}});
  EXPECT_EQ(Read(4), (std::vector<Reference>{{0x408, 0x010}, {0x40E, 0xFFC}}));
  EXPECT_EQ(Read(8), (std::vector<Reference>{{0x40A, 0x020}, {0x430, 0xFF8}}));
}

TEST_F(PeRelocsTest, ReadsWholeEntriesInARange) {
  WriteTable({{0x3000, 12, 0x3001, 0x3002}, {0x3000, 12, 0x3003, 0x3004}});
  const Reference a = {0x408, 1}, b = {0x40A, 2}, c = {0x414, 3}, d = {0x416, 4};
  const struct {
    ImageOffset lo;
    ImageOffset hi;
    std::vector<Reference> found;
  } kCases[] = {
      {0, 0x400, {}},         {0x418, 0x1000, {}},          {0x40A, 0x40A, {}},
      {0, 0x40A, {a}},        {0x409, 0x40C, {b}},          {0x408, 0x40B, {a}},
      {0x40B, 0x416, {c}},    {0x40C, 0x418, {c, d}},       {0x415, 0x418, {d}},
      {0x402, 0x415, {a, b}}, {0x400, 0x418, {a, b, c, d}},
  };
  for (const auto& [lo, hi, found] : kCases) EXPECT_EQ(Read(4, lo, hi), found) << lo << " " << hi;
}

TEST_F(PeRelocsTest, WritesEntriesOfTheirPage) {
  WriteTable({{0x2800, 12, 0x0000, 0x0000}});
  const PeRelocTable table = Scan();
  const auto write = [&](ImageOffset location, ImageOffset target) {
    testing::LogCapture log;
    PeRelocWriter(image_, table, 4, map_).Write({location, target});
    return log.Take();
  };
  EXPECT_EQ(write(0x408, 0x7FF), "");
  EXPECT_EQ(ByteView(image_).Read<uint16_t>(0x408), 0x3FFF);
  EXPECT_EQ(write(0x40A, 0x800), "Invalid RVA at 0000040A.\n");
  EXPECT_EQ(ByteView(image_).Read<uint16_t>(0x40A), 0);

  const std::vector<uint8_t> before = image_;
  write(0x3FE, 0x010);
  write(0xFFF, 0x010);
  EXPECT_EQ(image_, before);
}

}  // namespace
}  // namespace exe_delta
