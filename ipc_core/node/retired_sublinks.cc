#include "ipc_core/node/retired_sublinks.h"

#include <iterator>

namespace ipc_core {

void RetiredSublinks::Add(SublinkId sublink) {
  if (Contains(sublink)) return;
  const auto id = static_cast<uint64_t>(sublink);
  uint64_t last = id;
  auto next = last_by_first_.upper_bound(id);
  if (next != last_by_first_.end() && next->first == id + 1) {
    last = next->second;
    next = last_by_first_.erase(next);
  }
  if (next != last_by_first_.begin() && std::prev(next)->second + 1 == id) {
    std::prev(next)->second = last;
  } else {
    last_by_first_.emplace_hint(next, id, last);
  }
}

bool RetiredSublinks::Contains(SublinkId sublink) const {
  const auto id = static_cast<uint64_t>(sublink);
  const auto next = last_by_first_.upper_bound(id);
  return next != last_by_first_.begin() && std::prev(next)->second >= id;
}

}  // namespace ipc_core
