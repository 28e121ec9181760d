#include "components/exe_delta/disassembler_elf.h"

#include <elf.h>
#include <string.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <span>
#include <utility>

#include "base/core/check.h"
#include "base/diagnostics/logging.h"
#include "base/strings/stringprintf.h"
#include "components/exe_delta/arm_branches.h"
#include "components/exe_delta/arm_rel32.h"
#include "components/exe_delta/x86_rel32.h"

namespace exe_delta {
namespace {

// A file is refused if one of its sections extends beyond this address.
constexpr uint64_t kAddressLimit = 0x7FFF0000;

struct Elf32 {
  using Header = Elf32_Ehdr;
  using Segment = Elf32_Phdr;
  using Section = Elf32_Shdr;
  static constexpr uint8_t kClass = ELFCLASS32;
};
struct Elf64 {
  using Header = Elf64_Ehdr;
  using Segment = Elf64_Phdr;
  using Section = Elf64_Shdr;
  static constexpr uint8_t kClass = ELFCLASS64;
};

constexpr bool Fits(uint64_t begin, uint64_t size, uint64_t limit) {
  return begin <= limit && size <= limit - begin;
}

// Copies `count` structures from `offset` on to `table`. Returns false if the image doesn't contain
// them all.
template <typename T>
bool ReadTable(ByteView image, uint64_t offset, size_t count, std::vector<T>& table) {
  if (!image.Holds(offset, count * sizeof(T))) return false;
  table.resize(count);
  if (count > 0) memcpy(table.data(), image.data() + offset, count * sizeof(T));
  return true;
}

template <typename Elf>
bool IsProgram(const typename Elf::Header& header, uint16_t machine) {
  constexpr uint8_t kIdent[] = {ELFMAG0,     ELFMAG1,     ELFMAG2,   ELFMAG3,
                                Elf::kClass, ELFDATA2LSB, EV_CURRENT};
  return std::ranges::equal(kIdent, std::span(header.e_ident).first(sizeof(kIdent))) &&
         (header.e_type == ET_EXEC || header.e_type == ET_DYN) && header.e_machine == machine &&
         header.e_version == EV_CURRENT && header.e_shentsize == sizeof(typename Elf::Section);
}

// Returns whether the table with the names of the sections is valid. The names aren't needed, but
// if the table is damaged, other parts of the file probably are, too.
bool IsStringTable(ByteView image, uint64_t offset, uint64_t size) {
  return size == 0 || (image.Holds(offset, size) && image[offset + size - 1] == 0);
}

// Guesses whether a section contains Thumb code or ARM code, because the file doesn't tell. Most
// ARM instructions are executed unconditionally, and then their highest four bits are 0b1110.
bool LooksLikeThumb(ByteView image, const AddressMapUnit& section) {
  if (section.rva_begin % 4 != 0 || section.rva_size % 4 != 0) return true;
  const uint32_t words = section.offset_size / 4;
  uint32_t always = 0;
  for (uint32_t i = 0; i < words; ++i) {
    always += image.Read<uint32_t>(section.offset_begin + i * 4) >> 28 == 0b1110;
  }
  LOG(INFO) << "Section scan: " << always << " / " << words << " => "
            << base::StringPrintf("%.2f", always * 100.0 / words) << "%";
  return 0.4 * words > always;
}

}  // namespace

struct DisassemblerElf::Machine {
  ExecutableType type;
  const char* description;
  uint16_t number;
  ElfRelocType reloc_type;
  // The ways to encode branches in ARM code. Empty for x86 processors.
  std::span<const ArmBranch> branches = {};

  Abs32Format abs32_format() const { return {.width = reloc_type.address_width, .image_base = 0}; }
};

const DisassemblerElf::Machine& DisassemblerElf::FindMachine(ExecutableType type) {
  using enum ExecutableType;
  static constexpr Machine kMachines[] = {
      {kElfX86, "ELF x86", EM_386, {4, R_386_RELATIVE}},
      {kElfX64, "ELF x64", EM_X86_64, {8, R_X86_64_RELATIVE}},
      {kElfArm32, "ELF ARM", EM_ARM, {4, R_ARM_RELATIVE}, kArm32Branches},
      {kElfArm64, "ELF ARM64", EM_AARCH64, {8, R_AARCH64_RELATIVE}, kArm64Branches},
  };
  const auto machine = std::ranges::find(kMachines, type, &Machine::type);
  CHECK(machine != std::end(kMachines));
  return *machine;
}

// The headers of a program, in the same form for 32-bit and 64-bit files.
struct DisassemblerElf::Headers {
  struct Section {
    bool HasBytes() const { return type != SHT_NOBITS; }
    // Returns whether the section has an address in the loaded program. Zero-filled thread-local
    // data has none, because each thread gets its own copy.
    bool IsLoaded() const {
      return size > 0 && address > 0 && (HasBytes() || (offset > 0 && !(flags & SHF_TLS)));
    }
    bool IsCode() const { return type == SHT_PROGBITS && flags & SHF_EXECINSTR; }
    // Returns whether the section contains relocations. A relocation consists of an address, a type
    // and, in some sections, an addend. Each of these numbers has `address_width` bytes.
    bool HasRelocs(uint32_t address_width) const {
      return (type == SHT_REL && entry_size == 2 * address_width) ||
             (type == SHT_RELA && entry_size == 3 * address_width);
    }

    uint32_t type;
    uint64_t flags;
    uint64_t address;
    uint64_t offset;
    uint64_t size;
    uint64_t entry_size;
  };

  // Reads the headers of `image`. Returns false if it is no program for `machine`.
  template <typename Elf>
  bool Read(ByteView image, uint16_t machine);

  std::vector<Section> sections;
  // The end of the last segment or header table in the file.
  uint64_t end = 0;
};

template <typename Elf>
bool DisassemblerElf::Headers::Read(ByteView image, uint16_t machine) {
  typename Elf::Header header;
  std::vector<typename Elf::Segment> segment_headers;
  std::vector<typename Elf::Section> section_headers;
  if (image.size() < sizeof(header)) return false;
  memcpy(&header, image.data(), sizeof(header));
  if (!IsProgram<Elf>(header, machine) ||
      !ReadTable(image, header.e_phoff, header.e_phnum, segment_headers) ||
      !ReadTable(image, header.e_shoff, header.e_shnum, section_headers)) {
    return false;
  }
  end = std::max(header.e_phoff + header.e_phnum * sizeof(typename Elf::Segment),
                 header.e_shoff + header.e_shnum * sizeof(typename Elf::Section));
  for (const auto& segment : segment_headers) {
    if (!image.Holds(segment.p_offset, segment.p_filesz)) return false;
    end = std::max(end, uint64_t{segment.p_offset} + segment.p_filesz);
  }
  for (const auto& section : section_headers) {
    sections.push_back({section.sh_type, section.sh_flags, section.sh_addr, section.sh_offset,
                        section.sh_size, section.sh_entsize});
  }
  return header.e_shstrndx < sections.size() &&
         IsStringTable(image, sections[header.e_shstrndx].offset, sections[header.e_shstrndx].size);
}

ExecutableType DisassemblerElf::GetExecutableType() const { return machine_.type; }
std::string DisassemblerElf::GetDescription() const { return machine_.description; }

std::vector<ReferenceGroup> DisassemblerElf::CollectReferenceGroups() {
  const uint32_t width = machine_.reloc_type.address_width;
  std::vector<ReferenceGroup> groups = {
      {{.width = width, .type_tag = 0, .pool_tag = 0},
       [this](ImageOffset lo, ImageOffset hi) { return MakeRelocReader(lo, hi); },
       [this, width](MutableByteView image) {
         return std::make_unique<ElfRelocWriter>(image, width, address_map_);
       }},
      {{.width = width, .type_tag = 1, .pool_tag = 1},
       [this](ImageOffset lo, ImageOffset hi) {
         return std::make_unique<Abs32Reader>(image_, machine_.abs32_format(), Abs32Locations(), lo,
                                              hi, address_map_);
       },
       [this](MutableByteView image) {
         return std::make_unique<Abs32Writer>(image, machine_.abs32_format(), address_map_);
       }},
  };
  if (machine_.branches.empty()) {
    groups.push_back({{.width = 4, .type_tag = 2, .pool_tag = 2},
                      [this](ImageOffset lo, ImageOffset hi) {
                        return std::make_unique<X86Rel32Reader>(image_, lo, hi, Rel32Locations()[0],
                                                                address_map_);
                      },
                      [this](MutableByteView image) {
                        return std::make_unique<X86Rel32Writer>(image, address_map_);
                      }});
  }
  for (const ArmBranch& branch : machine_.branches) {
    groups.push_back({{.width = ArmInstructionSize(branch.instruction),
                       .type_tag = static_cast<TypeTag>(2 + branch.type),
                       .pool_tag = 2},
                      [this, &branch](ImageOffset lo, ImageOffset hi) {
                        return std::make_unique<ArmRel32Reader>(
                            image_, branch, Rel32Locations()[branch.type], lo, hi, address_map_);
                      },
                      [this, &branch](MutableByteView image) {
                        return std::make_unique<ArmRel32Writer>(image, branch, address_map_);
                      },
                      [&branch](ByteView old_image, ByteView new_image) {
                        return std::make_unique<ArmRel32Mixer>(old_image, new_image, branch);
                      }});
  }
  return groups;
}

bool DisassemblerElf::Parse(ByteView image) {
  if (image.size() > UINT32_MAX) return false;
  image_ = image;
  Headers headers;
  const bool is_program = machine_.reloc_type.address_width == 8
                              ? headers.Read<Elf64>(image, machine_.number)
                              : headers.Read<Elf32>(image, machine_.number);
  return is_program && ParseSections(headers);
}

bool DisassemblerElf::ParseSections(const Headers& headers) {
  std::vector<AddressMapUnit> loaded;
  uint64_t image_end = headers.end;
  uint64_t code_size = 0;
  for (const Headers::Section& section : headers.sections) {
    const uint64_t offset_limit = section.HasBytes() ? image_.size() : kAddressLimit;
    if (!Fits(section.address, section.size, kAddressLimit) ||
        !Fits(section.offset, section.size, offset_limit)) {
      return false;
    }
    if (!section.IsLoaded()) continue;
    // Zero-filled sections are treated as if their zeros were stored in the file. This must stay
    // so, because programs that generate patches treat them in the same way.
    const auto size = static_cast<uint32_t>(section.size);
    loaded.push_back({static_cast<uint32_t>(section.offset), size,
                      static_cast<uint32_t>(section.address), size});
    if (!section.HasBytes()) continue;
    image_end = std::max(image_end, section.offset + section.size);
    if (section.HasRelocs(machine_.reloc_type.address_width)) {
      reloc_sections_.push_back({section.offset, section.size, section.entry_size});
    } else if (section.IsCode()) {
      code_sections_.push_back(loaded.back());
      code_size += section.size;
    }
  }
  // A hostile file can have thousands of section headers for the same code. Searching it for
  // references each time would take hours.
  if (code_size > image_.size()) return false;
  image_ = image_.SubView(0, image_end);
  PrepareElfRelocSections(reloc_sections_);
  std::ranges::stable_sort(code_sections_, {}, &AddressMapUnit::offset_begin);
  return address_map_.Initialize(std::move(loaded)) == AddressMapStatus::kOk;
}

std::unique_ptr<ReferenceReader> DisassemblerElf::MakeRelocReader(ImageOffset lo, ImageOffset hi) {
  if (reloc_sections_.empty()) return std::make_unique<EmptyReader>();
  return std::make_unique<ElfRelocReader>(image_, machine_.reloc_type, reloc_sections_, lo, hi,
                                          address_map_);
}

const LocationList& DisassemblerElf::Abs32Locations() {
  if (!abs32_locations_) {
    const auto relocs = MakeRelocReader(0, static_cast<ImageOffset>(image_.size()));
    abs32_locations_ = CollectAbs32(*relocs, image_, machine_.abs32_format(), address_map_);
  }
  return *abs32_locations_;
}

const std::vector<LocationList>& DisassemblerElf::Rel32Locations() {
  if (rel32_locations_.empty()) {
    rel32_locations_.resize(std::max<size_t>(machine_.branches.size(), 1));
    if (machine_.branches.empty()) {
      CollectX86References();
    } else {
      CollectArmBranches();
    }
    for (LocationList& locations : rel32_locations_) {
      // The locations are already sorted, unless sections overlap.
      if (!std::ranges::is_sorted(locations)) std::ranges::sort(locations);
      locations.shrink_to_fit();
    }
  }
  return rel32_locations_;
}

void DisassemblerElf::CollectX86References() {
  for (const AddressMapUnit& section : code_sections_) {
    CollectX86Rel32(image_, section, machine_.reloc_type.address_width, Abs32Locations(),
                    address_map_, rel32_locations_[0]);
  }
}

void DisassemblerElf::CollectArmBranches() {
  AddressMap code_map;
  if (code_map.Initialize(code_sections_) != AddressMapStatus::kOk) return;
  for (const AddressMapUnit& section : code_sections_) {
    const ArmCode code = machine_.type == ExecutableType::kElfArm64 ? ArmCode::kArm64
                         : LooksLikeThumb(image_, section)          ? ArmCode::kThumb
                                                                    : ArmCode::kArm32;
    CollectArmRel32(image_, section, code, Abs32Locations(), code_map, rel32_locations_);
  }
}

}  // namespace exe_delta
