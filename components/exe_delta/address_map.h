#ifndef COMPONENTS_EXE_DELTA_ADDRESS_MAP_H_
#define COMPONENTS_EXE_DELTA_ADDRESS_MAP_H_

#include <stdint.h>

#include <vector>

#include "base/core/raw_ptr.h"
#include "components/exe_delta/reference.h"

namespace exe_delta {

// A section or segment of a program: bytes in the file, and the addresses (RVAs) at which they are
// loaded. If `rva_size` is greater than `offset_size`, the file has no bytes for the last
// addresses, because they hold zeros. Such addresses are called dangling.
struct AddressMapUnit {
  uint32_t offset_begin = 0;
  uint32_t offset_size = 0;
  uint32_t rva_begin = 0;
  uint32_t rva_size = 0;

  uint32_t offset_end() const { return offset_begin + offset_size; }
  uint32_t rva_end() const { return rva_begin + rva_size; }
  bool HoldsOffset(ImageOffset offset) const {
    return offset >= offset_begin && offset - offset_begin < offset_size;
  }
  bool HoldsRva(Rva rva) const { return rva >= rva_begin && rva - rva_begin < rva_size; }
  bool HasDanglingRvas() const { return rva_size > offset_size; }

  friend bool operator==(const AddressMapUnit&, const AddressMapUnit&) = default;
};

enum class AddressMapStatus {
  kOk = 0,
  kOverflow = 1,
  kBadOverlap = 2,
  kBadOverlapDanglingRva = 3,
  kFakeOffsetBaseTooLarge = 4,
};

// Translates between file offsets and addresses (RVAs) in an image. References need a target offset
// even if the target is a dangling address, which has no bytes in the file. So each dangling
// address gets a fake offset, which is greater than all real ones.
class AddressMap {
 public:
  // Must be called once, before all other functions. After a failure, the map can't translate
  // anything.
  AddressMapStatus Initialize(std::vector<AddressMapUnit> units);

  // Returns `kOffsetInvalid` if `rva` lies in no unit.
  ImageOffset RvaToOffset(Rva rva) const;
  // Accepts real and fake offsets. Returns `kRvaInvalid` if `offset` lies in no unit.
  Rva OffsetToRva(ImageOffset offset) const;

 private:
  friend class CachedOffsetToRva;
  friend class CachedRvaToOffset;

  // Returns the last unit that begins at or before `offset`, or an empty unit if there is none. The
  // caller has to check whether the unit contains `offset`.
  AddressMapUnit FindByOffset(ImageOffset offset) const;
  // Returns the last unit that begins at or before `rva`, or an empty unit if there is none.
  AddressMapUnit FindByRva(Rva rva) const;
  // `unit` must contain `rva`.
  ImageOffset RvaToOffset(Rva rva, const AddressMapUnit& unit) const;

  std::vector<AddressMapUnit> by_offset_;
  std::vector<AddressMapUnit> by_rva_;
  // The fake offset of a dangling address is the address plus this number.
  uint32_t fake_offset_base_ = 0;
};

// Translates file offsets to addresses as `AddressMap` does, but faster if the offsets are close
// together, because it remembers the last unit. The map must outlive this object.
class CachedOffsetToRva {
 public:
  explicit CachedOffsetToRva(const AddressMap& map) : map_(&map) {}

  Rva Convert(ImageOffset offset) {
    if (!unit_.HoldsOffset(offset)) {
      if (offset >= map_->fake_offset_base_) return map_->OffsetToRva(offset);
      unit_ = map_->FindByOffset(offset);
      if (!unit_.HoldsOffset(offset)) return kRvaInvalid;
    }
    return unit_.rva_begin + (offset - unit_.offset_begin);
  }

 private:
  base::raw_ptr<const AddressMap> map_;
  AddressMapUnit unit_;
};

// Translates addresses to file offsets as `AddressMap` does, but faster if the addresses are close
// together, because it remembers the last unit. The map must outlive this object.
class CachedRvaToOffset {
 public:
  explicit CachedRvaToOffset(const AddressMap& map) : map_(&map) {}

  bool IsValid(Rva rva) {
    if (!unit_.HoldsRva(rva)) unit_ = map_->FindByRva(rva);
    return unit_.HoldsRva(rva);
  }
  ImageOffset Convert(Rva rva) {
    return IsValid(rva) ? map_->RvaToOffset(rva, unit_) : kOffsetInvalid;
  }

 private:
  base::raw_ptr<const AddressMap> map_;
  AddressMapUnit unit_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_ADDRESS_MAP_H_
