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
// Each side allocates its ids in ascending order, so the removed ids form a few long ranges, which
// are stored. The gaps between the ranges are the ids of sublinks that still exist, and ids that
// were never used.
class RetiredSublinks {
 public:
  // Adds a removed sublink. The ranges of side A and of side B are limited to `max_ranges` each. If
  // there are too many, forgets the lowest range. It contains the oldest sublinks, for which late
  // parcels are least likely.
  void Add(SublinkId sublink, size_t max_ranges);
  bool Contains(SublinkId sublink) const;

 private:
  // Maps the first id of each range to its last. Between two ranges there is always a gap.
  using Ranges = std::map<uint64_t, uint64_t>;

  Ranges ranges_of_sides_[2];
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_RETIRED_SUBLINKS_H_
