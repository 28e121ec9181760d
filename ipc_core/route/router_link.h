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

// How a router reaches a neighbour, on its own node or another. Any thread may use it.
class RouterLink : public base::RefCountedThreadSafe<RouterLink> {
 public:
  // ---- These reach no router and no node link, so a router calls them with its lock held. ----

  virtual LinkType GetLinkType() const = 0;

  // Null for a peripheral link, and while the memory in which it lies hasn't arrived. The
  // operations on the state then answer false; only being stable is remembered.
  virtual RouterLinkState* GetSharedState() const = 0;

  // The neighbour, if it is on this node and hasn't deactivated its side.
  virtual base::scoped_refptr<Router> GetLocalPeerRouter() = 0;
  // Null for a local link.
  virtual RemoteRouterLink* GetRemoteLink() = 0;

  // The operations of `RouterLinkState`, for this side.
  virtual void MarkOwnSideStable() = 0;
  [[nodiscard]] virtual bool TryLockStateForBypass(const NodeName& requester) = 0;
  [[nodiscard]] virtual bool TryLockStateForClosure() = 0;
  virtual void UnlockState() = 0;
  virtual bool AcceptsBypassRequestFrom(const NodeName& requester) = 0;

  // Whether this side's router has finished with the link. Until it is deactivated the router may
  // still hear of its end, which is then no longer that of the route.
  bool is_finished() const { return is_finished_; }
  void set_finished() { is_finished_ = true; }

  // ---- These may call any router, also the caller: no lock may be held. ----

  // Runs `callback` at once if there is a state, else when it arrives.
  virtual void WhenSharedStateReady(base::OnceClosure callback) = 0;

  // `Parcel::AllocateData`, in the place from where this link sends fastest.
  virtual void AllocateParcelStorage(size_t num_bytes, bool allow_partial, Parcel& parcel) = 0;

  virtual void SendParcel(std::unique_ptr<Parcel> parcel) = 0;
  // The sequence that travels toward the neighbour ends at this length.
  virtual void SendRouteClosed(SequenceNumber sequence_length) = 0;
  virtual void SendRouteDisconnected() = 0;

  // If the neighbour waits to lock the link and now can, has it flushed and answers true.
  virtual bool WakeOtherSideIfWaiting() = 0;

  // The messages of route reduction; see `Router::ReceiveBypassRequest` and those after it. A local
  // link needs none of them.
  virtual void RequestPeerBypass(const NodeName& target_node, SublinkId target_sublink) = 0;
  virtual void SendStopProxying(SequenceNumber inbound_length, SequenceNumber outbound_length) = 0;
  virtual void SendProxyStopping(SequenceNumber inbound_length) = 0;
  // `new_link_state` is the receiver's reference.
  virtual void SendBypassWithLink(SublinkId new_sublink, FragmentRef new_link_state,
                                  SequenceNumber inbound_length) = 0;
  virtual void SendStopProxyingToLocalPeer(SequenceNumber outbound_length) = 0;

  // Nothing more reaches this side's router over the link, which no longer keeps it alive.
  virtual void Deactivate() = 0;

  // One line for logs.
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
