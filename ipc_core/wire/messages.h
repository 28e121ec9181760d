#ifndef IPC_CORE_WIRE_MESSAGES_H_
#define IPC_CORE_WIRE_MESSAGES_H_

#include <stdint.h>

#include <span>

#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"
#include "ipc_core/memory/fragment.h"
#include "ipc_core/sequence_number.h"

// Everything that two nodes say to each other. Each record is a message's parameter block as it
// is on the wire, without the block's own header. Fields marked "since version 1" are missing in
// the messages of older nodes, and then read as they are initialised here.
namespace ipc_core {

// Where an array begins, counted from the start of the message. An empty array is `kNoArray`.
enum class ArrayOffset : uint32_t {};
inline constexpr ArrayOffset kNoArray{0};

// One of the message's driver objects, and a run of them.
enum class ObjectIndex : uint32_t {};
inline constexpr ObjectIndex kNoObject{0xffffffff};
struct ObjectRange {
  uint32_t first = 0;
  uint32_t count = 0;
};

// What an attachment of a parcel is, and so where the message has it.
enum class HandleType : uint32_t {
  // The next of `new_routers`.
  kPortal = 0,
  // The next of `driver_objects`.
  kBoxedDriverObject = 1,
  // The next object of the parcel's `DeliverParcelDriverObjects`.
  kRelayedBoxedDriverObject = 2,
  // The next subparcel.
  kBoxedSubparcel = 3,
};

// Including the main parcel.
inline constexpr uint32_t kMaxSubparcels = 1024;

namespace msg {

// ---- Handshakes and referrals ----

struct BrokerHandshake {
  static constexpr uint8_t kId = 0;
  NodeName broker_name;
  NodeName assigned_name;
  uint32_t protocol_version = 0;
  uint32_t num_initial_portals = 0;
  ObjectIndex primary_buffer = kNoObject;
  uint32_t reserved0 = 0;
  ArrayOffset capabilities = kNoArray;  // Since version 1.
  uint32_t reserved1 = 0;
};

struct NonBrokerHandshake {
  static constexpr uint8_t kId = 1;
  uint32_t protocol_version = 0;
  uint32_t num_initial_portals = 0;
  ArrayOffset capabilities = kNoArray;  // Since version 1.
  uint32_t reserved = 0;
};

// Asks the broker to admit the node at the other end of `transport`.
struct ReferNewNode {
  static constexpr uint8_t kId = 2;
  uint64_t referral_id = 0;
  uint32_t num_initial_portals = 0;
  ObjectIndex transport = kNoObject;
};

struct ReferredNodeHandshake {
  static constexpr uint8_t kId = 3;
  uint32_t protocol_version = 0;
  uint32_t num_initial_portals = 0;
  ArrayOffset capabilities = kNoArray;  // Since version 1.
  uint32_t reserved = 0;
};

// Gives a referred node its name, its link to the broker and its link to the referrer.
struct ReferredNodeWelcome {
  static constexpr uint8_t kId = 4;
  NodeName assigned_name;
  NodeName broker_name;
  NodeName referrer_name;
  uint32_t broker_protocol_version = 0;
  uint32_t referrer_protocol_version = 0;
  uint32_t num_initial_portals = 0;
  ObjectIndex broker_link_buffer = kNoObject;
  ObjectIndex referrer_transport = kNoObject;
  ObjectIndex referrer_link_buffer = kNoObject;
  ArrayOffset broker_capabilities = kNoArray;    // Since version 1.
  ArrayOffset referrer_capabilities = kNoArray;  // Since version 1.
};

// Gives the referrer its link to the referred node.
struct ReferralAccepted {
  static constexpr uint8_t kId = 5;
  uint64_t referral_id = 0;
  uint32_t protocol_version = 0;
  uint32_t num_initial_portals = 0;
  NodeName referred_name;
  ObjectIndex transport = kNoObject;
  ObjectIndex buffer = kNoObject;
  ArrayOffset capabilities = kNoArray;  // Since version 1.
  uint32_t reserved = 0;
};

struct ReferralRejected {
  static constexpr uint8_t kId = 6;
  uint64_t referral_id = 0;
};

// Both brokers offer a buffer. That of the larger name is used.
struct BrokerPeerHandshake {
  static constexpr uint8_t kId = 7;
  NodeName broker_name;
  uint32_t protocol_version = 0;
  uint32_t num_initial_portals = 0;
  ObjectIndex buffer = kNoObject;
  uint32_t reserved0 = 0;
  ArrayOffset capabilities = kNoArray;  // Since version 1.
  uint32_t reserved1 = 0;
};

// ---- Introductions ----

struct IntroductionRequest {
  static constexpr uint8_t kId = 10;
  NodeName target_name;
};

// Gives the receiver a link to `remote_name`, on which it is `link_side`.
struct Introduction {
  static constexpr uint8_t kId = 11;
  NodeName remote_name;
  LinkSide link_side = LinkSide::kA;
  NodeType remote_node_type = NodeType::kBroker;
  uint16_t reserved0 = 0;
  uint32_t remote_protocol_version = 0;
  ObjectIndex transport = kNoObject;
  ObjectIndex buffer = kNoObject;
  ArrayOffset remote_capabilities = kNoArray;  // Since version 1.
  uint32_t reserved1 = 0;
};

struct IntroductionRejected {
  static constexpr uint8_t kId = 12;
  NodeName target_name;
};

// Leaves an introduction to the broker on side A, so that two brokers don't both make it.
struct IndirectIntroductionRequest {
  static constexpr uint8_t kId = 13;
  NodeName source_name;
  NodeName target_name;
};

// ---- Parcels and the ends of routes ----

struct ShareBlockBuffer {
  static constexpr uint8_t kId = 14;
  BufferId buffer_id = kPrimaryBufferId;
  uint32_t block_size = 0;
  ObjectIndex buffer = kNoObject;
};

// A parcel, or one of its subparcels, which have its sequence number.
struct DeliverParcel {
  static constexpr uint8_t kId = 20;
  SublinkId sublink{};
  SequenceNumber sequence_number{};
  uint32_t subparcel_index = 0;
  uint32_t num_subparcels = 1;
  // The payload is in `parcel_data` if this is null.
  FragmentDescriptor parcel_fragment;
  ArrayOffset parcel_data = kNoArray;
  // Of `HandleType`, one for each attachment.
  ArrayOffset handle_types = kNoArray;
  // Of `RouterDescriptor`.
  ArrayOffset new_routers = kNoArray;
  uint32_t reserved = 0;
  ObjectRange driver_objects;
};

// The driver objects of a parcel, when they have to go through the broker.
struct DeliverParcelDriverObjects {
  static constexpr uint8_t kId = 21;
  SublinkId sublink{};
  SequenceNumber sequence_number{};
  ObjectRange driver_objects;
};

struct RouteClosed {
  static constexpr uint8_t kId = 22;
  SublinkId sublink{};
  SequenceNumber sequence_length{};
};

struct RouteDisconnected {
  static constexpr uint8_t kId = 23;
  SublinkId sublink{};
};

// ---- Shortening routes: see `RouterLink` ----

struct BypassPeer {
  static constexpr uint8_t kId = 30;
  SublinkId sublink{};
  uint64_t reserved = 0;
  NodeName bypass_target_node;
  SublinkId bypass_target_sublink{};
};

// Offers `new_sublink` to the router that has `current_peer_sublink` on the receiver's link to
// `current_peer_node`.
struct OfferBypassLink {
  static constexpr uint8_t kId = 31;
  NodeName current_peer_node;
  SublinkId current_peer_sublink{};
  SequenceNumber inbound_sequence_length{};
  SublinkId new_sublink{};
  FragmentDescriptor new_link_state_fragment;
};

struct StopProxying {
  static constexpr uint8_t kId = 32;
  SublinkId sublink{};
  SequenceNumber inbound_sequence_length{};
  SequenceNumber outbound_sequence_length{};
};

struct ProxyStopping {
  static constexpr uint8_t kId = 33;
  SublinkId sublink{};
  SequenceNumber inbound_sequence_length{};
};

struct BypassWithLink {
  static constexpr uint8_t kId = 34;
  SublinkId sublink{};
  SublinkId new_sublink{};
  FragmentDescriptor new_link_state_fragment;
  SequenceNumber inbound_sequence_length{};
};

struct StopProxyingToLocalPeer {
  static constexpr uint8_t kId = 35;
  SublinkId sublink{};
  SequenceNumber outbound_sequence_length{};
};

struct FlushRouter {
  static constexpr uint8_t kId = 36;
  SublinkId sublink{};
};

// ---- What one node does for another ----

struct RequestMemory {
  static constexpr uint8_t kId = 64;
  uint32_t size = 0;
  uint32_t reserved = 0;
};

// Answers the oldest request for `size`, without a buffer if there is none.
struct GrantMemory {
  static constexpr uint8_t kId = 65;
  uint32_t size = 0;
  ObjectIndex buffer = kNoObject;
};

// Carries a whole message whose driver objects the direct transport can't carry.
struct RelayRequest {
  static constexpr uint8_t kId = 66;
  NodeName destination;
  ArrayOffset data = kNoArray;
  uint32_t reserved = 0;
  ObjectRange driver_objects;
};

struct RelayedMessage {
  static constexpr uint8_t kId = 67;
  NodeName source;
  ArrayOffset data = kNoArray;
  uint32_t reserved = 0;
  ObjectRange driver_objects;
};

}  // namespace msg

// A field that must be checked before anybody may use it.
struct ParamDescriptor {
  enum class Kind : uint8_t { kNone, kBounded, kArray, kObject, kObjectRange };

  Kind kind = Kind::kNone;
  // Within the message's record.
  uint8_t offset = 0;
  // The largest value of a bounded field, which is one byte, or the size of an array's elements.
  uint8_t bound = 0;
};

// What must hold for the link on which a message arrives. The values are bits.
enum LinkRequirement : uint8_t {
  kFromBroker = 1,
  kFromNonBroker = 2,
  kToBroker = 4,
  kToSideA = 8,
  kNotFromUntrustedPeer = 16,
};

struct MessageDescription {
  uint8_t id = 0;
  // Of the record, and of the part of it that version 0 has.
  uint8_t size = 0;
  uint8_t version0_size = 0;
  uint8_t link_requirements = 0;
  ParamDescriptor fields[5];
};

// Null for an unknown id.
const MessageDescription* DescribeMessage(uint8_t id);

}  // namespace ipc_core

#endif  // IPC_CORE_WIRE_MESSAGES_H_
