/*
 * Stores ids as closed ranges, in one map for each side, and merges a new id with the ranges it
 * touches. `Contains` then needs to look at only one range.
 */
#include "ipc_core/node/retired_sublinks.h"

#include <iterator>

namespace ipc_core {
namespace {

size_t SideOf(uint64_t id) { return (id & kSideBIdBit) != 0; }

}  // namespace

void RetiredSublinks::Add(SublinkId sublink, size_t max_ranges) {
  if (Contains(sublink)) return;
  const auto id = static_cast<uint64_t>(sublink);
  Ranges& ranges = ranges_of_sides_[SideOf(id)];
  uint64_t last = id;
  auto next = ranges.upper_bound(id);
  // With ranges 3-4 and 6-8, adding 5 takes over the end 8, erases 6-8 and extends 3-4 to 3-8.
  if (next != ranges.end() && next->first == id + 1) {
    last = next->second;
    next = ranges.erase(next);
  }
  if (next != ranges.begin() && std::prev(next)->second + 1 == id) {
    std::prev(next)->second = last;
  } else {
    ranges.emplace_hint(next, id, last);
  }
  if (ranges.size() > max_ranges) ranges.erase(ranges.begin());
}

bool RetiredSublinks::Contains(SublinkId sublink) const {
  const auto id = static_cast<uint64_t>(sublink);
  const Ranges& ranges = ranges_of_sides_[SideOf(id)];
  const auto next = ranges.upper_bound(id);
  return next != ranges.begin() && std::prev(next)->second >= id;
}

}  // namespace ipc_core
