#include "components/exe_delta/rel32_scanner.h"

#include <algorithm>
#include <iterator>

namespace exe_delta {

Abs32GapScanner::Abs32GapScanner(const ByteRegion& region, const LocationList& abs32_locations,
                                 uint32_t abs32_width)
    : next_abs32_(std::ranges::lower_bound(abs32_locations, region.offset)),
      abs32_end_(abs32_locations.end()),
      abs32_width_(abs32_width),
      gap_begin_(region.offset),
      region_end_(region.end()) {
  // An address before the region may reach into it.
  if (next_abs32_ != abs32_locations.begin()) {
    gap_begin_ = std::max(gap_begin_, size_t{*std::prev(next_abs32_)} + abs32_width);
  }
}

std::optional<ByteRegion> Abs32GapScanner::FindNext() {
  while (gap_begin_ < region_end_) {
    const bool is_last = next_abs32_ == abs32_end_ || *next_abs32_ >= region_end_;
    const size_t begin = gap_begin_;
    const size_t end = is_last ? region_end_ : *next_abs32_;
    gap_begin_ = is_last ? region_end_ : *next_abs32_++ + size_t{abs32_width_};
    if (begin < end) return ByteRegion{begin, end - begin};
  }
  return std::nullopt;
}

}  // namespace exe_delta
