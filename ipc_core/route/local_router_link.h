#ifndef IPC_CORE_ROUTE_LOCAL_ROUTER_LINK_H_
#define IPC_CORE_ROUTE_LOCAL_ROUTER_LINK_H_

#include <utility>

#include "base/memory/ref_counted.h"
#include "ipc_core/link_side.h"
#include "ipc_core/link_type.h"
#include "ipc_core/route/router_link.h"

namespace ipc_core {

// One side of a link between two routers on the same node. To send something, this class calls the
// other router directly, on the sender's thread.
//
// The link keeps each of the two routers alive until that router's side is deactivated, or both
// sides are destroyed. What is sent to a deactivated side is dropped.
class LocalRouterLink final : public RouterLink {
 public:
  using Pair = std::pair<base::scoped_refptr<RouterLink>, base::scoped_refptr<RouterLink>>;

  enum class InitialState { kUnstable, kStable };

  // Returns the two sides of a new link. The caller must give the first one, side A, to `a`, and
  // the second one, side B, to `b`. `type` is `kCentral` or `kBridge`.
  static Pair CreatePair(LinkType type, Router& a, Router& b, InitialState initial_state);

  // RouterLink:
  LinkType GetLinkType() const override;
  RouterLinkState* GetSharedState() const override;
  base::scoped_refptr<Router> GetLocalPeerRouter() override;
  RemoteRouterLink* GetRemoteLink() override { return nullptr; }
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
  void RequestPeerBypass(const NodeName&, SublinkId) override {}
  void SendStopProxying(SequenceNumber, SequenceNumber) override {}
  void SendProxyStopping(SequenceNumber) override {}
  void SendBypassWithLink(SublinkId, FragmentRef, SequenceNumber) override {}
  void SendStopProxyingToLocalPeer(SequenceNumber) override {}
  void Deactivate() override;
  std::string Describe() const override;

 private:
  class Shared;

  LocalRouterLink(LinkSide side, base::scoped_refptr<Shared> shared);
  ~LocalRouterLink() override;

  const LinkSide side_;
  const base::scoped_refptr<Shared> shared_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_LOCAL_ROUTER_LINK_H_
