#ifndef COMPONENTS_EXE_DELTA_DISASSEMBLER_ELF_H_
#define COMPONENTS_EXE_DELTA_DISASSEMBLER_ELF_H_

#include <stddef.h>
#include <stdint.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "components/exe_delta/abs32.h"
#include "components/exe_delta/address_map.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/reloc_elf.h"

namespace exe_delta {

// Reads programs and shared libraries in the ELF format. Their references are the relocations,
// the absolute addresses that these name, and relative ones in code, in one group for each way to
// encode them. Each kind is collected when it's first asked for, so nothing is collected for an
// image that is only written.
//
// What follows the last section, segment and header in the file does not belong to the image.
class DisassemblerElf : public Disassembler {
 public:
  // `type` is one of the ELF types.
  explicit DisassemblerElf(ExecutableType type) : Disassembler(2), machine_(FindMachine(type)) {}

  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;

 private:
  // What differs between machines.
  struct Machine;
  struct Headers;

  static const Machine& FindMachine(ExecutableType type);

  // Cuts the image after everything that belongs to it.
  bool ParseSections(const Headers& headers);

  std::unique_ptr<ReferenceReader> MakeRelocReader(ImageOffset lo, ImageOffset hi);
  const LocationList& Abs32Locations();
  // A list for each way to encode relative references.
  const std::vector<LocationList>& Rel32Locations();
  void CollectX86References();
  void CollectArmBranches();

  const Machine& machine_;
  AddressMap address_map_;
  std::vector<ElfRelocSection> reloc_sections_;
  // By their order in the file.
  std::vector<AddressMapUnit> code_sections_;

  std::optional<LocationList> abs32_locations_;
  std::vector<LocationList> rel32_locations_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_ELF_H_
