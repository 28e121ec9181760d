#include "components/exe_delta/disassembler_win32.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "base/core/check.h"
#include "base/diagnostics/logging.h"
#include "components/exe_delta/x86_rel32.h"

namespace exe_delta {
namespace {

// The following constants are sizes of structures, and offsets of fields from the start of their
// structure.
constexpr size_t kDosHeaderSize = 64;
constexpr size_t kSignatureOffsetField = 0x3C;
constexpr uint8_t kDosMagic[] = {'M', 'Z'};
constexpr uint8_t kSignature[] = {'P', 'E', 0, 0};

constexpr size_t kFileHeaderSize = 20;
constexpr size_t kSectionCountField = 2;
constexpr size_t kOptionalHeaderSizeField = 16;

constexpr size_t kMagicField = 0;
constexpr size_t kImageSizeField = 56;
constexpr size_t kDirectorySize = 8;
constexpr uint32_t kRelocDirectory = 5;
constexpr uint32_t kMaxDirectories = 16;

constexpr size_t kSectionHeaderSize = 40;
constexpr size_t kVirtualSizeField = 8;
constexpr size_t kVirtualAddressField = 12;
constexpr size_t kRawSizeField = 16;
constexpr size_t kRawOffsetField = 20;
constexpr size_t kCharacteristicsField = 36;
constexpr uint32_t kExecutableAndReadable = 0x20000000 | 0x40000000;

// Returns the headers after the PE signature. Returns an empty cursor if the image has no such
// signature.
BufferCursor FindPeHeaders(ByteView image) {
  if (image.size() < kDosHeaderSize || !BufferCursor(image).PeekBytes(kDosMagic)) return {};
  const auto offset = image.Read<uint32_t>(kSignatureOffsetField);
  if (offset < kDosHeaderSize || offset % 8 != 0) return {};
  BufferCursor headers(image, offset);
  return headers.TakeBytes(kSignature) ? headers : BufferCursor();
}

}  // namespace

struct DisassemblerWin32::Format {
  ExecutableType type;
  const char* description;
  uint32_t address_width;
  uint16_t magic;
  // The size of the optional header with all 16 directories, and the offsets of some of its fields.
  size_t optional_header_size;
  size_t image_base_field;
  size_t directory_count_field;
  size_t directories;
};

const DisassemblerWin32::Format& DisassemblerWin32::FindFormat(ExecutableType type) {
  static constexpr Format kX86 = {
      .type = ExecutableType::kWin32X86,
      .description = "Windows PE x86",
      .address_width = kX86AddressWidth,
      .magic = 0x10B,
      .optional_header_size = 224,
      .image_base_field = 28,
      .directory_count_field = 92,
      .directories = 96,
  };
  static constexpr Format kX64 = {
      .type = ExecutableType::kWin32X64,
      .description = "Windows PE x64",
      .address_width = kX64AddressWidth,
      .magic = 0x20B,
      .optional_header_size = 240,
      .image_base_field = 24,
      .directory_count_field = 108,
      .directories = 112,
  };
  CHECK(type == kX86.type || type == kX64.type);
  return type == kX86.type ? kX86 : kX64;
}

ExecutableType DisassemblerWin32::GetExecutableType() const { return format_.type; }
std::string DisassemblerWin32::GetDescription() const { return format_.description; }

std::vector<ReferenceGroup> DisassemblerWin32::CollectReferenceGroups() {
  const uint32_t width = format_.address_width;
  return {
      {{.width = 2, .type_tag = 0, .pool_tag = 0},
       [this, width](ImageOffset lo, ImageOffset hi) {
         return std::make_unique<PeRelocReader>(image_, Relocs(), width, lo, hi, address_map_);
       },
       [this, width](MutableByteView image) {
         return std::make_unique<PeRelocWriter>(image, Relocs(), width, address_map_);
       }},
      {{.width = width, .type_tag = 1, .pool_tag = 1},
       [this](ImageOffset lo, ImageOffset hi) {
         return std::make_unique<Abs32Reader>(image_, abs32_format_, Abs32Locations(), lo, hi,
                                              address_map_);
       },
       [this](MutableByteView image) {
         return std::make_unique<Abs32Writer>(image, abs32_format_, address_map_);
       }},
      {{.width = 4, .type_tag = 2, .pool_tag = 2},
       [this](ImageOffset lo, ImageOffset hi) {
         return std::make_unique<X86Rel32Reader>(image_, lo, hi, Rel32Locations(), address_map_);
       },
       [this](MutableByteView image) {
         return std::make_unique<X86Rel32Writer>(image, address_map_);
       }},
  };
}

bool DisassemblerWin32::Parse(ByteView image) {
  image_ = image;
  BufferCursor headers = FindPeHeaders(image);
  ByteView file_header, optional_header, section_headers;
  if (!headers.ReadRegion(kFileHeaderSize, file_header) ||
      !headers.ReadRegion(format_.optional_header_size, optional_header) ||
      optional_header.Read<uint16_t>(kMagicField) != format_.magic) {
    return false;
  }
  // A file can have fewer than 16 directories. Its section headers are still expected after the
  // space for all 16.
  const auto directory_count = optional_header.Read<uint32_t>(format_.directory_count_field);
  if (directory_count <= kRelocDirectory || directory_count > kMaxDirectories ||
      file_header.Read<uint16_t>(kOptionalHeaderSizeField) !=
          format_.directories + directory_count * kDirectorySize) {
    return false;
  }
  const size_t reloc_directory = format_.directories + kRelocDirectory * kDirectorySize;
  relocs_rva_ = optional_header.Read<uint32_t>(reloc_directory);
  relocs_size_ = optional_header.Read<uint32_t>(reloc_directory + 4);
  abs32_format_ = {format_.address_width,
                   format_.address_width == kX64AddressWidth
                       ? optional_header.Read<uint64_t>(format_.image_base_field)
                       : optional_header.Read<uint32_t>(format_.image_base_field)};
  const auto section_count = file_header.Read<uint16_t>(kSectionCountField);
  return headers.ReadRegion(section_count * kSectionHeaderSize, section_headers) &&
         ParseSections(section_headers, optional_header.Read<uint32_t>(kImageSizeField));
}

bool DisassemblerWin32::ParseSections(ByteView headers, uint32_t virtual_size) {
  if (virtual_size >= kOffsetLimit) return false;
  std::vector<AddressMapUnit> sections;
  size_t image_end = headers.data() - image_.data();
  size_t code_size = 0;
  for (size_t i = 0; i < headers.size() / kSectionHeaderSize; ++i) {
    const ByteView header = headers.SubView(i * kSectionHeaderSize, kSectionHeaderSize);
    AddressMapUnit section = {
        header.Read<uint32_t>(kRawOffsetField), header.Read<uint32_t>(kRawSizeField),
        header.Read<uint32_t>(kVirtualAddressField), header.Read<uint32_t>(kVirtualSizeField)};
    if (!image_.Holds(section.offset_begin, section.offset_size) ||
        section.rva_begin >= virtual_size || section.rva_size > virtual_size - section.rva_begin) {
      return false;
    }
    if (i > 0 && section.rva_begin < sections.back().rva_begin) {
      LOG(WARNING) << "RVA anomaly found for Section " << i;
    }
    sections.push_back(section);
    image_end = std::max(image_end, size_t{section.offset_begin} + section.offset_size);

    const auto characteristics = header.Read<uint32_t>(kCharacteristicsField);
    if ((characteristics & kExecutableAndReadable) == kExecutableAndReadable) {
      section.offset_size = std::min(section.offset_size, section.rva_size);
      code_size += section.offset_size;
      code_sections_.push_back(section);
    }
  }
  // A hostile file can have thousands of section headers for the same code. Searching it for
  // references each time would take hours.
  if (code_sections_.empty() || code_size > image_.size()) return false;
  image_ = image_.SubView(0, image_end);
  return address_map_.Initialize(std::move(sections)) == AddressMapStatus::kOk;
}

const PeRelocTable& DisassemblerWin32::Relocs() {
  if (!relocs_) {
    const ByteRegion region = {address_map_.RvaToOffset(relocs_rva_), relocs_size_};
    relocs_ =
        image_.Holds(region.offset, region.size) ? ScanRelocBlocks(image_, region) : PeRelocTable();
  }
  return *relocs_;
}

const LocationList& DisassemblerWin32::Abs32Locations() {
  if (!abs32_locations_) {
    PeRelocReader relocs(image_, Relocs(), format_.address_width, 0,
                         static_cast<ImageOffset>(image_.size()), address_map_);
    abs32_locations_ = CollectAbs32(relocs, image_, abs32_format_, address_map_);
  }
  return *abs32_locations_;
}

const LocationList& DisassemblerWin32::Rel32Locations() {
  if (!rel32_locations_) {
    LocationList locations;
    for (const AddressMapUnit& section : code_sections_) {
      CollectX86Rel32(image_, section, format_.address_width, Abs32Locations(), address_map_,
                      locations);
    }
    // The locations are already sorted in nearly all files, because the sections are.
    if (!std::ranges::is_sorted(locations)) std::ranges::sort(locations);
    locations.shrink_to_fit();
    rel32_locations_ = std::move(locations);
  }
  return *rel32_locations_;
}

}  // namespace exe_delta
