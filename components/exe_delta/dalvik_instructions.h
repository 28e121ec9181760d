#ifndef COMPONENTS_EXE_DELTA_DALVIK_INSTRUCTIONS_H_
#define COMPONENTS_EXE_DELTA_DALVIK_INSTRUCTIONS_H_

#include <stdint.h>

#include <array>
#include <initializer_list>

// Tables about Dalvik instructions, which are the code in DEX files. They tell how long each
// instruction is and where it contains references. The index of each table is the opcode, the first
// byte of the instruction.
namespace exe_delta {

using OpcodeTable = std::array<uint8_t, 256>;

// Says that a table contains `value` for the opcodes from `first` to `last`.
struct OpcodeRange {
  uint8_t first;
  uint8_t last;
  uint8_t value;
};

constexpr OpcodeTable MakeOpcodeTable(std::initializer_list<OpcodeRange> ranges) {
  OpcodeTable table = {};
  for (const OpcodeRange& range : ranges) {
    for (int opcode = range.first; opcode <= range.last; ++opcode) table[opcode] = range.value;
  }
  return table;
}

// The length of each instruction in units of 16 bits, or 0 if the opcode doesn't exist.
inline constexpr OpcodeTable kInstructionLengths = MakeOpcodeTable({
    {0x00, 0x01, 1}, {0x02, 0x02, 2}, {0x03, 0x03, 3}, {0x04, 0x04, 1}, {0x05, 0x05, 2},
    {0x06, 0x06, 3}, {0x07, 0x07, 1}, {0x08, 0x08, 2}, {0x09, 0x09, 3}, {0x0A, 0x12, 1},
    {0x13, 0x13, 2}, {0x14, 0x14, 3}, {0x15, 0x16, 2}, {0x17, 0x17, 3}, {0x18, 0x18, 5},
    {0x19, 0x1A, 2}, {0x1B, 0x1B, 3}, {0x1C, 0x1C, 2}, {0x1D, 0x1E, 1}, {0x1F, 0x20, 2},
    {0x21, 0x21, 1}, {0x22, 0x23, 2}, {0x24, 0x26, 3}, {0x27, 0x28, 1}, {0x29, 0x29, 2},
    {0x2A, 0x2C, 3}, {0x2D, 0x3D, 2}, {0x44, 0x6D, 2}, {0x6E, 0x72, 3}, {0x74, 0x78, 3},
    {0x7B, 0x8F, 1}, {0x90, 0xAF, 2}, {0xB0, 0xCF, 1}, {0xD0, 0xE2, 2}, {0xFA, 0xFB, 4},
    {0xFC, 0xFD, 3}, {0xFE, 0xFF, 2},
});

// Returns whether an instruction has a payload, which is the data of an array or the table of a
// switch. The payload is stored after the method's instructions. Bytes 2 to 5 of the instruction
// contain the distance to it.
constexpr bool HasPayload(uint8_t opcode) {
  return opcode == 0x26 || opcode == 0x2B || opcode == 0x2C;
}

// Each of the following tables is for one kind of operand. It contains the operand's offset in the
// instruction, in bytes, or 0 if the instruction has no such operand.
inline constexpr OpcodeTable kStringOperand = MakeOpcodeTable({{0x1A, 0x1A, 2}});
inline constexpr OpcodeTable kLongStringOperand = MakeOpcodeTable({{0x1B, 0x1B, 2}});
inline constexpr OpcodeTable kTypeOperand =
    MakeOpcodeTable({{0x1C, 0x1C, 2}, {0x1F, 0x20, 2}, {0x22, 0x25, 2}});
inline constexpr OpcodeTable kProtoOperand = MakeOpcodeTable({{0xFA, 0xFB, 6}, {0xFF, 0xFF, 2}});
inline constexpr OpcodeTable kFieldOperand = MakeOpcodeTable({{0x52, 0x6D, 2}});
inline constexpr OpcodeTable kMethodOperand =
    MakeOpcodeTable({{0x6E, 0x72, 2}, {0x74, 0x78, 2}, {0xFA, 0xFB, 2}});
inline constexpr OpcodeTable kCallSiteOperand = MakeOpcodeTable({{0xFC, 0xFD, 2}});
inline constexpr OpcodeTable kMethodHandleOperand = MakeOpcodeTable({{0xFE, 0xFE, 2}});
inline constexpr OpcodeTable kBranch8Operand = MakeOpcodeTable({{0x28, 0x28, 1}});
inline constexpr OpcodeTable kBranch16Operand = MakeOpcodeTable({{0x29, 0x29, 2}, {0x32, 0x3D, 2}});
inline constexpr OpcodeTable kBranch32Operand = MakeOpcodeTable({{0x26, 0x26, 2}, {0x2A, 0x2C, 2}});

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DALVIK_INSTRUCTIONS_H_
