#ifndef COMPONENTS_EXE_DELTA_ARM_REL32_H_
#define COMPONENTS_EXE_DELTA_ARM_REL32_H_

#include <stdint.h>

#include <optional>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/arm_branches.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Finds, reads and writes relative references in ARM code, which are branch instructions. The
// location of a reference is the first byte of the instruction.
namespace exe_delta {

enum class ArmCode { kArm32, kThumb, kArm64 };

// Finds the branches in `section`, and appends their locations to `locations`, which has a list for
// each `ArmBranch::type`. Skips the absolute addresses at `abs32_locations`, since they are no
// instructions.
//
// `code_map` must contain the code sections of the image and no others: an instruction counts as a
// branch only if its target lies in `code_map`.
void CollectArmRel32(ByteView image, const AddressMapUnit& section, ArmCode code,
                     const LocationList& abs32_locations, const AddressMap& code_map,
                     std::vector<LocationList>& locations);

// Reads the branches of one type whose location is in `locations` and in [lo, hi). Skips branches
// whose target lies outside the image. All arguments must outlive the reader.
class ArmRel32Reader : public ReferenceReader {
 public:
  ArmRel32Reader(ByteView image, const ArmBranch& branch, const LocationList& locations,
                 ImageOffset lo, ImageOffset hi, const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  const ByteView image_;
  const ArmBranch& branch_;
  LocationList::const_iterator next_;
  const LocationList::const_iterator end_;
  CachedOffsetToRva offset_to_rva_;
  CachedRvaToOffset rva_to_offset_;
};

class ArmRel32Writer : public ReferenceWriter {
 public:
  ArmRel32Writer(MutableByteView image, const ArmBranch& branch, const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  const ArmBranch& branch_;
  CachedOffsetToRva offset_to_rva_;
};

// `Mix` returns the new instruction with the displacement of the old one. If the new instruction
// can't hold this displacement, `Mix` returns the new instruction as it is.
class ArmRel32Mixer : public ReferenceMixer {
 public:
  ArmRel32Mixer(ByteView old_image, ByteView new_image, const ArmBranch& branch);
  ByteView Mix(ImageOffset old_offset, ImageOffset new_offset) override;

 private:
  const ByteView old_image_;
  const ByteView new_image_;
  const ArmBranch& branch_;
  uint8_t mixed_[4] = {};
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ARM_REL32_H_
