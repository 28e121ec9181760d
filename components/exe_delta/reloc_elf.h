#ifndef COMPONENTS_EXE_DELTA_RELOC_ELF_H_
#define COMPONENTS_EXE_DELTA_RELOC_ELF_H_

#include <stdint.h>

#include <optional>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// The relocations in an ELF file list all absolute addresses in it. They are references themselves:
// if an absolute address moves in the image, the relocation for it has to change.
namespace exe_delta {

struct ElfRelocSection {
  size_t offset = 0;
  size_t size = 0;
  // The size of a relocation, which consists of an address, a type and, in some sections, an
  // addend.
  size_t entry_size = 0;

  size_t end() const { return offset + size; }
  friend bool operator==(const ElfRelocSection&, const ElfRelocSection&) = default;
};

// Sorts sections by their offset. Removes empty sections, and those that begin within another
// section.
void PrepareElfRelocSections(std::vector<ElfRelocSection>& sections);

// The type of relocation that stands for an absolute address. It depends on the processor.
struct ElfRelocType {
  uint32_t address_width = 0;  // 4 or 8 bytes.
  uint32_t number = 0;
};

// Reads the relocations of one type that begin in [lo, hi), even if the last one ends after `hi`.
// Skips relocations that don't point into the file.
//
// There must be at least one section. All sections must lie in the image and be prepared by
// `PrepareElfRelocSections`. All arguments must outlive the reader.
class ElfRelocReader : public ReferenceReader {
 public:
  ElfRelocReader(ByteView image, const ElfRelocType& type,
                 const std::vector<ElfRelocSection>& sections, ImageOffset lo, ImageOffset hi,
                 const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  // Returns the offset to which the relocation at `location` points. Returns `kOffsetInvalid` if it
  // has another type, or if its address isn't in the image.
  ImageOffset ReadTarget(size_t location);

  const ByteView image_;
  const ElfRelocType type_;
  const std::vector<ElfRelocSection>::const_iterator sections_end_;
  std::vector<ElfRelocSection>::const_iterator section_;
  size_t next_;
  size_t end_;
  CachedRvaToOffset rva_to_offset_;
};

class ElfRelocWriter : public ReferenceWriter {
 public:
  ElfRelocWriter(MutableByteView image, uint32_t address_width, const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  const uint32_t address_width_;
  CachedOffsetToRva offset_to_rva_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_RELOC_ELF_H_
