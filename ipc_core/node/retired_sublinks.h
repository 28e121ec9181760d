#ifndef IPC_CORE_NODE_RETIRED_SUBLINKS_H_
#define IPC_CORE_NODE_RETIRED_SUBLINKS_H_

#include <stddef.h>
#include <stdint.h>

#include <map>

#include "ipc_core/ids.h"

namespace ipc_core {

// Remembers the sublinks that a link has had, to tell a late parcel from an early one. Each side
// hands out its ids in order, so they are kept as ranges, with gaps for the routes that still exist
// and for ids that were never used.
class RetiredSublinks {
 public:
  // If that side then has more than `max_ranges`, its lowest is forgotten: late parcels are the
  // least likely there.
  void Add(SublinkId sublink, size_t max_ranges);
  bool Contains(SublinkId sublink) const;

 private:
  // The last id of each range by its first. No two ranges touch.
  using Ranges = std::map<uint64_t, uint64_t>;

  Ranges ranges_of_sides_[2];
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_RETIRED_SUBLINKS_H_
