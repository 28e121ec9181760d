#include "components/exe_delta/address_map.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace exe_delta {
namespace {

bool FitsBelowLimit(uint32_t begin, uint32_t size) {
  return begin < kOffsetLimit && size <= kOffsetLimit - begin;
}

// Returns the last unit in which the member `begin` (`rva_begin` or `offset_begin`) is at most
// `value`, or an empty unit if there is none. `units` must be sorted by this member.
AddressMapUnit FindLast(const std::vector<AddressMapUnit>& units, uint32_t value,
                        uint32_t AddressMapUnit::*begin) {
  const auto next = std::ranges::upper_bound(units, value, {}, begin);
  return next == units.begin() ? AddressMapUnit() : *std::prev(next);
}

// Merges two units that overlap or touch, if the distance between address and file offset is the
// same in both. `units` must be sorted by address. Returns an error if two units overlap but can't
// be merged.
AddressMapStatus Merge(std::vector<AddressMapUnit>& units) {
  std::vector<AddressMapUnit> merged;
  for (const AddressMapUnit& unit : units) {
    if (merged.empty() || merged.back().rva_end() < unit.rva_begin) {
      merged.push_back(unit);
      continue;
    }
    AddressMapUnit& last = merged.back();
    const bool same_translation =
        unit.offset_begin >= last.offset_begin &&
        unit.offset_begin - last.offset_begin == unit.rva_begin - last.rva_begin;
    // True if both units contain an address for which only one of them has a byte in the file.
    const bool dangling_conflict =
        (unit.HasDanglingRvas() && unit.offset_end() < last.offset_end()) ||
        (last.HasDanglingRvas() && last.offset_end() < unit.offset_end());
    if (same_translation && !dangling_conflict) {
      last.rva_size = std::max(last.rva_end(), unit.rva_end()) - last.rva_begin;
      last.offset_size = std::max(last.offset_end(), unit.offset_end()) - last.offset_begin;
    } else if (last.rva_end() == unit.rva_begin) {
      merged.push_back(unit);
    } else {
      return same_translation ? AddressMapStatus::kBadOverlapDanglingRva
                              : AddressMapStatus::kBadOverlap;
    }
  }
  units = std::move(merged);
  return AddressMapStatus::kOk;
}

}  // namespace

AddressMapStatus AddressMap::Initialize(std::vector<AddressMapUnit> units) {
  for (AddressMapUnit& unit : units) {
    if (!FitsBelowLimit(unit.offset_begin, unit.offset_size) ||
        !FitsBelowLimit(unit.rva_begin, unit.rva_size)) {
      return AddressMapStatus::kOverflow;
    }
    unit.offset_size = std::min(unit.offset_size, unit.rva_size);
  }
  std::erase_if(units, [](const AddressMapUnit& unit) { return unit.rva_size == 0; });
  std::ranges::stable_sort(units, {}, [](const AddressMapUnit& unit) {
    return std::tuple(unit.rva_begin, unit.rva_size);
  });
  units.erase(std::unique(units.begin(), units.end()), units.end());
  if (const AddressMapStatus status = Merge(units); status != AddressMapStatus::kOk) return status;
  const uint32_t rva_end = units.empty() ? 0 : units.back().rva_end();
  by_rva_ = units;

  // Two units can have the same offset if one of them has no bytes in the file. The loop below
  // accepts such a pair only if the unit without bytes comes first. This unit must therefore have
  // the lower address: `units` is sorted by address, and a stable sort keeps this order.
  std::ranges::stable_sort(units, {}, &AddressMapUnit::offset_begin);
  uint32_t offset_end = 0;
  for (const AddressMapUnit& unit : units) {
    if (unit.offset_begin < offset_end) return AddressMapStatus::kBadOverlap;
    offset_end = unit.offset_end();
  }
  if (offset_end >= kOffsetLimit || rva_end > kOffsetLimit - offset_end) {
    return AddressMapStatus::kFakeOffsetBaseTooLarge;
  }
  by_offset_ = std::move(units);
  fake_offset_base_ = offset_end;
  return AddressMapStatus::kOk;
}

ImageOffset AddressMap::RvaToOffset(Rva rva) const {
  const AddressMapUnit unit = FindByRva(rva);
  return unit.HoldsRva(rva) ? RvaToOffset(rva, unit) : kOffsetInvalid;
}

Rva AddressMap::OffsetToRva(ImageOffset offset) const {
  if (offset < fake_offset_base_) {
    const AddressMapUnit unit = FindByOffset(offset);
    return unit.HoldsOffset(offset) ? unit.rva_begin + (offset - unit.offset_begin) : kRvaInvalid;
  }
  const Rva rva = offset - fake_offset_base_;
  const AddressMapUnit unit = FindByRva(rva);
  const bool dangling = unit.HoldsRva(rva) && rva - unit.rva_begin >= unit.offset_size;
  return dangling ? rva : kRvaInvalid;
}

AddressMapUnit AddressMap::FindByOffset(ImageOffset offset) const {
  return FindLast(by_offset_, offset, &AddressMapUnit::offset_begin);
}

AddressMapUnit AddressMap::FindByRva(Rva rva) const {
  return FindLast(by_rva_, rva, &AddressMapUnit::rva_begin);
}

ImageOffset AddressMap::RvaToOffset(Rva rva, const AddressMapUnit& unit) const {
  const uint32_t delta = rva - unit.rva_begin;
  return delta < unit.offset_size ? unit.offset_begin + delta : rva + fake_offset_base_;
}

}  // namespace exe_delta
