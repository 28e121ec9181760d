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

// What travels through the sockets below ports: bytes and descriptors, with the sender's identity.
namespace platform {

// No port sends larger ones.
inline constexpr size_t kMaxPacketBytes = 18 << 10;
// The kernel takes so many at once.
inline constexpr size_t kMaxPacketDescriptors = 253;

struct Packet {
  size_t size = 0;
  // Absent when the kernel had no packet to give but the news that no sender is left.
  bool has_sender = false;
  AuditToken sender;
  std::vector<base::ScopedFD> descriptors;
};

// Both wait up to `timeout`.

// `claim` says in whose name it is sent, if the kernel isn't to name the real user.
MachResult SendPacket(int socket, std::span<iovec> data, std::span<const int> descriptors,
                      const std::optional<AuditToken>& claim, base::TimeDelta timeout);

// kMalformed if something of the packet got lost on its way; the rest is there.
MachResult ReceivePacket(int socket, std::span<iovec> data, base::TimeDelta timeout,
                         Packet* packet);

// Whether a descriptor is a memory file. Only these have seals, and asking for them never waits for
// whoever serves a file.
bool IsMemoryFile(int descriptor);

}  // namespace platform

#endif  // PLATFORM_PORTS_PACKET_H_
