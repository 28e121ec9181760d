#include "components/exe_delta/x86_rel32.h"

#include <stddef.h>
#include <string.h>

#include <algorithm>
#include <bit>

#include "base/core/check.h"
#include "components/exe_delta/abs32.h"

namespace exe_delta {
namespace {

constexpr uint32_t kDisplacementSize = 4;

Rva TargetRva(ByteView image, ImageOffset location, CachedOffsetToRva& offset_to_rva) {
  return offset_to_rva.Convert(location) + kDisplacementSize + image.Read<uint32_t>(location);
}

// The following functions look at the first two bytes of an instruction. They don't use `&&` and
// `||`, so that the compiler can vectorise the loop that calls them.
bool IsCallOrJump(uint8_t first) { return (first & 0xFE) == 0xE8; }
bool IsConditionalJump(uint8_t first, uint8_t second) {
  return (first == 0x0F) & ((second & 0xF0) == 0x80);
}
// Returns whether the instruction has an operand relative to the instruction pointer. Some forms of
// MOV and LEA have one, and so do indirect calls and jumps.
bool HasRelativeOperand(uint8_t first, uint8_t second) {
  const bool move_or_lea = (first == 0x89) | (first == 0x8B) | (first == 0x8D);
  const bool call_or_jump = first == 0xFF;
  return (move_or_lea & ((second & 0xC7) == 0x05)) |
         (call_or_jump & ((second == 0x15) | (second == 0x25)));
}

// Finds the positions at which an instruction with a reference may begin. Tries every byte, because
// the file doesn't tell where instructions begin.
class InstructionFinder {
 public:
  InstructionFinder(ByteView image, uint32_t address_width)
      : image_(image), is_x64_(address_width == kX64AddressWidth) {}

  // Returns the first position, from `position` on, at which an instruction with a reference may
  // begin. If there is none before `end`, returns `end` or a greater number.
  size_t Find(size_t position, size_t end) {
    while (position < end) {
      if (position - block_begin_ >= kBlockSize) ReadBlock(position);
      const uint64_t next = found_ >> (position - block_begin_);
      if (next != 0) return position + std::countr_zero(next);
      position = block_begin_ + kBlockSize;
    }
    return position;
  }

 private:
  static constexpr size_t kBlockSize = 64;

  void ReadBlock(size_t begin) {
    uint8_t bytes[kBlockSize + 1] = {};
    memcpy(bytes, image_.data() + begin, std::min(sizeof(bytes), image_.size() - begin));
    uint8_t found[kBlockSize];
    for (size_t i = 0; i < kBlockSize; ++i) {
      const bool call_or_jump = IsCallOrJump(bytes[i]);
      const bool conditional_jump = IsConditionalJump(bytes[i], bytes[i + 1]);
      const bool relative_operand = HasRelativeOperand(bytes[i], bytes[i + 1]);
      found[i] = call_or_jump | conditional_jump | (relative_operand & is_x64_);
    }
    block_begin_ = begin;
    found_ = 0;
    for (size_t i = 0; i < kBlockSize; i += 8) {
      // Collects the lowest bit of each of 8 bytes in one byte.
      const uint64_t bits = ByteView(found).Read<uint64_t>(i) * 0x0102040810204080 >> 56;
      found_ |= bits << i;
    }
  }

  const ByteView image_;
  const bool is_x64_;
  // The block of the image that was searched last begins at `block_begin_`. Bit i of `found_` is
  // set if an instruction was found at byte i of this block. The initial value of `block_begin_`
  // lies beyond the end of any image, so the first search reads a block.
  size_t block_begin_ = SIZE_MAX / 2;
  uint64_t found_ = 0;
};

}  // namespace

void CollectX86Rel32(ByteView image, const AddressMapUnit& section, uint32_t address_width,
                     const LocationList& abs32_locations, const AddressMap& map,
                     LocationList& locations) {
  CHECK(image.Holds(section.offset_begin, section.offset_size));
  Abs32GapScanner gaps({section.offset_begin, section.offset_size}, abs32_locations, address_width);
  InstructionFinder instructions(image, address_width);
  CachedOffsetToRva offset_to_rva(map);
  CachedRvaToOffset rva_to_offset(map);
  while (const auto gap = gaps.FindNext()) {
    size_t position = gap->offset;
    while ((position = instructions.Find(position, gap->end())) < gap->end()) {
      const size_t location = position + (IsCallOrJump(image[position]) ? 1 : 2);
      const size_t instruction_end = location + kDisplacementSize;
      if (instruction_end > gap->end()) break;
      const Rva target = TargetRva(image, static_cast<ImageOffset>(location), offset_to_rva);
      // Operands can point to any section, but calls and jumps must stay in their own section.
      const bool target_makes_sense =
          (HasRelativeOperand(image[position], image[position + 1]) || section.HoldsRva(target)) &&
          rva_to_offset.IsValid(target);
      if (target_makes_sense) locations.push_back(static_cast<ImageOffset>(location));
      // Without a valid target, there is no reference here, and the search continues at the next
      // byte.
      position = target_makes_sense ? instruction_end : position + 1;
    }
  }
}

X86Rel32Reader::X86Rel32Reader(ByteView image, ImageOffset lo, ImageOffset hi,
                               const LocationList& locations, const AddressMap& map)
    : image_(image),
      rva_to_offset_(map),
      offset_to_rva_(map),
      next_(std::ranges::lower_bound(locations, lo)),
      end_(std::ranges::lower_bound(locations, hi)) {
  CHECK(lo <= hi);
}

std::optional<Reference> X86Rel32Reader::Next() {
  if (next_ == end_) return std::nullopt;
  const ImageOffset location = *next_++;
  return Reference{location, rva_to_offset_.Convert(TargetRva(image_, location, offset_to_rva_))};
}

X86Rel32Writer::X86Rel32Writer(MutableByteView image, const AddressMap& map)
    : image_(image), target_to_rva_(map), location_to_rva_(map) {}

void X86Rel32Writer::Write(Reference reference) {
  if (!image_.Holds(reference.location, kDisplacementSize)) return;
  const Rva target_rva = target_to_rva_.Convert(reference.target);
  const Rva next_rva = location_to_rva_.Convert(reference.location) + kDisplacementSize;
  image_.Write<uint32_t>(reference.location, target_rva - next_rva);
}

}  // namespace exe_delta
