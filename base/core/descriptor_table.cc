#include "base/core/descriptor_table.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

namespace base {
namespace {

constinit thread_local bool t_has_own_table = false;

}  // namespace

bool HasOwnDescriptorTable() { return t_has_own_table; }

bool LeaveDescriptorTable(std::initializer_list<int> kept) {
  std::vector<int> ends(kept);
  ends.push_back(2);
  std::ranges::sort(ends);
  // What lies above the last is never copied, so it isn't closed here either.
  if (close_range(static_cast<unsigned>(ends.back()) + 1, UINT_MAX, CLOSE_RANGE_UNSHARE) != 0)
    return false;
  t_has_own_table = true;
  for (size_t i = 1; i < ends.size(); ++i) {
    const int first = std::max(ends[i - 1], 2) + 1;
    if (first < ends[i])
      close_range(static_cast<unsigned>(first), static_cast<unsigned>(ends[i]) - 1, 0);
  }
  return true;
}

}  // namespace base
