#ifndef IPC_CORE_LINK_SIDE_H_
#define IPC_CORE_LINK_SIDE_H_

#include <stdint.h>

namespace ipc_core {

// Distinguishes the two ends of a link, which may be a link between two nodes or between two
// routers.
enum class LinkSide : uint8_t { kA = 0, kB = 1 };

constexpr LinkSide Opposite(LinkSide side) {
  return side == LinkSide::kA ? LinkSide::kB : LinkSide::kA;
}

constexpr const char* ToString(LinkSide side) { return side == LinkSide::kA ? "A" : "B"; }

}  // namespace ipc_core

#endif  // IPC_CORE_LINK_SIDE_H_
