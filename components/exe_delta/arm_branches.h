#ifndef COMPONENTS_EXE_DELTA_ARM_BRANCHES_H_
#define COMPONENTS_EXE_DELTA_ARM_BRANCHES_H_

#include <stdint.h>

#include <array>
#include <optional>

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Branches in ARM code hold the distance to their target, with its bits spread over the
// instruction in one of eight ways.
namespace exe_delta {

// How an instruction stands in memory, and what number it is read as.
enum class ArmInstruction : uint8_t {
  kWord,     // A little-endian word.
  kThumb16,  // A half-word.
  kThumb32,  // Two half-words, of which the first is the number's upper half.
};
constexpr uint32_t ArmInstructionSize(ArmInstruction instruction) {
  return instruction == ArmInstruction::kThumb16 ? 2 : 4;
}
constexpr uint32_t ArmInstructionAlignment(ArmInstruction instruction) {
  return instruction == ArmInstruction::kWord ? 4 : 2;
}

// The image must hold the whole instruction.
uint32_t ReadArmInstruction(ByteView image, size_t offset, ArmInstruction instruction);
void WriteArmInstruction(MutableByteView image, size_t offset, ArmInstruction instruction,
                         uint32_t code);

// One way to hold a distance. `code` is an instruction of any kind: whatever isn't a branch that
// holds its distance in this way has none, and isn't changed.
struct ArmBranch {
  std::optional<int32_t> DecodeDisplacement(uint32_t code) const;
  // False, with `code` unchanged, if it has no room for the displacement. The same holds for
  // `WriteTarget`.
  bool EncodeDisplacement(int32_t displacement, uint32_t& code) const;

  // Where the instruction at `rva` leads to, and how to make it lead elsewhere.
  std::optional<Rva> ReadTarget(Rva rva, uint32_t code) const;
  bool WriteTarget(Rva rva, Rva target, uint32_t& code) const;

  // Some bits of the displacement, next to each other in the instruction.
  struct Field {
    int code_bit = 0;
    int displacement_bit = 0;
    int size = 0;
  };
  using Fields = std::array<Field, 5>;
  // Instructions that differ in their operation have different forms.
  struct Form {
    // The bits that tell the form, and what they are. The default never occurs.
    uint32_t mask = 0;
    uint32_t pattern = 1;
    // The bits of the condition, if there is one. When all are set, the instruction is another.
    uint32_t condition = 0;
    uint32_t target_alignment = 0;
    Fields fields;
  };

  // Its number among the branches of its machine.
  uint8_t type;
  ArmInstruction instruction;
  // Distances count from this far behind the instruction's start.
  uint32_t origin;
  // How many bits a displacement has, with its sign.
  int displacement_size;
  Form forms[2];
  // Bits of a displacement that are stored inverted unless it is negative.
  uint32_t inverted_bits = 0;

 private:
  const Form* FindForm(uint32_t code) const;
};

// All branches of 32-bit code, Thumb or not, and of 64-bit code, by their type.
extern const ArmBranch kArm32Branches[5];
extern const ArmBranch kArm64Branches[3];

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ARM_BRANCHES_H_
