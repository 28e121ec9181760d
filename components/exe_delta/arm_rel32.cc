#include "components/exe_delta/arm_rel32.h"

#include <algorithm>
#include <span>

#include "base/core/check.h"
#include "base/diagnostics/logging.h"
#include "base/strings/stringprintf.h"
#include "components/exe_delta/abs32.h"

namespace exe_delta {
namespace {

// A Thumb instruction has 4 bytes if its first 16 bits are at least this number, and 2 bytes
// otherwise.
constexpr uint16_t kFirstThumb32 = 0xE800;

// The number of further failures of `ArmRel32Mixer` that will be logged.
int g_mixer_warnings = 10;

void WarnOfFailedMix(const ArmBranch& branch) {
  if (g_mixer_warnings == 0) return;
  LOG(WARNING) << "Reference byte mix failed with type = " << int{branch.type} << ".";
  if (--g_mixer_warnings == 0) LOG(WARNING) << "(Additional output suppressed)";
}

// Returns the kind of the instruction at `offset`. The image must contain at least 2 bytes there.
ArmInstruction KindOfInstruction(ByteView image, size_t offset, ArmCode code) {
  if (code != ArmCode::kThumb) return ArmInstruction::kWord;
  return image.Read<uint16_t>(offset) < kFirstThumb32 ? ArmInstruction::kThumb16
                                                      : ArmInstruction::kThumb32;
}

}  // namespace

void CollectArmRel32(ByteView image, const AddressMapUnit& section, ArmCode code,
                     const LocationList& abs32_locations, const AddressMap& code_map,
                     std::vector<LocationList>& locations) {
  const bool is_64_bit = code == ArmCode::kArm64;
  const std::span<const ArmBranch> branches =
      is_64_bit ? std::span<const ArmBranch>(kArm64Branches) : kArm32Branches;
  const size_t alignment = code == ArmCode::kThumb ? 2 : 4;
  Abs32GapScanner gaps({section.offset_begin, section.offset_size}, abs32_locations,
                       is_64_bit ? 8 : 4);
  CachedOffsetToRva offset_to_rva(code_map);
  CachedRvaToOffset rva_to_offset(code_map);
  while (const auto gap = gaps.FindNext()) {
    size_t position = (gap->offset + alignment - 1) / alignment * alignment;
    while (position + alignment <= gap->end()) {
      const ArmInstruction instruction = KindOfInstruction(image, position, code);
      const size_t next = position + ArmInstructionSize(instruction);
      if (next > gap->end()) break;
      const uint32_t number = ReadArmInstruction(image, position, instruction);
      const auto location = static_cast<ImageOffset>(position);
      const Rva rva = offset_to_rva.Convert(location);
      for (const ArmBranch& branch : branches) {
        if (branch.instruction != instruction) continue;
        const std::optional<Rva> target = branch.ReadTarget(rva, number);
        if (target && rva_to_offset.IsValid(*target)) locations[branch.type].push_back(location);
      }
      position = next;
    }
  }
}

ArmRel32Reader::ArmRel32Reader(ByteView image, const ArmBranch& branch,
                               const LocationList& locations, ImageOffset lo, ImageOffset hi,
                               const AddressMap& map)
    : image_(image),
      branch_(branch),
      next_(std::ranges::lower_bound(locations, lo)),
      end_(std::ranges::lower_bound(locations, hi)),
      offset_to_rva_(map),
      rva_to_offset_(map) {
  CHECK(lo <= hi);
}

std::optional<Reference> ArmRel32Reader::Next() {
  while (next_ != end_) {
    const ImageOffset location = *next_++;
    const std::optional<Rva> target_rva =
        branch_.ReadTarget(offset_to_rva_.Convert(location),
                           ReadArmInstruction(image_, location, branch_.instruction));
    if (!target_rva) continue;
    const ImageOffset target = rva_to_offset_.Convert(*target_rva);
    if (target != kOffsetInvalid) return Reference{location, target};
  }
  return std::nullopt;
}

ArmRel32Writer::ArmRel32Writer(MutableByteView image, const ArmBranch& branch,
                               const AddressMap& map)
    : image_(image), branch_(branch), offset_to_rva_(map) {}

void ArmRel32Writer::Write(Reference reference) {
  const ArmInstruction instruction = branch_.instruction;
  const uint32_t size = ArmInstructionSize(instruction);
  if (!image_.Holds(reference.location, size)) return;
  uint32_t code = ReadArmInstruction(image_, reference.location, instruction);
  const Rva rva = offset_to_rva_.Convert(reference.location);
  const Rva target_rva = offset_to_rva_.Convert(reference.target);
  if (branch_.WriteTarget(rva, target_rva, code)) {
    WriteArmInstruction(image_, reference.location, instruction, code);
  } else {
    LOG(ERROR) << "Write error: "
               << base::StringPrintf("%08X: %0*X <= %08X.", reference.location,
                                     static_cast<int>(2 * size), code, target_rva);
  }
}

ArmRel32Mixer::ArmRel32Mixer(ByteView old_image, ByteView new_image, const ArmBranch& branch)
    : old_image_(old_image), new_image_(new_image), branch_(branch) {}

ByteView ArmRel32Mixer::Mix(ImageOffset old_offset, ImageOffset new_offset) {
  const ArmInstruction instruction = branch_.instruction;
  const auto displacement =
      branch_.DecodeDisplacement(ReadArmInstruction(old_image_, old_offset, instruction));
  uint32_t code = ReadArmInstruction(new_image_, new_offset, instruction);
  if (!displacement || !branch_.EncodeDisplacement(*displacement, code)) WarnOfFailedMix(branch_);
  WriteArmInstruction(mixed_, 0, instruction, code);
  return ByteView(mixed_).SubView(0, ArmInstructionSize(instruction));
}

}  // namespace exe_delta
