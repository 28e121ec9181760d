#ifndef COMPONENTS_EXE_DELTA_X86_REL32_H_
#define COMPONENTS_EXE_DELTA_X86_REL32_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Finds, reads and writes relative references in x86 and x64 code. A reference is the signed 32-bit
// distance from its own end to its target. The location of a reference is the first byte of the
// distance, not of the instruction.
namespace exe_delta {

// The size of an absolute address in x86 and in x64 code. The functions below use it to tell which
// kind of code a section contains.
inline constexpr uint32_t kX86AddressWidth = 4;
inline constexpr uint32_t kX64AddressWidth = 8;

// Finds the references in a code section, and appends their locations to `locations`. Direct calls
// and jumps are references if they stay in the section. In x64 code, operands that are relative to
// the instruction pointer are references too, and can point to any section.
//
// Skips the absolute addresses at `abs32_locations`. The image must contain all bytes of `section`.
void CollectX86Rel32(ByteView image, const AddressMapUnit& section, uint32_t address_width,
                     const LocationList& abs32_locations, const AddressMap& map,
                     LocationList& locations);

// Reads the references whose location is in `locations` and in [lo, hi). All arguments must outlive
// the reader.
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
  // There are two caches, because the target and the location of a reference are often in different
  // sections.
  CachedOffsetToRva target_to_rva_;
  CachedOffsetToRva location_to_rva_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_X86_REL32_H_
