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

// The connection between two nodes after their handshake. It carries any number of routes, each
// under a `SublinkId`, and what the nodes themselves say to each other.
//
// A link is inactive, then active, then deactivated for good. It ends with a transport error, which
// any rejected message causes, when an untrusted peer exceeds their budget, with its node, and, if
// it isn't listed, with its last route. Its routes are then disconnected.
//
// May be used on any thread. It calls nobody while it holds its lock.
class NodeLink final : public NodeMessageListener {
 public:
  // Who is at the two ends.
  struct Ends {
    LinkSide side = LinkSide::kA;
    NodeName local_name;
    NodeName remote_name;
    NodeType remote_type = NodeType::kBroker;
    uint32_t remote_protocol_version = 0;
    Capabilities remote_capabilities = 0;
    // Only if the remote node is an untrusted peer.
    base::scoped_refptr<UntrustedPeerBudget> untrusted_peer_budget;
  };

  struct Sublink {
    base::scoped_refptr<RemoteRouterLink> router_link;
    base::scoped_refptr<Router> router;
  };

  // Gets the inactive link to the referred node and the number of its portals, or null.
  using ReferralCallback = base::OnceCallback<void(base::scoped_refptr<NodeLink>, uint32_t)>;

  // Leaves the transport alone until `Activate`. Null if the transport is empty or the buffer
  // unusable, or if the remote node has no name or ours.
  static base::scoped_refptr<NodeLink> CreateInactive(
      base::scoped_refptr<Node> node, const Ends& ends,
      base::scoped_refptr<DriverTransport> transport, const DriverMemory& primary_buffer);

  // The same for a transport that is active already: the link replaces its listener.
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

  // Does nothing on a link that has ended. Ends the link if the transport doesn't work.
  void Activate();
  // Ends the link. Call it without the lock of any router.
  void Deactivate();

  // ---- Being found by name ----

  // Whether the node finds this link by the remote node's name.
  bool IsListed() const { return is_listed_.load(); }
  // For the node.
  void Unlist();
  // For whoever has made the link, after its initial portals: until then the link doesn't end for
  // lack of routes.
  void FinishSetUp() { RemoveUser(); }

  // Whether the remote node may ask us to bypass it toward `target`. An untrusted peer may name
  // only us.
  bool MayBypassTo(const NodeName& target) const;

  // Whether a proxy here may name a sublink of this link to the node at the other end of `inward`
  // as the target of its bypass. If not, that node would look on another link, or on none.
  bool CanBeBypassTargetFor(const NodeLink& inward) const;

  // ---- Routes ----

  // Registers a route. Null if the link has ended, the id is taken, or an untrusted peer has too
  // many routes, which ends it.
  base::scoped_refptr<RemoteRouterLink> AddRemoteRouterLink(SublinkId sublink, FragmentRef state,
                                                            LinkType type, LinkSide side,
                                                            base::scoped_refptr<Router> router);
  // Whatever still arrives for the id is dropped.
  void RemoveRemoteRouterLink(SublinkId sublink);

  std::optional<Sublink> GetSublink(SublinkId sublink);
  base::scoped_refptr<Router> GetRouter(SublinkId sublink);

  // Hands on the parcels that came for `sublink` before it was registered. An untrusted peer's
  // aren't kept: two portals could be put into each other, and nothing would ever free them.
  void DeliverParkedParcels(SublinkId sublink);

  // For `RemoteRouterLink`, whose end may be that of an unlisted link.
  void AddUser() { ++num_users_; }
  void RemoveUser();

  // Counts something that the remote node makes us hold. Only an untrusted peer is ever refused,
  // and the link ends then.
  std::optional<UntrustedPeerCharge> Hold(size_t bytes, size_t descriptors);

  // ---- Sending ----

  // Sends through the broker if the transport can't carry the driver objects. False if the message
  // is known to be lost.
  bool Transmit(NodeMessage& message);

  // For messages without arrays and driver objects.
  template <typename Params>
  void Send(const Params& params) {
    NodeMessage message(params);
    Transmit(message);
  }

  // To our broker. `callback` runs exactly once.
  void ReferNewNode(DriverObject transport, uint32_t num_initial_portals,
                    ReferralCallback callback);

  void RequestIntroduction(const NodeName& name);
  // Gives the remote node a link, on which it is `side`, to the node at the other end of `other`.
  void AcceptIntroduction(const NodeLink& other, LinkSide side, DriverObject transport,
                          DriverMemory primary_buffer);
  void SendIntroductionRejected(const NodeName& name);

  bool ShareBlockBuffer(BufferId id, uint32_t block_size, DriverMemory memory);

  // The reference `new_link_state` passes to the remote node.
  void OfferBypassLink(const NodeName& current_peer_node, SublinkId current_peer_sublink,
                       SequenceNumber inbound_sequence_length, SublinkId new_sublink,
                       FragmentRef new_link_state);

  // Has the remote node allocate `size` bytes, below 4 GiB. `callback` runs exactly once, with
  // empty memory if that node can't or the link ends.
  void RequestMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback);

  // ---- Receiving ----

  // Handles a message that the remote node has sent through the broker.
  bool DispatchRelayedMessage(std::span<const uint8_t> data, std::vector<DriverObject> objects);

  // NodeMessageListener:
  void OnTransportError() override;

 private:
  enum class State { kInactive, kActive, kDeactivated };

  struct Arrival;

  // Everything that is answered or destroyed when the link ends.
  struct Holdings {
    std::map<SublinkId, Sublink> sublinks;
    // For an untrusted peer's limit on routes: a router has two sublinks while one replaces the
    // other.
    std::map<const Router*, size_t> num_sublinks_by_router;
    std::map<SublinkId, std::vector<std::unique_ptr<Parcel>>> parked_parcels;
    std::map<uint64_t, ReferralCallback> referrals;
    // By size, oldest first.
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
  // For the messages that name a sublink and are ignored if it is gone.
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

  // The way of a parcel, in the order in which it runs (node_link_parcels.cc). False rejects it.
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
  // The `RemoteRouterLink`s that still exist, plus one until the link is set up. A removed one
  // counts as long as some thread may still be sending through it.
  std::atomic<size_t> num_users_ = 1;
  ParcelAssembler assembler_;

  base::Lock lock_;
  // Changes only under the lock.
  std::atomic<State> state_ = State::kInactive;
  Holdings holdings_;
  RetiredSublinks retired_sublinks_;
  uint64_t next_referral_id_ = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_NODE_LINK_H_
