#include "components/exe_delta/x86_rel32.h"

#include <algorithm>

#include "base/core/check.h"
#include "components/exe_delta/rel32_scanner.h"

namespace exe_delta {
namespace {

constexpr uint32_t kDisplacementSize = 4;

Rva TargetRva(ByteView image, ImageOffset location, CachedOffsetToRva& offset_to_rva) {
  return offset_to_rva.Convert(location) + kDisplacementSize + image.Read<uint32_t>(location);
}

// The bytes before a displacement; none if there is no reference here.
struct Opcode {
  size_t length = 0;
  // Data and jump slots may be in any section; branches stay in their own.
  bool may_leave_section = false;
};

struct X86Code {
  static Opcode Match(const uint8_t* code, size_t size) {
    const bool call_or_jump = size >= 5 && (code[0] & 0xFE) == 0xE8;
    if (call_or_jump) return {1, false};
    const bool conditional_jump = size >= 6 && code[0] == 0x0F && (code[1] & 0xF0) == 0x80;
    if (conditional_jump) return {2, false};
    return {};
  }
};

struct X64Code {
  static Opcode Match(const uint8_t* code, size_t size) {
    if (size >= 6) {
      const bool move_or_lea = code[0] == 0x89 || code[0] == 0x8B || code[0] == 0x8D;
      if (move_or_lea && (code[1] & 0xC7) == 0x05) return {2, true};
      const bool call_or_jump_by_slot = code[0] == 0xFF && (code[1] == 0x15 || code[1] == 0x25);
      if (call_or_jump_by_slot) return {2, true};
    }
    return X86Code::Match(code, size);
  }
};

struct Candidate {
  ImageOffset location = 0;
  Rva target_rva = 0;
  bool may_leave_section = false;
};

// Tries every byte, since it isn't known where instructions begin.
template <typename Code>
class Scanner : public Rel32Scanner<Candidate> {
 public:
  Scanner(ByteView image, const AddressMap& map) : Rel32Scanner(image, map) {}

 private:
  std::optional<Match> Scan(const ByteRegion& region) override {
    const ByteView code = image_.SubView(region);
    for (size_t i = 0; i < code.size(); ++i) {
      const Opcode opcode = Code::Match(code.data() + i, code.size() - i);
      if (opcode.length == 0) continue;
      const size_t position = region.offset + i;
      const auto location = static_cast<ImageOffset>(position + opcode.length);
      const Rva target_rva = TargetRva(image_, location, offset_to_rva_);
      return Match{.candidate = {location, target_rva, opcode.may_leave_section},
                   .resume = position + 1,
                   .accept = location + kDisplacementSize};
    }
    return std::nullopt;
  }
};

template <typename Code>
void Collect(ByteView image, const AddressMapUnit& section, uint32_t address_width,
             const LocationList& abs32_locations, const AddressMap& map, LocationList& locations) {
  Abs32GapScanner gaps({section.offset_begin, section.offset_size}, abs32_locations, address_width);
  Scanner<Code> scanner(image, map);
  CachedRvaToOffset rva_to_offset(map);
  while (const auto gap = gaps.FindNext()) {
    scanner.SetRegion(*gap);
    while (const auto candidate = scanner.FindNext()) {
      const Rva target = candidate->target_rva;
      if (!candidate->may_leave_section && !section.HoldsRva(target)) continue;
      if (!rva_to_offset.IsValid(target)) continue;
      scanner.Accept();
      locations.push_back(candidate->location);
    }
  }
}

}  // namespace

void CollectX86Rel32(ByteView image, const AddressMapUnit& section, uint32_t address_width,
                     const LocationList& abs32_locations, const AddressMap& map,
                     LocationList& locations) {
  const auto collect = address_width == kX64AddressWidth ? &Collect<X64Code> : &Collect<X86Code>;
  collect(image, section, address_width, abs32_locations, map, locations);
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
