#ifndef IPC_CORE_NODE_NODE_LINK_H_
#define IPC_CORE_NODE_NODE_LINK_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_memory.h"
#include "ipc_core/driver/driver_transport.h"
#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"
#include "ipc_core/link_type.h"
#include "ipc_core/memory/fragment_ref.h"
#include "ipc_core/memory/node_link_memory.h"
#include "ipc_core/node/node.h"
#include "ipc_core/node/parcel_assembler.h"
#include "ipc_core/node/retired_sublinks.h"
#include "ipc_core/node/untrusted_peer_budget.h"
#include "ipc_core/sequence_number.h"
#include "ipc_core/wire/node_message.h"
#include "ipc_core/wire/node_message_listener.h"

namespace ipc_core {

class Parcel;
class RemoteRouterLink;
class Router;

// The connection between two nodes after their handshake. It carries any number of routes, each as
// a sublink with its own `SublinkId`, and the messages between the nodes themselves.
//
// A link is first inactive, then active, and at last deactivated. It ends, and disconnects its
// routes, in these cases:
// - The transport fails, or a message is rejected.
// - An untrusted peer exceeds its budget.
// - The node is closed.
// - The link isn't listed (see `Node`), and its last route has ended.
//
// May be used on any thread. A link calls no router, node or callback while it holds its lock.
class NodeLink final : public NodeMessageListener {
 public:
  // The two nodes that a link connects.
  struct Ends {
    LinkSide side = LinkSide::kA;
    NodeName local_name;
    NodeName remote_name;
    NodeType remote_type = NodeType::kBroker;
    uint32_t remote_protocol_version = 0;
    Capabilities remote_capabilities = 0;
    // Null unless the remote node is an untrusted peer.
    base::scoped_refptr<UntrustedPeerBudget> untrusted_peer_budget;
  };

  struct Sublink {
    base::scoped_refptr<RemoteRouterLink> router_link;
    base::scoped_refptr<Router> router;
  };

  // The callback of `ReferNewNode`. Receives the inactive link to the referred node, and the number
  // of that node's initial portals. The link is null if the referral has failed.
  using ReferralCallback = base::OnceCallback<void(base::scoped_refptr<NodeLink>, uint32_t)>;

  // Creates a link that doesn't use the transport before `Activate`. Returns null if the transport
  // is empty, if the buffer can't be used, or if the remote node has no name or the same name as
  // this node.
  static base::scoped_refptr<NodeLink> CreateInactive(
      base::scoped_refptr<Node> node, const Ends& ends,
      base::scoped_refptr<DriverTransport> transport, const DriverMemory& primary_buffer);

  // Creates a link on a transport that is already active. The link becomes the transport's new
  // listener. Returns null in the same cases as `CreateInactive`.
  static base::scoped_refptr<NodeLink> CreateActive(base::scoped_refptr<Node> node,
                                                    const Ends& ends,
                                                    base::scoped_refptr<DriverTransport> transport,
                                                    const DriverMemory& primary_buffer);

  Node& node() const { return *node_; }
  const Ends& ends() const { return ends_; }
  LinkSide link_side() const { return ends_.side; }
  const NodeName& local_node_name() const { return ends_.local_name; }
  const NodeName& remote_node_name() const { return ends_.remote_name; }
  NodeType remote_node_type() const { return ends_.remote_type; }
  bool is_untrusted_peer() const { return ends_.untrusted_peer_budget != nullptr; }
  DriverTransport& transport() const { return *transport_; }
  NodeLinkMemory& memory() const { return *memory_; }

  // Activates the transport. If that fails, ends the link. Does nothing if the link has already
  // ended.
  void Activate();
  // Ends the link. The caller must not hold the lock of any router.
  void Deactivate();

  // ---- Finding links by name ----

  // Returns true if the node finds this link by the remote node's name.
  bool IsListed() const { return is_listed_.load(); }
  // Makes this link unlisted. The node calls this function when a newer link to the same name has
  // replaced this one.
  void Unlist();
  // Must be called once, after the initial portals were connected. Until then, the link stays open
  // even if it has no routes.
  void FinishSetUp() { RemoveUser(); }

  // The remote node can ask a router on this node to replace its link to a proxy by a direct link
  // to a router on the node `target` (see `route/router.h`). Returns true if the remote node may
  // name this target. An untrusted peer may only name this node itself.
  bool MayBypassTo(const NodeName& target) const;

  // Returns true if a proxy on this node can be bypassed, so that its two neighbours get a direct
  // link to each other (see `route/router.h`). The proxy's outward link is a sublink of this node
  // link, and its inward link is a sublink of `inward`.
  //
  // The neighbour behind `inward` has to find the other neighbour. For that, it is told the name of
  // this link's remote node, and the id of the proxy's outward sublink. This function returns false
  // if these would lead to no router, or to a wrong one.
  bool CanBeBypassTargetFor(const NodeLink& inward) const;

  // ---- Routes ----

  // Adds a sublink for `router`. Returns null if this node link has ended or the id is already
  // used. Also returns null, and ends this node link, if an untrusted peer has too many routes.
  base::scoped_refptr<RemoteRouterLink> AddRemoteRouterLink(SublinkId sublink, FragmentRef state,
                                                            LinkType type, LinkSide side,
                                                            base::scoped_refptr<Router> router);
  // Removes a sublink. Messages that still arrive for it are dropped.
  void RemoveRemoteRouterLink(SublinkId sublink);

  std::optional<Sublink> GetSublink(SublinkId sublink);
  base::scoped_refptr<Router> GetRouter(SublinkId sublink);

  // Delivers the parcels that arrived for `sublink` before it was added. Parcels from an untrusted
  // peer aren't kept for this, but dropped at once. If they were kept, the peer could send two
  // portals, each in a parcel that waits for the other portal, and nothing would ever free these
  // parcels.
  void DeliverParkedParcels(SublinkId sublink);

  // Called when a `RemoteRouterLink` of this node link is created or destroyed. If this node link
  // isn't listed, it ends when its last `RemoteRouterLink` is destroyed.
  void AddUser() { ++num_users_; }
  void RemoveUser();

  // Counts memory and file descriptors that this process holds for the remote node. If the remote
  // node is an untrusted peer and then exceeds its limits, ends the link and returns std::nullopt.
  std::optional<UntrustedPeerCharge> Hold(size_t bytes, size_t descriptors);

  // ---- Sending ----

  // Sends a message. If the transport can't carry the message's driver objects, sends the message
  // through the broker. Returns false if it is already certain that the message won't arrive.
  bool Transmit(NodeMessage& message);

  // Sends a message that has no arrays and no driver objects.
  template <typename Params>
  void Send(const Params& params) {
    NodeMessage message(params);
    Transmit(message);
  }

  // Asks the remote node, which is this node's broker, to accept the node at the other end of
  // `transport`. Calls `callback` exactly once.
  void ReferNewNode(DriverObject transport, uint32_t num_initial_portals,
                    ReferralCallback callback);

  void RequestIntroduction(const NodeName& name);
  // Gives the remote node a link to the node at the other end of `other`. On that link, the remote
  // node is on side `side`.
  void AcceptIntroduction(const NodeLink& other, LinkSide side, DriverObject transport,
                          DriverMemory primary_buffer);
  void SendIntroductionRejected(const NodeName& name);

  bool ShareBlockBuffer(BufferId id, uint32_t block_size, DriverMemory memory);

  // Offers a router on the remote node a direct link to a router on this node, in place of its link
  // to a proxy. The proxy is on the node `current_peer_node`, and `current_peer_sublink` is the
  // link to be replaced. The remote node takes over the reference in `new_link_state`.
  void OfferBypassLink(const NodeName& current_peer_node, SublinkId current_peer_sublink,
                       SequenceNumber inbound_sequence_length, SublinkId new_sublink,
                       FragmentRef new_link_state);

  // Asks the remote node to allocate `size` bytes, which must be less than 4 GiB. Calls `callback`
  // exactly once, with an empty object if the remote node can't allocate them or the link ends.
  void RequestMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback);

  // ---- Receiving ----

  // Handles a message that the remote node has sent through the broker. Returns false if `data` has
  // no complete header.
  bool DispatchRelayedMessage(std::span<const uint8_t> data, std::vector<DriverObject> objects);

  // NodeMessageListener:
  void OnTransportError() override;

 private:
  enum class State { kInactive, kActive, kDeactivated };

  struct Arrival;

  // What the link has to give up when it ends: routes are disconnected, parcels are destroyed, and
  // callbacks are called without a result.
  struct Holdings {
    std::map<SublinkId, Sublink> sublinks;
    // The number of sublinks of each router, to limit the routes of an untrusted peer. A router has
    // two sublinks while one replaces the other, but they count as one route.
    std::map<const Router*, size_t> num_sublinks_by_router;
    std::map<SublinkId, std::vector<std::unique_ptr<Parcel>>> parked_parcels;
    std::map<uint64_t, ReferralCallback> referrals;
    // Maps a size to the callbacks that wait for shared memory of this size, oldest first.
    std::map<uint32_t, std::deque<base::OnceCallback<void(DriverMemory)>>> memory_requests;
  };

  NodeLink(base::scoped_refptr<Node> node, const Ends& ends,
           base::scoped_refptr<DriverTransport> transport,
           base::scoped_refptr<NodeLinkMemory> memory);
  ~NodeLink() override;

  bool BecomeActive();
  void EndIfUnused();
  void End(uint32_t deactivation_flags);
  bool IsOverBudget() const {
    return is_untrusted_peer() && ends_.untrusted_peer_budget->is_exceeded();
  }
  bool CountSublinkLocked(const Router& router);
  void UncountSublinkLocked(const Router& router);
  bool RelayThroughBroker(const NodeName& destination, NodeMessage& message);

  // NodeMessageListener:
  bool DispatchMessage(NodeMessage& message) override;

  bool MeetsRequirementsOf(const NodeMessage& message) const;
  bool HandleMessage(NodeMessage& message);
  // Passes a message to the router of the sublink that the message names. Ignores the message if
  // the sublink no longer exists.
  template <typename Params>
  bool HandleRouteMessage(NodeMessage& message);

  bool OnReferNewNode(NodeMessage& message);
  bool OnReferralAccepted(NodeMessage& message);
  bool OnReferralRejected(NodeMessage& message);
  ReferralCallback TakeReferral(uint64_t id);
  bool OnIntroduction(NodeMessage& message);
  bool OnShareBlockBuffer(NodeMessage& message);
  bool OnRequestMemory(NodeMessage& message);
  bool OnGrantMemory(NodeMessage& message);
  bool OnOfferBypassLink(NodeMessage& message);
  bool OnBypassWithLink(NodeMessage& message);
  bool AcceptBypassLink(Router* router, SublinkId new_sublink, const FragmentDescriptor& state,
                        SequenceNumber inbound_sequence_length);

  // The steps that bring a received parcel to its router (node_link_parcels.cc), in the order in
  // which they run. A step that returns false rejects the message.
  bool OnDeliverParcel(NodeMessage& message);
  bool OnDeliverParcelDriverObjects(NodeMessage& message);
  bool RebuildAttachments(NodeMessage& message, Parcel& parcel);
  void WaitForParcelFragment(Arrival arrival, const FragmentDescriptor& descriptor);
  void OnParcelFragmentArrived(Arrival arrival, const FragmentDescriptor& descriptor);
  bool AcceptParcelWithData(Arrival arrival);
  bool AcceptParcelHalf(SublinkId sublink, ParcelAssembler::Half half,
                        std::unique_ptr<Parcel> parcel);
  bool AcceptCompleteParcel(SublinkId sublink, std::unique_ptr<Parcel> parcel);

  const base::scoped_refptr<Node> node_;
  const Ends ends_;
  const base::scoped_refptr<DriverTransport> transport_;
  const base::scoped_refptr<NodeLinkMemory> memory_;

  std::atomic<uint64_t> next_outgoing_sequence_number_ = 0;
  std::atomic<bool> is_listed_;
  // The number of `RemoteRouterLink` objects, plus one until `FinishSetUp` is called. An object
  // that was removed from the link still counts, because another thread may be sending through it.
  std::atomic<size_t> num_users_ = 1;
  ParcelAssembler assembler_;

  base::Lock lock_;
  // Changed only while `lock_` is held.
  std::atomic<State> state_ = State::kInactive;
  Holdings holdings_;
  RetiredSublinks retired_sublinks_;
  uint64_t next_referral_id_ = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_NODE_LINK_H_
