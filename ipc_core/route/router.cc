// How a router forwards parcels, and how routes are closed or disconnected.

#include "ipc_core/route/router.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <vector>

#include "base/core/check.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/route/local_router_link.h"

namespace ipc_core {
namespace {

using Outcome = ParcelQueue::Outcome;

constinit std::atomic<size_t> num_given_up = 0;

// Takes the link out of a bridge's edge. Such an edge never has both a current and a retiring link.
base::scoped_refptr<RouterLink> TakeOnlyLink(LinkEdge& edge) {
  return edge.current_link() ? edge.TakeCurrentLink() : edge.TakeRetiringLink();
}

// Returns true if a parcel that came over `retired_link` still waits in the queue, because an
// earlier parcel is missing. A correct neighbour sends all parcels before its link retires, so only
// a malicious neighbour causes this.
//
// The route must then be disconnected. The waiting parcel could contain the portal that has become
// this portal's peer. Without a disconnection, the two portals would keep each other alive forever,
// even after the neighbour's process has ended.
bool HasLeftAGap(RouterLink* retired_link, const ParcelQueue& queue) {
  const RemoteRouterLink* link = retired_link ? retired_link->GetRemoteLink() : nullptr;
  return link && link->highest_received() > queue.current_length();
}

}  // namespace

// The work that `Flush` finds while it holds the lock. `Perform` does this work after the lock was
// released.
struct Router::FlushWork {
  // Declared first, so that it is destroyed last: its destructor calls the application's handlers,
  // and everything else must be done by then.
  PendingTrapEvents events;
  Deliveries deliveries;
  std::vector<std::unique_ptr<Parcel>> undeliverable;

  LinkRef retired_outward_link;
  LinkRef retired_inward_link;
  LinkRef retired_bridge_link;
  bool became_stable = false;

  // Links that have carried their last parcel. The neighbours at their other ends have to be told
  // how many parcels there were in all: `final_outbound_length` or `final_inbound_length`.
  LinkRef dead_outward_link;
  std::optional<SequenceNumber> final_outbound_length;
  LinkRef dead_inward_link;
  LinkRef dead_bridge_link;
  SequenceNumber final_inbound_length = 0;
  bool must_disconnect = false;

  // This router's outward link, if it is a central link that one of its two routers may be able to
  // lock now (see `RouterLinkState`). Null if there is no such link.
  LinkRef lockable_link;
  bool is_proxy = false;
  bool is_settled_bridge = false;
};

Router::MultiLock::MultiLock(std::initializer_list<Router*> routers) {
  for (Router* router : routers) {
    const auto end = routers_.begin() + count_;
    const auto place = std::lower_bound(routers_.begin(), end, router, std::less());
    if (place != end && *place == router) continue;
    routers_[count_++] = router;
    std::rotate(place, end, end + 1);
  }
  for (size_t i = 0; i < count_; ++i) routers_[i]->lock_.Acquire();
}

Router::MultiLock::~MultiLock() {
  while (count_ > 0) routers_[--count_]->lock_.Release();
}

Router::Router() : APIObject(kKind) {}

Router::~Router() {
  // Closing a portal has already removed its traps. But another thread may have added a trap after
  // that, and the trap's handler still has to be called.
  PendingTrapEvents events;
  traps_.RemoveAll(events);
  if (is_given_up_) --num_given_up;
}

bool Router::IsAnyGivenUp() { return num_given_up > 0; }

void Router::GiveUpLocked(PendingTrapEvents& events) {
  traps_.RemoveAll(events);
  if (!std::exchange(is_given_up_, true)) ++num_given_up;
}

Router::Pair Router::OpenPair() {
  Pair routers = {base::MakeRefCounted<Router>(), base::MakeRefCounted<Router>()};
  auto [link_a, link_b] = LocalRouterLink::CreatePair(
      LinkType::kCentral, *routers.first, *routers.second, LocalRouterLink::InitialState::kStable);
  routers.first->SetOutwardLink(std::move(link_a));
  routers.second->SetOutwardLink(std::move(link_b));
  return routers;
}

void Router::SetOutwardLink(LinkRef link) {
  {
    base::AutoLock hold(lock_);
    if (!is_disconnected_) {
      outward_edge_.SetCurrentLink(std::move(link));
      MarkStableIfSettledLocked();
    }
  }
  if (link) return DisconnectLink(link.get());
  Flush(FlushMode::kForceBypassAttempt);
}

// Sends a parcel that the application has put on this portal. If the route takes no more parcels,
// returns false and leaves `parcel` with the caller.
bool Router::SubmitOutboundParcel(std::unique_ptr<Parcel>& parcel) {
  LinkRef link;
  Outcome outcome = Outcome::kAccepted;
  {
    base::AutoLock hold(lock_);
    if (inbound_parcels_.final_length()) return false;
    const SequenceNumber number = outbound_parcels_.current_length();
    parcel->set_sequence_number(number);
    RouterLink* direct_link = outward_edge_.is_settled() ? outward_edge_.current_link() : nullptr;
    if (direct_link && outbound_parcels_.TrySkipNext()) {
      link = direct_link;
    } else {
      outcome = outbound_parcels_.Push(parcel);
    }
  }
  if (link) {
    link->SendParcel(std::move(parcel));
  } else if (outcome == Outcome::kAccepted) {
    Flush();
  } else {
    Disconnect();
  }
  return outcome == Outcome::kAccepted;
}

bool Router::ReceiveInboundParcel(std::unique_ptr<Parcel> parcel) {
  PendingTrapEvents events;
  Outcome outcome;
  {
    base::AutoLock hold(lock_);
    const size_t available_before = inbound_parcels_.available_count();
    outcome = inbound_parcels_.Push(parcel);
    if (inbound_parcels_.available_count() > available_before)
      traps_.NotifyNewLocalParcel(StatusLocked(), events);
    // The common case: the route isn't being changed or closed, and a portal has nothing to
    // forward.
    if (outcome == Outcome::kAccepted && IsPortalLocked() && outward_edge_.is_settled() &&
        !inbound_parcels_.final_length()) {
      return true;
    }
  }
  if (outcome == Outcome::kAccepted) Flush();
  if (outcome == Outcome::kTooFarAhead) Disconnect();
  return true;
}

bool Router::ReceiveOutboundParcel(std::unique_ptr<Parcel> parcel) {
  Outcome outcome;
  {
    base::AutoLock hold(lock_);
    outcome = outbound_parcels_.Push(parcel);
  }
  if (outcome == Outcome::kAccepted) Flush();
  if (outcome == Outcome::kTooFarAhead) Disconnect();
  return true;
}

void Router::CloseRoute() {
  PendingTrapEvents events;
  std::vector<std::unique_ptr<Parcel>> removed;
  {
    base::AutoLock hold(lock_);
    if (!outbound_parcels_.final_length()) removed = outbound_parcels_.TerminateAtCurrentLength();
    GiveUpLocked(events);
  }
  Flush();
}

bool Router::ReceiveRouteClosed(LinkType link_type, SequenceNumber sequence_length) {
  const Outcome outcome = EndSequence(link_type, sequence_length);
  if (outcome == Outcome::kAccepted) Flush();
  if (outcome == Outcome::kTooFarAhead) Disconnect();
  return outcome != Outcome::kRefused;
}

Outcome Router::EndSequence(LinkType link_type, SequenceNumber length) {
  std::optional<LinkEdge> ended_bridge;
  base::AutoLock hold(lock_);
  ParcelQueue& queue = IsOutward(link_type) ? inbound_parcels_ : outbound_parcels_;
  if (queue.final_length()) {
    // If the route was disconnected while the message about the closure was on its way, the
    // sequence has already ended. The message is then harmless, unless it claims a lower length.
    const bool is_harmless = link_type != LinkType::kBridge && length >= *queue.final_length();
    return is_harmless ? Outcome::kAccepted : Outcome::kRefused;
  }
  const Outcome outcome = queue.SetFinalLength(length);
  if (outcome != Outcome::kAccepted) return outcome;
  if (link_type == LinkType::kBridge) ended_bridge.swap(bridge_edge_);
  if (IsOutward(link_type) && IsPortalLocked()) peer_closure_received_ = true;
  return outcome;
}

bool Router::ReceiveRouteDisconnected(LinkType link_type, const RouterLink* source) {
  const RouterRef self = this;
  std::vector<std::unique_ptr<Parcel>> removed;
  std::vector<LinkRef> links;
  {
    base::AutoLock hold(lock_);
    if (source && source->is_finished()) return true;
    is_disconnected_ = true;
    const bool is_from_inward = link_type == LinkType::kPeripheralInward && inward_edge_;
    removed = (is_from_inward ? outbound_parcels_ : inbound_parcels_).TerminateAtCurrentLength();

    const auto take_links = [&](LinkEdge& edge) {
      links_to_disconnect_.push_back(edge.TakeCurrentLink());
      links_to_disconnect_.push_back(edge.TakeRetiringLink());
    };
    take_links(outward_edge_);
    if (inward_edge_) take_links(*inward_edge_);
    if (bridge_edge_) take_links(*bridge_edge_);
    if (num_deliveries_ == 0) links.swap(links_to_disconnect_);
    if (IsPortalLocked()) peer_closure_received_ = true;
  }
  removed.clear();
  for (const LinkRef& link : links) DisconnectLink(link.get());
  Flush();
  return true;
}

void Router::ReceiveLinkDisconnected(const RouterLink& link) {
  bool may_be_complete = false;
  if (IsOutward(link.GetLinkType())) {
    base::AutoLock hold(lock_);
    if (link.is_finished()) return;
    RouterLink* retiring_link = outward_edge_.retiring_link();
    if (retiring_link == &link) {
      // `link` leads to a proxy that is being bypassed. The proxy's process may exit as soon as it
      // has forwarded everything, so the end of this link is harmless if no parcel is missing. This
      // router may find that out only later, when its new neighbour tells it how many parcels went
      // through the proxy. But if this router is being bypassed itself, it gets no new neighbour,
      // and disconnects the route at once.
      const bool is_being_bypassed =
          inward_edge_ ? inward_edge_->is_retiring() : bridge_edge_ && bridge_edge_->is_retiring();
      may_be_complete =
          !is_being_bypassed && outward_edge_.LinkFor(outbound_parcels_.base()) != &link;
      if (may_be_complete) outward_edge_.set_retiring_link_lost();
    } else if (retiring_link && !retiring_link->GetRemoteLink()) {
      // `link` is the new outward link. The retiring link leads to a proxy or bridge on this node,
      // which may still be forwarding older parcels. So the route is disconnected only when these
      // parcels have arrived. If the proxy or bridge has lost the same node link, it reports the
      // disconnection itself.
      disconnects_after_retiring_ = true;
      return;
    }
  }
  if (may_be_complete) return Flush();
  ReceiveRouteDisconnected(link.GetLinkType(), &link);
}

void Router::DisconnectLink(RouterLink* link) {
  if (!link) return;
  link->SendRouteDisconnected();
  link->Deactivate();
}

void Router::Flush(FlushMode mode) {
  // The links that are dropped below may hold the last references to this router.
  const RouterRef self = this;
  FlushWork work;
  {
    base::AutoLock hold(lock_);
    work.deliveries = TakeDeliveriesLocked();
    CollectRetiredLinksLocked(work);
    if (peer_closure_received_) UpdateStatusLocked(work.events);
    CollectClosuresLocked(work);

    RouterLink* link = outward_edge_.current_link();
    if (link && link->GetLinkType() == LinkType::kCentral &&
        (mode == FlushMode::kForceBypassAttempt || work.became_stable)) {
      work.lockable_link = link;
    }
    work.is_proxy = inward_edge_.has_value();
    work.is_settled_bridge = IsSettledBridgeLocked();
  }
  Perform(work);
}

Router::Deliveries Router::TakeDeliveriesLocked() {
  Deliveries deliveries;
  const auto take = [&](ParcelQueue& queue, const LinkEdge& edge) {
    while (RouterLink* link = queue.head() ? edge.LinkFor(queue.base()) : nullptr)
      deliveries.emplace_back(link, queue.Pop());
  };
  take(outbound_parcels_, outward_edge_);
  if (!IsPortalLocked()) take(inbound_parcels_, inward_edge_ ? *inward_edge_ : *bridge_edge_);
  if (!deliveries.empty()) ++num_deliveries_;
  return deliveries;
}

void Router::Deliver(Deliveries deliveries) {
  if (deliveries.empty()) return;
  for (auto& [link, parcel] : deliveries) link->SendParcel(std::move(parcel));

  std::vector<LinkRef> links;
  {
    base::AutoLock hold(lock_);
    if (--num_deliveries_ == 0) links.swap(links_to_disconnect_);
  }
  for (const LinkRef& link : links) DisconnectLink(link.get());
}

void Router::CollectRetiredLinksLocked(FlushWork& work) {
  work.retired_outward_link =
      outward_edge_.TryFinishRetiring(outbound_parcels_.base(), inbound_parcels_.current_length());

  if (inward_edge_) {
    work.retired_inward_link = inward_edge_->TryFinishRetiring(inbound_parcels_.base(),
                                                               outbound_parcels_.current_length());
  } else if (bridge_edge_) {
    work.retired_bridge_link =
        bridge_edge_->TryFinishRetiring(inbound_parcels_.base(), outbound_parcels_.base());
    if (work.retired_bridge_link) bridge_edge_.reset();
  }

  if (work.retired_outward_link || work.retired_inward_link)
    work.became_stable = MarkStableIfSettledLocked();
}

void Router::CollectClosuresLocked(FlushWork& work) {
  if (outward_edge_.is_retiring()) {
    // While a link is retiring, the route must be disconnected in two cases:
    // - The inbound sequence has ended, because the new neighbour has reported a closure. A correct
    //   neighbour can't do that yet: it needs the lock on the new link, which it can only get after
    //   the old link has retired. If this router believed the closure, this router and the routers
    //   around the old link would wait for each other forever.
    // - The old link is lost, and the number of parcels that should have come over it is known.
    //   Some of them are missing, because otherwise the link would have finished retiring.
    work.must_disconnect =
        !inbound_parcels_.ExpectsMore() ||
        (outward_edge_.is_retiring_link_lost() && !outward_edge_.awaits_length_from());
    return;
  }
  work.must_disconnect = std::exchange(disconnects_after_retiring_, false) ||
                         HasLeftAGap(work.retired_outward_link.get(), inbound_parcels_);
  if (work.must_disconnect) return;

  RouterLink* link = outward_edge_.current_link();
  if (link && link->GetLinkType() == LinkType::kCentral && outbound_parcels_.IsFullyConsumed() &&
      link->TryLockStateForClosure()) {
    work.dead_outward_link = outward_edge_.TakeCurrentLink();
    work.final_outbound_length = outbound_parcels_.final_length();
  } else if (!inbound_parcels_.ExpectsMore()) {
    work.dead_outward_link = outward_edge_.TakeCurrentLink();
    // The peer is closed, so nobody will read the parcels that still wait for a link. They are
    // destroyed, which also closes the portals in them. Otherwise, the peers of these portals would
    // wait forever.
    while (outbound_parcels_.head()) work.undeliverable.push_back(outbound_parcels_.Pop());
  }

  if (!inbound_parcels_.IsFullyConsumed()) return;
  work.final_inbound_length = inbound_parcels_.base();
  if (inward_edge_) {
    work.dead_inward_link = inward_edge_->TakeCurrentLink();
  } else if (bridge_edge_) {
    work.dead_bridge_link = TakeOnlyLink(*bridge_edge_);
    bridge_edge_.reset();
  }
}

void Router::Perform(FlushWork& work) {
  Deliver(std::move(work.deliveries));
  if (work.retired_outward_link) work.retired_outward_link->Deactivate();
  if (work.retired_inward_link) work.retired_inward_link->Deactivate();
  if (work.must_disconnect) return Disconnect();

  if (work.dead_outward_link) {
    if (work.final_outbound_length) {
      work.dead_outward_link->SendRouteClosed(*work.final_outbound_length);
    } else if (!work.dead_outward_link->GetRemoteLink()) {
      // Usually, the neighbour is already closed and ignores this message. But a malicious node may
      // have reported a closure over this router's previous outward link, although the neighbour is
      // still open. The neighbour would then wait forever without this message.
      work.dead_outward_link->SendRouteDisconnected();
    }
    work.dead_outward_link->Deactivate();
  }
  if (work.dead_inward_link) {
    work.dead_inward_link->SendRouteClosed(work.final_inbound_length);
    work.dead_inward_link->Deactivate();
  }
  // A bridge link needs no `Deactivate`: it is destroyed when both routers of the bridge have
  // released their side.
  if (work.dead_bridge_link) work.dead_bridge_link->SendRouteClosed(work.final_inbound_length);

  if (work.is_settled_bridge) TryBypassBridge();
  if (work.lockable_link && !(work.is_proxy && TryBypassSelf()))
    work.lockable_link->WakeOtherSideIfWaiting();
}

// If the outward link is central and neither the outward nor the inward edge is retiring, marks
// this side of the outward link as stable (see `RouterLinkState`) and returns true.
bool Router::MarkStableIfSettledLocked() {
  if (!outward_edge_.is_settled() || (inward_edge_ && inward_edge_->is_retiring())) return false;
  RouterLink& link = *outward_edge_.current_link();
  if (link.GetLinkType() != LinkType::kCentral) return false;
  link.MarkOwnSideStable();
  return true;
}

Router::RouterRef Router::OutwardPeer() {
  base::AutoLock hold(lock_);
  return outward_edge_.LocalPeerOfCurrent();
}

PortalStatus Router::StatusLocked() const {
  return {.flags = status_flags_,
          .num_local_parcels = inbound_parcels_.available_count(),
          .num_local_bytes = inbound_parcels_.available_bytes()};
}

void Router::UpdateStatusLocked(PendingTrapEvents& events) {
  if (!inbound_parcels_.ExpectsMore()) status_flags_ |= kPortalStatusPeerClosed;
  if (inbound_parcels_.IsFullyConsumed()) status_flags_ |= kPortalStatusDead;
  traps_.NotifyStatusChange(StatusLocked(), events);
}

}  // namespace ipc_core
