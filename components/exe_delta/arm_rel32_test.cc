#include "components/exe_delta/arm_rel32.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "components/exe_delta/testing/log_capture.h"

namespace exe_delta {
namespace {

using Bytes = std::vector<uint8_t>;

// Two code sections and a data section. Each has 256 bytes in the file and in memory.
constexpr AddressMapUnit kCode = {0x100, 0x100, 0x1100, 0x100};
constexpr AddressMapUnit kMoreCode = {0x200, 0x100, 0x2200, 0x100};
constexpr AddressMapUnit kData = {0x300, 0x100, 0x3300, 0x100};

class ArmRel32Test : public ::testing::Test {
 protected:
  ArmRel32Test() : image_(0x400) {
    EXPECT_EQ(map_.Initialize({kCode, kMoreCode, kData}), AddressMapStatus::kOk);
    EXPECT_EQ(code_map_.Initialize({kCode, kMoreCode}), AddressMapStatus::kOk);
  }

  template <typename Word>
  void Write(ImageOffset offset, const std::vector<uint32_t>& words) {
    for (const uint32_t word : words) {
      MutableByteView(image_).Write<Word>(offset, static_cast<Word>(word));
      offset += sizeof(Word);
    }
  }

  // Searches the part of `kCode` from `begin` to `end` for branches, and returns their locations.
  std::vector<LocationList> Collect(ArmCode code, ImageOffset begin, ImageOffset end,
                                    const LocationList& abs32_locations = {}) {
    std::vector<LocationList> locations(code == ArmCode::kArm64 ? 3 : 5);
    const AddressMapUnit section = {begin, end - begin, begin + 0x1000, end - begin};
    CollectArmRel32(image_, section, code, abs32_locations, code_map_, locations);
    return locations;
  }

  Bytes image_;
  AddressMap map_;
  AddressMap code_map_;
};

TEST_F(ArmRel32Test, FindsBranchesThatLeadToCode) {
  Write<uint32_t>(0x100, {
                             0xEB000000,  // To 0x1108.
                             0xE1A00000,  // No branch.
                             0xEA00043C,  // To 0x2200.
                             0xEA00087B,  // To 0x3300, which is data.
                             0xEA000000 + (0x22FC - 0x1118) / 4,
                             0xEA000000 + (0x2300 - 0x111C) / 4,
                             0xFAFFFFFE,
                         });
  EXPECT_EQ(Collect(ArmCode::kArm32, 0x100, 0x200)[0], (LocationList{0x100, 0x108, 0x110, 0x118}));
}

TEST_F(ArmRel32Test, WalksOverAlignedInstructions) {
  Write<uint32_t>(0x100, {0x14000001, 0x14000001, 0x14000001, 0x14000001});
  const struct {
    ImageOffset begin;
    ImageOffset end;
    LocationList abs32_locations;
    LocationList found;
  } kCases[] = {
      {0x100, 0x110, {}, {0x100, 0x104, 0x108, 0x10C}},
      {0x102, 0x10F, {}, {0x104, 0x108}},
      {0x102, 0x107, {}, {}},
      {0x100, 0x103, {}, {}},
      // The code contains an absolute address of 8 bytes, which is skipped.
      {0x100, 0x110, {0x104}, {0x100, 0x10C}},
      {0x100, 0x110, {0x103}, {0x10C}},
  };
  for (const auto& [begin, end, abs32_locations, found] : kCases) {
    EXPECT_EQ(Collect(ArmCode::kArm64, begin, end, abs32_locations)[2], found) << begin;
  }
}

TEST_F(ArmRel32Test, WalksOverThumbInstructionsOfBothSizes) {
  Write<uint16_t>(0x100, {
                             0xD000,          // Conditional branch.
                             0xE7FF,          // Branch.
                             0xF000, 0xF800,  // Call.
                             0xE800, 0xE000,  // Something else with 4 bytes.
                             0xF000, 0x8000,  // Conditional branch.
                             0xF000, 0xE800,  // Call of ARM code.
                         });
  using Lists = std::vector<LocationList>;
  EXPECT_EQ(Collect(ArmCode::kThumb, 0x100, 0x114),
            (Lists{{}, {0x100}, {0x102}, {0x10C}, {0x104, 0x110}}));
  EXPECT_EQ(Collect(ArmCode::kThumb, 0x101, 0x113), (Lists{{}, {}, {0x102}, {0x10C}, {0x104}}));
  EXPECT_EQ(Collect(ArmCode::kThumb, 0x10A, 0x10D), (Lists{{}, {}, {0x10A}, {}, {}}));
}

TEST_F(ArmRel32Test, ReadsBranchesThatAreStillThere) {
  const LocationList locations = {0x100, 0x104, 0x108, 0x10C};
  Write<uint32_t>(0x100, {0xEA00043E, 0xE1A00000, 0xEA00087C, 0xEAFFF000});
  const auto read = [&](ImageOffset lo, ImageOffset hi) {
    ArmRel32Reader reader(image_, kArm32Branches[0], locations, lo, hi, map_);
    std::vector<Reference> references;
    while (const auto reference = reader.Next()) references.push_back(*reference);
    return references;
  };
  EXPECT_EQ(read(0, 0x400), (std::vector<Reference>{{0x100, 0x200}, {0x108, 0x300}}));
  EXPECT_EQ(read(0x101, 0x108), std::vector<Reference>());
  EXPECT_EQ(read(0x108, 0x109), (std::vector<Reference>{{0x108, 0x300}}));
}

TEST_F(ArmRel32Test, WritesBranchesThatReachTheirTarget) {
  const struct {
    const ArmBranch& branch;
    uint32_t code;
    ImageOffset target;
    uint32_t written;
    const char* message;
  } kCases[] = {
      {kArm32Branches[0], 0xEB000000, 0x108, 0xEB000000, ""},
      {kArm32Branches[0], 0xEB000000, 0x10A, 0xEB000000,
       "Write error: 00000100: EB000000 <= 0000110A.\n"},
      {kArm32Branches[1], 0xD012, 0x106, 0xD001, ""},
      {kArm32Branches[1], 0xD012, 0x200, 0xD012, "Write error: 00000100: D012 <= 00002200.\n"},
      // The upper half of a 4-byte Thumb instruction is stored first.
      {kArm32Branches[4], 0xF000F800, 0x200, 0xF001F87E, ""},
      {kArm64Branches[2], 0x14000000, 0x200, 0x14000440, ""},
  };
  for (const auto& [branch, code, target, written, message] : kCases) {
    SCOPED_TRACE(::testing::Message() << std::hex << code << " " << target);
    testing::LogCapture log;
    WriteArmInstruction(image_, 0x100, branch.instruction, code);
    ArmRel32Writer writer(image_, branch, map_);
    writer.Write({0x100, target});
    writer.Write({0x3FF, target});  // Extends beyond the end of the image.
    EXPECT_EQ(ReadArmInstruction(image_, 0x100, branch.instruction), written);
    EXPECT_EQ(log.Take(), message);
  }
  Write<uint16_t>(0x100, {0xF000, 0xF800});
  ArmRel32Writer(image_, kArm32Branches[4], map_).Write({0x100, 0x200});
  EXPECT_EQ(MutableByteView(image_).Read<uint16_t>(0x100), 0xF001);
}

TEST_F(ArmRel32Test, MixesOldBranchesIntoNewInstructions) {
  const Bytes new_image = {0x1F, 0x20, 0x03, 0xD5, 0x00, 0x00, 0x00, 0x94};  // NOP, BL.
  Write<uint32_t>(0x100, {0x14000440});
  ArmRel32Mixer mixer(image_, new_image, kArm64Branches[2]);
  EXPECT_EQ(mixer.Mix(0x100, 4).Read<uint32_t>(0), 0x94000440);

  testing::LogCapture log;
  std::string messages;
  for (int i = 0; i < 10; ++i) messages += "Reference byte mix failed with type = 2.\n";
  messages += "(Additional output suppressed)\n";
  for (int i = 0; i < 11; ++i) {
    EXPECT_EQ(mixer.Mix(0x100, 0).Read<uint32_t>(0), 0xD503201F);
  }
  // The process logs only ten of these failures, and other tests may have caused some before.
  EXPECT_TRUE(messages.ends_with(log.Take()));
}

}  // namespace
}  // namespace exe_delta
