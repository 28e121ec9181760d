#ifndef IPC_CORE_NODE_RETIRED_SUBLINKS_H_
#define IPC_CORE_NODE_RETIRED_SUBLINKS_H_

#include <stddef.h>
#include <stdint.h>

#include <map>

#include "ipc_core/ids.h"

namespace ipc_core {

// Remembers the sublinks that a node link has removed. If a parcel arrives for an unknown sublink,
// the link can then tell whether the sublink has already been removed or is still to be added.
//
// Each side allocates its ids in ascending order, so they are stored as ranges. The gaps between
// the ranges are the ids of sublinks that still exist, and ids that were never used.
class RetiredSublinks {
 public:
  // Adds a removed sublink. If there are then more than `max_ranges` ranges for its side, forgets
  // the lowest one. Late parcels are least likely for that range.
  void Add(SublinkId sublink, size_t max_ranges);
  bool Contains(SublinkId sublink) const;

 private:
  // Maps the first id of each range to its last. Between two ranges there is always a gap.
  using Ranges = std::map<uint64_t, uint64_t>;

  Ranges ranges_of_sides_[2];
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_RETIRED_SUBLINKS_H_
