/*
 * Builds, at compile time, the table of rules by which an incoming message can be checked before
 * its fields are used. Small helpers turn field offsets into `ParamDescriptor` values, and
 * `Describe` combines these with the struct's id and size and the conditions for the link. The
 * resulting list is then indexed by id, so that `DescribeMessage` is a single array access.
 * Nothing here changes at run time, so lookups need no lock and the returned pointers stay valid.
 */
#include "ipc_core/wire/messages.h"

#include <stddef.h>

#include <array>

#include "ipc_core/route/router_descriptor.h"

namespace ipc_core {
namespace {

using namespace msg;
using Kind = ParamDescriptor::Kind;

// The bound of 1 permits only the values 0 and 1 in the field's byte.
constexpr ParamDescriptor Flag(uint8_t offset) { return {Kind::kBounded, offset, 1}; }
constexpr ParamDescriptor Object(uint8_t offset) { return {Kind::kObject, offset}; }
constexpr ParamDescriptor Objects(uint8_t offset) { return {Kind::kObjectRange, offset}; }
template <typename Element>
constexpr ParamDescriptor Array(uint8_t offset) {
  // The braces reject a narrowing conversion, so an element type of more than 255 bytes doesn't
  // compile. For `HandleType`, the bound is 4.
  return {Kind::kArray, offset, sizeof(Element)};
}

template <typename Params, typename... Fields>
constexpr MessageDescription Describe(uint8_t link_requirements = 0, Fields... fields) {
  // The struct's size must fit into one byte, or this doesn't compile. That also guarantees that
  // the field offsets fit into `uint8_t`. Entries of `fields` that aren't given keep
  // `Kind::kNone`, and more than five don't compile.
  return {Params::kId, sizeof(Params), sizeof(Params), link_requirements, {fields...}};
}

// Describes a message that has a field for capabilities at `offset`. This field and all later ones
// exist only since version 1.
template <typename Params, typename... Fields>
constexpr MessageDescription DescribeWithCapabilities(uint8_t offset, uint8_t link_requirements = 0,
                                                      Fields... fields) {
  // Only the array at `offset` is added here. A message with a second capabilities array, such as
  // `ReferredNodeWelcome`, must pass that one in `fields`.
  MessageDescription description =
      Describe<Params>(link_requirements, fields..., Array<Capabilities>(offset));
  // Everything before `offset` is the version 0 part. For `NonBrokerHandshake`, two 32-bit fields
  // precede `capabilities`, so `version0_size` is 8 while `size` is 16.
  description.version0_size = offset;
  return description;
}

// Requirements are combined as bits, and all of them must be met. This one is 1 + 16 = 17.
constexpr uint8_t kFromKnownBroker = kFromBroker | kNotFromUntrustedPeer;
constexpr uint8_t kFromKnownNodeToBroker = kToBroker | kNotFromUntrustedPeer;

// The order of the entries doesn't matter, but each id must be unique, because a later entry would
// replace an earlier one in `kMessagesById`. Fields without a descriptor, such as
// `subparcel_index`, get no check from this table.
constexpr MessageDescription kMessages[] = {
    DescribeWithCapabilities<BrokerHandshake>(offsetof(BrokerHandshake, capabilities), 0,
                                              Object(offsetof(BrokerHandshake, primary_buffer))),
    DescribeWithCapabilities<NonBrokerHandshake>(offsetof(NonBrokerHandshake, capabilities)),
    Describe<ReferNewNode>(kFromKnownNodeToBroker | kFromNonBroker,
                           Object(offsetof(ReferNewNode, transport))),
    DescribeWithCapabilities<ReferredNodeHandshake>(offsetof(ReferredNodeHandshake, capabilities)),
    DescribeWithCapabilities<ReferredNodeWelcome>(
        offsetof(ReferredNodeWelcome, broker_capabilities), 0,
        Object(offsetof(ReferredNodeWelcome, broker_link_buffer)),
        Object(offsetof(ReferredNodeWelcome, referrer_transport)),
        Object(offsetof(ReferredNodeWelcome, referrer_link_buffer)),
        Array<Capabilities>(offsetof(ReferredNodeWelcome, referrer_capabilities))),
    DescribeWithCapabilities<ReferralAccepted>(
        offsetof(ReferralAccepted, capabilities), kFromKnownBroker,
        Object(offsetof(ReferralAccepted, transport)), Object(offsetof(ReferralAccepted, buffer))),
    Describe<ReferralRejected>(kFromKnownBroker),
    DescribeWithCapabilities<BrokerPeerHandshake>(offsetof(BrokerPeerHandshake, capabilities), 0,
                                                  Object(offsetof(BrokerPeerHandshake, buffer))),

    Describe<IntroductionRequest>(kFromKnownNodeToBroker),
    DescribeWithCapabilities<Introduction>(
        offsetof(Introduction, remote_capabilities), kFromKnownBroker,
        Flag(offsetof(Introduction, link_side)), Flag(offsetof(Introduction, remote_node_type)),
        Object(offsetof(Introduction, transport)), Object(offsetof(Introduction, buffer))),
    Describe<IntroductionRejected>(kFromKnownBroker),
    Describe<IndirectIntroductionRequest>(kFromKnownBroker | kToBroker | kToSideA),

    Describe<ShareBlockBuffer>(0, Object(offsetof(ShareBlockBuffer, buffer))),
    Describe<DeliverParcel>(0, Array<uint8_t>(offsetof(DeliverParcel, parcel_data)),
                            Array<HandleType>(offsetof(DeliverParcel, handle_types)),
                            Array<RouterDescriptor>(offsetof(DeliverParcel, new_routers)),
                            Objects(offsetof(DeliverParcel, driver_objects))),
    Describe<DeliverParcelDriverObjects>(
        kNotFromUntrustedPeer, Objects(offsetof(DeliverParcelDriverObjects, driver_objects))),
    Describe<RouteClosed>(),
    Describe<RouteDisconnected>(),

    Describe<BypassPeer>(),
    Describe<OfferBypassLink>(kNotFromUntrustedPeer),
    Describe<StopProxying>(),
    Describe<ProxyStopping>(),
    Describe<BypassWithLink>(),
    Describe<StopProxyingToLocalPeer>(),
    Describe<FlushRouter>(),

    Describe<RequestMemory>(kNotFromUntrustedPeer),
    Describe<GrantMemory>(kNotFromUntrustedPeer, Object(offsetof(GrantMemory, buffer))),
    Describe<RelayRequest>(kFromKnownNodeToBroker, Array<uint8_t>(offsetof(RelayRequest, data)),
                           Objects(offsetof(RelayRequest, driver_objects))),
    Describe<RelayedMessage>(kFromKnownBroker, Array<uint8_t>(offsetof(RelayedMessage, data)),
                             Objects(offsetof(RelayedMessage, driver_objects))),
};

constexpr auto kMessagesById = [] {
  std::array<const MessageDescription*, 256> by_id{};
  // The loop variable must be a reference, because the stored pointers have to refer to the
  // elements of `kMessages` and not to a copy.
  for (const MessageDescription& description : kMessages) by_id[description.id] = &description;
  return by_id;
}();

}  // namespace

// The array has 256 elements, so every `uint8_t` is a valid index. Unused ids, such as 8, give
// null.
const MessageDescription* DescribeMessage(uint8_t id) { return kMessagesById[id]; }

}  // namespace ipc_core
