#ifndef COMPONENTS_EXE_DELTA_ADDRESS_MAP_H_
#define COMPONENTS_EXE_DELTA_ADDRESS_MAP_H_

#include <stdint.h>

#include <vector>

#include "base/core/raw_ptr.h"
#include "components/exe_delta/reference.h"

namespace exe_delta {

// A section or segment: file bytes and the addresses at which they are loaded. Addresses beyond
// the `offset_size`-th have no bytes in the file (zero-filled data): they are dangling.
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

// Translates between the offsets and the addresses of one image. Every dangling address has a
// fake offset beyond all real ones, so that references to it have a target like any other.
class AddressMap {
 public:
  // To be called once. Nothing can be translated after a failure.
  AddressMapStatus Initialize(std::vector<AddressMapUnit> units);

  // `kOffsetInvalid` for an address that no unit holds.
  ImageOffset RvaToOffset(Rva rva) const;
  // `kRvaInvalid` for an offset, real or fake, that no unit holds.
  Rva OffsetToRva(ImageOffset offset) const;

 private:
  friend class CachedOffsetToRva;
  friend class CachedRvaToOffset;

  // An empty unit if there is none.
  AddressMapUnit FindByOffset(ImageOffset offset) const;
  AddressMapUnit FindByRva(Rva rva) const;
  // `rva` must be in `unit`.
  ImageOffset RvaToOffset(Rva rva, const AddressMapUnit& unit) const;

  std::vector<AddressMapUnit> by_offset_;
  std::vector<AddressMapUnit> by_rva_;
  // The fake offset of address 0.
  uint32_t fake_offset_base_ = 0;
};

// The same translations for many values that lie close together: these remember the unit that
// they used last. The map must outlive them.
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
