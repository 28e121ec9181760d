#include "base/core/descriptor_table.h"

#include <limits.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>

namespace base {
namespace {

constinit thread_local bool t_has_own_table = false;

}  // namespace

bool HasOwnDescriptorTable() { return t_has_own_table; }

bool LeaveDescriptorTable(std::vector<int> kept) {
  sigset_t signals;
  sigfillset(&signals);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  kept.push_back(2);
  std::ranges::sort(kept);
  // Descriptors above the last kept one aren't copied to the new table, so they needn't be closed.
  if (close_range(static_cast<unsigned>(kept.back()) + 1, UINT_MAX, CLOSE_RANGE_UNSHARE) != 0)
    return false;
  t_has_own_table = true;
  for (size_t i = 1; i < kept.size(); ++i) {
    const int first = std::max(kept[i - 1], 2) + 1;
    if (first < kept[i])
      close_range(static_cast<unsigned>(first), static_cast<unsigned>(kept[i]) - 1, 0);
  }
  return true;
}

}  // namespace base
