#include "components/exe_delta/arm_branches.h"

namespace exe_delta {
namespace {

// Each `Form` below consists of the mask, the pattern, the condition bits, the alignment of the
// target, and the fields of the displacement.
using Form = ArmBranch::Form;
// Instructions of 32-bit ARM code.
constexpr Form kBranch = {0x0E000000, 0x0A000000, 0xF0000000, 4, {{{0, 2, 24}}}};
constexpr Form kBranchToThumb = {0xFE000000, 0xFA000000, 0, 2, {{{0, 2, 24}, {24, 1, 1}}}};
// Instructions of Thumb code.
constexpr Form kThumbShortConditional = {0xF000, 0xD000, 0x0F00, 2, {{{0, 1, 8}}}};
constexpr Form kThumbShortBranch = {0xF800, 0xE000, 0, 2, {{{0, 1, 11}}}};
constexpr ArmBranch::Fields kConditionalFields = {
    {{0, 1, 11}, {16, 12, 6}, {13, 18, 1}, {11, 19, 1}, {26, 20, 1}}};
constexpr ArmBranch::Fields kBranchFields = {
    {{0, 1, 11}, {16, 12, 10}, {11, 22, 1}, {13, 23, 1}, {26, 24, 1}}};
constexpr Form kThumbConditional = {0xF800D000, 0xF0008000, 0x03C00000, 2, kConditionalFields};
constexpr Form kThumbBranch = {0xF8009000, 0xF0009000, 0, 2, kBranchFields};
constexpr Form kThumbBranchToArm = {0xF800D001, 0xF000C000, 0, 4, kBranchFields};
// Instructions of 64-bit ARM code.
constexpr Form kTestBit = {0x7E000000, 0x36000000, 0, 4, {{{5, 2, 14}}}};
constexpr Form kArm64Conditional = {0xFF000010, 0x54000000, 0, 4, {{{5, 2, 19}}}};
constexpr Form kCompare = {0x7E000000, 0x34000000, 0, 4, {{{5, 2, 19}}}};
constexpr Form kArm64Branch = {0x7C000000, 0x14000000, 0, 4, {{{0, 2, 26}}}};

constexpr uint32_t LowBits(int count) { return (uint32_t{1} << count) - 1; }

constexpr uint32_t AlignDown(uint32_t value, uint32_t alignment) { return value & -alignment; }

// Returns the displacement in the instruction `code`, which must have the form `form`.
int32_t ReadDisplacement(const ArmBranch& branch, const ArmBranch::Form& form, uint32_t code) {
  uint32_t bits = 0;
  for (const ArmBranch::Field& field : form.fields) {
    bits |= (code >> field.code_bit & LowBits(field.size)) << field.displacement_bit;
  }
  const int unused_bits = 32 - branch.displacement_size;
  const int32_t displacement = static_cast<int32_t>(bits << unused_bits) >> unused_bits;
  return displacement < 0 ? displacement
                          : displacement ^ static_cast<int32_t>(branch.inverted_bits);
}

}  // namespace

constexpr ArmBranch kArm32Branches[] = {
    {0, ArmInstruction::kWord, 8, 26, {kBranch, kBranchToThumb}},
    {1, ArmInstruction::kThumb16, 4, 9, {kThumbShortConditional}},
    {2, ArmInstruction::kThumb16, 4, 12, {kThumbShortBranch}},
    {3, ArmInstruction::kThumb32, 4, 21, {kThumbConditional}},
    {4, ArmInstruction::kThumb32, 4, 25, {kThumbBranch, kThumbBranchToArm}, 0x00C00000},
};
constexpr ArmBranch kArm64Branches[] = {
    {0, ArmInstruction::kWord, 0, 16, {kTestBit}},
    {1, ArmInstruction::kWord, 0, 21, {kArm64Conditional, kCompare}},
    {2, ArmInstruction::kWord, 0, 28, {kArm64Branch}},
};

uint32_t ReadArmInstruction(ByteView image, size_t offset, ArmInstruction instruction) {
  if (instruction == ArmInstruction::kWord) return image.Read<uint32_t>(offset);
  const uint32_t first = image.Read<uint16_t>(offset);
  if (instruction == ArmInstruction::kThumb16) return first;
  return first << 16 | image.Read<uint16_t>(offset + 2);
}

void WriteArmInstruction(MutableByteView image, size_t offset, ArmInstruction instruction,
                         uint32_t code) {
  if (instruction == ArmInstruction::kWord) {
    image.Write<uint32_t>(offset, code);
  } else if (instruction == ArmInstruction::kThumb16) {
    image.Write<uint16_t>(offset, static_cast<uint16_t>(code));
  } else {
    image.Write<uint16_t>(offset, static_cast<uint16_t>(code >> 16));
    image.Write<uint16_t>(offset + 2, static_cast<uint16_t>(code));
  }
}

const ArmBranch::Form* ArmBranch::FindForm(uint32_t code) const {
  for (const Form& form : forms) {
    if ((code & form.mask) != form.pattern) continue;
    if (form.condition == 0 || (code & form.condition) != form.condition) return &form;
  }
  return nullptr;
}

std::optional<int32_t> ArmBranch::DecodeDisplacement(uint32_t code) const {
  const Form* form = FindForm(code);
  return form ? std::optional(ReadDisplacement(*this, *form, code)) : std::nullopt;
}

bool ArmBranch::EncodeDisplacement(int32_t displacement, uint32_t& code) const {
  const Form* form = FindForm(code);
  const int32_t limit = 1 << (displacement_size - 1);
  if (!form || displacement < -limit || displacement >= limit) return false;
  auto bits = static_cast<uint32_t>(displacement);
  if (bits % form->target_alignment != 0) return false;
  if (displacement >= 0) bits ^= inverted_bits;
  for (const Field& field : form->fields) {
    const uint32_t value = bits >> field.displacement_bit & LowBits(field.size);
    code = (code & ~(LowBits(field.size) << field.code_bit)) | value << field.code_bit;
  }
  return true;
}

std::optional<Rva> ArmBranch::ReadTarget(Rva rva, uint32_t code) const {
  const Form* form = FindForm(code);
  if (!form || rva % ArmInstructionAlignment(instruction) != 0) return std::nullopt;
  const auto displacement = static_cast<uint32_t>(ReadDisplacement(*this, *form, code));
  return AlignDown(rva + origin + displacement, form->target_alignment);
}

bool ArmBranch::WriteTarget(Rva rva, Rva target, uint32_t& code) const {
  const Form* form = FindForm(code);
  if (!form || rva % ArmInstructionAlignment(instruction) != 0 ||
      target % form->target_alignment != 0) {
    return false;
  }
  const Rva from = AlignDown(rva + origin, form->target_alignment);
  return EncodeDisplacement(static_cast<int32_t>(target - from), code);
}

}  // namespace exe_delta
