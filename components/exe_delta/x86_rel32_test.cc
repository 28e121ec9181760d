#include "components/exe_delta/x86_rel32.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace exe_delta {
namespace {

using Bytes = std::vector<uint8_t>;

// 256 bytes of code, followed by 256 bytes of data.
constexpr AddressMapUnit kCode = {0, 0x100, 0x1000, 0x100};
constexpr AddressMapUnit kData = {0x100, 0x100, 0x2000, 0x100};

LocationList Collect(const Bytes& code, uint32_t address_width, uint32_t size = 0x100,
                     const LocationList& abs32_locations = {}) {
  Bytes image(0x200);
  std::ranges::copy(code, image.begin());
  AddressMap map;
  EXPECT_EQ(map.Initialize({kCode, kData}), AddressMapStatus::kOk);
  AddressMapUnit section = kCode;
  section.offset_size = size;
  LocationList locations;
  CollectX86Rel32(image, section, address_width, abs32_locations, map, locations);
  return locations;
}

TEST(X86Rel32Test, KnowsInstructionsByTheirBytes) {
  const struct {
    Bytes code;
    LocationList x86;
    LocationList x64;
  } kCases[] = {
      {{0xE8, 0, 0, 0, 0}, {1}, {1}},
      {{0xE9, 0, 0, 0, 0}, {1}, {1}},
      {{0xEA, 0, 0, 0, 0}, {}, {}},
      {{0x0F, 0x7F, 0, 0, 0, 0}, {}, {}},
      {{0x0F, 0x80, 0, 0, 0, 0}, {2}, {2}},
      {{0x0F, 0x8F, 0, 0, 0, 0}, {2}, {2}},
      {{0x0F, 0x90, 0, 0, 0, 0}, {}, {}},
      {{0x89, 0x05, 0, 0, 0, 0}, {}, {2}},
      {{0x48, 0x8B, 0x3D, 0, 0, 0, 0}, {}, {3}},
      {{0x8D, 0x05, 0, 0, 0, 0}, {}, {2}},
      {{0x8D, 0x45, 0, 0, 0, 0}, {}, {}},
      {{0x8A, 0x05, 0, 0, 0, 0}, {}, {}},
      {{0xFF, 0x15, 0, 0, 0, 0}, {}, {2}},
      {{0xFF, 0x25, 0, 0, 0, 0}, {}, {2}},
      {{0xFF, 0x35, 0, 0, 0, 0}, {}, {}},
      // The instructions begin at the address 0x1000. Calls must stay in the code section, which
      // ends at 0x10FF. Operands can also point to the data section, from 0x2000 to 0x20FF.
      {{0xE8, 0xFA, 0, 0, 0}, {1}, {1}},
      {{0xE8, 0xFB, 0, 0, 0}, {}, {}},
      {{0xE8, 0xFB, 0xFF, 0xFF, 0xFF}, {1}, {1}},
      {{0xE8, 0xFA, 0xFF, 0xFF, 0xFF}, {}, {}},
      {{0xE8, 0, 0x10, 0, 0}, {}, {}},
      {{0x8B, 0x05, 0, 0x10, 0, 0}, {}, {2}},
      {{0x8B, 0x05, 0, 0x11, 0, 0}, {}, {}},
      // The distance in the first call contains 0xE8, which looks like a second call. The second
      // call counts only if the first has no valid target.
      {{0xE8, 0xE8, 0, 0, 0, 0}, {1}, {1}},
      {{0xE8, 0, 0xE8, 0, 0, 0, 0}, {3}, {3}},
      // The second byte of this jump looks like a MOV. It counts as a MOV only because the jump has
      // no valid target.
      {{0x0F, 0x8B, 0x05, 0, 0x10, 0, 0}, {}, {3}},
  };
  for (const auto& [code, x86, x64] : kCases) {
    SCOPED_TRACE(::testing::PrintToString(code));
    EXPECT_EQ(Collect(code, kX86AddressWidth), x86);
    EXPECT_EQ(Collect(code, kX64AddressWidth), x64);
    // An instruction that is cut off by the end of the section doesn't count.
    const LocationList& all = x64;
    const uint32_t size = all.empty() ? 0 : all.back() + 4;
    EXPECT_EQ(Collect(code, kX64AddressWidth, size), all);
    EXPECT_TRUE(size == 0 || Collect(code, kX64AddressWidth, size - 1).empty());
  }
}

TEST(X86Rel32Test, FindsNothingInAbsoluteAddresses) {
  const Bytes code = {0xE8, 0, 0, 0, 0, 0xE8, 0, 0, 0, 0};
  EXPECT_EQ(Collect(code, kX86AddressWidth), (LocationList{1, 6}));
  EXPECT_EQ(Collect(code, kX86AddressWidth, 0x100, {4}), (LocationList{}));
  EXPECT_EQ(Collect(code, kX86AddressWidth, 0x100, {10}), (LocationList{1, 6}));
  EXPECT_EQ(Collect(code, kX86AddressWidth, 0x100, {9}), (LocationList{1}));
}

}  // namespace
}  // namespace exe_delta
