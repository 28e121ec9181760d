#include "components/exe_delta/abs32.h"

#include <algorithm>
#include <iterator>

#include "base/core/check.h"
#include "base/diagnostics/logging.h"

namespace exe_delta {
namespace {

// Removes each location at which the image stores a number that isn't an address inside the
// program. Returns the number of removed locations.
size_t DropUntranslatable(ByteView image, const Abs32Format& format, const AddressMap& map,
                          LocationList& locations) {
  CachedRvaToOffset rva_to_offset(map);
  return std::erase_if(locations, [&](ImageOffset location) {
    return !rva_to_offset.IsValid(format.Read(image, location));
  });
}

// Each location is the offset of an absolute address, which has `width` bytes. Removes each
// location whose bytes overlap with those of an earlier location that isn't removed. `locations`
// must be sorted. Returns the number of removed locations.
size_t DropOverlapping(uint32_t width, LocationList& locations) {
  uint64_t end = 0;
  return std::erase_if(locations, [&](ImageOffset location) {
    if (location < end) return true;
    end = uint64_t{location} + width;
    return false;
  });
}

}  // namespace

Rva Abs32Format::Read(ByteView image, ImageOffset offset) const {
  if (!image.Holds(offset, width)) return kRvaInvalid;
  const uint64_t address = width == 4 ? image.Read<uint32_t>(offset) : image.Read<uint64_t>(offset);
  const bool valid = address >= image_base && address - image_base < kOffsetLimit;
  return valid ? static_cast<Rva>(address - image_base) : kRvaInvalid;
}

void Abs32Format::Write(MutableByteView image, ImageOffset offset, Rva rva) const {
  if (rva >= kOffsetLimit || !image.Holds(offset, width)) return;
  const uint64_t address = image_base + rva;
  if (width == 8) {
    if (address >= image_base) image.Write<uint64_t>(offset, address);
  } else {
    if (address <= UINT32_MAX) image.Write<uint32_t>(offset, static_cast<uint32_t>(address));
  }
}

LocationList CollectAbs32(ReferenceReader& relocations, ByteView image, const Abs32Format& format,
                          const AddressMap& map) {
  LocationList locations;
  while (const auto relocation = relocations.Next()) locations.push_back(relocation->target);
  std::ranges::sort(locations);
  if (const size_t dropped = DropUntranslatable(image, format, map, locations)) {
    LOG(WARNING) << "Removed " << dropped << " untranslatable abs32 references.";
  }
  if (const size_t dropped = DropOverlapping(format.width, locations)) {
    LOG(WARNING) << "Removed " << dropped << " abs32 references with overlapping bodies.";
  }
  locations.shrink_to_fit();
  return locations;
}

Abs32Reader::Abs32Reader(ByteView image, const Abs32Format& format, const LocationList& locations,
                         ImageOffset lo, ImageOffset hi, const AddressMap& map)
    : image_(image),
      format_(format),
      next_(std::ranges::lower_bound(locations, lo)),
      end_(std::ranges::lower_bound(locations, hi)),
      rva_to_offset_(map) {
  CHECK(lo <= hi);
}

std::optional<Reference> Abs32Reader::Next() {
  while (next_ != end_) {
    const ImageOffset location = *next_++;
    const ImageOffset target = rva_to_offset_.Convert(format_.Read(image_, location));
    if (target != kOffsetInvalid) return Reference{location, target};
  }
  return std::nullopt;
}

Abs32Writer::Abs32Writer(MutableByteView image, const Abs32Format& format, const AddressMap& map)
    : image_(image), format_(format), offset_to_rva_(map) {}

void Abs32Writer::Write(Reference reference) {
  format_.Write(image_, reference.location, offset_to_rva_.Convert(reference.target));
}

Abs32GapScanner::Abs32GapScanner(const ByteRegion& region, const LocationList& abs32_locations,
                                 uint32_t abs32_width)
    : next_abs32_(std::ranges::lower_bound(abs32_locations, region.offset)),
      abs32_end_(abs32_locations.end()),
      abs32_width_(abs32_width),
      gap_begin_(region.offset),
      region_end_(region.end()) {
  // If an absolute address begins before the region, its last bytes can lie in the region.
  if (next_abs32_ != abs32_locations.begin()) {
    gap_begin_ = std::max(gap_begin_, size_t{*std::prev(next_abs32_)} + abs32_width);
  }
}

std::optional<ByteRegion> Abs32GapScanner::FindNext() {
  while (gap_begin_ < region_end_) {
    const bool is_last = next_abs32_ == abs32_end_ || *next_abs32_ >= region_end_;
    const size_t begin = gap_begin_;
    const size_t end = is_last ? region_end_ : *next_abs32_;
    gap_begin_ = is_last ? region_end_ : *next_abs32_++ + size_t{abs32_width_};
    if (begin < end) return ByteRegion{begin, end - begin};
  }
  return std::nullopt;
}

}  // namespace exe_delta
