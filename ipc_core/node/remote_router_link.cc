#include "ipc_core/node/remote_router_link.h"

#include <inttypes.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "base/functional/bind.h"
#include "base/strings/stringprintf.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/objects/box.h"
#include "ipc_core/objects/parcel.h"
#include "ipc_core/route/router.h"
#include "ipc_core/route/router_link_state.h"

namespace ipc_core {
namespace {

// Turns the contents of a box into a parcel. Returns null if they can't leave this node.
std::unique_ptr<Parcel> TakeAsSubparcel(Box& box, NodeLinkMemory& memory) {
  if (ApplicationObject* object = box.application_object()) return object->Serialize(&memory);
  if (ParcelObject* subparcel = box.subparcel()) return subparcel->TakeParcel();
  return nullptr;
}

// The attached objects of a parcel, sorted by the way in which they are sent.
struct Attachments {
  std::vector<HandleType> types;
  std::vector<Router*> portals;
  std::vector<DriverObject> driver_objects;
};

std::optional<Attachments> SortAttachments(Parcel& parcel, bool may_have_subparcels) {
  Attachments attachments;
  for (const auto& object : parcel.objects()) {
    Box* const box = ObjectAs<Box>(object.get());
    if (Router* portal = ObjectAs<Router>(object.get())) {
      attachments.types.push_back(HandleType::kPortal);
      attachments.portals.push_back(portal);
    } else if (box && box->driver_object()) {
      attachments.types.push_back(HandleType::kBoxedDriverObject);
      attachments.driver_objects.push_back(std::move(*box->driver_object()));
    } else if (box && may_have_subparcels) {
      attachments.types.push_back(HandleType::kBoxedSubparcel);
    } else {
      return std::nullopt;
    }
  }
  return attachments;
}

// Returns false if the parcel is certainly too large for a message. `NodeMessage` ends the process
// if its arrays become too large, so this must be checked first. If this function returns true, the
// transport may still refuse the message.
bool MayFitIntoMessage(Parcel& parcel) {
  return parcel.data().size() + parcel.objects().size() * sizeof(RouterDescriptor) <=
         DriverTransport::kMaxMessageBytes;
}

}  // namespace

base::scoped_refptr<RemoteRouterLink> RemoteRouterLink::Create(
    base::scoped_refptr<NodeLink> node_link, SublinkId sublink, FragmentRef state, LinkType type,
    LinkSide side) {
  base::scoped_refptr<RemoteRouterLink> link =
      new RemoteRouterLink(std::move(node_link), sublink, type, side);
  if (type != LinkType::kCentral) return link;
  if (state.is_pending()) {
    link->WaitForState(std::move(state).Release());
  } else {
    link->PublishState(std::move(state));
  }
  return link;
}

RemoteRouterLink::RemoteRouterLink(base::scoped_refptr<NodeLink> node_link, SublinkId sublink,
                                   LinkType type, LinkSide side)
    : node_link_(std::move(node_link)), sublink_(sublink), type_(type), side_(side) {
  node_link_->AddUser();
}

RemoteRouterLink::~RemoteRouterLink() { node_link_->RemoveUser(); }

// ---- The shared state ----

void RemoteRouterLink::WaitForState(const FragmentDescriptor& descriptor) {
  // Until the buffer arrives, the callback keeps this object alive, even if the route has ended. An
  // untrusted peer could send many links without their buffers. So this object counts toward the
  // untrusted peer's limits.
  std::optional<UntrustedPeerCharge> charge = node_link_->Hold(sizeof(*this), 0);
  if (!charge) return;
  node_link_->memory().WaitForBufferAsync(
      descriptor.buffer_id,
      base::BindOnce(&RemoteRouterLink::OnStateArrived, this, descriptor, std::move(*charge)));
}

void RemoteRouterLink::OnStateArrived(const FragmentDescriptor& descriptor,
                                      UntrustedPeerCharge charge) {
  FragmentRef state = node_link_->memory().AdoptRouterLinkState(descriptor);
  if (state.is_null()) return node_link_->Deactivate();
  PublishState(std::move(state));
  if (const auto router = node_link_->GetRouter(sublink_)) {
    router->Flush(FlushMode::kForceBypassAttempt);
  }
}

void RemoteRouterLink::PublishState(FragmentRef state) {
  std::vector<base::OnceClosure> waiters;
  {
    base::AutoLock lock(lock_);
    state_fragment_ = std::move(state);
    state_ = state_fragment_.As<RouterLinkState>();
    waiters.swap(state_waiters_);
  }
  for (base::OnceClosure& waiter : waiters) std::move(waiter).Run();
  if (is_marked_stable_) MarkOwnSideStable();
}

void RemoteRouterLink::WhenSharedStateReady(base::OnceClosure callback) {
  {
    base::AutoLock lock(lock_);
    if (!GetSharedState()) {
      state_waiters_.push_back(std::move(callback));
      return;
    }
  }
  std::move(callback).Run();
}

void RemoteRouterLink::MarkOwnSideStable() {
  is_marked_stable_ = true;
  if (RouterLinkState* state = GetSharedState()) state->MarkSideStable(side_);
}

bool RemoteRouterLink::TryLockStateForBypass(const NodeName& requester) {
  RouterLinkState* state = GetSharedState();
  return state && state->TryLockForBypass(side_, requester);
}

bool RemoteRouterLink::TryLockStateForClosure() {
  RouterLinkState* state = GetSharedState();
  return state && state->TryLock(side_);
}

void RemoteRouterLink::UnlockState() {
  if (RouterLinkState* state = GetSharedState()) state->Unlock(side_);
}

bool RemoteRouterLink::AcceptsBypassRequestFrom(const NodeName& requester) {
  const RouterLinkState* state = GetSharedState();
  return state && state->AcceptsBypassRequestFrom(side_, requester);
}

bool RemoteRouterLink::WakeOtherSideIfWaiting() {
  RouterLinkState* state = GetSharedState();
  if (!state || !state->ClearWaitingIfStable(Opposite(side_))) return false;
  node_link_->Send(msg::FlushRouter{sublink_});
  return true;
}

// ---- Parcels ----

void RemoteRouterLink::NoteReceived(SequenceNumber number) {
  SequenceNumber highest = highest_received_.load();
  while (number > highest && !highest_received_.compare_exchange_weak(highest, number)) {
  }
}

void RemoteRouterLink::AllocateParcelStorage(size_t num_bytes, bool allow_partial, Parcel& parcel) {
  parcel.AllocateData(num_bytes, allow_partial, &node_link_->memory());
}

void RemoteRouterLink::SendParcel(std::unique_ptr<Parcel> parcel) {
  if (SendWithSubparcels(*parcel)) return;

  // The receiver would wait forever for the missing parcel, so the route must be disconnected.
  // `ReceiveRouteDisconnected` tells only the neighbours to which the router still has a link. If
  // the router is a proxy and this was its last parcel, it has already dropped this link. So the
  // other node is told here.
  const auto router = node_link_->GetRouter(sublink_);
  SendRouteDisconnected();
  if (router) router->ReceiveRouteDisconnected(type_);
}

bool RemoteRouterLink::SendWithSubparcels(Parcel& parcel) {
  std::vector<std::unique_ptr<Parcel>> subparcels;
  for (const auto& object : parcel.objects()) {
    Box* const box = ObjectAs<Box>(object.get());
    if (!box || box->driver_object()) continue;
    subparcels.push_back(TakeAsSubparcel(*box, node_link_->memory()));
    if (!subparcels.back() || subparcels.size() >= kMaxSubparcels) return false;
  }

  msg::DeliverParcel params{.sublink = sublink_,
                            .sequence_number = parcel.sequence_number(),
                            .num_subparcels = static_cast<uint32_t>(subparcels.size() + 1)};
  bool has_relayed_part = false;
  for (const std::unique_ptr<Parcel>& subparcel : subparcels) {
    ++params.subparcel_index;
    if (!SendPart(*subparcel, params, has_relayed_part)) return false;
  }
  params.subparcel_index = 0;
  return SendPart(parcel, params, has_relayed_part);
}

bool RemoteRouterLink::SendPart(Parcel& part, msg::DeliverParcel params, bool& has_relayed_part) {
  if (!MayFitIntoMessage(part)) return false;
  std::optional<Attachments> attachments = SortAttachments(part, params.subparcel_index == 0);
  if (!attachments) return false;
  auto& [types, portals, driver_objects] = *attachments;

  NodeMessage message(params);
  const auto can_cross = [&](const DriverObject& object) {
    return object.CanTransmitOn(node_link_->transport());
  };
  if (std::ranges::all_of(driver_objects, can_cross)) {
    params.driver_objects = message.AddDriverObjects(std::move(driver_objects));
  } else {
    // `DeliverParcelDriverObjects` tells to which parcel the driver objects belong, but not to
    // which part of the parcel. If two of these messages were sent for one parcel, the receiver
    // could confuse them, and would then end the whole node link.
    if (std::exchange(has_relayed_part, true)) return false;
    // Only the driver objects go through the broker. The rest of the part is sent directly.
    std::ranges::replace(types, HandleType::kBoxedDriverObject,
                         HandleType::kRelayedBoxedDriverObject);
    NodeMessage relayed(msg::DeliverParcelDriverObjects{});
    relayed.SetParams(msg::DeliverParcelDriverObjects{
        sublink_, params.sequence_number, relayed.AddDriverObjects(std::move(driver_objects))});
    if (!node_link_->Transmit(relayed)) return false;
  }

  const bool is_in_link_memory = part.data_memory() == &node_link_->memory();
  if (is_in_link_memory) {
    params.parcel_fragment = part.data_fragment().descriptor();
  } else {
    params.parcel_data = message.AppendArray<uint8_t>(part.data());
  }

  std::vector<RouterDescriptor> descriptors;
  for (Router* portal : portals) descriptors.push_back(portal->DescribeForTransfer(*node_link_));
  params.handle_types = message.AppendArray<HandleType>(types);
  params.new_routers = message.AppendArray<RouterDescriptor>(descriptors);
  message.SetParams(params);

  if (!node_link_->Transmit(message)) {
    for (Router* portal : portals) portal->CancelTransfer();
    part.SetObjects({});
    return false;
  }
  if (is_in_link_memory) part.ReleaseDataFragment();
  for (Router* portal : portals) portal->StartProxying();
  part.SetObjects({});
  return true;
}

// ---- The other messages of a route ----

void RemoteRouterLink::SendRouteClosed(SequenceNumber sequence_length) {
  node_link_->Send(msg::RouteClosed{sublink_, sequence_length});
}

void RemoteRouterLink::SendRouteDisconnected() {
  node_link_->Send(msg::RouteDisconnected{sublink_});
}

void RemoteRouterLink::RequestPeerBypass(const NodeName& target_node, SublinkId target_sublink) {
  node_link_->Send(msg::BypassPeer{.sublink = sublink_,
                                   .bypass_target_node = target_node,
                                   .bypass_target_sublink = target_sublink});
}

void RemoteRouterLink::SendStopProxying(SequenceNumber inbound_length,
                                        SequenceNumber outbound_length) {
  node_link_->Send(msg::StopProxying{sublink_, inbound_length, outbound_length});
}

void RemoteRouterLink::SendProxyStopping(SequenceNumber inbound_length) {
  node_link_->Send(msg::ProxyStopping{sublink_, inbound_length});
}

void RemoteRouterLink::SendBypassWithLink(SublinkId new_sublink, FragmentRef new_link_state,
                                          SequenceNumber inbound_length) {
  node_link_->Send(msg::BypassWithLink{sublink_, new_sublink, std::move(new_link_state).Release(),
                                       inbound_length});
}

void RemoteRouterLink::SendStopProxyingToLocalPeer(SequenceNumber outbound_length) {
  node_link_->Send(msg::StopProxyingToLocalPeer{sublink_, outbound_length});
}

base::scoped_refptr<Router> RemoteRouterLink::GetLocalPeerRouter() { return nullptr; }

void RemoteRouterLink::Deactivate() {
  // Only the first call removes the sublink. After that, the other node may already use the id for
  // another route.
  if (!is_deactivated_.exchange(true)) node_link_->RemoveRemoteRouterLink(sublink_);
}

std::string RemoteRouterLink::Describe() const {
  const auto id = static_cast<uint64_t>(sublink_);
  return base::StringPrintf("%s link from %s to %s via sublink %" PRIu64 ".%s", ToString(type_),
                            node_link_->local_node_name().ToString().c_str(),
                            node_link_->remote_node_name().ToString().c_str(), id & ~kSideBIdBit,
                            ToString(id & kSideBIdBit ? LinkSide::kB : LinkSide::kA));
}

}  // namespace ipc_core
