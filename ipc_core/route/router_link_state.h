#ifndef IPC_CORE_ROUTE_ROUTER_LINK_STATE_H_
#define IPC_CORE_ROUTE_ROUTER_LINK_STATE_H_

#include <stdint.h>

#include <atomic>

#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"

namespace ipc_core {

// What the two routers of a central link share, so that only one of them ever replaces or closes
// it. A side is stable once it has finished with the links that this one replaced. When both are,
// either may lock the link.
//
// Between nodes it lies in shared memory, where all zeros is a state as good as a new one. The
// other side may write anything there: no operation then faults or takes long.
class RouterLinkState {
 public:
  static constexpr uint32_t kSideAStable = 1;
  static constexpr uint32_t kSideBStable = 2;
  static constexpr uint32_t kSideAWaiting = 4;
  static constexpr uint32_t kSideBWaiting = 8;
  static constexpr uint32_t kLockedBySideA = 16;
  static constexpr uint32_t kLockedBySideB = 32;

  // Makes a new state, with one reference, of a 64-byte block of shared memory.
  static RouterLinkState* Initialize(void* block);

  uint32_t status() const { return status_.load(); }

  void MarkSideStable(LinkSide side);

  // If all that stands in the way is that the other side isn't stable, `side` is noted as waiting.
  [[nodiscard]] bool TryLock(LinkSide side);
  // The same, and `requester` is the one node that may then offer the other side a new link.
  [[nodiscard]] bool TryLockForBypass(LinkSide side, const NodeName& requester);
  void Unlock(LinkSide side);

  // True if `side` was waiting and could lock the link now: the caller must wake it.
  [[nodiscard]] bool ClearWaitingIfStable(LinkSide side);

  // Whether the opposite of `side` has locked the link for a bypass by `requester`.
  bool AcceptsBypassRequestFrom(LinkSide side, const NodeName& requester) const;

 private:
  // `FragmentRef` keeps this.
  std::atomic<uint32_t> ref_count_ = 1;
  std::atomic<uint32_t> status_ = 0;
  std::atomic<uint64_t> allowed_bypass_requester_[2] = {};
  std::atomic<uint64_t> reserved_[5] = {};
};

static_assert(sizeof(RouterLinkState) == 64 && alignof(RouterLinkState) == 8);

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_LINK_STATE_H_
