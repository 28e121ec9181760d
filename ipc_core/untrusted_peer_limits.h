#ifndef IPC_CORE_UNTRUSTED_PEER_LIMITS_H_
#define IPC_CORE_UNTRUSTED_PEER_LIMITS_H_

#include <stddef.h>

namespace ipc_core {

// What a peer that was connected with `kConnectNodeToUntrustedPeer` may cost us. Beyond any of
// these the link ends, with one line in the log.
struct UntrustedPeerLimits {
  // One message from the peer. The driver sees to this.
  size_t frame_bytes = 1 << 20;

  // The link's shared memory, whichever node has made it.
  size_t shared_memory_bytes = 4 << 20;
  size_t buffers = 32;

  size_t routes = 256;

  // What is held for the peer. The core counts its parcels until they are destroyed, and the driver
  // the frames for which its port has no room. No message from it may bring more descriptors.
  size_t held_descriptors = 16;
  size_t held_bytes = 8 << 20;
  // Each thing that is held counts at least this much, for the bookkeeping around it.
  size_t min_held_bytes = 256;
};

inline constexpr UntrustedPeerLimits kUntrustedPeerLimits;

}  // namespace ipc_core

#endif  // IPC_CORE_UNTRUSTED_PEER_LIMITS_H_
