#ifndef IPC_CORE_ROUTE_ROUTER_LINK_STATE_H_
#define IPC_CORE_ROUTE_ROUTER_LINK_STATE_H_

#include <stdint.h>

#include <atomic>

#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"

namespace ipc_core {

// The state that the two routers of a central link share. They use it to make sure that only one of
// them replaces or closes the link. Each side marks itself as stable once it has finished with the
// older links that this link has replaced. When both sides are stable, either of them can lock the
// link.
//
// If the routers are on different nodes, the state is in shared memory. A block of zeros is a valid
// new state. The other process can write anything into the state. The functions may then return
// wrong results, but they never crash and never take long.
class RouterLinkState {
 public:
  static constexpr uint32_t kSideAStable = 1;
  static constexpr uint32_t kSideBStable = 2;
  static constexpr uint32_t kSideAWaiting = 4;
  static constexpr uint32_t kSideBWaiting = 8;
  static constexpr uint32_t kLockedBySideA = 16;
  static constexpr uint32_t kLockedBySideB = 32;

  // Turns a 64-byte block of shared memory into a new state with one reference.
  static RouterLinkState* Initialize(void* block);

  uint32_t status() const { return status_.load(); }

  void MarkSideStable(LinkSide side);

  // If both sides are stable and the link isn't locked, locks it for `side` and returns true. If
  // the other side isn't stable yet, marks `side` as waiting and returns false.
  [[nodiscard]] bool TryLock(LinkSide side);
  // Locks the link like `TryLock`, because the router on `side` wants to be bypassed. After that,
  // the node `requester` may offer the router on the other side a new link in place of this one.
  [[nodiscard]] bool TryLockForBypass(LinkSide side, const NodeName& requester);
  void Unlock(LinkSide side);

  // If `side` is marked as waiting and can lock the link now, removes the mark and returns true.
  // The caller must then wake the router on `side`.
  [[nodiscard]] bool ClearWaitingIfStable(LinkSide side);

  // Returns true if the router opposite to `side` has locked the link with `TryLockForBypass`, and
  // has named this `requester`.
  bool AcceptsBypassRequestFrom(LinkSide side, const NodeName& requester) const;

 private:
  // The number of references, which `FragmentRef` changes.
  std::atomic<uint32_t> ref_count_ = 1;
  std::atomic<uint32_t> status_ = 0;
  std::atomic<uint64_t> allowed_bypass_requester_[2] = {};
  std::atomic<uint64_t> reserved_[5] = {};
};

static_assert(sizeof(RouterLinkState) == 64 && alignof(RouterLinkState) == 8);

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_LINK_STATE_H_
