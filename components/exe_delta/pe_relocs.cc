#include "components/exe_delta/pe_relocs.h"

#include <algorithm>
#include <iterator>

#include "base/diagnostics/logging.h"
#include "base/strings/stringprintf.h"

namespace exe_delta {
namespace {

constexpr size_t kBlockHeaderSize = 8;
constexpr size_t kBlockSizeField = 4;
constexpr size_t kEntrySize = 2;
// The upper 4 bits of an entry are its type. The lower 12 bits are the offset in the page.
constexpr int kTypeShift = 12;
constexpr uint32_t kPageMask = 0xFFF;

constexpr uint16_t EntryType(uint32_t address_width) { return address_width == 4 ? 3 : 10; }

// Returns the last block that begins at or before `location`, or std::nullopt if there is none.
std::optional<ImageOffset> FindBlock(const LocationList& blocks, ImageOffset location) {
  const auto next = std::ranges::upper_bound(blocks, location);
  if (next == blocks.begin()) return std::nullopt;
  return *std::prev(next);
}

}  // namespace

PeRelocTable ScanRelocBlocks(ByteView image, const ByteRegion& region) {
  PeRelocTable table = {region, {}};
  BufferCursor cursor(image.SubView(region));
  while (cursor.size() >= kBlockHeaderSize) {
    table.blocks.push_back(static_cast<ImageOffset>(region.end() - cursor.size()));
    const auto size = cursor.remaining().Read<uint32_t>(kBlockSizeField);
    if (size < kBlockHeaderSize || size % 4 != 0 || !cursor.Skip(size)) return {};
  }
  return cursor.empty() ? table : PeRelocTable();
}

PeRelocReader::PeRelocReader(ByteView image, const PeRelocTable& table, uint32_t address_width,
                             ImageOffset lo, ImageOffset hi, const AddressMap& map)
    : image_(image),
      address_width_(address_width),
      rva_to_offset_(map),
      end_(std::clamp<size_t>(hi, table.region.offset, table.region.end())),
      next_(end_),
      block_end_(end_) {
  const size_t begin = std::clamp<size_t>(lo, table.region.offset, table.region.end());
  const auto block = FindBlock(table.blocks, static_cast<ImageOffset>(begin));
  if (!block || !LoadBlock(*block) || begin <= next_) return;
  const size_t whole_entries = (begin - next_ + kEntrySize - 1) / kEntrySize;
  next_ = std::min(next_ + whole_entries * kEntrySize, block_end_);
}

std::optional<Reference> PeRelocReader::Next() {
  while (true) {
    while (next_ + kEntrySize > block_end_) {
      if (!LoadBlock(block_end_)) return std::nullopt;
    }
    if (next_ + kEntrySize > end_) return std::nullopt;
    const auto location = static_cast<ImageOffset>(next_);
    const auto entry = image_.Read<uint16_t>(next_);
    next_ += kEntrySize;
    if (entry >> kTypeShift != EntryType(address_width_)) continue;
    const ImageOffset target = rva_to_offset_.Convert(page_rva_ + (entry & kPageMask));
    if (image_.Holds(target, address_width_)) return Reference{location, target};
  }
}

bool PeRelocReader::LoadBlock(size_t offset) {
  if (offset + kBlockHeaderSize + kEntrySize > end_) return false;
  const auto size = image_.Read<uint32_t>(offset + kBlockSizeField);
  if (size < kBlockHeaderSize || size % kEntrySize != 0) return false;
  page_rva_ = image_.Read<uint32_t>(offset);
  next_ = offset + kBlockHeaderSize;
  block_end_ = offset + size;
  return true;
}

PeRelocWriter::PeRelocWriter(MutableByteView image, const PeRelocTable& table,
                             uint32_t address_width, const AddressMap& map)
    : image_(image), blocks_(table.blocks), address_width_(address_width), offset_to_rva_(map) {}

void PeRelocWriter::Write(Reference reference) {
  const auto block = FindBlock(blocks_, reference.location);
  if (!block || !image_.Holds(reference.location, kEntrySize)) return;
  const Rva target_rva = offset_to_rva_.Convert(reference.target);
  const uint32_t place = target_rva - image_.Read<uint32_t>(*block);
  if (place > kPageMask) {
    LOG(ERROR) << "Invalid RVA at " << base::StringPrintf("%08X", reference.location) << ".";
    return;
  }
  image_.Write<uint16_t>(reference.location,
                         static_cast<uint16_t>(EntryType(address_width_) << kTypeShift | place));
}

}  // namespace exe_delta
