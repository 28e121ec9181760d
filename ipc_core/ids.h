#ifndef IPC_CORE_IDS_H_
#define IPC_CORE_IDS_H_

#include <stdint.h>

#include <compare>
#include <string>

namespace ipc_core {

// A node's name: random bytes, drawn by a broker. All zero is no name.
struct NodeName {
  uint64_t high = 0;
  uint64_t low = 0;

  bool is_valid() const { return high != 0 || low != 0; }
  // 32 hexadecimal digits.
  std::string ToString() const;

  friend auto operator<=>(const NodeName&, const NodeName&) = default;
};

// Brokers name other nodes, introduce them to each other and relay messages for them.
enum class NodeType : uint8_t { kBroker = 0, kNonBroker = 1 };

// One route on a link between two nodes. It means nothing on any other link.
enum class SublinkId : uint64_t {};

// One of the buffers that the two nodes of a link share.
enum class BufferId : uint64_t {};
inline constexpr BufferId kPrimaryBufferId{0};
inline constexpr BufferId kNullBufferId{~uint64_t{0}};

// Where the nodes of a link count ids each by itself, those of side B have this bit.
inline constexpr uint64_t kSideBIdBit = uint64_t{1} << 63;

constexpr SublinkId NextSublinkId(SublinkId id) { return SublinkId{static_cast<uint64_t>(id) + 1}; }

// What a node can do, as it tells others in its handshakes.
using Capabilities = uint64_t;
inline constexpr Capabilities kCapabilityLocalIds = 1;

}  // namespace ipc_core

#endif  // IPC_CORE_IDS_H_
