#ifndef IPC_CORE_NODE_REMOTE_ROUTER_LINK_H_
#define IPC_CORE_NODE_REMOTE_ROUTER_LINK_H_

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"
#include "ipc_core/memory/fragment_ref.h"
#include "ipc_core/node/untrusted_peer_budget.h"
#include "ipc_core/route/router_link.h"
#include "ipc_core/wire/messages.h"

namespace ipc_core {

class NodeLink;

// One side of a link to a router on another node. The link is a sublink of a `NodeLink`. Most
// functions send a message to that router. But the state of a central link is in shared memory,
// where both sides change it directly.
//
// If a parcel can't be sent, for example because it is too large, the route is disconnected at both
// ends.
class RemoteRouterLink final : public RouterLink {
 public:
  // Called only by `NodeLink::AddRemoteRouterLink`. Only a central link uses `state`. If `state` is
  // pending, the link works without a state until the buffer of the state arrives.
  static base::scoped_refptr<RemoteRouterLink> Create(base::scoped_refptr<NodeLink> node_link,
                                                      SublinkId sublink, FragmentRef state,
                                                      LinkType type, LinkSide side);

  NodeLink& node_link() const { return *node_link_; }
  SublinkId sublink() const { return sublink_; }

  // Returns the highest number among the parcels that have come over this link, or 0.
  SequenceNumber highest_received() const { return highest_received_.load(); }
  void NoteReceived(SequenceNumber number);

  // RouterLink:
  LinkType GetLinkType() const override { return type_; }
  RouterLinkState* GetSharedState() const override { return state_.load(); }
  base::scoped_refptr<Router> GetLocalPeerRouter() override;
  RemoteRouterLink* GetRemoteLink() override { return this; }
  void MarkOwnSideStable() override;
  bool TryLockStateForBypass(const NodeName& requester) override;
  bool TryLockStateForClosure() override;
  void UnlockState() override;
  bool AcceptsBypassRequestFrom(const NodeName& requester) override;
  void WhenSharedStateReady(base::OnceClosure callback) override;
  void AllocateParcelStorage(size_t num_bytes, bool allow_partial, Parcel& parcel) override;
  void SendParcel(std::unique_ptr<Parcel> parcel) override;
  void SendRouteClosed(SequenceNumber sequence_length) override;
  void SendRouteDisconnected() override;
  bool WakeOtherSideIfWaiting() override;
  void RequestPeerBypass(const NodeName& target_node, SublinkId target_sublink) override;
  void SendStopProxying(SequenceNumber inbound_length, SequenceNumber outbound_length) override;
  void SendProxyStopping(SequenceNumber inbound_length) override;
  void SendBypassWithLink(SublinkId new_sublink, FragmentRef new_link_state,
                          SequenceNumber inbound_length) override;
  void SendStopProxyingToLocalPeer(SequenceNumber outbound_length) override;
  void Deactivate() override;
  std::string Describe() const override;

 private:
  RemoteRouterLink(base::scoped_refptr<NodeLink> node_link, SublinkId sublink, LinkType type,
                   LinkSide side);
  ~RemoteRouterLink() override;

  void WaitForState(const FragmentDescriptor& descriptor);
  void OnStateArrived(const FragmentDescriptor& descriptor, UntrustedPeerCharge charge);
  void PublishState(FragmentRef state);

  bool SendWithSubparcels(Parcel& parcel);
  // Sends one part of a parcel. `params` identifies the parcel and the part. `has_relayed_part`
  // tells whether driver objects of an earlier part were sent through the broker. The function sets
  // it to true if it sends driver objects of this part through the broker. Returns false if the
  // part can't be sent.
  bool SendPart(Parcel& part, msg::DeliverParcel params, bool& has_relayed_part);

  const base::scoped_refptr<NodeLink> node_link_;
  const SublinkId sublink_;
  const LinkType type_;
  const LinkSide side_;

  std::atomic<SequenceNumber> highest_received_ = 0;
  std::atomic<bool> is_deactivated_ = false;
  std::atomic<bool> is_marked_stable_ = false;
  // Points into `state_fragment_`. Set only once, while `lock_` is held.
  std::atomic<RouterLinkState*> state_ = nullptr;

  base::Lock lock_;
  FragmentRef state_fragment_;
  std::vector<base::OnceClosure> state_waiters_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_REMOTE_ROUTER_LINK_H_
