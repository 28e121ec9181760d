#ifndef IPC_CORE_UNTRUSTED_PEER_LIMITS_H_
#define IPC_CORE_UNTRUSTED_PEER_LIMITS_H_

#include <stddef.h>

namespace ipc_core {

// How much an untrusted peer may cost this process. An untrusted peer is a node that was connected
// with `kConnectNodeToUntrustedPeer`. When it exceeds one of these limits, its link ends and one
// line is logged.
struct UntrustedPeerLimits {
  // The size of one message from the untrusted peer. The driver enforces this limit.
  size_t frame_bytes = 1 << 20;

  // The total size of the link's shared memory buffers, whichever node has added them.
  size_t shared_memory_bytes = 4 << 20;
  // The number of the link's shared memory buffers.
  size_t buffers = 32;

  size_t routes = 256;

  // The number of file descriptors that this process holds for the untrusted peer:
  // - those in parcels from the untrusted peer, until the parcels are destroyed, and
  // - those in messages that wait because the untrusted peer's port is full.
  //
  // A single message from the untrusted peer may not contain more file descriptors than this,
  // either.
  size_t held_descriptors = 16;
  // The number of bytes that this process holds for the untrusted peer, in the same parcels and
  // messages as for `held_descriptors`.
  size_t held_bytes = 8 << 20;
  // Each held parcel or message counts as at least this many bytes, because it also needs memory
  // for bookkeeping.
  size_t min_held_bytes = 256;
};

inline constexpr UntrustedPeerLimits kUntrustedPeerLimits;

}  // namespace ipc_core

#endif  // IPC_CORE_UNTRUSTED_PEER_LIMITS_H_
