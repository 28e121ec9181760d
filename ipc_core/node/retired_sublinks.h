#ifndef IPC_CORE_NODE_RETIRED_SUBLINKS_H_
#define IPC_CORE_NODE_RETIRED_SUBLINKS_H_

#include <stddef.h>
#include <stdint.h>

#include <map>

#include "ipc_core/ids.h"

namespace ipc_core {

// Remembers all sublinks that a link has had, to tell a late parcel from an early one. Ids are
// handed out in order, so they are kept as ranges, with gaps for the routes that still exist.
class RetiredSublinks {
 public:
  void Add(SublinkId sublink);
  bool Contains(SublinkId sublink) const;

  size_t num_ranges() const { return last_by_first_.size(); }

 private:
  // No two ranges touch.
  std::map<uint64_t, uint64_t> last_by_first_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_RETIRED_SUBLINKS_H_
