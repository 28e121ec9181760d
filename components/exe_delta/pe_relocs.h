#ifndef COMPONENTS_EXE_DELTA_PE_RELOCS_H_
#define COMPONENTS_EXE_DELTA_PE_RELOCS_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// The base relocation table of a Windows program lists all absolute addresses in the image. It
// consists of blocks, one for each page of 4 KiB. A block has a header with the page's address, and
// 16-bit entries with a type and an offset in the page.
//
// The entries are references themselves: if an absolute address moves in the image, the entry for
// it has to change.
namespace exe_delta {

struct PeRelocTable {
  ByteRegion region;
  // The offset of each block in the image.
  LocationList blocks;
};

// Reads the positions of the blocks in `region`, which must lie in the image. Returns a table
// without blocks if a block is invalid, or if bytes are left after the last block.
PeRelocTable ScanRelocBlocks(ByteView image, const ByteRegion& region);

// Reads the entries in [lo, hi) for absolute addresses of `address_width` (4 or 8) bytes. Skips
// entries that don't point into the file. All arguments must outlive the reader.
class PeRelocReader : public ReferenceReader {
 public:
  PeRelocReader(ByteView image, const PeRelocTable& table, uint32_t address_width, ImageOffset lo,
                ImageOffset hi, const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  // Moves on to the block at `offset`. Returns false if it has no entry before `end_`, or if it is
  // invalid.
  bool LoadBlock(size_t offset);

  const ByteView image_;
  const uint32_t address_width_;
  CachedRvaToOffset rva_to_offset_;
  size_t end_;
  // The address of the current block's page, the offset of the next entry, and the end of the
  // block.
  Rva page_rva_ = 0;
  size_t next_;
  size_t block_end_;
};

// Writes entries into the existing blocks of the table. An entry can only point into the page of
// its block. If the target lies elsewhere, `Write` logs an error and does nothing.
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
