#ifndef PLATFORM_PORTS_MESSAGE_PORT_H_
#define PLATFORM_PORTS_MESSAGE_PORT_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "base/core/port_rights.h"
#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"
#include "platform/ports/audit_token.h"
#include "platform/ports/results.h"

// Message ports: a port has one receiver and any number of senders, in any processes. Messages
// arrive whole and in the order in which they were sent, may be queued before anybody receives,
// and survive their sender. Both kinds of right can themselves travel in messages; a receive right
// takes the messages queued in it along. Everything here may be called from any thread, also
// at once for one right.
namespace platform {

// What travels in a message beside its bytes.
using MachHandle =
    std::variant<base::ScopedMachSendRight, base::ScopedMachReceiveRight, base::ScopedFD>;

inline constexpr size_t kMaxMachMessageHandles = 1024;
inline constexpr size_t kMaxMachMessageBytes = 256 << 20;

struct MachMessage {
  uint32_t id = 0;
  std::vector<uint8_t> bytes;
  std::vector<MachHandle> handles;
  AuditToken sender;
};

// Who this process was when the object was made. To find that out takes two system calls, so
// whoever sends many messages makes one and keeps it. It proves nothing by itself: the kernel
// checks each message, and refuses a user or group that the process has given up for good with
// EPERM, or names the real one in its place.
class MachSender {
 public:
  MachSender();

  // Nothing when the effective user and group are the real ones, which the kernel names by itself.
  const std::optional<AuditToken>& claim() const { return claim_; }

 private:
  std::optional<AuditToken> claim_;
};

// Makes a port and hands out both its ends. The receiver must not keep the send right, or it never
// learns that no sender is left. False, with errno set, when the system has no room for it.
[[nodiscard]] bool CreateMachPort(base::ScopedMachReceiveRight* receive,
                                  base::ScopedMachSendRight* send);

// Sends a message, waiting up to `timeout` for room in the queue: with zero it never waits, and
// kTimedOut then says that the queue is full. On success the handles have moved into the message
// and `handles` holds empty ones; otherwise nothing was sent and they are as they were. A handle
// that is empty to begin with cannot be sent.
//
// Without privileges a user can only have as many descriptors under way as this process may open
// (RLIMIT_NOFILE), over all their ports. Each handle is one, and so are bytes beyond 16 KiB.
// Sending more fails with ETOOMANYREFS at once, until some have arrived.
MachResult SendMachMessage(const base::ScopedMachSendRight& to, uint32_t id,
                           std::span<const uint8_t> bytes, std::span<MachHandle> handles = {},
                           base::TimeDelta timeout = base::TimeDelta::Max(),
                           const MachSender& sender = MachSender());

// Whether messages that were sent through this right are still in the queue.
bool HasUnreadMessages(const base::ScopedMachSendRight& right);

// Takes the next message off the queue, waiting up to `timeout` for one. What `message` held
// before is dropped. kPeerGone comes after the last message. Any other failure but kTimedOut has
// used a message up, and the next one can be received as usual. A message beyond the limits is
// kTooLarge; memory is taken only up to `max_bytes`.
//
// Whoever holds what another user has sent can be stuck with it for ever. So other users send only
// to ports that are made as in untrusted_peer_port.h.
MachResult ReceiveMachMessage(const base::ScopedMachReceiveRight& from, MachMessage* message,
                              base::TimeDelta timeout = base::TimeDelta::Max(),
                              size_t max_bytes = kMaxMachMessageBytes,
                              size_t max_handles = kMaxMachMessageHandles);

}  // namespace platform

#endif  // PLATFORM_PORTS_MESSAGE_PORT_H_
