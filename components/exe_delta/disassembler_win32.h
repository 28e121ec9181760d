#ifndef COMPONENTS_EXE_DELTA_DISASSEMBLER_WIN32_H_
#define COMPONENTS_EXE_DELTA_DISASSEMBLER_WIN32_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "components/exe_delta/abs32.h"
#include "components/exe_delta/address_map.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/pe_relocs.h"

namespace exe_delta {

// Finds the references in Windows programs and libraries, which have the PE format. There are three
// kinds: the entries of the base relocation table, the absolute addresses to which these entries
// point, and relative references in code.
//
// The references of a kind are collected when they are first needed. So an image into which
// references are only written isn't searched for them.
//
// The image ends with the last section. If more bytes follow in the file, such as a signature, they
// don't belong to the image.
class DisassemblerWin32 : public Disassembler {
 public:
  // `type` must be one of the two Windows types.
  explicit DisassemblerWin32(ExecutableType type) : Disassembler(2), format_(FindFormat(type)) {}

  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;

 private:
  // Describes 32-bit or 64-bit programs.
  struct Format;
  static const Format& FindFormat(ExecutableType type);

  // Reads the section headers, and removes the bytes after the last section from `image_`.
  // `virtual_size` is the size of the whole image in memory.
  bool ParseSections(ByteView headers, uint32_t virtual_size);

  const PeRelocTable& Relocs();
  const LocationList& Abs32Locations();
  const LocationList& Rel32Locations();

  const Format& format_;
  Abs32Format abs32_format_;
  // The address and the size of the relocation table, as the headers of the file state them.
  Rva relocs_rva_ = 0;
  uint32_t relocs_size_ = 0;
  // The sections that contain code, in the order of their headers.
  std::vector<AddressMapUnit> code_sections_;
  AddressMap address_map_;

  std::optional<PeRelocTable> relocs_;
  std::optional<LocationList> abs32_locations_;
  std::optional<LocationList> rel32_locations_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_WIN32_H_
