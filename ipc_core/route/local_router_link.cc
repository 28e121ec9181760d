/*
 * Connects two routers of the same node by calling the peer's methods directly. The two links of a
 * pair share one `Shared`, which holds the link state and a reference to each router. A link uses
 * `side_` to act for its own router and the opposite side to find the peer. `Deactivate` removes
 * the link's own router from there, after which messages from the other side find no receiver.
 */
#include "ipc_core/route/local_router_link.h"

#include <sstream>

#include "base/core/lock.h"
#include "ipc_core/objects/parcel.h"
#include "ipc_core/route/router.h"
#include "ipc_core/route/router_link_state.h"

namespace ipc_core {

class LocalRouterLink::Shared : public base::RefCountedThreadSafe<Shared> {
 public:
  Shared(LinkType type, Router& a, Router& b) : type_(type), routers_{&a, &b} {}

  LinkType type() const { return type_; }
  RouterLinkState& state() { return state_; }

  // Returns a new reference made under the lock, so the router stays alive for the caller even if
  // its side is deactivated meanwhile.
  base::scoped_refptr<Router> GetRouter(LinkSide side) {
    base::AutoLock hold(lock_);
    return routers_[static_cast<size_t>(side)];
  }

  // Empties the slot and passes the reference out, so that a last release happens in the caller,
  // when `lock_` is free again.
  base::scoped_refptr<Router> TakeRouter(LinkSide side) {
    base::AutoLock hold(lock_);
    return std::move(routers_[static_cast<size_t>(side)]);
  }

 private:
  const LinkType type_;
  RouterLinkState state_;
  base::Lock lock_;
  base::scoped_refptr<Router> routers_[2];
};

LocalRouterLink::Pair LocalRouterLink::CreatePair(LinkType type, Router& a, Router& b,
                                                  InitialState initial_state) {
  const auto shared = base::MakeRefCounted<Shared>(type, a, b);
  // Both sides are marked before the links exist, so neither router can see such a link as half
  // ready.
  if (initial_state == InitialState::kStable) {
    shared->state().MarkSideStable(LinkSide::kA);
    shared->state().MarkSideStable(LinkSide::kB);
  }
  return {new LocalRouterLink(LinkSide::kA, shared), new LocalRouterLink(LinkSide::kB, shared)};
}

LocalRouterLink::LocalRouterLink(LinkSide side, base::scoped_refptr<Shared> shared)
    : side_(side), shared_(std::move(shared)) {}

LocalRouterLink::~LocalRouterLink() = default;

LinkType LocalRouterLink::GetLinkType() const { return shared_->type(); }

RouterLinkState* LocalRouterLink::GetSharedState() const { return &shared_->state(); }

base::scoped_refptr<Router> LocalRouterLink::GetLocalPeerRouter() {
  return shared_->GetRouter(Opposite(side_));
}

void LocalRouterLink::MarkOwnSideStable() { shared_->state().MarkSideStable(side_); }

bool LocalRouterLink::TryLockStateForBypass(const NodeName& requester) {
  return shared_->state().TryLockForBypass(side_, requester);
}

bool LocalRouterLink::TryLockStateForClosure() { return shared_->state().TryLock(side_); }

void LocalRouterLink::UnlockState() { shared_->state().Unlock(side_); }

bool LocalRouterLink::AcceptsBypassRequestFrom(const NodeName& requester) {
  return shared_->state().AcceptsBypassRequestFrom(side_, requester);
}

void LocalRouterLink::WhenSharedStateReady(base::OnceClosure callback) {
  // The state is a member of `Shared` and exists from the start, so the callback runs before this
  // function returns.
  std::move(callback).Run();
}

void LocalRouterLink::AllocateParcelStorage(size_t num_bytes, bool allow_partial, Parcel& parcel) {
  // Without a `NodeLinkMemory`, the bytes go on the heap in full size, whatever `allow_partial`
  // says.
  parcel.AllocateData(num_bytes, allow_partial, nullptr);
}

void LocalRouterLink::SendParcel(std::unique_ptr<Parcel> parcel) {
  const base::scoped_refptr<Router> peer = GetLocalPeerRouter();
  // Without a peer, the parcel is destroyed on return, which closes the objects still in it.
  if (!peer) return;
  if (IsOutward(GetLinkType())) {
    peer->ReceiveInboundParcel(std::move(parcel));
  } else {
    peer->ReceiveOutboundParcel(std::move(parcel));
  }
}

void LocalRouterLink::SendRouteClosed(SequenceNumber sequence_length) {
  const base::scoped_refptr<Router> peer = GetLocalPeerRouter();
  // The peer refuses `sequence_length` if it has already got parcels with higher numbers. That
  // happens if a malicious node has created the two routers by descriptors whose sequence numbers
  // don't match. The route is then disconnected.
  if (peer && !peer->ReceiveRouteClosed(GetLinkType(), sequence_length)) SendRouteDisconnected();
}

void LocalRouterLink::SendRouteDisconnected() {
  if (const auto peer = GetLocalPeerRouter()) peer->ReceiveRouteDisconnected(GetLinkType());
}

bool LocalRouterLink::WakeOtherSideIfWaiting() {
  // Clearing comes first, so the peer is flushed only if it was waiting on a stable link. The
  // result is true even if the peer has gone.
  if (!shared_->state().ClearWaitingIfStable(Opposite(side_))) return false;
  if (const auto peer = GetLocalPeerRouter()) peer->Flush(FlushMode::kForceBypassAttempt);
  return true;
}

// Drops only the reference to the link's own router. The peer's reference remains, so this side
// can still reach the peer.
void LocalRouterLink::Deactivate() { shared_->TakeRouter(side_); }

std::string LocalRouterLink::Describe() const {
  std::ostringstream text;
  text << ToString(side_) << "-side link to local peer "
       << shared_->GetRouter(Opposite(side_)).get() << " on " << ToString(Opposite(side_))
       << " side";
  return text.str();
}

}  // namespace ipc_core
