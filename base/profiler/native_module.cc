/*
 * Walks through the images that the dynamic loader reports until one spans the address, and
 * describes this image as a module. The range comes from the loadable segments, and the id from
 * the first note segment that yields a build id.
 */
#include "base/profiler/native_module.h"

#include <link.h>
#include <string.h>
#include <sys/auxv.h>

#include <algorithm>

#include "base/strings/string_number_conversions.h"

namespace base {
namespace {

constexpr size_t kIdBytes = 16;

std::string FormatId(std::span<const uint8_t> build_id) {
  // An empty id must stay empty instead of being padded, since `ReadImageId` takes it as a sign to
  // try the next note segment.
  if (build_id.empty()) return {};
  // Makes the length of all ids the same: longer build ids are cut off, and shorter ones are padded
  // with zeros.
  std::string digits = HexEncode(build_id);
  // For example, 8 bytes give 16 digits, which are followed by 16 zeros here and one more below.
  digits.resize(2 * kIdBytes, '0');
  return digits + "0";
}

std::string ReadImageId(const dl_phdr_info& image) {
  for (const auto& segment : std::span(image.dlpi_phdr, image.dlpi_phnum)) {
    if (segment.p_type != PT_NOTE) continue;
    // `p_vaddr` is relative to the load address of the image, so `dlpi_addr` must be added.
    const auto* const notes = reinterpret_cast<const uint8_t*>(image.dlpi_addr + segment.p_vaddr);
    std::string id = ReadModuleId({notes, segment.p_memsz}, segment.p_align == 8 ? 8 : 4);
    if (!id.empty()) return id;
  }
  return {};
}

FilePath ImagePath(const dl_phdr_info& image) {
  // The dynamic loader returns an empty name for the program itself.
  const bool is_program = !*image.dlpi_name;
  return FilePath(is_program ? reinterpret_cast<const char*>(getauxval(AT_EXECFN))
                             : image.dlpi_name);
}

std::unique_ptr<NativeModule> CreateModuleIfItHolds(const dl_phdr_info& image, uintptr_t address) {
  // With these start values, an image without loadable segments holds no address. Gaps between
  // segments count as part of the image.
  uintptr_t begin = UINTPTR_MAX, end = 0;
  for (const auto& segment : std::span(image.dlpi_phdr, image.dlpi_phnum)) {
    if (segment.p_type != PT_LOAD) continue;
    begin = std::min(begin, image.dlpi_addr + segment.p_vaddr);
    end = std::max(end, image.dlpi_addr + segment.p_vaddr + segment.p_memsz);
  }
  if (address < begin || address >= end) return nullptr;
  return std::make_unique<NativeModule>(begin, ReadImageId(image), ImagePath(image).BaseName(),
                                        end - begin);
}

}  // namespace

std::unique_ptr<NativeModule> CreateModuleForAddress(uintptr_t address) {
  struct Search {
    uintptr_t address;
    std::unique_ptr<NativeModule> module;
  } search = {address};
  const auto examine = [](dl_phdr_info* image, size_t, void* data) -> int {
    Search& search = *static_cast<Search*>(data);
    search.module = CreateModuleIfItHolds(*image, search.address);
    // A result other than zero ends the iteration. Otherwise the next image would overwrite the
    // module with null.
    return search.module != nullptr;
  };
  dl_iterate_phdr(examine, &search);
  return std::move(search.module);
}

std::string ReadModuleId(std::span<const uint8_t> notes, size_t alignment) {
  const auto align = [&](uint64_t size) { return (size + alignment - 1) / alignment * alignment; };
  ElfW(Nhdr) note;
  while (notes.size() >= sizeof(note)) {
    memcpy(&note, notes.data(), sizeof(note));
    // The sums have 64 bits so that huge sizes from the note can't wrap around and pass the check
    // below. With an alignment of 4, a name of 5 bytes ends at 17, and the content begins at 20.
    const uint64_t content = align(uint64_t{sizeof(note)} + note.n_namesz);
    const uint64_t end = content + note.n_descsz;
    // This check must come before the name is compared or the content is used, as it proves that
    // both lie within `notes`.
    if (end > notes.size()) break;
    if (note.n_type == NT_GNU_BUILD_ID && note.n_namesz == sizeof(ELF_NOTE_GNU) &&
        memcmp(&notes[sizeof(note)], ELF_NOTE_GNU, sizeof(ELF_NOTE_GNU)) == 0)
      return FormatId(notes.subspan(content, note.n_descsz));
    // The last note may lack its padding, so the aligned end can be beyond the data and must be
    // limited for `subspan`.
    notes = notes.subspan(std::min<uint64_t>(align(end), notes.size()));
  }
  return {};
}

}  // namespace base
