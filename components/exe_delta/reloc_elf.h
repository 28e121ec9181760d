#ifndef COMPONENTS_EXE_DELTA_RELOC_ELF_H_
#define COMPONENTS_EXE_DELTA_RELOC_ELF_H_

#include <stdint.h>

#include <optional>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// The relocations of an ELF file name every absolute address in it. Entries are references too:
// they follow what they name.
namespace exe_delta {

struct ElfRelocSection {
  size_t offset = 0;
  size_t size = 0;
  // Entries begin with the address that they name and their type, and some have an addend.
  size_t entry_size = 0;

  size_t end() const { return offset + size; }
  friend bool operator==(const ElfRelocSection&, const ElfRelocSection&) = default;
};

// Sorts sections by their offset and drops the empty ones and those that begin inside another.
void PrepareElfRelocSections(std::vector<ElfRelocSection>& sections);

// What kind of entry names a relocated address.
struct ElfRelocType {
  uint32_t address_width = 0;  // 4 or 8 bytes.
  uint32_t number = 0;
};

// Reads the entries in [lo, hi) that have this type, and passes over those that name nothing in
// the file. An entry that is cut by `lo` is left out, one that is cut by `hi` is not.
//
// `sections` lie inside the image, are prepared and not empty. Everything given must outlive the
// reader.
class ElfRelocReader : public ReferenceReader {
 public:
  ElfRelocReader(ByteView image, const ElfRelocType& type,
                 const std::vector<ElfRelocSection>& sections, ImageOffset lo, ImageOffset hi,
                 const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  // The place that the entry at `location` names, or `kOffsetInvalid` if it's none of ours.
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
