#include "platform/ports/packet.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/socket.h>

#include "base/core/time_ticks.h"

namespace platform {
namespace {

struct ControlBuffer {
  alignas(cmsghdr) char bytes[CMSG_SPACE(sizeof(ucred)) +
                              CMSG_SPACE(kMaxPacketDescriptors * sizeof(int))];
};

MachResult ResultOf(int error) {
  switch (error) {
    case ECONNRESET:
    case ECONNREFUSED:
    case ENOTCONN:
      return MachResult::kPeerGone;
    default:
      return static_cast<MachResult>(error);
  }
}

// Makes a system call on `socket`: `attempt` gets the flags for the call and returns its result.
// Repeats the call while it fails with EAGAIN, until `timeout` has expired. If there is no time
// limit, the system call itself blocks.
template <typename Attempt>
ssize_t CallWithTimeout(int socket, short events, base::TimeDelta timeout, Attempt attempt) {
  const int flags = timeout.is_max() ? 0 : MSG_DONTWAIT;
  base::TimeTicks deadline;
  while (true) {
    const ssize_t result = attempt(flags);
    if (result >= 0) return result;
    if (errno == EINTR) continue;
    if (errno != EAGAIN || !timeout.is_positive()) return result;
    const base::TimeTicks now = base::TimeTicks::Now();
    if (deadline.is_null()) deadline = now + timeout;
    if (now >= deadline) return result;
    const timespec left = (deadline - now).ToTimeSpec();
    pollfd ready = {.fd = socket, .events = events};
    (void)ppoll(&ready, 1, timeout.is_max() ? nullptr : &left, nullptr);
  }
}

template <typename T>
void AddControl(msghdr* packet, int type, const T* data, size_t count) {
  auto* control =
      reinterpret_cast<cmsghdr*>(static_cast<char*>(packet->msg_control) + packet->msg_controllen);
  control->cmsg_level = SOL_SOCKET;
  control->cmsg_type = type;
  control->cmsg_len = CMSG_LEN(count * sizeof(T));
  memcpy(CMSG_DATA(control), data, count * sizeof(T));
  packet->msg_controllen += CMSG_SPACE(count * sizeof(T));
}

void TakeControl(const msghdr& message, Packet* packet) {
  auto* header = const_cast<msghdr*>(&message);
  for (cmsghdr* control = CMSG_FIRSTHDR(header); control; control = CMSG_NXTHDR(header, control)) {
    if (control->cmsg_level != SOL_SOCKET) continue;
    if (control->cmsg_type == SCM_CREDENTIALS) {
      ucred sender;
      memcpy(&sender, CMSG_DATA(control), sizeof(sender));
      packet->has_sender = true;
      packet->sender = AuditToken(sender.pid, sender.uid, sender.gid);
    } else if (control->cmsg_type == SCM_RIGHTS) {
      const size_t count = (control->cmsg_len - CMSG_LEN(0)) / sizeof(int);
      for (size_t i = 0; i < count; ++i) {
        int descriptor;
        memcpy(&descriptor, CMSG_DATA(control) + i * sizeof(int), sizeof(int));
        packet->descriptors.emplace_back(descriptor);
      }
    }
  }
}

}  // namespace

MachResult SendPacket(int socket, std::span<iovec> data, std::span<const int> descriptors,
                      const std::optional<AuditToken>& claim, base::TimeDelta timeout) {
  ControlBuffer control;
  msghdr packet = {.msg_iov = data.data(), .msg_iovlen = data.size(), .msg_control = &control};
  if (claim) {
    const ucred credentials = {claim->pid(), claim->effective_uid(), claim->effective_gid()};
    AddControl(&packet, SCM_CREDENTIALS, &credentials, 1);
  }
  if (!descriptors.empty()) AddControl(&packet, SCM_RIGHTS, descriptors.data(), descriptors.size());
  const ssize_t sent = CallWithTimeout(socket, POLLOUT, timeout, [&](int flags) {
    return sendmsg(socket, &packet, flags | MSG_NOSIGNAL);
  });
  return sent < 0 ? ResultOf(errno) : MachResult::kSuccess;
}

MachResult ReceivePacket(int socket, std::span<iovec> data, base::TimeDelta timeout,
                         Packet* packet) {
  ControlBuffer control;
  msghdr message;
  const auto receive = [&](int flags) {
    message = {.msg_iov = data.data(),
               .msg_iovlen = data.size(),
               .msg_control = &control,
               .msg_controllen = sizeof(control)};
    return recvmsg(socket, &message, flags | MSG_CMSG_CLOEXEC);
  };
  ssize_t received = CallWithTimeout(socket, POLLIN, timeout, receive);
  // The kernel has reported that all senders are gone, but a last packet may be waiting. The kernel
  // first looks for packets and then for senders. If the last sender sends a packet and closes its
  // end between these two steps, the kernel misses the packet. So look once more.
  if (received == 0 && message.msg_controllen == 0)
    received = CallWithTimeout(socket, POLLIN, base::TimeDelta(), receive);
  if (received < 0) return ResultOf(errno);
  packet->size = static_cast<size_t>(received);
  TakeControl(message, packet);
  const bool lost_something = message.msg_flags & (MSG_TRUNC | MSG_CTRUNC);
  return lost_something ? MachResult::kMalformed : MachResult::kSuccess;
}

bool IsMemoryFile(int descriptor) { return fcntl(descriptor, F_GET_SEALS) >= 0; }

}  // namespace platform
