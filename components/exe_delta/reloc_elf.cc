#include "components/exe_delta/reloc_elf.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "base/core/check.h"
#include "base/diagnostics/logging.h"

namespace exe_delta {
namespace {

// Returns the last section that begins at or before `position`, or the first section if there is
// none.
std::vector<ElfRelocSection>::const_iterator FindSection(
    const std::vector<ElfRelocSection>& sections, size_t position) {
  CHECK(!sections.empty());
  const auto next = std::ranges::upper_bound(sections, position, {}, &ElfRelocSection::offset);
  return next == sections.begin() ? next : std::prev(next);
}

// Returns the offset of the first relocation that begins at or after `position`.
size_t NextEntry(const ElfRelocSection& section, size_t position) {
  if (position <= section.offset) return section.offset;
  const size_t whole_entries =
      (position - section.offset + section.entry_size - 1) / section.entry_size;
  return section.offset + whole_entries * section.entry_size;
}

}  // namespace

void PrepareElfRelocSections(std::vector<ElfRelocSection>& sections) {
  std::ranges::stable_sort(sections, std::greater(), &ElfRelocSection::size);
  std::ranges::stable_sort(sections, {}, &ElfRelocSection::offset);
  size_t end = 0;
  std::erase_if(sections, [&](const ElfRelocSection& section) {
    if (section.size == 0 || section.offset < end) return true;
    end = section.end();
    return false;
  });
}

ElfRelocReader::ElfRelocReader(ByteView image, const ElfRelocType& type,
                               const std::vector<ElfRelocSection>& sections, ImageOffset lo,
                               ImageOffset hi, const AddressMap& map)
    : image_(image),
      type_(type),
      sections_end_(sections.end()),
      section_(FindSection(sections, lo)),
      next_(NextEntry(*section_, lo)),
      end_(hi),
      rva_to_offset_(map) {
  const ElfRelocSection& last = *FindSection(sections, hi);
  if (hi >= last.offset && hi < last.end()) end_ = NextEntry(last, hi);
}

std::optional<Reference> ElfRelocReader::Next() {
  while (next_ + section_->entry_size <= end_) {
    while (next_ >= section_->end()) {
      if (std::next(section_) == sections_end_) return std::nullopt;
      next_ = (++section_)->offset;
      if (next_ + section_->entry_size > end_) return std::nullopt;
    }
    const size_t location = next_;
    // The last relocation may extend beyond the end of its section, and even beyond the end of the
    // image.
    if (!image_.Holds(location, 2 * size_t{type_.address_width})) return std::nullopt;
    next_ += section_->entry_size;
    const ImageOffset target = ReadTarget(location);
    if (image_.Holds(target, type_.address_width)) {
      return Reference{static_cast<ImageOffset>(location), target};
    }
  }
  return std::nullopt;
}

ImageOffset ElfRelocReader::ReadTarget(size_t location) {
  if (type_.address_width == 4) {
    const auto number = image_.Read<uint8_t>(location + 4);
    const bool matches = number == type_.number;
    return matches ? rva_to_offset_.Convert(image_.Read<uint32_t>(location)) : kOffsetInvalid;
  }
  if (image_.Read<uint32_t>(location + 8) != type_.number) return kOffsetInvalid;
  const auto address = image_.Read<uint64_t>(location);
  if (address > UINT32_MAX) {
    LOG(WARNING) << "Warning: Skipping r_offset whose value exceeds 32-bits.";
    return kOffsetInvalid;
  }
  return rva_to_offset_.Convert(static_cast<Rva>(address));
}

ElfRelocWriter::ElfRelocWriter(MutableByteView image, uint32_t address_width, const AddressMap& map)
    : image_(image), address_width_(address_width), offset_to_rva_(map) {}

void ElfRelocWriter::Write(Reference reference) {
  if (!image_.Holds(reference.location, address_width_)) return;
  const Rva target_rva = offset_to_rva_.Convert(reference.target);
  image_.Write<uint32_t>(reference.location, target_rva);
  if (address_width_ == 8) image_.Write<uint32_t>(reference.location + 4, 0);
}

}  // namespace exe_delta
