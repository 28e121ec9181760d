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

// Finds the references in programs and shared libraries in the ELF format. There are three kinds:
// relocations, the absolute addresses to which the relocations point, and relative references in
// code. If a processor has several ways to encode relative references, `CollectReferenceGroups`
// returns a group for each of them.
//
// The references of a kind are collected when they are first needed. So an image into which
// references are only written isn't searched for them.
//
// The image ends with the last segment, header table or loaded section of the program. If the file
// has more bytes, they don't belong to the image.
class DisassemblerElf : public Disassembler {
 public:
  // `type` must be one of the ELF types.
  explicit DisassemblerElf(ExecutableType type) : Disassembler(2), machine_(FindMachine(type)) {}

  ExecutableType GetExecutableType() const override;
  std::string GetDescription() const override;
  std::vector<ReferenceGroup> CollectReferenceGroups() override;
  bool Parse(ByteView image) override;

 private:
  // Describes the programs for one kind of processor.
  struct Machine;
  struct Headers;

  static const Machine& FindMachine(ExecutableType type);

  // Reads the sections, and removes the bytes from the end of `image_` that don't belong to the
  // program.
  bool ParseSections(const Headers& headers);

  std::unique_ptr<ReferenceReader> MakeRelocReader(ImageOffset lo, ImageOffset hi);
  const LocationList& Abs32Locations();
  // Returns the locations of all relative references, with a list for each way to encode them.
  const std::vector<LocationList>& Rel32Locations();
  void CollectX86References();
  void CollectArmBranches();

  const Machine& machine_;
  AddressMap address_map_;
  std::vector<ElfRelocSection> reloc_sections_;
  // The sections that contain code, sorted by their offset in the file.
  std::vector<AddressMapUnit> code_sections_;

  std::optional<LocationList> abs32_locations_;
  std::vector<LocationList> rel32_locations_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_DISASSEMBLER_ELF_H_
