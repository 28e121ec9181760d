// How a portal moves to another node.
//
// A node link may end during any call to it, and then calls the routers that use it. So no router
// may be locked while new links are added to a node link. If the routers turn out not to need the
// new links, these links are removed again.

#include <stdint.h>

#include <tuple>

#include "base/functional/bind.h"
#include "ipc_core/memory/node_link_memory.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/objects/bounded_nesting.h"
#include "ipc_core/route/router.h"

namespace ipc_core {
namespace {

// The highest number with which a sequence in a descriptor may begin. No real route gets this far,
// and a sequence that begins below this number never overflows.
constexpr SequenceNumber kMaxFirstSequenceNumber = INT64_MAX;

bool IsWellFormed(const RouterDescriptor& descriptor, SublinkId arrival_sublink) {
  if (descriptor.new_sublink == arrival_sublink ||
      descriptor.next_incoming_sequence_number > kMaxFirstSequenceNumber ||
      descriptor.next_outgoing_sequence_number > kMaxFirstSequenceNumber) {
    return false;
  }
  if (!(descriptor.flags & RouterDescriptor::kProxyAlreadyBypassed))
    return descriptor.new_link_state_fragment.is_null();
  return descriptor.new_decaying_sublink != descriptor.new_sublink &&
         descriptor.new_decaying_sublink != arrival_sublink;
}

}  // namespace

RouterDescriptor Router::DescribeForTransfer(NodeLink& node_link) {
  RouterRef local_peer;
  bool locked_for_bypass = false;
  {
    PendingTrapEvents events;
    base::AutoLock hold(lock_);
    GiveUpLocked(events);
    local_peer = outward_edge_.LocalPeerOfCurrent();
    locked_for_bypass =
        outward_edge_.is_settled() &&
        outward_edge_.current_link()->TryLockStateForBypass(node_link.remote_node_name());
  }
  RouterDescriptor descriptor;
  if (!locked_for_bypass || !local_peer ||
      !DescribeWithLocalPeer(node_link, std::move(local_peer), descriptor)) {
    DescribeForTransferAsProxy(node_link, locked_for_bypass, descriptor);
  }
  return descriptor;
}

// Describes a portal whose peer is on this node. The peer immediately gets a central link to the
// new router, so this router only has to forward the parcels that the peer has already sent.
// Returns false and changes nothing if such a link can't be made.
bool Router::DescribeWithLocalPeer(NodeLink& node_link, RouterRef peer,
                                   RouterDescriptor& descriptor) {
  const FragmentRef state = node_link.memory().TryAllocateRouterLinkState();
  if (state.is_null()) return false;
  const SublinkId sublink = node_link.memory().AllocateSublinkIds(2);
  const LinkRef peer_link =
      node_link.AddRemoteRouterLink(sublink, state, LinkType::kCentral, LinkSide::kA, peer);
  const LinkRef inward_link = node_link.AddRemoteRouterLink(
      NextSublinkId(sublink), {}, LinkType::kPeripheralInward, LinkSide::kA, this);

  if (peer_link && inward_link) {
    // Keeps both sides of the old link alive until the locks are released. The old link isn't
    // deactivated, because other threads may still be sending parcels over it.
    LinkRef old_links[2];
    MultiLock hold{this, peer.get()};
    // This router has locked the old link, so only a disconnection can have changed the edges in
    // the meantime. But if parcels still wait in this router to be sent over the old link, that
    // link must stay.
    if (outward_edge_.is_settled() && peer->outward_edge_.is_settled() &&
        !outbound_parcels_.head()) {
      const SequenceNumber peer_length = peer->outbound_parcels_.base();
      old_links[0] = outward_edge_.TakeCurrentLink();
      old_links[1] = peer->outward_edge_.TakeCurrentLink();
      inward_edge_.emplace().BeginRetiring(peer_length, outbound_parcels_.current_length());
      departure_ = std::make_unique<Departure>(Departure{inward_link, peer, peer_link, state});

      DescribeSequencesLocked(descriptor);
      descriptor.flags |= RouterDescriptor::kProxyAlreadyBypassed;
      descriptor.new_sublink = sublink;
      descriptor.new_link_state_fragment = state.descriptor();
      descriptor.new_decaying_sublink = NextSublinkId(sublink);
      descriptor.decaying_incoming_sequence_length = peer_length;
      return true;
    }
  }
  if (peer_link) peer_link->Deactivate();
  if (inward_link) inward_link->Deactivate();
  return false;
}

void Router::DescribeForTransferAsProxy(NodeLink& node_link, bool locked_for_bypass,
                                        RouterDescriptor& descriptor) {
  descriptor.new_sublink = node_link.memory().AllocateSublinkIds(1);
  auto departure = std::make_unique<Departure>();
  departure->inward_link = node_link.AddRemoteRouterLink(
      descriptor.new_sublink, {}, LinkType::kPeripheralInward, LinkSide::kA, this);

  base::AutoLock hold(lock_);
  departure_ = std::move(departure);
  inward_edge_.emplace();
  DescribeSequencesLocked(descriptor);

  if (peer_closure_received_) {
    // The peer has closed. This router only has to forward the peer's last parcels.
    inward_edge_->BeginRetiring(inbound_parcels_.final_length(), outbound_parcels_.base());
    return;
  }
  if (!locked_for_bypass || !outward_edge_.is_settled()) return;

  RemoteRouterLink* outward_link = outward_edge_.current_link()->GetRemoteLink();
  if (!outward_link || !outward_link->node_link().CanBeBypassTargetFor(node_link)) {
    // This proxy can't be bypassed yet. `TryBypassSelf` tries it again when the proxy has its
    // inward link.
    outward_edge_.current_link()->UnlockState();
    return;
  }
  descriptor.proxy_peer_node_name = outward_link->node_link().remote_node_name();
  descriptor.proxy_peer_sublink = outward_link->sublink();
  inward_edge_->BeginRetiring();
  outward_edge_.BeginRetiring();
}

void Router::DescribeSequencesLocked(RouterDescriptor& descriptor) const {
  descriptor.next_outgoing_sequence_number = outbound_parcels_.current_length();
  descriptor.next_incoming_sequence_number = inbound_parcels_.base();
  if (inbound_parcels_.final_length()) {
    descriptor.flags |= RouterDescriptor::kPeerClosed;
    descriptor.closed_peer_sequence_length = *inbound_parcels_.final_length();
  }
}

void Router::StartProxying() {
  std::unique_ptr<Departure> departure;
  bool is_attached = false;
  {
    base::AutoLock hold(lock_);
    departure = std::move(departure_);
    // This router stays as a proxy if the route is still connected. It also does so if the route
    // was disconnected before `DescribeForTransfer`: the inward edge is then retiring, and the
    // proxy forwards the parcels that the application hasn't read. If the route was disconnected
    // later, no proxy is needed.
    is_attached = departure->inward_link && !outbound_parcels_.final_length() &&
                  (!is_disconnected_ || inward_edge_->is_retiring());
    if (is_attached) inward_edge_->SetCurrentLink(departure->inward_link);
  }
  // This reference now belongs to the new router, which got it with the descriptor.
  std::ignore = std::move(departure->shared_state).Release();
  if (!is_attached) return AbandonDeparture(*departure);

  RunWithBoundedNesting(base::BindOnce(
      [](RouterRef self, std::unique_ptr<Departure> departure) {
        if (departure->local_peer) departure->local_peer->SetOutwardLink(departure->peer_link);
        self->Flush(FlushMode::kForceBypassAttempt);
      },
      RouterRef(this), std::move(departure)));
}

void Router::CancelTransfer() {
  std::unique_ptr<Departure> departure;
  {
    base::AutoLock hold(lock_);
    departure = std::move(departure_);
  }
  AbandonDeparture(*departure);
}

void Router::AbandonDeparture(const Departure& departure) {
  DisconnectLink(departure.inward_link.get());
  DisconnectLink(departure.peer_link.get());
  if (departure.local_peer) departure.local_peer->Disconnect();
  ReceiveRouteDisconnected(LinkType::kPeripheralInward);
}

Router::RouterRef Router::CreateFromDescriptor(const RouterDescriptor& descriptor,
                                               NodeLink& node_link, SublinkId arrival_sublink) {
  const NodeName& bypass_target = descriptor.proxy_peer_node_name;
  if (!IsWellFormed(descriptor, arrival_sublink) ||
      (bypass_target.is_valid() && !node_link.MayBypassTo(bypass_target))) {
    return nullptr;
  }
  auto router = base::MakeRefCounted<Router>();
  if (!router->RestoreSequences(descriptor)) return nullptr;
  if (!(descriptor.flags & RouterDescriptor::kProxyAlreadyBypassed)) {
    router->AttachToProxy(descriptor, node_link);
  } else if (!router->AttachToPeer(descriptor, node_link)) {
    return nullptr;
  }
  return router;
}

// Sets the numbers with which the sequences of this new router begin. Needs no lock, because no
// other thread knows the router yet.
bool Router::RestoreSequences(const RouterDescriptor& descriptor) {
  outbound_parcels_ = ParcelQueue(descriptor.next_outgoing_sequence_number);
  inbound_parcels_ = ParcelQueue(descriptor.next_incoming_sequence_number);
  if (!(descriptor.flags & RouterDescriptor::kPeerClosed)) return true;
  peer_closure_received_ = true;
  return inbound_parcels_.SetFinalLength(descriptor.closed_peer_sequence_length) ==
         ParcelQueue::Outcome::kAccepted;
}

void Router::AttachToProxy(const RouterDescriptor& descriptor, NodeLink& node_link) {
  const base::scoped_refptr<RemoteRouterLink> link = node_link.AddRemoteRouterLink(
      descriptor.new_sublink, {}, LinkType::kPeripheralOutward, LinkSide::kB, this);
  if (!link) return Disconnect();
  SetOutwardLink(link);
  node_link.DeliverParkedParcels(descriptor.new_sublink);
  if (descriptor.proxy_peer_node_name.is_valid() &&
      !ReceiveBypassRequest(*link, descriptor.proxy_peer_node_name,
                            descriptor.proxy_peer_sublink)) {
    Disconnect();
  }
}

bool Router::AttachToPeer(const RouterDescriptor& descriptor, NodeLink& node_link) {
  FragmentRef state = node_link.memory().AdoptRouterLinkState(descriptor.new_link_state_fragment);
  if (state.is_null()) return false;
  const LinkRef proxy_link = node_link.AddRemoteRouterLink(
      descriptor.new_decaying_sublink, {}, LinkType::kPeripheralOutward, LinkSide::kB, this);
  const LinkRef peer_link = node_link.AddRemoteRouterLink(descriptor.new_sublink, std::move(state),
                                                          LinkType::kCentral, LinkSide::kB, this);
  bool is_attached = false;
  {
    base::AutoLock hold(lock_);
    is_attached = proxy_link && peer_link && !is_disconnected_;
    if (is_attached) {
      outward_edge_.SetCurrentLink(proxy_link);
      outward_edge_.BeginRetiring(outbound_parcels_.base(),
                                  descriptor.decaying_incoming_sequence_length);
      outward_edge_.SetCurrentLink(peer_link);
    }
  }
  if (!is_attached) {
    DisconnectLink(proxy_link.get());
    DisconnectLink(peer_link.get());
    return false;
  }
  node_link.DeliverParkedParcels(descriptor.new_sublink);
  Flush(FlushMode::kForceBypassAttempt);
  return true;
}

}  // namespace ipc_core
