#ifndef COMPONENTS_EXE_DELTA_ABS32_H_
#define COMPONENTS_EXE_DELTA_ABS32_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Absolute addresses stored in an image, which the loader adjusts: the image's base plus the
// address of the target. The name has stuck from 32-bit days; they have 4 or 8 bytes.
namespace exe_delta {

class Abs32Address {
 public:
  // `width` is 4 or 8; with 4, `image_base` must fit in 32 bits.
  Abs32Address(uint32_t width, uint64_t image_base);

  uint32_t width() const { return width_; }

  // Takes the address stored at `offset`. False, changing nothing, if it's not in the image.
  [[nodiscard]] bool Read(ImageOffset offset, ByteView image);
  // Stores the address at `offset`. False, changing nothing, if it does not fit in the image.
  bool Write(ImageOffset offset, MutableByteView image) const;

  // `kRvaInvalid` if the address lies below the image's base or too far above it.
  Rva ToRva() const;
  // False, changing nothing, if `rva` is no valid one or the sum has no `width` bytes.
  [[nodiscard]] bool FromRva(Rva rva);

 private:
  uint32_t width_;
  uint64_t image_base_;
  uint64_t value_;
};

// Reads the addresses at those of `locations` that lie in [lo, hi), and passes over those that
// cannot be an address of the image. Everything given must outlive it.
class Abs32TargetExtractor {
 public:
  struct Result {
    ImageOffset location = 0;
    Rva target_rva = 0;
  };

  Abs32TargetExtractor(ByteView image, const Abs32Address& address, const LocationList& locations,
                       ImageOffset lo, ImageOffset hi);
  std::optional<Result> GetNext();

 private:
  const ByteView image_;
  Abs32Address address_;
  LocationList::const_iterator next_;
  LocationList::const_iterator end_;
};

class Abs32Reader : public ReferenceReader {
 public:
  Abs32Reader(const Abs32TargetExtractor& extractor, const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  Abs32TargetExtractor extractor_;
  CachedRvaToOffset rva_to_offset_;
};

class Abs32Writer : public ReferenceWriter {
 public:
  Abs32Writer(MutableByteView image, const Abs32Address& address, const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  Abs32Address address_;
  CachedOffsetToRva offset_to_rva_;
};

// Both shorten a sorted list in place and return how many locations they dropped: those whose
// content refers to nothing in the image, and those that begin inside the address before them.
size_t DropUntranslatableAbs32(ByteView image, const Abs32Address& address, const AddressMap& map,
                               LocationList& locations);
size_t DropOverlappingAbs32(uint32_t width, LocationList& locations);

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ABS32_H_
