#ifndef COMPONENTS_EXE_DELTA_X86_REL32_H_
#define COMPONENTS_EXE_DELTA_X86_REL32_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Relative references of x86 and x64 code: signed 32-bit displacements from the byte after
// them. Their location is the displacement's first byte, not that of the instruction.
namespace exe_delta {

// What separates the two machine codes here is the width of an absolute address.
inline constexpr uint32_t kX86AddressWidth = 4;
inline constexpr uint32_t kX64AddressWidth = 8;

// Appends the locations of the references in a code section: of direct calls and jumps that
// stay in the section, and in x64 code also of operands relative to the instruction pointer,
// wherever in the image they point. Nothing is looked for inside the absolute addresses at
// `abs32_locations`. `section` has bytes in the file from `offset_begin` to `offset_end`.
void CollectX86Rel32(ByteView image, const AddressMapUnit& section, uint32_t address_width,
                     const LocationList& abs32_locations, const AddressMap& map,
                     LocationList& locations);

// Reads the references at those of `locations` that lie in [lo, hi). Everything given must
// outlive the reader.
class X86Rel32Reader : public ReferenceReader {
 public:
  X86Rel32Reader(ByteView image, ImageOffset lo, ImageOffset hi, const LocationList& locations,
                 const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  const ByteView image_;
  CachedRvaToOffset rva_to_offset_;
  CachedOffsetToRva offset_to_rva_;
  LocationList::const_iterator next_;
  const LocationList::const_iterator end_;
};

class X86Rel32Writer : public ReferenceWriter {
 public:
  X86Rel32Writer(MutableByteView image, const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  // One each, since targets and locations seldom share a section.
  CachedOffsetToRva target_to_rva_;
  CachedOffsetToRva location_to_rva_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_X86_REL32_H_
