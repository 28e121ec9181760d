#ifndef IPC_CORE_WIRE_MESSAGES_H_
#define IPC_CORE_WIRE_MESSAGES_H_

#include <stdint.h>

#include <span>

#include "ipc_core/ids.h"
#include "ipc_core/link_side.h"
#include "ipc_core/memory/fragment.h"
#include "ipc_core/sequence_number.h"

// The messages that two nodes send to each other. Each struct is the parameter block of one
// message, exactly as it is sent, but without the block's header. Older nodes send messages without
// the fields that are marked "since version 1". The receiver then uses the values with which these
// fields are initialised here.
namespace ipc_core {

// The position at which an array begins, counted from the start of the message. `kNoArray` stands
// for an empty array.
enum class ArrayOffset : uint32_t {};
inline constexpr ArrayOffset kNoArray{0};

// The index of a driver object in the message's list of driver objects.
enum class ObjectIndex : uint32_t {};
inline constexpr ObjectIndex kNoObject{0xffffffff};
// Several consecutive driver objects of a message.
struct ObjectRange {
  uint32_t first = 0;
  uint32_t count = 0;
};

// The type of an object that is attached to a parcel. The type also determines where the receiver
// finds the object.
enum class HandleType : uint32_t {
  // A portal, described by the next element of `new_routers`.
  kPortal = 0,
  // A box with the next element of `driver_objects`.
  kBoxedDriverObject = 1,
  // A box with the next driver object of the separate message `DeliverParcelDriverObjects`.
  kRelayedBoxedDriverObject = 2,
  // A box with the next subparcel.
  kBoxedSubparcel = 3,
};

// The highest number of parts that a parcel may have. The main parcel counts as one of them.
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

// Asks the broker to accept the node at the other end of `transport`.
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

// Gives a referred node its name, its link to the broker, and its link to the node that has
// referred it.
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

// The broker's reply to `ReferNewNode` if it has accepted the new node. Contains a link to that
// node.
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

// Sent by each of two brokers that connect to each other. Both offer a primary buffer, and the
// buffer of the broker with the larger name is used.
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

// Gives the receiver a link to the node `remote_name`. The receiver is on side `link_side` of this
// link.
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

// Asks the broker on side A of this link to introduce two nodes to each other. The broker on side B
// doesn't introduce them itself: if both brokers did so at the same time, the two nodes could keep
// different links.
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

// A parcel or one of its subparcels. The subparcels have the same sequence number as their parcel.
struct DeliverParcel {
  static constexpr uint8_t kId = 20;
  SublinkId sublink{};
  SequenceNumber sequence_number{};
  uint32_t subparcel_index = 0;
  uint32_t num_subparcels = 1;
  // The block of shared memory with the parcel's bytes. If this is null, the bytes are in
  // `parcel_data`.
  FragmentDescriptor parcel_fragment;
  ArrayOffset parcel_data = kNoArray;
  // An array of `HandleType`, with one element for each attached object.
  ArrayOffset handle_types = kNoArray;
  // An array of `RouterDescriptor`.
  ArrayOffset new_routers = kNoArray;
  uint32_t reserved = 0;
  ObjectRange driver_objects;
};

// The driver objects of a parcel, if they have to be sent through the broker.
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

// ---- Shortening routes: `Router` explains each of these messages ----

struct BypassPeer {
  static constexpr uint8_t kId = 30;
  SublinkId sublink{};
  uint64_t reserved = 0;
  NodeName bypass_target_node;
  SublinkId bypass_target_sublink{};
};

// Offers a new link, `new_sublink`, to a router on the receiving node. The receiver finds the
// router by its old link, which is the sublink `current_peer_sublink` of the link to the node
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

// ---- Services of one node for another ----

struct RequestMemory {
  static constexpr uint8_t kId = 64;
  uint32_t size = 0;
  uint32_t reserved = 0;
};

// The reply to the oldest request for `size` bytes. `buffer` is `kNoObject` if the memory can't be
// allocated.
struct GrantMemory {
  static constexpr uint8_t kId = 65;
  uint32_t size = 0;
  ObjectIndex buffer = kNoObject;
};

// Asks a broker to pass on a message in `data`, because the direct transport can't carry the
// message's driver objects.
struct RelayRequest {
  static constexpr uint8_t kId = 66;
  NodeName destination;
  ArrayOffset data = kNoArray;
  uint32_t reserved = 0;
  ObjectRange driver_objects;
};

// A message that the broker passes on for the node `source`.
struct RelayedMessage {
  static constexpr uint8_t kId = 67;
  NodeName source;
  ArrayOffset data = kNoArray;
  uint32_t reserved = 0;
  ObjectRange driver_objects;
};

}  // namespace msg

// A field of a message that must be checked before it is used.
struct ParamDescriptor {
  enum class Kind : uint8_t { kNone, kBounded, kArray, kObject, kObjectRange };

  Kind kind = Kind::kNone;
  // The position of the field within the message's struct.
  uint8_t offset = 0;
  // For `kBounded`: the highest value that is allowed in the field, which has a single byte. For
  // `kArray`: the size of the array's elements.
  uint8_t bound = 0;
};

// Conditions for the link over which a message arrives. If one of them isn't met, the message is
// rejected. Each value is one bit.
enum LinkRequirement : uint8_t {
  kFromBroker = 1,
  kFromNonBroker = 2,
  kToBroker = 4,
  kToSideA = 8,
  kNotFromUntrustedPeer = 16,
};

struct MessageDescription {
  uint8_t id = 0;
  // The size of the message's struct.
  uint8_t size = 0;
  // The size of the part of the struct that already existed in version 0.
  uint8_t version0_size = 0;
  uint8_t link_requirements = 0;
  ParamDescriptor fields[5];
};

// Returns the description of the message with this id, or null if the id is unknown.
const MessageDescription* DescribeMessage(uint8_t id);

}  // namespace ipc_core

#endif  // IPC_CORE_WIRE_MESSAGES_H_
