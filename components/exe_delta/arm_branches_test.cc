#include "components/exe_delta/arm_branches.h"

#include <gtest/gtest.h>

#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "components/exe_delta/testing/listings.h"

namespace exe_delta {
namespace {

// Returns the machine code that an assembler makes of `source`.
std::vector<uint8_t> Assemble(const std::string& machine, const std::string& source) {
  std::vector<uint8_t> bytes;
  std::istringstream output(
      testing::RunTool("llvm-mc --show-encoding --triple=" + machine,
                       {reinterpret_cast<const uint8_t*>(source.data()), source.size()}));
  for (std::string line; std::getline(output, line);) {
    for (size_t i = line.find("0x"); i != std::string::npos; i = line.find("0x", i + 1)) {
      bytes.push_back(static_cast<uint8_t>(std::stoul(line.substr(i, 4), nullptr, 16)));
    }
  }
  return bytes;
}

TEST(ArmBranchesTest, AgreesWithAnAssembler) {
  const struct {
    const char* machine;
    const char* instruction;
    std::span<const ArmBranch> branches;
    size_t type;
    std::vector<int32_t> displacements;
  } kCases[] = {
      {"armv7a", "b", kArm32Branches, 0, {0, 4, 0x1FFFFFC, -4, -0x2000000}},
      {"armv7a", "blne", kArm32Branches, 0, {0, 4, 0x1FFFFFC, -4, -0x2000000}},
      {"armv7a", "blx", kArm32Branches, 0, {0, 2, 4, 0x1FFFFFE, -2, -0x2000000}},
      {"thumbv7", "bne", kArm32Branches, 1, {0, 2, 254, -2, -256}},
      {"thumbv7", "b", kArm32Branches, 2, {0, 2, 2046, -2, -2048}},
      {"thumbv7",
       "bgt.w",
       kArm32Branches,
       3,
       {0, 2, 0x1000, 0x40000, 0x80000, 0xFFFFE, -2, -0x40002, -0x80002, -0x100000}},
      {"thumbv7",
       "b.w",
       kArm32Branches,
       4,
       {0, 2, 0x1000, 0x400000, 0x800000, 0xFFFFFE, -2, -0x400002, -0x800002, -0x1000000}},
      {"thumbv7", "bl", kArm32Branches, 4, {0, 2, 0x400000, 0xFFFFFE, -2, -0x1000000}},
      {"thumbv7", "blx", kArm32Branches, 4, {0, 4, 0x400000, 0xFFFFFC, -4, -0x1000000}},
      {"aarch64", "tbz w3, #1,", kArm64Branches, 0, {0, 4, 0x7FFC, -4, -0x8000}},
      {"aarch64", "tbnz x3, #33,", kArm64Branches, 0, {0, 4, 0x7FFC, -4, -0x8000}},
      {"aarch64", "b.lt", kArm64Branches, 1, {0, 4, 0xFFFFC, -4, -0x100000}},
      {"aarch64", "cbz x30,", kArm64Branches, 1, {0, 4, 0xFFFFC, -4, -0x100000}},
      {"aarch64", "cbnz w7,", kArm64Branches, 1, {0, 4, 0xFFFFC, -4, -0x100000}},
      {"aarch64", "b", kArm64Branches, 2, {0, 4, 0x7FFFFFC, -4, -0x8000000}},
      {"aarch64", "bl", kArm64Branches, 2, {0, 4, 0x7FFFFFC, -4, -0x8000000}},
  };
  for (const auto& [machine, instruction, branches, type, displacements] : kCases) {
    SCOPED_TRACE(std::string(machine) + ": " + instruction);
    std::string source;
    for (const int32_t displacement : displacements) {
      source += std::string(instruction) + " #" + std::to_string(displacement) + "\n";
    }
    const std::vector<uint8_t> bytes = Assemble(machine, source);
    const ArmInstruction kind = branches[type].instruction;
    ASSERT_EQ(bytes.size(), displacements.size() * ArmInstructionSize(kind));

    uint32_t rewritten = ReadArmInstruction(bytes, 0, kind);
    for (size_t i = 0; i < displacements.size(); ++i) {
      const uint32_t code = ReadArmInstruction(bytes, i * ArmInstructionSize(kind), kind);
      for (const ArmBranch& branch : branches) {
        if (branch.instruction != kind) continue;
        EXPECT_EQ(branch.DecodeDisplacement(code),
                  branch.type == type ? std::optional(displacements[i]) : std::nullopt);
      }
      EXPECT_TRUE(branches[type].EncodeDisplacement(displacements[i], rewritten));
      EXPECT_EQ(rewritten, code);
    }
    // The first two displacements are just beyond the two ends of the range, and the third isn't
    // aligned.
    const int32_t step = displacements[1];
    EXPECT_FALSE(branches[type].EncodeDisplacement(displacements.back() - step, rewritten));
    EXPECT_FALSE(branches[type].EncodeDisplacement(-displacements.back(), rewritten));
    EXPECT_FALSE(branches[type].EncodeDisplacement(step / 2, rewritten));
  }
}

TEST(ArmBranchesTest, KnowsWhatIsNoBranch) {
  const struct {
    const ArmBranch& branch;
    uint32_t code;
  } kCases[] = {
      {kArm32Branches[0], 0xEC000000}, {kArm32Branches[1], 0xDF00},
      {kArm32Branches[2], 0xE800},     {kArm32Branches[3], 0xF3C08000},
      {kArm32Branches[4], 0xF000E801}, {kArm64Branches[0], 0x38000000},
      {kArm64Branches[1], 0x54000010}, {kArm64Branches[2], 0x18000000},
  };
  for (const auto& [branch, code] : kCases) {
    uint32_t changed = code;
    EXPECT_FALSE(branch.DecodeDisplacement(code)) << code;
    EXPECT_FALSE(branch.ReadTarget(0x1000, code)) << code;
    EXPECT_FALSE(branch.EncodeDisplacement(0, changed)) << code;
    EXPECT_FALSE(branch.WriteTarget(0x1000, 0x1000, changed)) << code;
    EXPECT_EQ(changed, code);
  }
}

TEST(ArmBranchesTest, ReadsAndWritesTargets) {
  const struct {
    const ArmBranch& branch;
    Rva rva;
    uint32_t code;
    Rva target;
  } kCases[] = {
      {kArm32Branches[0], 0x1000, 0xEB000000, 0x1008},
      {kArm32Branches[0], 0x1000, 0xFA000000, 0x1008},
      {kArm32Branches[0], 0x1000, 0xFB000000, 0x100A},
      {kArm32Branches[1], 0x1002, 0xDEFF, 0x1004},
      {kArm32Branches[2], 0x1002, 0xE7FE, 0x1002},
      {kArm32Branches[3], 0x1002, 0xF0008000, 0x1006},
      {kArm32Branches[4], 0x1002, 0xF000F800, 0x1006},
      // BLX, whose target is ARM code and therefore aligned to 4 bytes.
      {kArm32Branches[4], 0x1002, 0xF000E800, 0x1004},
      {kArm64Branches[0], 0x1000, 0x36000020, 0x1004},
      {kArm64Branches[1], 0x1000, 0x54000020, 0x1004},
      {kArm64Branches[2], 0x1000, 0x17FFFFFF, 0x0FFC},
      // Addresses wrap around.
      {kArm64Branches[2], 0, 0x17FFFFFF, 0xFFFFFFFC},
      {kArm64Branches[2], 0xFFFFFFFC, 0x14000001, 0},
  };
  for (const auto& [branch, rva, code, target] : kCases) {
    SCOPED_TRACE(::testing::Message() << std::hex << code);
    EXPECT_EQ(branch.ReadTarget(rva, code), target);
    uint32_t written = code;
    EXPECT_TRUE(branch.WriteTarget(rva, target + 4, written));
    EXPECT_EQ(branch.ReadTarget(rva, written), target + 4);
    EXPECT_TRUE(branch.WriteTarget(rva, target, written));
    EXPECT_EQ(written, code);

    const uint32_t half = ArmInstructionAlignment(branch.instruction) / 2;
    EXPECT_FALSE(branch.ReadTarget(rva + half, code));
    EXPECT_FALSE(branch.WriteTarget(rva + half, target, written));
    EXPECT_FALSE(branch.WriteTarget(rva, target + 1, written));
    EXPECT_FALSE(branch.WriteTarget(rva, target + 0x10000000, written));
    EXPECT_EQ(written, code);
  }
}

// The test lets four instructions branch to 0x100A: BL and BLX of ARM code, then BL and BLX of
// Thumb code. Only Thumb code can begin at 0x100A, because the address isn't a multiple of 4. BL
// stays in the same kind of code, and BLX changes to the other kind.
TEST(ArmBranchesTest, AlignsTargetsForTheirInstructionSet) {
  const struct {
    const ArmBranch& branch;
    uint32_t code;
    bool accepted;
  } kCases[] = {
      {kArm32Branches[0], 0xEB000000, false},
      {kArm32Branches[0], 0xFA000000, true},
      {kArm32Branches[4], 0xF000F800, true},
      {kArm32Branches[4], 0xF000E800, false},
  };
  for (auto [branch, code, accepted] : kCases) {
    EXPECT_EQ(branch.WriteTarget(0x1000, 0x100A, code), accepted) << code;
  }
}

}  // namespace
}  // namespace exe_delta
