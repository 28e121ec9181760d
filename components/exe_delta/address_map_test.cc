#include "components/exe_delta/address_map.h"

#include <gtest/gtest.h>

namespace exe_delta {
namespace {

TEST(AddressMapTest, GivesDanglingAddressesFakeOffsets) {
  AddressMap map;
  ASSERT_EQ(map.Initialize({{0, 0x100, 0x1000, 0x200}}), AddressMapStatus::kOk);
  constexpr struct {
    ImageOffset offset;
    Rva rva;
  } kPairs[] = {{0, 0x1000}, {0xFF, 0x10FF}, {0x1200, 0x1100}, {0x1250, 0x1150}, {0x12FF, 0x11FF}};
  CachedOffsetToRva offset_to_rva(map);
  CachedRvaToOffset rva_to_offset(map);
  for (const auto& [offset, rva] : kPairs) {
    EXPECT_EQ(map.OffsetToRva(offset), rva);
    EXPECT_EQ(map.RvaToOffset(rva), offset);
    EXPECT_EQ(offset_to_rva.Convert(offset), rva);
    EXPECT_EQ(rva_to_offset.Convert(rva), offset);
  }
  for (const ImageOffset offset : {0x100u, 0x1050u, 0x1100u, 0x1300u, kOffsetInvalid}) {
    EXPECT_EQ(map.OffsetToRva(offset), kRvaInvalid) << offset;
    EXPECT_EQ(offset_to_rva.Convert(offset), kRvaInvalid) << offset;
  }
  for (const Rva rva : {0xFFFu, 0x1200u, kRvaInvalid}) {
    EXPECT_EQ(map.RvaToOffset(rva), kOffsetInvalid) << rva;
    EXPECT_EQ(rva_to_offset.Convert(rva), kOffsetInvalid) << rva;
    EXPECT_FALSE(rva_to_offset.IsValid(rva)) << rva;
  }
}

TEST(AddressMapTest, LeavesOutBytesThatAreNotLoaded) {
  AddressMap map;
  // In Windows programs, sections have padding in the file, which isn't loaded. The second section
  // here has no bytes in the file.
  ASSERT_EQ(map.Initialize({{0x400, 0x200, 0x1000, 0x150}, {0, 0, 0x3000, 0x10}}),
            AddressMapStatus::kOk);
  EXPECT_EQ(map.OffsetToRva(0x54F), 0x114Fu);
  EXPECT_EQ(map.OffsetToRva(0x550), kRvaInvalid);
  EXPECT_EQ(map.RvaToOffset(0x3000), 0x550u + 0x3000u);
}

TEST(AddressMapTest, TranslatesThroughTheRightUnit) {
  AddressMap map;
  // The units have a different order in the file than in memory, and the last one has no bytes in
  // the file.
  ASSERT_EQ(map.Initialize({{0x400, 0x100, 0x2000, 0x100},
                            {0x600, 0x100, 0x1000, 0x100},
                            {0x500, 0, 0x3000, 0x100}}),
            AddressMapStatus::kOk);
  CachedOffsetToRva offset_to_rva(map);
  CachedRvaToOffset rva_to_offset(map);
  constexpr struct {
    ImageOffset offset;
    Rva rva;
  } kPairs[] = {{0x410, 0x2010}, {0x610, 0x1010}, {0x700 + 0x3010, 0x3010}, {0x4FF, 0x20FF}};
  for (const auto& [offset, rva] : kPairs) {
    EXPECT_EQ(offset_to_rva.Convert(offset), rva);
    EXPECT_EQ(rva_to_offset.Convert(rva), offset);
  }
  EXPECT_EQ(offset_to_rva.Convert(0x500), kRvaInvalid);
}

TEST(AddressMapTest, JoinsOrRefusesOverlappingUnits) {
  using enum AddressMapStatus;
  const struct {
    const char* what;
    std::vector<AddressMapUnit> units;
    AddressMapStatus status;
  } kCases[] = {
      {"no units", {}, kOk},
      {"only empty ones", {{5, 5, 5, 0}}, kOk},
      {"duplicates", {{0, 9, 0x1000, 9}, {0, 9, 0x1000, 9}}, kOk},
      {"touching", {{0x400, 0x100, 0x1000, 0x100}, {0, 0x100, 0x1100, 0x100}}, kOk},
      {"overlapping", {{0x400, 0x100, 0x1000, 0x100}, {0, 0x100, 0x10FF, 0x100}}, kBadOverlap},
      {"same translation", {{0, 0x100, 0x1000, 0x100}, {0x80, 0x100, 0x1080, 0x100}}, kOk},
      {"bytes over a dangling part",
       {{0, 0x80, 0x1000, 0x100}, {0x80, 0x80, 0x1080, 0x80}},
       kBadOverlapDanglingRva},
      {"offsets overlap", {{0, 0x100, 0x1000, 0x100}, {0x80, 0x100, 0x2000, 0x100}}, kBadOverlap},
      {"no bytes, then bytes at the same offset",
       {{0x400, 0x100, 0x2000, 0x100}, {0x400, 0, 0x1000, 0x100}},
       kOk},
      {"bytes, then none at the same offset",
       {{0x400, 0, 0x2000, 0x100}, {0x400, 0x100, 0x1000, 0x100}},
       kBadOverlap},
      {"offset too large", {{0x7FFFFFFF, 0, 0, 1}}, kOverflow},
      {"address range too large", {{0, 0, 0x7FFFFFFE, 2}}, kOverflow},
      {"no room for fake offsets",
       {{0, 0x40000000, 0x40000000, 0x3FFFFFFF}},
       kFakeOffsetBaseTooLarge},
  };
  for (const auto& [what, units, status] : kCases) {
    EXPECT_EQ(AddressMap().Initialize(units), status) << what;
  }
}

TEST(AddressMapTest, JoinedUnitsKeepTheWholeRange) {
  AddressMap map;
  ASSERT_EQ(map.Initialize({{0x80, 0x80, 0x1080, 0x100}, {0, 0x100, 0x1000, 0x100}}),
            AddressMapStatus::kOk);
  EXPECT_EQ(map.RvaToOffset(0x10FF), 0xFFu);
  EXPECT_EQ(map.RvaToOffset(0x1100), 0x100u + 0x1100u);
  EXPECT_EQ(map.RvaToOffset(0x1180), kOffsetInvalid);
}

}  // namespace
}  // namespace exe_delta
