#ifndef IPC_CORE_NODE_RETIRED_SUBLINKS_H_
#define IPC_CORE_NODE_RETIRED_SUBLINKS_H_

#include <set>

#include "base/core/time_ticks.h"
#include "ipc_core/ids.h"

namespace ipc_core {

// Remembers the sublinks that a link had lately, to tell a late parcel from an early one. Ids are
// kept in two generations, and the older one is forgotten every five minutes.
class RetiredSublinks {
 public:
  void Add(SublinkId id, base::TimeTicks now);
  bool Contains(SublinkId id, base::TimeTicks now);

 private:
  void RotateIfDue(base::TimeTicks now);

  std::set<SublinkId> newer_;
  std::set<SublinkId> older_;
  base::TimeTicks last_rotation_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_RETIRED_SUBLINKS_H_
