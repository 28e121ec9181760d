#include "ipc_core/route/router_link_state.h"

namespace ipc_core {
namespace {

using State = RouterLinkState;

constexpr uint32_t kBothStable = State::kSideAStable | State::kSideBStable;
constexpr uint32_t kLocked = State::kLockedBySideA | State::kLockedBySideB;

// How many times a function tries to change `status_`. Correct neighbours change `status_` only a
// few times during the life of a link. If so many attempts fail, the other process must be changing
// `status_` all the time to keep this thread busy.
constexpr int kMaxSwaps = 100;

constexpr uint32_t StableBit(LinkSide side) {
  return side == LinkSide::kA ? State::kSideAStable : State::kSideBStable;
}
constexpr uint32_t WaitingBit(LinkSide side) {
  return side == LinkSide::kA ? State::kSideAWaiting : State::kSideBWaiting;
}
constexpr uint32_t LockBit(LinkSide side) {
  return side == LinkSide::kA ? State::kLockedBySideA : State::kLockedBySideB;
}

constexpr bool IsLockable(uint32_t status) {
  return (status & (kBothStable | kLocked)) == kBothStable;
}

}  // namespace

RouterLinkState* RouterLinkState::Initialize(void* block) {
  // The members are set by atomic stores, and not by a constructor. Another thread may have tried
  // to allocate the same block, and may still be reading its first word.
  auto* state = static_cast<RouterLinkState*>(block);
  state->ref_count_ = 1;
  state->status_ = 0;
  for (auto& word : state->allowed_bypass_requester_) word = 0;
  for (auto& word : state->reserved_) word = 0;
  return state;
}

void RouterLinkState::MarkSideStable(LinkSide side) { status_.fetch_or(StableBit(side)); }

bool RouterLinkState::TryLock(LinkSide side) {
  uint32_t status = status_.load();
  for (int i = 0; i < kMaxSwaps; ++i) {
    if ((status & kLocked) || !(status & StableBit(side))) return false;
    const bool lockable = IsLockable(status);
    const uint32_t wanted = status | (lockable ? LockBit(side) : WaitingBit(side));
    if (status_.compare_exchange_strong(status, wanted)) return lockable;
  }
  return false;
}

bool RouterLinkState::TryLockForBypass(LinkSide side, const NodeName& requester) {
  if (!TryLock(side)) return false;
  allowed_bypass_requester_[0] = requester.high;
  allowed_bypass_requester_[1] = requester.low;
  return true;
}

void RouterLinkState::Unlock(LinkSide side) { status_.fetch_and(~LockBit(side)); }

bool RouterLinkState::ClearWaitingIfStable(LinkSide side) {
  uint32_t status = status_.load();
  for (int i = 0; i < kMaxSwaps; ++i) {
    if (!IsLockable(status) || !(status & WaitingBit(side))) return false;
    if (status_.compare_exchange_strong(status, status & ~WaitingBit(side))) return true;
  }
  return false;
}

bool RouterLinkState::AcceptsBypassRequestFrom(LinkSide side, const NodeName& requester) const {
  return (status_.load() & LockBit(Opposite(side))) &&
         requester == NodeName{allowed_bypass_requester_[0], allowed_bypass_requester_[1]};
}

}  // namespace ipc_core
