#ifndef COMPONENTS_EXE_DELTA_ABS32_H_
#define COMPONENTS_EXE_DELTA_ABS32_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Absolute addresses that are stored in an image. Such an address is the image's base (the address
// at which the image is meant to be loaded) plus the relative address of the target. If the loader
// puts the image elsewhere, it adjusts all of these addresses. In spite of the name "abs32",
// addresses can have 4 or 8 bytes.
namespace exe_delta {

// How an image stores absolute addresses.
struct Abs32Format {
  uint32_t width = 0;  // 4 or 8 bytes.
  uint64_t image_base = 0;

  // Reads the absolute address that is stored at `offset`, and returns it relative to the image's
  // base. Returns `kRvaInvalid` if the address is lower than the base, if it is higher by
  // `kOffsetLimit` or more, or if its bytes reach beyond the end of `image`.
  Rva Read(ByteView image, ImageOffset offset) const;
  // Writes the absolute address that belongs to `rva` to the bytes at `offset`. Does nothing if
  // `rva` is invalid, if the address doesn't fit in `width` bytes, or if `image` ends before the
  // last of these bytes.
  void Write(MutableByteView image, ImageOffset offset, Rva rva) const;
};

// Returns the locations of all absolute addresses in an image, sorted. `relocations` must read the
// image's relocation table, which lists these locations. Leaves out a location if the number that
// is stored there isn't an address inside the program, or if its bytes overlap with those of the
// previous location.
LocationList CollectAbs32(ReferenceReader& relocations, ByteView image, const Abs32Format& format,
                          const AddressMap& map);

// Reads the absolute addresses whose location is in `locations` and in [lo, hi). Skips numbers that
// aren't addresses inside the program. All arguments must outlive the reader.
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

// Finds the parts of a code region that contain no absolute addresses, because only these parts can
// contain instructions. `abs32_locations` must be sorted and outlive the scanner, and the addresses
// at these locations must not overlap.
class Abs32GapScanner {
 public:
  Abs32GapScanner(const ByteRegion& region, const LocationList& abs32_locations,
                  uint32_t abs32_width);

  // Returns the next part without absolute addresses, or std::nullopt if there is no further one.
  // The part is never empty.
  std::optional<ByteRegion> FindNext();

 private:
  LocationList::const_iterator next_abs32_;
  LocationList::const_iterator abs32_end_;
  const uint32_t abs32_width_;
  // The next part without absolute addresses can't begin before this offset.
  size_t gap_begin_;
  const size_t region_end_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ABS32_H_
