#ifndef COMPONENTS_EXE_DELTA_ARM_REL32_H_
#define COMPONENTS_EXE_DELTA_ARM_REL32_H_

#include <stdint.h>

#include <optional>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/arm_branches.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// Relative references of ARM code. Their location is the instruction's first byte.
namespace exe_delta {

enum class ArmCode { kArm32, kThumb, kArm64 };

// Appends the locations of the branches in `section` to the list of their type. Nothing is looked
// for inside the absolute addresses at `abs32_locations`. `code_map` has the image's code sections
// and nothing else: only what leads to code is a branch.
void CollectArmRel32(ByteView image, const AddressMapUnit& section, ArmCode code,
                     const LocationList& abs32_locations, const AddressMap& code_map,
                     std::vector<LocationList>& locations);

// Reads the branches of one type at those of `locations` that lie in [lo, hi), and passes over
// those that lead out of the image. Everything given must outlive the reader.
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

// Where the old branch cannot be combined with the new instruction, the latter stays as it is.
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
