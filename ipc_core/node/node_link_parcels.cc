// How a `NodeLink` turns received messages into parcels, and passes the parcels to the routers.

#include <algorithm>
#include <optional>
#include <utility>

#include "base/functional/bind.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/objects/box.h"
#include "ipc_core/objects/parcel.h"
#include "ipc_core/route/router.h"
#include "ipc_core/untrusted_peer_limits.h"

namespace ipc_core {
namespace {

// The number of bytes that each portal in a parcel counts toward an untrusted peer's limit. A
// portal whose peer is closed has no route, so the limit for routes doesn't apply to it. Only this
// number limits how many such portals there can be.
constexpr size_t kHeldBytesPerPortal = sizeof(Router) + 2 * sizeof(RemoteRouterLink);

struct AttachmentCounts {
  size_t portals = 0;
  size_t driver_objects = 0;
  size_t relayed_driver_objects = 0;
  size_t subparcels = 0;
};

// Counts the attached objects of each type. Returns std::nullopt if they contradict the rest of the
// message.
std::optional<AttachmentCounts> CountAttachments(const NodeMessage& message,
                                                 const msg::DeliverParcel& params) {
  AttachmentCounts counts;
  const auto types = message.GetArray<HandleType>(params.handle_types);
  for (size_t i = 0; i < types.size(); ++i) {
    switch (types[i]) {
      case HandleType::kPortal:
        ++counts.portals;
        break;
      case HandleType::kBoxedDriverObject:
        ++counts.driver_objects;
        break;
      case HandleType::kRelayedBoxedDriverObject:
        ++counts.relayed_driver_objects;
        break;
      case HandleType::kBoxedSubparcel:
        ++counts.subparcels;
        break;
      default:
        return std::nullopt;
    }
  }
  if (params.num_subparcels > kMaxSubparcels || params.subparcel_index >= params.num_subparcels ||
      counts.subparcels != (params.subparcel_index == 0 ? params.num_subparcels - 1 : 0) ||
      counts.portals != message.GetArray<RouterDescriptor>(params.new_routers).size() ||
      counts.driver_objects != message.num_driver_objects()) {
    return std::nullopt;
  }
  return counts;
}

size_t HeldBytes(const NodeMessage& message, const msg::DeliverParcel& params,
                 const AttachmentCounts& counts) {
  const FragmentDescriptor& fragment = params.parcel_fragment;
  return message.bytes().size() + (fragment.is_null() ? 0 : fragment.size) +
         counts.portals * kHeldBytesPerPortal +
         (counts.driver_objects + counts.subparcels) * kUntrustedPeerLimits.min_held_bytes;
}

}  // namespace

// A parcel that is being received. Its data or its driver objects may still be missing.
struct NodeLink::Arrival {
  SublinkId sublink;
  std::unique_ptr<Parcel> parcel;
  bool is_split;
  // The router to which `sublink` belonged when the message arrived. Set only for a parcel from an
  // untrusted peer. If `sublink` belongs to another router once the parcel is complete, the parcel
  // is dropped. Otherwise, the untrusted peer could attach a portal to the parcel and give
  // `sublink` to this portal. The parcel would then wait in the queue of its own portal, and
  // nothing would ever free them.
  base::scoped_refptr<Router> addressee;
};

bool NodeLink::OnDeliverParcel(NodeMessage& message) {
  const auto params = message.params<msg::DeliverParcel>();
  const std::optional<AttachmentCounts> counts = CountAttachments(message, params);
  if (!counts) return false;
  const bool is_split = counts->relayed_driver_objects > 0;
  if (is_split && is_untrusted_peer()) return false;
  std::optional<UntrustedPeerCharge> charge =
      Hold(HeldBytes(message, params, *counts),
           std::max(message.num_transport_handles(), counts->driver_objects));
  if (!charge) return false;

  Arrival arrival{params.sublink, std::make_unique<Parcel>(params.sequence_number), is_split,
                  is_untrusted_peer() ? GetRouter(params.sublink) : nullptr};
  Parcel& parcel = *arrival.parcel;
  parcel.set_num_subparcels(params.num_subparcels);
  parcel.set_subparcel_index(params.subparcel_index);
  parcel.set_remote_source(this);
  parcel.SetEnvelope(message.TakeEnvelope());
  parcel.SetCharge(std::move(*charge));
  if (!RebuildAttachments(message, parcel)) return false;

  if (params.parcel_fragment.is_null()) {
    const std::span<const uint8_t> data = message.GetArrayBytes(params.parcel_data);
    parcel.SetInlinedData(message.TakeReceivedData(), data);
    return AcceptParcelWithData(std::move(arrival));
  }
  const Fragment fragment = memory_->GetFragment(params.parcel_fragment);
  if (fragment.is_pending()) {
    WaitForParcelFragment(std::move(arrival), params.parcel_fragment);
    return true;
  }
  return parcel.SetDataFromFragment(memory_, fragment) && AcceptParcelWithData(std::move(arrival));
}

bool NodeLink::RebuildAttachments(NodeMessage& message, Parcel& parcel) {
  const auto params = message.params<msg::DeliverParcel>();
  const auto types = message.GetArray<HandleType>(params.handle_types);
  const auto descriptors = message.GetArray<RouterDescriptor>(params.new_routers);
  std::vector<DriverObject> driver_objects = message.TakeDriverObjects();
  size_t next_descriptor = 0;
  size_t next_driver_object = 0;

  parcel.SetObjects(Parcel::Objects(types.size()));
  for (size_t i = 0; i < types.size(); ++i) {
    base::scoped_refptr<APIObject>& object = parcel.objects()[i];
    switch (types[i]) {
      case HandleType::kPortal:
        object =
            Router::CreateFromDescriptor(descriptors[next_descriptor++], *this, params.sublink);
        if (!object) return false;
        break;
      case HandleType::kBoxedDriverObject:
        object = base::MakeRefCounted<Box>(std::move(driver_objects[next_driver_object++]));
        break;
      case HandleType::kRelayedBoxedDriverObject:
        break;
      case HandleType::kBoxedSubparcel:
        object = base::MakeRefCounted<Box>(base::MakeRefCounted<ParcelObject>());
        break;
    }
  }
  return true;
}

void NodeLink::WaitForParcelFragment(Arrival arrival, const FragmentDescriptor& descriptor) {
  memory_->WaitForBufferAsync(
      descriptor.buffer_id,
      base::BindOnce(&NodeLink::OnParcelFragmentArrived, this, std::move(arrival), descriptor));
}

void NodeLink::OnParcelFragmentArrived(Arrival arrival, const FragmentDescriptor& descriptor) {
  // The message was already accepted. Ending the link now has the same effect as rejecting the
  // message.
  if (!arrival.parcel->SetDataFromFragment(memory_, memory_->GetFragment(descriptor)) ||
      !AcceptParcelWithData(std::move(arrival))) {
    Deactivate();
  }
}

bool NodeLink::AcceptParcelWithData(Arrival arrival) {
  if (is_untrusted_peer() && GetRouter(arrival.sublink) != arrival.addressee) return true;
  if (arrival.is_split) {
    return AcceptParcelHalf(arrival.sublink, ParcelAssembler::Half::kMain,
                            std::move(arrival.parcel));
  }
  return AcceptCompleteParcel(arrival.sublink, std::move(arrival.parcel));
}

bool NodeLink::OnDeliverParcelDriverObjects(NodeMessage& message) {
  const auto params = message.params<msg::DeliverParcelDriverObjects>();
  Parcel::Objects boxes;
  for (DriverObject& object : message.TakeDriverObjects()) {
    boxes.push_back(base::MakeRefCounted<Box>(std::move(object)));
  }
  auto parcel = std::make_unique<Parcel>(params.sequence_number);
  parcel->SetObjects(std::move(boxes));
  return AcceptParcelHalf(params.sublink, ParcelAssembler::Half::kDriverObjects, std::move(parcel));
}

bool NodeLink::AcceptParcelHalf(SublinkId sublink, ParcelAssembler::Half half,
                                std::unique_ptr<Parcel> parcel) {
  auto [is_valid, whole] = assembler_.AddHalf(sublink, half, std::move(parcel));
  return whole ? AcceptCompleteParcel(sublink, std::move(whole)) : is_valid;
}

bool NodeLink::AcceptCompleteParcel(SublinkId id, std::unique_ptr<Parcel> parcel) {
  Sublink sublink;
  {
    base::AutoLock lock(lock_);
    const auto found = holdings_.sublinks.find(id);
    if (found == holdings_.sublinks.end()) {
      if (state_ != State::kDeactivated && !is_untrusted_peer() &&
          !retired_sublinks_.Contains(id)) {
        holdings_.parked_parcels[id].push_back(std::move(parcel));
      }
      return true;
    }
    sublink = found->second;
  }

  if (parcel->num_subparcels() > 1) {
    auto [is_valid, whole] = assembler_.AddSubparcel(id, std::move(parcel));
    if (!whole) return is_valid;
    parcel = std::move(whole);
  }
  sublink.router_link->NoteReceived(parcel->sequence_number());
  return IsOutward(sublink.router_link->GetLinkType())
             ? sublink.router->ReceiveInboundParcel(std::move(parcel))
             : sublink.router->ReceiveOutboundParcel(std::move(parcel));
}

void NodeLink::DeliverParkedParcels(SublinkId sublink) {
  decltype(holdings_.parked_parcels)::node_type parked;
  {
    base::AutoLock lock(lock_);
    parked = holdings_.parked_parcels.extract(sublink);
  }
  if (!parked) return;
  for (std::unique_ptr<Parcel>& parcel : parked.mapped()) {
    if (!AcceptCompleteParcel(sublink, std::move(parcel))) return Deactivate();
  }
}

}  // namespace ipc_core
