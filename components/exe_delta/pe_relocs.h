#ifndef COMPONENTS_EXE_DELTA_PE_RELOCS_H_
#define COMPONENTS_EXE_DELTA_PE_RELOCS_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// The base relocations of a Windows PE image name every absolute address in it. They come in
// blocks, one for each page of 4 KiB: a header with the page's address, then entries of 16 bits
// with a type and a place in the page. Entries are references too: they follow what they name.
namespace exe_delta {

struct PeRelocTable {
  ByteRegion region;
  // Where each block begins.
  LocationList blocks;
};

// The table in `region`, which must lie inside the image. It has no blocks if one of them is
// malformed or if bytes are left after the last one.
PeRelocTable ScanRelocBlocks(ByteView image, const ByteRegion& region);

// Reads the entries in [lo, hi) that name addresses of `address_width` bytes, 4 or 8, and passes
// over those that refer to nothing in the file. Everything given must outlive the reader.
class PeRelocReader : public ReferenceReader {
 public:
  PeRelocReader(ByteView image, const PeRelocTable& table, uint32_t address_width, ImageOffset lo,
                ImageOffset hi, const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  // False if there is no further block with an entry before the end.
  bool LoadBlock(size_t offset);

  const ByteView image_;
  const uint32_t address_width_;
  CachedRvaToOffset rva_to_offset_;
  size_t end_;
  // Of the current block: its page, the next entry and where the block ends.
  Rva page_rva_ = 0;
  size_t next_;
  size_t block_end_;
};

// Writes entries into the blocks that the table has. An entry can only name a place in the page
// of its block.
class PeRelocWriter : public ReferenceWriter {
 public:
  PeRelocWriter(MutableByteView image, const PeRelocTable& table, uint32_t address_width,
                const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  const LocationList& blocks_;
  const uint32_t address_width_;
  CachedOffsetToRva offset_to_rva_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_PE_RELOCS_H_
