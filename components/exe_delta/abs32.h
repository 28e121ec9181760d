#ifndef COMPONENTS_EXE_DELTA_ABS32_H_
#define COMPONENTS_EXE_DELTA_ABS32_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Absolute addresses stored in an image, which the loader adjusts: the image's base plus the
// address of the target. The name has stuck from 32-bit days; they have 4 or 8 bytes.
namespace exe_delta {

// How an image stores them.
struct Abs32Format {
  uint32_t width = 0;  // 4 or 8 bytes.
  uint64_t image_base = 0;

  // The address stored at `offset`, without the image's base. `kRvaInvalid` if it lies below the
  // base or too far above it, or if there are not enough bytes.
  Rva Read(ByteView image, ImageOffset offset) const;
  // Writes nothing if `rva` is not valid, or if the address has no `width` bytes or no room.
  void Write(MutableByteView image, ImageOffset offset, Rva rva) const;
};

// Where the image holds absolute addresses: the places that `relocations` refer to, but for
// those whose content is no address of the image and those that begin inside another one.
LocationList CollectAbs32(ReferenceReader& relocations, ByteView image, const Abs32Format& format,
                          const AddressMap& map);

// Reads the references at those of `locations` that lie in [lo, hi), and passes over those that
// cannot be an address of the image. Everything given must outlive the reader.
class Abs32Reader : public ReferenceReader {
 public:
  Abs32Reader(ByteView image, const Abs32Format& format, const LocationList& locations,
              ImageOffset lo, ImageOffset hi, const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  const ByteView image_;
  const Abs32Format format_;
  LocationList::const_iterator next_;
  const LocationList::const_iterator end_;
  CachedRvaToOffset rva_to_offset_;
};

class Abs32Writer : public ReferenceWriter {
 public:
  Abs32Writer(MutableByteView image, const Abs32Format& format, const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  const Abs32Format format_;
  CachedOffsetToRva offset_to_rva_;
};

// Cuts a code region into the gaps between the absolute addresses in it, since the bytes of an
// address are no code. `abs32_locations` are sorted, don't overlap, and outlive the scanner.
class Abs32GapScanner {
 public:
  Abs32GapScanner(const ByteRegion& region, const LocationList& abs32_locations,
                  uint32_t abs32_width);

  // The next gap, never an empty one.
  std::optional<ByteRegion> FindNext();

 private:
  LocationList::const_iterator next_abs32_;
  LocationList::const_iterator abs32_end_;
  const uint32_t abs32_width_;
  // Where the next gap begins at the earliest.
  size_t gap_begin_;
  const size_t region_end_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ABS32_H_
