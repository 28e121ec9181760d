#ifndef IPC_CORE_ROUTE_ROUTER_H_
#define IPC_CORE_ROUTE_ROUTER_H_

#include <stddef.h>
#include <stdint.h>

#include <array>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/ids.h"
#include "ipc_core/link_type.h"
#include "ipc_core/memory/fragment_ref.h"
#include "ipc_core/objects/api_object.h"
#include "ipc_core/objects/parcel.h"
#include "ipc_core/route/link_edge.h"
#include "ipc_core/route/parcel_queue.h"
#include "ipc_core/route/router_descriptor.h"
#include "ipc_core/route/router_link.h"
#include "ipc_core/route/trap_list.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

class NodeLink;
class RemoteRouterLink;

enum class FlushMode {
  kNormal = 0,
  // The outward link may have become lockable: a proxy tries to have itself bypassed, and a
  // neighbour that waits for the link is woken.
  kForceBypassAttempt = 1,
};

// One station of a route. The routers at its two ends are the portals, and mostly there are no
// others:
//
//   portal ══ portal                           ══ is the central link
//
// A portal that is sent to another node leaves its router behind as a proxy, and two portals that
// are merged stay as a bridge:
//
//   portal ══ proxy ── portal                  portal ══ router ~ router ══ portal
//
// Both forward parcels until their neighbours have a central link of their own and everything that
// was under way has passed. Parcels may overtake each other meanwhile, so they are numbered, and
// every router puts them in order. "Outward" is toward the central link, "inward" away from it;
// inbound parcels travel inward.
//
// Any thread may call a router, but with no lock held: it may call other routers, node links and
// the application's handlers before it returns. It does none of this, and lets go of no parcel,
// link or router, under its own lock.
//
// An operation for a neighbour's message answers false if no sound neighbour would have sent that.
class Router final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kPortal;

  using Pair = std::pair<base::scoped_refptr<Router>, base::scoped_refptr<Router>>;

  // A portal that keeps what is put on it until it has an outward link.
  Router();

  // The two portals of a new route.
  static Pair OpenPair();

  // ---- The portal: the entries of `IpcCoreApi` (router_portal.cc) ----

  Result Close() override;
  bool CanSendFrom(Router& sender) override;
  PortalStatus QueryStatus();
  Result Put(std::span<const uint8_t> data, std::span<const Handle> handles);
  Result BeginPut(uint32_t flags, void** data, size_t* num_bytes, Transaction* transaction);
  Result EndPut(Transaction transaction, size_t num_bytes_produced, std::span<const Handle> handles,
                uint32_t flags);
  Result Get(uint32_t flags, void* data, size_t* num_bytes, Handle* handles, size_t* num_handles,
             Handle* parcel);
  Result BeginGet(uint32_t flags, const void** data, size_t* num_bytes, Handle* handles,
                  size_t* num_handles, Transaction* transaction);
  Result EndGet(Transaction transaction, uint32_t flags, Handle* parcel);
  Result AddTrap(const TrapConditions& conditions, TrapEventHandler handler, uint64_t context,
                 uint32_t* satisfied_flags, PortalStatus* status);
  Result TakeTrapBack(TrapEventHandler handler, uint64_t context);

  // ---- The flow of parcels, and its end (router.cc) ----

  // Whether any router still exists that the application has given up: closed, merged or sent away.
  static bool IsAnyGivenUp();

  // For a router without one. If it is disconnected, so is `link`.
  void SetOutwardLink(base::scoped_refptr<RouterLink> link);

  // A parcel from the outward link, and one from the inward or bridge link. One that has no place
  // in its sequence is dropped; one that is too far ahead disconnects the route. Always true.
  bool ReceiveInboundParcel(std::unique_ptr<Parcel> parcel);
  bool ReceiveOutboundParcel(std::unique_ptr<Parcel> parcel);

  // The sequence that comes over a link of this type ends at `sequence_length`.
  bool ReceiveRouteClosed(LinkType link_type, SequenceNumber sequence_length);

  // The route is broken beyond a link of this type. All neighbours are told, after the parcels that
  // other threads are still handing to them. A portal keeps what it has without a gap. Always true.
  //
  // `source` is this router's link to the node that says so, if one does. Once the router has
  // finished with that link, it breaks nothing.
  bool ReceiveRouteDisconnected(LinkType link_type, const RouterLink* source = nullptr);

  // The node link that carried `link` is gone. What it has delivered still reaches the portal, and
  // if the router has finished with `link`, nothing is broken.
  void ReceiveLinkDisconnected(const RouterLink& link);

  // Does whatever has become possible: sends parcels, drops links that have retired, passes a
  // closure on, begins to shorten the route.
  void Flush(FlushMode mode = FlushMode::kNormal);

  // ---- Moving a portal to another node (router_transfer.cc) ----

  // Prepares this portal for being replaced by a router at the other end of `node_link`. One of the
  // next two must follow: the first after the descriptor was transmitted, the second, which
  // disconnects the route, if it won't be.
  RouterDescriptor DescribeForTransfer(NodeLink& node_link);
  void StartProxying();
  void CancelTransfer();

  // The router that takes over, for a descriptor that came in a parcel for `arrival_sublink`. Null
  // if the descriptor is unsound.
  static base::scoped_refptr<Router> CreateFromDescriptor(const RouterDescriptor& descriptor,
                                                          NodeLink& node_link,
                                                          SublinkId arrival_sublink);

  // ---- Shortening a route (router_reduction.cc) ----

  // Makes a bridge of this portal and `other`.
  Result Merge(Router& other);

  // The proxy at the other end of `requester` wants this router to link to the one beyond it, which
  // has `target_sublink` on the link between `target_node` and the proxy's node.
  bool ReceiveBypassRequest(RemoteRouterLink& requester, const NodeName& target_node,
                            SublinkId target_sublink);

  // `new_sublink` of `node_link` is to replace the outward link, over which the parcels below
  // `inbound_length` still come.
  bool ReceiveBypassLink(NodeLink& node_link, SublinkId new_sublink, FragmentRef new_link_state,
                         SequenceNumber inbound_length);

  // To a proxy or bridge whose neighbours have their new link: how far each sequence passes through
  // it. In the second form one neighbour is on its own node, so it knows the other length.
  bool ReceiveStopProxying(SequenceNumber inbound_length, SequenceNumber outbound_length);
  bool ReceiveStopProxyingToLocalPeer(SequenceNumber outbound_length);

  // The answer to `offered_link`, which this router has offered: how far the proxy still forwards
  // to it.
  bool ReceiveProxyStopping(const RouterLink& offered_link, SequenceNumber inbound_length);

 private:
  using LinkRef = base::scoped_refptr<RouterLink>;
  using RouterRef = base::scoped_refptr<Router>;
  using Deliveries = std::vector<std::pair<LinkRef, std::unique_ptr<Parcel>>>;
  using LentParcels = std::map<Transaction, std::unique_ptr<Parcel>>;

  // Holds the locks of up to four routers, taken in the order of their addresses. A router may be
  // named twice.
  class [[nodiscard]] MultiLock {
   public:
    MultiLock(std::initializer_list<Router*> routers);
    MultiLock(const MultiLock&) = delete;
    MultiLock& operator=(const MultiLock&) = delete;
    ~MultiLock();

   private:
    std::array<Router*, 4> routers_;
    size_t count_ = 0;
  };

  // The links to the router that replaces this one. Nothing may be sent over them before its
  // descriptor has been. Either is null if the node link refused it.
  struct Departure {
    LinkRef inward_link;
    // Set if the peer is on this node, and gets a link of its own to the new router.
    RouterRef local_peer;
    LinkRef peer_link;
    // The new router's reference to the state of `peer_link`.
    FragmentRef shared_state;
  };

  struct FlushWork;

  ~Router() override;

  // Functions whose names end in `Locked` need the locks of all routers that they touch.

  // router_portal.cc
  bool CollectAttachments(std::span<const Handle> handles, Parcel::Objects& objects);
  std::unique_ptr<Parcel> AllocateOutboundParcel(size_t num_bytes, bool allow_partial);
  Result SendWithAttachments(std::unique_ptr<Parcel> parcel, Parcel::Objects objects,
                             std::span<const Handle> handles);
  std::unique_ptr<Parcel> PopForGetLocked(PendingTrapEvents& events);

  // router.cc
  bool SubmitOutboundParcel(std::unique_ptr<Parcel>& parcel);
  void CloseRoute();
  ParcelQueue::Outcome EndSequence(LinkType link_type, SequenceNumber length);
  void Disconnect() { ReceiveRouteDisconnected(LinkType::kCentral); }
  static void DisconnectLink(RouterLink* link);
  RouterRef OutwardPeer();
  void GiveUpLocked(PendingTrapEvents& events);
  bool IsPortalLocked() const { return !inward_edge_ && !bridge_edge_; }
  PortalStatus StatusLocked() const;
  void UpdateStatusLocked(PendingTrapEvents& events);
  bool MarkStableIfSettledLocked();
  // Takes the parcels that have a link to go on. `Deliver` must follow, without the lock.
  [[nodiscard]] Deliveries TakeDeliveriesLocked();
  void Deliver(Deliveries deliveries);
  void CollectRetiredLinksLocked(FlushWork& work);
  void CollectClosuresLocked(FlushWork& work);
  void Perform(FlushWork& work);

  // router_transfer.cc
  bool DescribeWithLocalPeer(NodeLink& node_link, RouterRef peer, RouterDescriptor& descriptor);
  void DescribeForTransferAsProxy(NodeLink& node_link, bool locked_for_bypass,
                                  RouterDescriptor& descriptor);
  void DescribeSequencesLocked(RouterDescriptor& descriptor) const;
  void AbandonDeparture(const Departure& departure);
  bool RestoreSequences(const RouterDescriptor& descriptor);
  void AttachToProxy(const RouterDescriptor& descriptor, NodeLink& node_link);
  bool AttachToPeer(const RouterDescriptor& descriptor, NodeLink& node_link);

  // router_reduction.cc
  static void JoinLocallyLocked(Router& a, Router& b);
  bool TryBypassSelf();
  void BypassSelfToLocalPeer(RouterRef peer, LinkRef inward_link, FragmentRef state);
  bool BypassProxyLocally(RemoteRouterLink& requester, SublinkId target_sublink);
  void ResumeBypassToNode(LinkRef requester, SublinkId target_sublink,
                          base::scoped_refptr<NodeLink> node_link);
  void BypassProxyToNode(LinkRef requester, SublinkId target_sublink,
                         base::scoped_refptr<NodeLink> node_link, FragmentRef state);
  bool StopProxyingToLocalPeer(Router& peer, SequenceNumber outbound_length);
  bool IsSettledOnLocked(const RouterLink& outward_link) const;
  bool IsDisconnected();
  RouterRef RetiringBridgePartner();
  RouterRef RetiringOutwardPeer();
  bool StopBridging(Router& partner, SequenceNumber inbound_length, SequenceNumber outbound_length);
  bool StopBridgingToLocalPeer(Router& partner, SequenceNumber outbound_length);
  bool IsSettledBridgeLocked() const;
  void TryBypassBridge();
  void BypassBridgeLocally(Router& partner, Router& peer, Router& partner_peer);
  void BypassBridgeRemotely(Router& partner, RemoteRouterLink& link,
                            RemoteRouterLink& partner_link);
  void BypassBridgeFromLocalPeer(RouterRef partner, RouterRef peer, LinkRef partner_link,
                                 FragmentRef state);

  // Guards all below.
  base::Lock lock_;

  // The inbound sequence got its end while this was a portal.
  bool peer_closure_received_ = false;
  bool is_disconnected_ = false;
  bool is_given_up_ = false;
  // The new outward link has broken while a neighbour on this node still passes on older parcels.
  bool disconnects_after_retiring_ = false;
  uint32_t status_flags_ = 0;
  TrapList traps_;

  LinkEdge outward_edge_;
  // A proxy has the first, each router of a bridge the second.
  std::optional<LinkEdge> inward_edge_;
  std::optional<LinkEdge> bridge_edge_;
  // From `DescribeForTransfer` until the descriptor has left.
  std::unique_ptr<Departure> departure_;

  ParcelQueue inbound_parcels_;
  ParcelQueue outbound_parcels_;
  // Calls of `Deliver` that are due or running, and the links that the last of them disconnects.
  size_t num_deliveries_ = 0;
  std::vector<LinkRef> links_to_disconnect_;

  // A two-phase get reads the head of `inbound_parcels_`, which stays there.
  bool get_in_place_ = false;
  // The parcels of overlapped gets, and of two-phase puts.
  LentParcels pending_gets_;
  LentParcels pending_puts_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_H_
