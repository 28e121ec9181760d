#ifndef PLATFORM_PORTS_PACKET_H_
#define PLATFORM_PORTS_PACKET_H_

#include <stddef.h>
#include <sys/uio.h>

#include <optional>
#include <span>
#include <vector>

#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"
#include "platform/ports/audit_token.h"
#include "platform/ports/results.h"

// Sends and receives packets through the sockets that implement ports. A packet contains bytes and
// file descriptors, and the kernel adds the identity of the sender.
namespace platform {

// The size of the largest packet that a port sends.
inline constexpr size_t kMaxPacketBytes = 18 << 10;
// The largest number of descriptors that the kernel allows in one packet.
inline constexpr size_t kMaxPacketDescriptors = 253;

struct Packet {
  size_t size = 0;
  // False if all senders have closed their ends of the socket. In this case, no packet was
  // received.
  bool has_sender = false;
  AuditToken sender;
  std::vector<base::ScopedFD> descriptors;
};

// `SendPacket` and `ReceivePacket` block for at most `timeout`.

// Sends one packet. The receiver will see `claim` as the identity of the sender. If `claim` is
// std::nullopt, the receiver will see this process's real user and group.
MachResult SendPacket(int socket, std::span<iovec> data, std::span<const int> descriptors,
                      const std::optional<AuditToken>& claim, base::TimeDelta timeout);

// Receives one packet. If all senders are gone, returns `kPeerGone`, or succeeds and leaves
// `packet->has_sender` false. Returns `kMalformed` if a part of the packet was lost. `packet` then
// contains the rest.
MachResult ReceivePacket(int socket, std::span<iovec> data, base::TimeDelta timeout,
                         Packet* packet);

// Returns whether a descriptor refers to a file in memory, which comes from `memfd_create` or is on
// a tmpfs. Only such files have seals, so this function asks the kernel for the seals. Unlike
// `fstat`, this never blocks, even if the file is on a FUSE file system of an untrusted user.
bool IsMemoryFile(int descriptor);

}  // namespace platform

#endif  // PLATFORM_PORTS_PACKET_H_
