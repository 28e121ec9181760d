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

// A message port has one receiver and any number of senders, in any processes. The right to receive
// and the rights to send are file descriptors (base/core/port_rights.h).
//
// Messages arrive whole and in the order in which they were sent. They wait in the port's queue
// until the receiver takes them, even if their sender has ended. Rights can themselves be sent in
// messages. If a receive right is sent to another process, that process also gets the messages that
// are waiting in the queue.
//
// All functions are thread-safe, even if several threads use the same right at once.
namespace platform {

// What a message can carry besides its bytes.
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

// The user and group that the receiver of a message sees as the sender's. These are the effective
// user and group that this process had when the object was created. Finding them out takes two
// system calls, so a process that sends many messages should use one object for all of them.
//
// After this process has given up a user or group for good, an older object no longer works: either
// sending fails with EPERM, or the receiver sees the real user and group of this process.
class MachSender {
 public:
  MachSender();

  // Returns the identity that has to be attached to each message. Returns `std::nullopt` if the
  // effective user and group are the real ones, because the kernel attaches those by itself.
  const std::optional<AuditToken>& claim() const { return claim_; }

 private:
  std::optional<AuditToken> claim_;
};

// Creates a port and returns both its rights. The receiver must not keep the send right. Otherwise
// the receiver would itself count as a sender, and would never learn that all other senders are
// gone. Returns false and sets errno if the process has no free descriptors or the kernel has no
// memory.
[[nodiscard]] bool CreateMachPort(base::ScopedMachReceiveRight* receive,
                                  base::ScopedMachSendRight* send);

// Sends a message. If the queue is full, waits for room, and returns `kTimedOut` after `timeout`.
// With a timeout of zero, never waits. On success the handles have moved into the message, and
// `handles` contains empty ones. Otherwise nothing was sent, and `handles` is unchanged. An empty
// handle can't be sent.
//
// The kernel limits how many descriptors an unprivileged user can have in messages that weren't
// received yet, in all ports together. The limit is the number of descriptors that this process may
// open (RLIMIT_NOFILE). Each handle is one descriptor, and bytes beyond 16 KiB need another one. At
// the limit, sending fails at once with ETOOMANYREFS, until some messages have been received.
MachResult SendMachMessage(const base::ScopedMachSendRight& to, uint32_t id,
                           std::span<const uint8_t> bytes, std::span<MachHandle> handles = {},
                           base::TimeDelta timeout = base::TimeDelta::Max(),
                           const MachSender& sender = MachSender());

// Returns whether messages that were sent through `right` are still in the queue.
bool HasUnreadMessages(const base::ScopedMachSendRight& right);

// Receives the next message and replaces the contents of `message`. Waits for at most `timeout`.
// Returns `kPeerGone` if the queue is empty and all senders are gone. Returns `kTooLarge` if the
// message exceeds `max_bytes` or `max_handles`, and never allocates memory for more than
// `max_bytes`. After `kTooLarge` and all other failures except `kTimedOut` and `kPeerGone`, the
// message is lost, and the next one can be received as usual.
//
// Untrusted users must only send to ports from `CreateMachPortForUntrustedPeer`. They can send
// files that block the receiving process for ever when it closes them. This happens even if the
// process closes the port without receiving the message (see untrusted_peer_port.h).
MachResult ReceiveMachMessage(const base::ScopedMachReceiveRight& from, MachMessage* message,
                              base::TimeDelta timeout = base::TimeDelta::Max(),
                              size_t max_bytes = kMaxMachMessageBytes,
                              size_t max_handles = kMaxMachMessageHandles);

}  // namespace platform

#endif  // PLATFORM_PORTS_MESSAGE_PORT_H_
