#include "components/exe_delta/abs32.h"

#include <gtest/gtest.h>

#include <vector>

#include "components/exe_delta/testing/log_capture.h"

namespace exe_delta {
namespace {

TEST(Abs32FormatTest, TakesTheBaseOff) {
  const struct {
    Abs32Format format;
    uint64_t stored;
    Rva rva;
  } kCases[] = {
      {{4, 0x400000}, 0x401000, 0x1000},
      {{4, 0x400000}, 0x400000, 0},
      {{4, 0x400000}, 0x3FFFFF, kRvaInvalid},
      {{4, 0}, 0x7FFFFFFE, 0x7FFFFFFE},
      {{4, 0}, 0x7FFFFFFF, kRvaInvalid},
      {{8, 0x140000000}, 0x140001000, 0x1000},
      {{8, 0x140000000}, 0x40001000, kRvaInvalid},
      {{8, 0xFFFFFFFFFFFFF000}, 0xFFFFFFFFFFFFFFFF, 0xFFF},
  };
  for (const auto& [format, stored, rva] : kCases) {
    std::vector<uint8_t> image(format.width + 1);
    const MutableByteView view(image);
    if (format.width == 4) view.Write<uint32_t>(1, static_cast<uint32_t>(stored));
    if (format.width == 8) view.Write<uint64_t>(1, stored);
    EXPECT_EQ(format.Read(view, 1), rva) << stored;
    EXPECT_EQ(format.Read(view, 2), kRvaInvalid);

    if (rva == kRvaInvalid) continue;
    std::vector<uint8_t> written(image.size());
    format.Write(written, 1, rva);
    EXPECT_EQ(written, image);
  }
}

TEST(Abs32FormatTest, WritesOnlyWholeAddresses) {
  const std::vector<uint8_t> before(8, 0xAA);
  const struct {
    Abs32Format format;
    ImageOffset offset;
    Rva rva;
  } kCases[] = {
      {{4, 0xFFFFF000}, 0, 0x2000}, {{8, 0xFFFFFFFFFFFFF000}, 0, 0x2000},
      {{4, 0}, 0, kRvaInvalid},     {{4, 0}, 5, 0x1000},
      {{8, 0}, 1, 0x1000},          {{4, 0}, kOffsetInvalid, 0x1000},
  };
  for (const auto& [format, offset, rva] : kCases) {
    std::vector<uint8_t> image = before;
    format.Write(image, offset, rva);
    EXPECT_EQ(image, before) << offset << " " << rva;
  }
}

class FixedReader : public ReferenceReader {
 public:
  explicit FixedReader(std::vector<Reference> references) : references_(std::move(references)) {}
  std::optional<Reference> Next() override {
    if (next_ == references_.size()) return std::nullopt;
    return references_[next_++];
  }

 private:
  const std::vector<Reference> references_;
  size_t next_ = 0;
};

TEST(CollectAbs32Test, KeepsAddressesOfTheImage) {
  // All bytes of the image are 0x10, except those at 0x20 and 0x21. So the address at most offsets
  // is 0x10101010, which lies in the image. The address at 0x20 doesn't lie in the image.
  std::vector<uint8_t> image(0x30);
  for (size_t i = 0; i < image.size(); i += 2) {
    MutableByteView(image).Write<uint16_t>(i, i == 0x20 ? 0x5000 : 0x1010);
  }
  AddressMap map;
  ASSERT_EQ(map.Initialize({{0, 0x30, 0x10101000, 0x30}}), AddressMapStatus::kOk);
  FixedReader relocations({{0, 0x20}, {2, 0x18}, {4, 0x10}, {6, 0x14}, {8, 0x12}, {10, 0x2E}});
  testing::LogCapture log;
  EXPECT_EQ(CollectAbs32(relocations, image, {4, 0}, map), (LocationList{0x10, 0x14, 0x18}));
  EXPECT_EQ(log.Take(),
            "Removed 2 untranslatable abs32 references.\n"
            "Removed 1 abs32 references with overlapping bodies.\n");
}

TEST(Abs32GapScannerTest, CutsAroundAddresses) {
  const struct {
    LocationList abs32_locations;
    std::vector<ByteRegion> gaps;
  } kCases[] = {
      // The region contains the offsets 0x10 to 0x1F, and each absolute address has 4 bytes.
      {{}, {{0x10, 0x10}}},
      {{0x0C}, {{0x10, 0x10}}},
      {{0x0E}, {{0x12, 0x0E}}},
      {{0x10}, {{0x14, 0x0C}}},
      {{0x12, 0x16, 0x1C}, {{0x10, 2}, {0x1A, 2}}},
      {{0x1E}, {{0x10, 0x0E}}},
      {{0x20}, {{0x10, 0x10}}},
  };
  for (const auto& [abs32_locations, gaps] : kCases) {
    Abs32GapScanner scanner({0x10, 0x10}, abs32_locations, 4);
    std::vector<ByteRegion> found;
    while (const auto gap = scanner.FindNext()) found.push_back(*gap);
    EXPECT_EQ(found, gaps) << ::testing::PrintToString(abs32_locations);
  }
}

}  // namespace
}  // namespace exe_delta
