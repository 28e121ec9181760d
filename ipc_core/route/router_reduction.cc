// How routes become shorter: proxies and bridges are bypassed. `route/router.h` explains the words.
// For example, the route on the left becomes the one on the right:
//
//   a ══ proxy ── b        a ══ b
//
// 1. The proxy locks its central link (see `RouterLinkState`), so that no other router replaces or
//    closes that link.
// 2. `a` and `b` get a new central link to each other, and send all further parcels over it. The
//    old links, which lead through the proxy, begin to retire.
// 3. `a` and `b` tell each other and the proxy how many parcels they have sent over the old links.
// 4. When these parcels have arrived, the old links and the proxy are dropped.
//
// A bridge is bypassed in the same way. Its two routers act together like one proxy.
//
// The lock is in shared memory, where another node can forge it. So no step relies on the lock:
// each step checks, under the routers' own locks, that the edges are in the state that it needs.

#include "base/functional/bind.h"
#include "ipc_core/memory/node_link_memory.h"
#include "ipc_core/node/node.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/route/local_router_link.h"
#include "ipc_core/route/router.h"

namespace ipc_core {
namespace {

constexpr std::nullopt_t kUnknown = std::nullopt;

NodeLink& NodeLinkOf(RouterLink& remote_link) { return remote_link.GetRemoteLink()->node_link(); }

// Returns the name of the node at the other end of `link`, or an invalid name if `link` connects
// two routers on this node.
NodeName RemoteNodeOf(RouterLink& link) {
  return link.GetRemoteLink() ? NodeLinkOf(link).remote_node_name() : NodeName();
}

// A new link to a router on another node. That router hasn't been told about the link yet.
struct NewLink {
  SublinkId sublink{};
  base::scoped_refptr<RouterLink> link;
};

// Adds a central link from `router` to the node at the other end of `node_link`. In the result,
// `link` is null if `state` is null or the node link has ended.
NewLink AddCentralLink(NodeLink& node_link, const FragmentRef& state, Router& router) {
  if (state.is_null()) return {};
  const SublinkId sublink = node_link.memory().AllocateSublinkIds(1);
  return {sublink,
          node_link.AddRemoteRouterLink(sublink, state, LinkType::kCentral, LinkSide::kA, &router)};
}

// Returns true if the node at the other end of `node_link` may offer a new link in place of `link`,
// a router's outward link. The node to which `link` leads may always do that. Any other node needs
// the permission of the neighbour at the other end of `link`, which passes the node's name to
// `TryLockForBypass`. An untrusted peer can't get this permission, because it can claim any name.
bool MayBeReplacedFrom(RouterLink& link, NodeLink& node_link) {
  if (!link.GetRemoteLink()) return false;
  return &NodeLinkOf(link) == &node_link ||
         (!node_link.is_untrusted_peer() &&
          link.AcceptsBypassRequestFrom(node_link.remote_node_name()));
}

void SetLengths(LinkEdge& edge, SequenceNumber length_to, SequenceNumber length_from) {
  edge.set_length_to(length_to);
  edge.set_length_from(length_from);
}

}  // namespace

// ---- At a proxy ----

// Tries to have this proxy bypassed, so that the route becomes shorter. Returns true if the proxy
// has locked its outward link. The neighbour at the other end of this link then can't lock it, and
// needn't be woken.
bool Router::TryBypassSelf() {
  LinkRef inward_link;
  LinkRef outward_link;
  RouterRef local_peer;
  bool can_be_bypassed = true;
  {
    base::AutoLock hold(lock_);
    if (!inward_edge_->is_settled() || !outward_edge_.is_settled()) return false;
    inward_link = inward_edge_->current_link();
    outward_link = outward_edge_.current_link();
    if (!outward_link->TryLockStateForBypass(RemoteNodeOf(*inward_link))) return false;

    if (outward_link->GetRemoteLink()) {
      can_be_bypassed = NodeLinkOf(*outward_link).CanBeBypassTargetFor(NodeLinkOf(*inward_link));
      inward_edge_->BeginRetiring();
      outward_edge_.BeginRetiring();
    } else if (local_peer = outward_link->GetLocalPeerRouter(); !local_peer) {
      outward_link->UnlockState();
      return false;
    }
  }

  if (local_peer) {
    NodeLinkOf(*inward_link)
        .memory()
        .AllocateRouterLinkState(
            base::BindOnce(&Router::BypassSelfToLocalPeer, this, local_peer, inward_link));
  } else if (can_be_bypassed) {
    inward_link->RequestPeerBypass(RemoteNodeOf(*outward_link),
                                   outward_link->GetRemoteLink()->sublink());
  } else {
    // The proxy can't be bypassed, so the route is disconnected. If the proxy stayed, the peer
    // could never learn that the portal behind the proxy is closed: a closure is only sent outward
    // over a central link, and that portal has none.
    Disconnect();
  }
  return true;
}

void Router::BypassSelfToLocalPeer(RouterRef peer, LinkRef inward_link, FragmentRef state) {
  const auto [sublink, new_link] = AddCentralLink(NodeLinkOf(*inward_link), state, *peer);
  if (!new_link) return Disconnect();

  std::optional<SequenceNumber> peer_length;
  {
    MultiLock hold{this, peer.get()};
    if (peer->outward_edge_.is_settled() && outward_edge_.is_settled() &&
        inward_edge_->is_settled()) {
      peer_length = peer->outbound_parcels_.base();
      peer->outward_edge_.BeginRetiring(peer_length, kUnknown);
      outward_edge_.BeginRetiring(kUnknown, peer_length);
      inward_edge_->BeginRetiring(peer_length, kUnknown);
    }
  }
  if (!peer_length) return new_link->Deactivate();
  inward_link->SendBypassWithLink(sublink, std::move(state), *peer_length);
  peer->SetOutwardLink(new_link);
}

bool Router::ReceiveStopProxying(SequenceNumber inbound_length, SequenceNumber outbound_length) {
  if (const RouterRef partner = RetiringBridgePartner())
    return StopBridging(*partner, inbound_length, outbound_length);
  {
    base::AutoLock hold(lock_);
    if (!inward_edge_ || !inward_edge_->awaits_both_lengths() ||
        !outward_edge_.awaits_both_lengths()) {
      return is_disconnected_;
    }
    SetLengths(*inward_edge_, inbound_length, outbound_length);
    SetLengths(outward_edge_, outbound_length, inbound_length);
  }
  Flush();
  return true;
}

bool Router::ReceiveStopProxyingToLocalPeer(SequenceNumber outbound_length) {
  if (const RouterRef partner = RetiringBridgePartner())
    return StopBridgingToLocalPeer(*partner, outbound_length);
  if (const RouterRef peer = RetiringOutwardPeer())
    return StopProxyingToLocalPeer(*peer, outbound_length);
  return IsDisconnected();
}

bool Router::StopProxyingToLocalPeer(Router& peer, SequenceNumber outbound_length) {
  {
    MultiLock hold{this, &peer};
    if (!peer.outward_edge_.awaits_length_from() || !outward_edge_.awaits_length_to() ||
        !inward_edge_ || !inward_edge_->awaits_length_from()) {
      return is_disconnected_ || peer.is_disconnected_;
    }
    peer.outward_edge_.set_length_from(outbound_length);
    outward_edge_.set_length_to(outbound_length);
    inward_edge_->set_length_from(outbound_length);
  }
  Flush();
  peer.Flush();
  return true;
}

// ---- At the router that is asked to bypass its neighbour ----

bool Router::ReceiveBypassRequest(RemoteRouterLink& requester, const NodeName& target_node,
                                  SublinkId target_sublink) {
  NodeLink& node_link = requester.node_link();
  if (!node_link.MayBypassTo(target_node)) return false;
  {
    base::AutoLock hold(lock_);
    if (!outward_edge_.current_link()) return true;
    if (!IsSettledOnLocked(requester)) return false;
  }
  if (target_node == node_link.local_node_name())
    return BypassProxyLocally(requester, target_sublink);
  node_link.node().EstablishLink(target_node, base::BindOnce(&Router::ResumeBypassToNode, this,
                                                             LinkRef(&requester), target_sublink));
  return true;
}

bool Router::BypassProxyLocally(RemoteRouterLink& requester, SublinkId target_sublink) {
  const std::optional<NodeLink::Sublink> target = requester.node_link().GetSublink(target_sublink);
  if (!target) {
    Disconnect();
    return true;
  }
  Router& peer = *target->router;
  SequenceNumber own_length = 0;
  SequenceNumber peer_length = 0;
  {
    MultiLock hold{this, &peer};
    if (!outward_edge_.current_link() || !peer.outward_edge_.current_link()) return true;
    // The requester is a proxy on another node. It may only connect two routers whose outward links
    // both lead to its node. Without this check, it could name the inward link of a proxy on this
    // node, and change a route beyond that proxy.
    if (&peer == this || !IsSettledOnLocked(requester) ||
        !peer.IsSettledOnLocked(*target->router_link)) {
      return false;
    }
    own_length = outbound_parcels_.base();
    peer_length = peer.outbound_parcels_.base();
    JoinLocallyLocked(*this, peer);
  }
  target->router_link->SendStopProxying(peer_length, own_length);
  Flush();
  peer.Flush();
  return true;
}

// Connects two routers on this node by a new central link, and lets their old outward links retire.
// No outward link of these routers may be retiring before the call.
void Router::JoinLocallyLocked(Router& a, Router& b) {
  a.outward_edge_.BeginRetiring(a.outbound_parcels_.base(), b.outbound_parcels_.base());
  b.outward_edge_.BeginRetiring(b.outbound_parcels_.base(), a.outbound_parcels_.base());
  auto [link_a, link_b] = LocalRouterLink::CreatePair(LinkType::kCentral, a, b,
                                                      LocalRouterLink::InitialState::kUnstable);
  a.outward_edge_.SetCurrentLink(std::move(link_a));
  b.outward_edge_.SetCurrentLink(std::move(link_b));
}

void Router::ResumeBypassToNode(LinkRef requester, SublinkId target_sublink,
                                base::scoped_refptr<NodeLink> node_link) {
  if (!node_link) return Disconnect();
  node_link->memory().AllocateRouterLinkState(base::BindOnce(
      &Router::BypassProxyToNode, this, std::move(requester), target_sublink, node_link));
}

void Router::BypassProxyToNode(LinkRef requester, SublinkId target_sublink,
                               base::scoped_refptr<NodeLink> node_link, FragmentRef state) {
  const auto [sublink, new_link] = AddCentralLink(*node_link, state, *this);
  if (!new_link) return Disconnect();

  std::optional<SequenceNumber> length;
  {
    base::AutoLock hold(lock_);
    if (IsSettledOnLocked(*requester)) {
      length = outbound_parcels_.base();
      outward_edge_.BeginRetiring(length, kUnknown);
    }
  }
  if (!length) return new_link->Deactivate();
  // This router starts to use the new link only after the offer was sent. Otherwise parcels could
  // arrive before the offer.
  node_link->OfferBypassLink(RemoteNodeOf(*requester), target_sublink, *length, sublink,
                             std::move(state));
  SetOutwardLink(new_link);
}

bool Router::ReceiveProxyStopping(const RouterLink& offered_link, SequenceNumber inbound_length) {
  {
    base::AutoLock hold(lock_);
    if (!outward_edge_.awaits_length_from()) return is_disconnected_;
    // This message is valid only if the bypassed proxy is on another node. If the proxy is on this
    // node, several routers here need to know `inbound_length`. `ReceiveStopProxyingToLocalPeer`
    // then tells all of them at once.
    RouterLink* link_to_proxy = outward_edge_.retiring_link();
    if (!link_to_proxy || !link_to_proxy->GetRemoteLink() || link_to_proxy == &offered_link ||
        offered_link.GetLinkType() != LinkType::kCentral) {
      return false;
    }
    outward_edge_.set_length_from(inbound_length);
  }
  Flush();
  return true;
}

// ---- At the router that is offered a new link ----

bool Router::ReceiveBypassLink(NodeLink& node_link, SublinkId new_sublink,
                               FragmentRef new_link_state, SequenceNumber inbound_length) {
  LinkRef old_link;
  {
    base::AutoLock hold(lock_);
    old_link = outward_edge_.current_link();
    if (old_link && (outward_edge_.is_retiring() || !MayBeReplacedFrom(*old_link, node_link)))
      return false;
  }
  const LinkRef new_link = node_link.AddRemoteRouterLink(new_sublink, std::move(new_link_state),
                                                         LinkType::kCentral, LinkSide::kB, this);
  std::optional<SequenceNumber> length;
  {
    base::AutoLock hold(lock_);
    if (new_link && old_link && IsSettledOnLocked(*old_link)) {
      length = outbound_parcels_.base();
      outward_edge_.BeginRetiring(length, inbound_length);
      outward_edge_.SetCurrentLink(new_link);
    }
  }
  if (!length) {
    // The router at the other end already uses the new link. Without this message, it would wait
    // forever for replies to what it sends there.
    DisconnectLink(new_link.get());
    if (old_link) Disconnect();
    return true;
  }

  if (&NodeLinkOf(*old_link) == &node_link) {
    old_link->SendStopProxyingToLocalPeer(*length);
  } else {
    old_link->SendStopProxying(*length, inbound_length);
    new_link->SendProxyStopping(*length);
  }
  Flush();
  return true;
}

// ---- At a bridge ----

Result Router::Merge(Router& other) {
  if (&other == this || OutwardPeer() == &other) return Result::kInvalidArgument;
  Deliveries own_parcels;
  Deliveries other_parcels;
  {
    PendingTrapEvents events;
    MultiLock hold{this, &other};
    if (!IsPortalLocked() || !other.IsPortalLocked()) return Result::kInvalidArgument;
    // A bridge forwards parcels without changing their numbers. So the next parcel must still have
    // the number 0 on both routes.
    for (const Router* router : {this, &other}) {
      if (router->inbound_parcels_.base() != 0 || router->get_in_place_ ||
          router->outbound_parcels_.current_length() != 0) {
        return Result::kFailedPrecondition;
      }
    }
    auto [link_a, link_b] = LocalRouterLink::CreatePair(LinkType::kBridge, *this, other,
                                                        LocalRouterLink::InitialState::kUnstable);
    bridge_edge_.emplace().SetCurrentLink(std::move(link_a));
    other.bridge_edge_.emplace().SetCurrentLink(std::move(link_b));
    GiveUpLocked(events);
    other.GiveUpLocked(events);
    // The parcels are taken out of the queues while the locks are still held. Otherwise, another
    // thread could disconnect the bridge before the parcels have crossed it.
    own_parcels = TakeDeliveriesLocked();
    other_parcels = other.TakeDeliveriesLocked();
  }
  Deliver(std::move(own_parcels));
  other.Deliver(std::move(other_parcels));
  Flush();
  other.Flush();
  return Result::kOk;
}

bool Router::IsSettledBridgeLocked() const {
  return bridge_edge_ && bridge_edge_->is_settled() && outward_edge_.is_settled();
}

void Router::TryBypassBridge() {
  RouterRef partner;
  {
    base::AutoLock hold(lock_);
    if (IsSettledBridgeLocked()) partner = bridge_edge_->LocalPeerOfCurrent();
  }
  if (!partner) return;

  LinkRef link;
  LinkRef partner_link;
  RouterRef peer;
  RouterRef partner_peer;
  {
    MultiLock hold{this, partner.get()};
    if (!IsSettledBridgeLocked() || !partner->IsSettledBridgeLocked()) return;
    link = outward_edge_.current_link();
    partner_link = partner->outward_edge_.current_link();
    peer = link->GetLocalPeerRouter();
    partner_peer = partner_link->GetLocalPeerRouter();
    // A neighbour on this node is gone. The message that the route is closed or disconnected will
    // soon reach this bridge, so there is nothing to bypass.
    if ((!peer && !link->GetRemoteLink()) || (!partner_peer && !partner_link->GetRemoteLink()))
      return;

    if (!link->TryLockStateForBypass(RemoteNodeOf(*partner_link))) return;
    if (!partner_link->TryLockStateForBypass(RemoteNodeOf(*link))) return link->UnlockState();
  }

  if (peer && partner_peer) {
    BypassBridgeLocally(*partner, *peer, *partner_peer);
  } else if (peer) {
    NodeLinkOf(*partner_link)
        .memory()
        .AllocateRouterLinkState(
            base::BindOnce(&Router::BypassBridgeFromLocalPeer, this, partner, peer, partner_link));
  } else if (partner_peer) {
    NodeLinkOf(*link).memory().AllocateRouterLinkState(base::BindOnce(
        &Router::BypassBridgeFromLocalPeer, partner, RouterRef(this), partner_peer, link));
  } else {
    BypassBridgeRemotely(*partner, *link->GetRemoteLink(), *partner_link->GetRemoteLink());
  }
}

// Bypasses a bridge whose two neighbours are both on this node. So it is known at once how many
// parcels still have to cross the bridge in each direction.
void Router::BypassBridgeLocally(Router& partner, Router& peer, Router& partner_peer) {
  {
    MultiLock hold{this, &partner, &peer, &partner_peer};
    if (!IsSettledBridgeLocked() || !partner.IsSettledBridgeLocked() ||
        !peer.outward_edge_.is_settled() || !partner_peer.outward_edge_.is_settled()) {
      return;
    }
    const SequenceNumber peer_length = peer.outbound_parcels_.base();
    const SequenceNumber partner_peer_length = partner_peer.outbound_parcels_.base();
    outward_edge_.BeginRetiring(partner_peer_length, peer_length);
    bridge_edge_->BeginRetiring(peer_length, partner_peer_length);
    partner.bridge_edge_->BeginRetiring(partner_peer_length, peer_length);
    partner.outward_edge_.BeginRetiring(peer_length, partner_peer_length);
    JoinLocallyLocked(peer, partner_peer);
  }
  for (Router* router : {this, &partner, &peer, &partner_peer}) router->Flush();
}

// Bypasses a bridge whose two neighbours are both on other nodes. The neighbours get the same
// messages as for the bypass of a proxy.
void Router::BypassBridgeRemotely(Router& partner, RemoteRouterLink& link,
                                  RemoteRouterLink& partner_link) {
  if (!link.node_link().CanBeBypassTargetFor(partner_link.node_link())) return Disconnect();
  {
    MultiLock hold{this, &partner};
    if (!IsSettledBridgeLocked() || !partner.IsSettledBridgeLocked()) return;
    for (Router* router : {this, &partner}) {
      router->outward_edge_.BeginRetiring();
      router->bridge_edge_->BeginRetiring();
    }
  }
  partner_link.RequestPeerBypass(RemoteNodeOf(link), link.sublink());
}

bool Router::StopBridging(Router& partner, SequenceNumber inbound_length,
                          SequenceNumber outbound_length) {
  {
    MultiLock hold{this, &partner};
    for (const Router* router : {this, &partner}) {
      if (!router->bridge_edge_ || !router->bridge_edge_->awaits_both_lengths() ||
          !router->outward_edge_.awaits_both_lengths()) {
        return is_disconnected_ || partner.is_disconnected_;
      }
    }
    SetLengths(outward_edge_, outbound_length, inbound_length);
    SetLengths(*bridge_edge_, inbound_length, outbound_length);
    SetLengths(*partner.bridge_edge_, outbound_length, inbound_length);
    SetLengths(partner.outward_edge_, inbound_length, outbound_length);
  }
  Flush();
  partner.Flush();
  return true;
}

// Bypasses a bridge that has one neighbour on this node and one on another node. The bridge
// consists of this router and `partner`. This router's neighbour is `peer`. The neighbour of
// `partner` is on the other node, at the other end of `partner_link`.
void Router::BypassBridgeFromLocalPeer(RouterRef partner, RouterRef peer, LinkRef partner_link,
                                       FragmentRef state) {
  const auto [sublink, new_link] = AddCentralLink(NodeLinkOf(*partner_link), state, *peer);
  if (!new_link) return Disconnect();

  std::optional<SequenceNumber> peer_length;
  {
    MultiLock hold{this, partner.get(), peer.get()};
    if (IsSettledBridgeLocked() && partner->IsSettledBridgeLocked() &&
        partner->IsSettledOnLocked(*partner_link) && peer->outward_edge_.is_settled()) {
      peer_length = peer->outbound_parcels_.base();
      peer->outward_edge_.BeginRetiring(peer_length, kUnknown);
      outward_edge_.BeginRetiring(kUnknown, peer_length);
      bridge_edge_->BeginRetiring(peer_length, kUnknown);
      partner->bridge_edge_->BeginRetiring(kUnknown, peer_length);
      partner->outward_edge_.BeginRetiring(peer_length, kUnknown);
    }
  }
  if (!peer_length) {
    // The edges have changed although both central links were locked. Either a neighbour has
    // ignored the locks, or the route is being disconnected.
    new_link->Deactivate();
    return Disconnect();
  }
  partner_link->SendBypassWithLink(sublink, std::move(state), *peer_length);
  peer->SetOutwardLink(new_link);
}

// Handles the reply to the message that `BypassBridgeFromLocalPeer` has sent. This router is the
// one whose neighbour is on the other node, and `partner` is the other router of the bridge.
bool Router::StopBridgingToLocalPeer(Router& partner, SequenceNumber length) {
  const RouterRef peer = partner.RetiringOutwardPeer();
  if (!peer) return partner.IsDisconnected() || IsDisconnected();
  {
    MultiLock hold{this, &partner, peer.get()};
    if (!bridge_edge_ || !partner.bridge_edge_ || !outward_edge_.awaits_length_from() ||
        !bridge_edge_->awaits_length_to() || !partner.bridge_edge_->awaits_length_from() ||
        !partner.outward_edge_.awaits_length_to() || !peer->outward_edge_.awaits_length_from()) {
      return is_disconnected_ || partner.is_disconnected_ || peer->is_disconnected_;
    }
    outward_edge_.set_length_from(length);
    bridge_edge_->set_length_to(length);
    partner.bridge_edge_->set_length_from(length);
    partner.outward_edge_.set_length_to(length);
    peer->outward_edge_.set_length_from(length);
  }
  for (Router* router : {this, peer.get(), &partner}) router->Flush();
  return true;
}

// ---- Queries ----

bool Router::IsSettledOnLocked(const RouterLink& outward_link) const {
  return outward_edge_.is_settled() && outward_edge_.current_link() == &outward_link;
}

bool Router::IsDisconnected() {
  base::AutoLock hold(lock_);
  return is_disconnected_;
}

Router::RouterRef Router::RetiringBridgePartner() {
  base::AutoLock hold(lock_);
  return bridge_edge_ ? bridge_edge_->LocalPeerOfRetiring() : nullptr;
}

Router::RouterRef Router::RetiringOutwardPeer() {
  base::AutoLock hold(lock_);
  return outward_edge_.LocalPeerOfRetiring();
}

}  // namespace ipc_core
