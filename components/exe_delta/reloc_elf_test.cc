/*
 * Checks how ELF relocations are sorted, read and written, using a small image in memory. The
 * fixture owns the bytes and one address map. Tests that read store entries in the image first,
 * then drain a reader into a list and compare locations and targets together. Addresses and file
 * offsets differ by 0x3000 throughout, so the address 0x3010 stands for the target 0x10.
 */
#include "components/exe_delta/reloc_elf.h"

#include <gtest/gtest.h>

#include <vector>

#include "components/exe_delta/testing/log_capture.h"

namespace exe_delta {
namespace {

constexpr ElfRelocType k32Bit = {4, 23};
constexpr ElfRelocType k64Bit = {8, 1027};

// The tests use a file of 0x1000 bytes, which is loaded at the address 0x3000.
class ElfRelocTest : public ::testing::Test {
 protected:
  ElfRelocTest() : image_(0x1000) {
    EXPECT_EQ(map_.Initialize({{0, 0x1000, 0x3000, 0x1000}}), AddressMapStatus::kOk);
  }

  // Writes relocations one after the other, beginning at `offset`. Each consists of an address and
  // a type.
  template <typename Word>
  void WriteEntries(ImageOffset offset, size_t entry_size,
                    const std::vector<std::pair<uint64_t, uint64_t>>& entries) {
    for (const auto& [address, info] : entries) {
      MutableByteView(image_).Write<Word>(offset, static_cast<Word>(address));
      MutableByteView(image_).Write<Word>(offset + sizeof(Word), static_cast<Word>(info));
      // Moves on by the full entry, which can be longer than the two words written. In 12-byte
      // entries of 32-bit words, the last 4 bytes keep what the image held before.
      offset += static_cast<ImageOffset>(entry_size);
    }
  }

  std::vector<Reference> Read(const ElfRelocType& type,
                              const std::vector<ElfRelocSection>& sections, ImageOffset lo = 0,
                              ImageOffset hi = 0x1000) {
    ElfRelocReader reader(image_, type, sections, lo, hi, map_);
    std::vector<Reference> references;
    while (const auto reference = reader.Next()) references.push_back(*reference);
    EXPECT_FALSE(reader.Next());
    return references;
  }

  std::vector<uint8_t> image_;
  AddressMap map_;
};

// Of the two sections at 0x100, the longer one stays and reaches up to 0x180. The one at 0x17F
// begins on its last byte and is dropped, while the one at 0x180 begins just behind it and stays.
TEST_F(ElfRelocTest, KeepsTheLargestOfOverlappingSections) {
  std::vector<ElfRelocSection> sections = {
      {0x300, 0, 8},    {0x200, 0x20, 8}, {0x100, 0x40, 8},
      {0x100, 0x80, 8}, {0x17F, 0x40, 8}, {0x180, 0x10, 8},
  };
  PrepareElfRelocSections(sections);
  EXPECT_EQ(sections,
            (std::vector<ElfRelocSection>{{0x100, 0x80, 8}, {0x180, 0x10, 8}, {0x200, 0x20, 8}}));
}

TEST_F(ElfRelocTest, ReadsEntriesOfOneTypeThatNameAPlaceInTheFile) {
  // The lowest 8 bits of the second number are the type of the relocation. The reader ignores the
  // other bits, which identify a symbol.
  WriteEntries<uint32_t>(0x100, 12,
                         {{0x3010, 23},
                          {0x3020, 0x1217},
                          {0x3030, 0x1218},
                          {0x2FFF, 23},
                          {0x3FFC, 23},
                          {0x3FFD, 23},
                          {0xFFFFFFFE, 23}});
  // 0x3FFC is the last address at which 4 bytes fit into the file, since 0xFFC + 4 = 0x1000.
  // 0x3FFD is mapped too, but a value there would end one byte too late.
  EXPECT_EQ(Read(k32Bit, {{0x100, 84, 12}}),
            (std::vector<Reference>{{0x100, 0x10}, {0x10C, 0x20}, {0x130, 0xFFC}}));

  WriteEntries<uint64_t>(0x100, 24,
                         {{0x3010, 1027},
                          {0x3020, 0x500000403},
                          {0x3030, 1026},
                          {0x100003040, 1026},
                          {0x100003050, 1027},
                          {0x3FF8, 1027},
                          {0x3FF9, 1027}});
  testing::LogCapture log;
  EXPECT_EQ(Read(k64Bit, {{0x100, 168, 24}}),
            (std::vector<Reference>{{0x100, 0x10}, {0x118, 0x20}, {0x178, 0xFF8}}));
  // Two addresses exceed 32 bits, but just one of them has the wanted type. So entries of other
  // types must be skipped before their address is checked.
  EXPECT_EQ(log.Take(), "Warning: Skipping r_offset whose value exceeds 32-bits.\n");
}

TEST_F(ElfRelocTest, ReadsEntriesInARange) {
  WriteEntries<uint32_t>(0x100, 8, {{0x3001, 23}, {0x3002, 23}});
  WriteEntries<uint32_t>(0x120, 12, {{0x3003, 23}, {0x3004, 23}});
  const std::vector<ElfRelocSection> sections = {{0x100, 16, 8}, {0x120, 24, 12}};
  const Reference a = {0x100, 1}, b = {0x108, 2}, c = {0x120, 3}, d = {0x12C, 4};
  // The start of an entry decides. `b` begins at 0x108, so `hi` = 0x109 includes it although it
  // ends at 0x110, and `lo` = 0x101 leaves out `a`. 0x112 lies between the sections, so reading
  // continues with `c`.
  const struct {
    ImageOffset lo;
    ImageOffset hi;
    std::vector<Reference> found;
  } kCases[] = {
      {0, 0x1000, {a, b, c, d}}, {0, 0x100, {}},         {0x138, 0x1000, {}},
      {0x108, 0x108, {}},        {0x100, 0x108, {a}},    {0x100, 0x109, {a, b}},
      {0x101, 0x120, {b}},       {0x112, 0x130, {c, d}}, {0x121, 0x12C, {}},
      {0x10F, 0x121, {c}},       {0x12C, 0x138, {d}},    {0x104, 0x106, {}},
  };
  for (const auto& [lo, hi, found] : kCases) {
    EXPECT_EQ(Read(k32Bit, sections, lo, hi), found) << std::hex << lo << " " << hi;
  }
}

TEST_F(ElfRelocTest, ReadsAnEntryThatCrossesItsSectionsEndUnlessItLeavesTheFile) {
  WriteEntries<uint32_t>(0x100, 12, {{0x3001, 23}, {0x3002, 23}});
  EXPECT_EQ(Read(k32Bit, {{0x100, 13, 12}}), (std::vector<Reference>{{0x100, 1}, {0x10C, 2}}));
  // A relocation has 8 bytes. The file has only 12 bytes from 0xFF4 on, so it ends within the
  // second relocation.
  WriteEntries<uint32_t>(0xFF4, 8, {{0x3001, 23}});
  // `hi` lies behind the start of the second relocation at 0xFFC, so it's the end of the file that
  // excludes it, not the range.
  EXPECT_EQ(Read(k32Bit, {{0xFF4, 12, 8}}, 0, 0xFFF), (std::vector<Reference>{{0xFF4, 1}}));
}

TEST_F(ElfRelocTest, WritesAddressesIntoEntries) {
  const MutableByteView view(image_);
  view.Write<uint64_t>(0x100, UINT64_MAX);
  ElfRelocWriter(image_, 4, map_).Write({0x100, 0x234});
  EXPECT_EQ(view.Read<uint64_t>(0x100), 0xFFFFFFFF00003234);
  view.Write<uint64_t>(0x100, UINT64_MAX);
  ElfRelocWriter(image_, 8, map_).Write({0x100, 0x234});
  EXPECT_EQ(view.Read<uint64_t>(0x100), 0x3234);

  const std::vector<uint8_t> before = image_;
  // Both writes would end at 0x1001, one byte past the file. They must not even change the bytes
  // that fit.
  ElfRelocWriter(image_, 4, map_).Write({0xFFD, 0x234});
  ElfRelocWriter(image_, 8, map_).Write({0xFF9, 0x234});
  EXPECT_EQ(image_, before);
}

}  // namespace
}  // namespace exe_delta
