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

// Reads Windows programs and libraries (PE). Their references are the entries of the base
// relocation table, the absolute addresses that these name, and relative ones in code. Each kind
// is collected when it's first asked for, so nothing is collected for an image that is only
// written.
//
// What follows the last section in the file, like a signature, does not belong to the image.
class DisassemblerWin32 : public Disassembler {
 public:
  // `type` is one of the two for Windows.
  explicit DisassemblerWin32(ExecutableType type) : Disassembler(2), format_(FindFormat(type)) {}

  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;

 private:
  // What differs between 32-bit and 64-bit images.
  struct Format;
  static const Format& FindFormat(ExecutableType type);

  // `virtual_size` is the whole image's when it's loaded. Cuts the image after the last section.
  bool ParseSections(ByteView headers, uint32_t virtual_size);

  const PeRelocTable& Relocs();
  const LocationList& Abs32Locations();
  const LocationList& Rel32Locations();

  const Format& format_;
  Abs32Format abs32_format_;
  // The relocation table as the headers have it.
  Rva relocs_rva_ = 0;
  uint32_t relocs_size_ = 0;
  // By their order in the file's headers.
  std::vector<AddressMapUnit> code_sections_;
  AddressMap address_map_;

  std::optional<PeRelocTable> relocs_;
  std::optional<LocationList> abs32_locations_;
  std::optional<LocationList> rel32_locations_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_WIN32_H_
