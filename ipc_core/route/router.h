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
  // `Flush` also tries to shorten the route, by leaving out this router or one beside it (see the
  // description below).
  kForceBypassAttempt = 1,
};

// A router is one element of a route, which is a chain of routers that carries parcels between two
// portals. The words that are used in all of `ipc_core/`:
//
//   node       A process's part in the IPC core (`Node`).
//   node link  The connection between two nodes (`NodeLink`). It carries many routes. Comments in
//              `node/`, `memory/` and `wire/` often just call it a link.
//   parcel     A message that travels along a route: bytes and attached objects (`Parcel`).
//   portal     The router at one end of a route. The application has a handle to it. The portal at
//              the other end is its peer.
//   link       Here in `route/`: connects two neighbouring routers (`RouterLink`).
//   sublink    The part of a node link that carries one link between routers on the two nodes.
//
// A new route has two routers. The link between them is the central link (══):
//
//   portal ══ portal
//
// When the application sends the right portal to another node, that node creates a new router,
// which is the portal from then on. The old router stays as a proxy, which forwards parcels over a
// peripheral link (──):
//
//   portal ══ proxy ── portal
//
// When the application merges two portals, their routers become a bridge (~~) between the routes:
//
//   portal ══ router ~~ router ══ portal
//
// Proxies and bridges are bypassed as soon as possible, which makes the route shorter: their two
// neighbours get a new central link to each other (router_reduction.cc has the steps). The old
// links are then retiring, or "decaying": they only carry the parcels that were already sent toward
// the proxy or bridge, which is destroyed afterwards. Parcels on the new link can overtake those on
// the old links. So parcels are numbered, and every router puts them in order.
//
// Directions are relative to the central link. Outward is toward the central link, and inward is
// away from it, toward the portal in the router's own half of the route. Inbound parcels travel
// inward, and outbound parcels outward:
//
//              ── outward ──▶           ◀── outward ──
//   portal ────── proxy ═══════════════════ proxy ────── portal
//              ◀── inward ───           ─── inward ──▶
//
// A router may be used on any thread. The caller must hold no lock, because the router may call
// other routers, node links and the application's handlers before it returns. While a router holds
// its own lock, it calls none of them, and destroys no parcel, link or router.
//
// A function that handles a message from a neighbour returns false if the message is invalid: a
// correct neighbour would never send it. The node link over which the message came then ends.
class Router final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kPortal;

  using Pair = std::pair<base::scoped_refptr<Router>, base::scoped_refptr<Router>>;

  // Creates a portal without an outward link. The portal keeps the parcels that the application
  // puts on it until it gets an outward link.
  Router();

  // Creates a route on this node and returns its two portals.
  static Pair OpenPair();

  // ---- The functions of `IpcCoreApi` for portals (router_portal.cc) ----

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

  // ---- Forwarding parcels and closing routes (router.cc) ----

  // Returns true if a portal that the application has closed, merged or sent to another node still
  // exists as a router, for example as a proxy.
  static bool IsAnyGivenUp();

  // Sets the outward link of a router that has none. If the router is disconnected, disconnects
  // `link` as well.
  void SetOutwardLink(base::scoped_refptr<RouterLink> link);

  // Takes a parcel that came over the outward link. Drops the parcel if its number was already used
  // or lies beyond the end of the sequence. Disconnects the route if the number is too high (see
  // `ParcelQueue::kWindow`). Always returns true.
  bool ReceiveInboundParcel(std::unique_ptr<Parcel> parcel);
  // Like `ReceiveInboundParcel`, but for a parcel that came over the inward link or over the
  // bridge.
  bool ReceiveOutboundParcel(std::unique_ptr<Parcel> parcel);

  // Handles the message that a portal of this route was closed. The message came over a link of the
  // type `link_type`. The closed portal has sent `sequence_length` parcels in all, some of which
  // may still be on their way.
  bool ReceiveRouteClosed(LinkType link_type, SequenceNumber sequence_length);

  // Disconnects this router, because the route is broken beyond its link of the type `link_type`.
  // All neighbours are told, but only after other threads have finished sending parcels to them. A
  // portal keeps the parcels that have arrived, up to the first missing one. Always returns true.
  //
  // If another node has reported the disconnection, `source` is the link over which the report
  // came. If the router has finished with that link, this function does nothing.
  bool ReceiveRouteDisconnected(LinkType link_type, const RouterLink* source = nullptr);

  // Handles the end of the node link that carried `link`. Parcels that have arrived over `link`
  // still reach the portal. If the router has finished with `link`, the route stays connected.
  void ReceiveLinkDisconnected(const RouterLink& link);

  // Does everything that has become possible: sends parcels, drops links that have finished
  // retiring, passes on a closure, and begins to shorten the route.
  void Flush(FlushMode mode = FlushMode::kNormal);

  // ---- Moving a portal to another node (router_transfer.cc) ----

  // Prepares this portal for its move to the node at the other end of `node_link`. Returns the
  // description from which that node creates the new router. The caller must then send the
  // descriptor and call `StartProxying`, or call `CancelTransfer`.
  RouterDescriptor DescribeForTransfer(NodeLink& node_link);
  // Makes this router a proxy for the new router. Must be called after the descriptor was sent.
  void StartProxying();
  // Disconnects the route. Must be called if the descriptor can't be sent.
  void CancelTransfer();

  // Creates the new router for a portal that has moved to this node. `descriptor` came over
  // `node_link`, in a parcel for the sublink `arrival_sublink`. Returns null if the descriptor is
  // invalid.
  static base::scoped_refptr<Router> CreateFromDescriptor(const RouterDescriptor& descriptor,
                                                          NodeLink& node_link,
                                                          SublinkId arrival_sublink);

  // ---- Shortening a route (router_reduction.cc) ----

  // Makes this portal and `other` the two routers of a bridge.
  Result Merge(Router& other);

  // Handles a proxy's request to be bypassed. The proxy is at the other end of `requester`. This
  // router makes a new link to the router on the other side of the proxy. That router is on
  // `target_node`, and `target_sublink` is its link to the proxy.
  bool ReceiveBypassRequest(RemoteRouterLink& requester, const NodeName& target_node,
                            SublinkId target_sublink);

  // Handles the offer to replace the outward link by a new link, which is the sublink `new_sublink`
  // of `node_link`. Parcels with numbers below `inbound_length` still come over the old link.
  bool ReceiveBypassLink(NodeLink& node_link, SublinkId new_sublink, FragmentRef new_link_state,
                         SequenceNumber inbound_length);

  // Handles the message that the two neighbours of this proxy or bridge now have a link to each
  // other. From then on, this router only forwards inbound parcels with numbers below
  // `inbound_length` and outbound parcels with numbers below `outbound_length`.
  bool ReceiveStopProxying(SequenceNumber inbound_length, SequenceNumber outbound_length);
  // Handles the shorter message that this proxy or bridge gets if one of its neighbours is on this
  // node. This node already knows how many parcels come from that neighbour. So the message
  // contains only the number of parcels from the other neighbour.
  bool ReceiveStopProxyingToLocalPeer(SequenceNumber outbound_length);

  // Handles the reply of the router to which this router has offered the link `offered_link`. The
  // bypassed proxy still forwards the parcels with numbers below `inbound_length` to this router.
  // All later parcels come over `offered_link`.
  bool ReceiveProxyStopping(const RouterLink& offered_link, SequenceNumber inbound_length);

 private:
  using LinkRef = base::scoped_refptr<RouterLink>;
  using RouterRef = base::scoped_refptr<Router>;
  using Deliveries = std::vector<std::pair<LinkRef, std::unique_ptr<Parcel>>>;
  using LentParcels = std::map<Transaction, std::unique_ptr<Parcel>>;

  // Holds the locks of up to four routers. It acquires them in the order of the routers' addresses,
  // so that two threads can't deadlock. The same router may be listed twice.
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

  // The links to the new router on another node, which `DescribeForTransfer` has prepared. Nothing
  // may be sent over them before the descriptor was sent. A link is null if the node link has
  // refused it.
  struct Departure {
    LinkRef inward_link;
    // The portal's peer, if it is on this node. The peer then gets its own link to the new router,
    // `peer_link`.
    RouterRef local_peer;
    LinkRef peer_link;
    // A reference to the state of `peer_link`. This reference belongs to the new router, which gets
    // it with the descriptor.
    FragmentRef shared_state;
  };

  struct FlushWork;

  ~Router() override;

  // To call a function whose name ends in `Locked`, the caller must hold the locks of all routers
  // that the function uses.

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
  // Takes all parcels that can be forwarded now out of the queues, and returns them with the links
  // over which they have to be sent. The caller must then release the lock and call `Deliver`.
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

  // Guards all members below.
  base::Lock lock_;

  // True if this router has learned, while it was a portal, that its peer is closed or can't be
  // reached any more.
  bool peer_closure_received_ = false;
  bool is_disconnected_ = false;
  bool is_given_up_ = false;
  // True if the new outward link has broken while the retiring link still brings older parcels from
  // a router on this node. When these parcels have arrived, the route is disconnected.
  bool disconnects_after_retiring_ = false;
  uint32_t status_flags_ = 0;
  TrapList traps_;

  LinkEdge outward_edge_;
  // A proxy has an `inward_edge_`, and each router of a bridge a `bridge_edge_`. A portal has
  // neither.
  std::optional<LinkEdge> inward_edge_;
  std::optional<LinkEdge> bridge_edge_;
  // Exists from `DescribeForTransfer` until `StartProxying` or `CancelTransfer`.
  std::unique_ptr<Departure> departure_;

  ParcelQueue inbound_parcels_;
  ParcelQueue outbound_parcels_;
  // The number of calls of `Deliver` that are running or still have to be made.
  size_t num_deliveries_ = 0;
  // The links that have to be disconnected when all calls of `Deliver` have ended. If this happened
  // earlier, the disconnection could overtake parcels that other threads are sending.
  std::vector<LinkRef> links_to_disconnect_;

  // True during a two-phase get that has begun without `kBeginGetOverlapped`. The application then
  // reads the first parcel of `inbound_parcels_`, which stays in the queue.
  bool get_in_place_ = false;
  // The parcels of two-phase gets that have begun with `kBeginGetOverlapped`.
  LentParcels pending_gets_;
  // The parcels of two-phase puts.
  LentParcels pending_puts_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_H_
