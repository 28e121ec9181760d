#ifndef IPC_CORE_ROUTE_ROUTER_LINK_H_
#define IPC_CORE_ROUTE_ROUTER_LINK_H_

#include <stddef.h>

#include <memory>
#include <string>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/ids.h"
#include "ipc_core/link_type.h"
#include "ipc_core/memory/fragment_ref.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

class Parcel;
class RemoteRouterLink;
class Router;
class RouterLinkState;

// Connects a router to one of its neighbours, on this node or on another node. Each of the two
// routers has a `RouterLink` object for its own side. May be used on any thread.
class RouterLink : public base::RefCountedThreadSafe<RouterLink> {
 public:
  // ---- These functions call no router and no node link. A router's lock may be held. ----

  virtual LinkType GetLinkType() const = 0;

  // Returns the state that the two routers of a central link share. Returns null for a peripheral
  // link, and also for a central link until the shared memory that contains the state has arrived.
  // While there is no state, the link can't be locked. But `MarkOwnSideStable` can already be
  // called, and takes effect when the state arrives.
  virtual RouterLinkState* GetSharedState() const = 0;

  // Returns the neighbour if it is on this node and hasn't deactivated its side. Otherwise returns
  // null.
  virtual base::scoped_refptr<Router> GetLocalPeerRouter() = 0;
  // Returns this link as a `RemoteRouterLink`, or null if the neighbour is on this node.
  virtual RemoteRouterLink* GetRemoteLink() = 0;

  // These functions call the function of `RouterLinkState` with a similar name, for this side.
  virtual void MarkOwnSideStable() = 0;
  [[nodiscard]] virtual bool TryLockStateForBypass(const NodeName& requester) = 0;
  [[nodiscard]] virtual bool TryLockStateForClosure() = 0;
  virtual void UnlockState() = 0;
  virtual bool AcceptsBypassRequestFrom(const NodeName& requester) = 0;

  // Returns true if this side's router no longer needs the link. Until the link is deactivated,
  // another thread may still tell the router that the link has ended. The router must ignore this.
  bool is_finished() const { return is_finished_; }
  void set_finished() { is_finished_ = true; }

  // ---- These functions may call any router, even the caller. The caller must hold no lock. ----

  // Runs `callback` when the shared state has arrived, or at once if it is already there.
  virtual void WhenSharedStateReady(base::OnceClosure callback) = 0;

  // Calls `Parcel::AllocateData` with the memory from which this link sends fastest.
  virtual void AllocateParcelStorage(size_t num_bytes, bool allow_partial, Parcel& parcel) = 0;

  virtual void SendParcel(std::unique_ptr<Parcel> parcel) = 0;
  // Tells the neighbour that the route was closed on this side, after `sequence_length` parcels in
  // all.
  virtual void SendRouteClosed(SequenceNumber sequence_length) = 0;
  virtual void SendRouteDisconnected() = 0;

  // If the neighbour waits for the lock on this link and can get it now, calls the neighbour's
  // `Flush` function and returns true.
  virtual bool WakeOtherSideIfWaiting() = 0;

  // These functions send the messages that shorten a route. `Router::ReceiveBypassRequest` and the
  // functions after it receive these messages, and explain them. A link within a node needs none of
  // these messages.
  virtual void RequestPeerBypass(const NodeName& target_node, SublinkId target_sublink) = 0;
  virtual void SendStopProxying(SequenceNumber inbound_length, SequenceNumber outbound_length) = 0;
  virtual void SendProxyStopping(SequenceNumber inbound_length) = 0;
  // Offers the neighbour a new link. The neighbour takes over the reference in `new_link_state`.
  virtual void SendBypassWithLink(SublinkId new_sublink, FragmentRef new_link_state,
                                  SequenceNumber inbound_length) = 0;
  virtual void SendStopProxyingToLocalPeer(SequenceNumber outbound_length) = 0;

  // Ends this side of the link: nothing more reaches this side's router over the link, and the link
  // no longer keeps that router alive.
  virtual void Deactivate() = 0;

  // Returns a description for logs, in one line.
  virtual std::string Describe() const = 0;

 protected:
  RouterLink() = default;
  virtual ~RouterLink() = default;

 private:
  friend class base::RefCountedThreadSafe<RouterLink>;

  // Guarded by the lock of this side's router.
  bool is_finished_ = false;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_LINK_H_
