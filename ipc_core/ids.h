#ifndef IPC_CORE_IDS_H_
#define IPC_CORE_IDS_H_

#include <stdint.h>

#include <compare>
#include <string>

namespace ipc_core {

// The name of a node: random bytes that a broker has generated. A name that is all zeros means that
// there is no name.
struct NodeName {
  uint64_t high = 0;
  uint64_t low = 0;

  bool is_valid() const { return high != 0 || low != 0; }
  // Returns 32 hexadecimal digits.
  std::string ToString() const;

  friend auto operator<=>(const NodeName&, const NodeName&) = default;
};

// A broker gives other nodes their names, introduces them to each other, and relays messages
// between them.
enum class NodeType : uint8_t { kBroker = 0, kNonBroker = 1 };

// Identifies a sublink: one of the many routes that share the link between two nodes. Another link
// may use the same number for another route.
enum class SublinkId : uint64_t {};

// Identifies one of the shared memory buffers that belong to the link between two nodes.
enum class BufferId : uint64_t {};
inline constexpr BufferId kPrimaryBufferId{0};
inline constexpr BufferId kNullBufferId{~uint64_t{0}};

// If both nodes of a link have `kCapabilityLocalIds`, each node takes the ids of new sublinks and
// buffers from its own counters. To avoid equal ids, the node on `LinkSide::kB` sets this bit in
// the ids that it takes.
inline constexpr uint64_t kSideBIdBit = uint64_t{1} << 63;

constexpr SublinkId NextSublinkId(SublinkId id) { return SublinkId{static_cast<uint64_t>(id) + 1}; }

// The optional features of a node, as bits. Nodes tell each other their capabilities during the
// handshake.
using Capabilities = uint64_t;
inline constexpr Capabilities kCapabilityLocalIds = 1;

}  // namespace ipc_core

#endif  // IPC_CORE_IDS_H_
