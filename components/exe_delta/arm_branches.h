#ifndef COMPONENTS_EXE_DELTA_ARM_BRANCHES_H_
#define COMPONENTS_EXE_DELTA_ARM_BRANCHES_H_

#include <stdint.h>

#include <array>
#include <optional>

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Branch instructions of ARM code contain the distance to their target, the displacement. There are
// eight encodings, which store the bits of the displacement at different places of the instruction.
namespace exe_delta {

// How an instruction is stored in memory, and how it is read as a number.
enum class ArmInstruction : uint8_t {
  kWord,     // A 32-bit number.
  kThumb16,  // A 16-bit number.
  kThumb32,  // Two 16-bit numbers, the upper half first.
};
constexpr uint32_t ArmInstructionSize(ArmInstruction instruction) {
  return instruction == ArmInstruction::kThumb16 ? 2 : 4;
}
constexpr uint32_t ArmInstructionAlignment(ArmInstruction instruction) {
  return instruction == ArmInstruction::kWord ? 4 : 2;
}

// Reads the instruction at `offset`. The image must contain all of its bytes.
uint32_t ReadArmInstruction(ByteView image, size_t offset, ArmInstruction instruction);
// Writes `code` at `offset`. The image must have room for the whole instruction.
void WriteArmInstruction(MutableByteView image, size_t offset, ArmInstruction instruction,
                         uint32_t code);

// One encoding of branches. Its functions take any instruction as `code`. They fail if the
// instruction isn't a branch with this encoding.
struct ArmBranch {
  // Returns the displacement in `code`.
  std::optional<int32_t> DecodeDisplacement(uint32_t code) const;
  // Replaces the displacement in `code`. Returns false, and doesn't change `code`, if the
  // displacement doesn't fit.
  bool EncodeDisplacement(int32_t displacement, uint32_t& code) const;

  // Returns the address to which `code` branches. `rva` is the address of the instruction.
  std::optional<Rva> ReadTarget(Rva rva, uint32_t code) const;
  // Changes `code`, an instruction at the address `rva`, so that it branches to `target`. Returns
  // false, and doesn't change `code`, if that is impossible.
  bool WriteTarget(Rva rva, Rva target, uint32_t& code) const;

  // A part of the displacement. Its lowest bit is the bit `displacement_bit` of the displacement,
  // and is stored in the bit `code_bit` of the instruction.
  struct Field {
    int code_bit = 0;
    int displacement_bit = 0;
    int size = 0;
  };
  using Fields = std::array<Field, 5>;
  // Describes an instruction with this encoding. Some encodings are shared by two instructions,
  // such as B and BLX.
  struct Form {
    // An instruction has this form if `(code & mask) == pattern`. The default values match no
    // instruction.
    uint32_t mask = 0;
    uint32_t pattern = 1;
    // The bits that contain the condition of a conditional branch, or 0. If all these bits are set,
    // the instruction isn't a conditional branch, and doesn't have this form.
    uint32_t condition = 0;
    uint32_t target_alignment = 0;
    Fields fields;
  };

  // The index of this encoding in `kArm32Branches` or `kArm64Branches`.
  uint8_t type;
  ArmInstruction instruction;
  // The target's address is the address of the instruction, plus `origin`, plus the displacement.
  uint32_t origin;
  // The number of bits in the displacement, including its sign.
  int displacement_size;
  Form forms[2];
  // These bits of the displacement are stored inverted if the displacement is not negative.
  uint32_t inverted_bits = 0;

 private:
  const Form* FindForm(uint32_t code) const;
};

// All branch encodings of 32-bit code, which includes Thumb code, and of 64-bit code. The index is
// `ArmBranch::type`.
extern const ArmBranch kArm32Branches[5];
extern const ArmBranch kArm64Branches[3];

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ARM_BRANCHES_H_
