#include "platform/ports/message_port.h"

#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/core/time_ticks.h"
#include "platform/ports/close_aside.h"
#include "platform/ports/port_socket.h"

namespace platform {
namespace {

// A message is one packet: this header, the kind of each handle, then the bytes. Larger bytes
// travel in a memory file, the packet's last descriptor. Handles too many for one packet travel in
// a crate: a socket with packets of descriptors queued in it, in place of the handles.
struct Header {
  uint32_t id;
  uint32_t handle_count;
  uint64_t byte_count;
};

constexpr size_t kMaxInlineBytes = 16 << 10;
// The kernel takes 253; one is kept for the memory file.
constexpr size_t kMaxPacketHandles = 252;
constexpr size_t kMaxPacketDescriptors = kMaxPacketHandles + 1;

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

// Makes a socket call, which gets its flags, and repeats it for as long as it would have to wait
// and `timeout` isn't up. Waiting without limit is left to the call itself.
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

MachResult SendPacket(int socket, std::span<iovec> data, std::span<const int> descriptors,
                      const MachSender& sender, base::TimeDelta timeout) {
  ControlBuffer control;
  msghdr packet = {.msg_iov = data.data(), .msg_iovlen = data.size(), .msg_control = &control};
  if (const std::optional<AuditToken>& claim = sender.claim()) {
    const ucred credentials = {claim->pid(), claim->effective_uid(), claim->effective_gid()};
    AddControl(&packet, SCM_CREDENTIALS, &credentials, 1);
  }
  if (!descriptors.empty()) AddControl(&packet, SCM_RIGHTS, descriptors.data(), descriptors.size());
  const ssize_t sent = CallWithTimeout(socket, POLLOUT, timeout, [&](int flags) {
    return sendmsg(socket, &packet, flags | MSG_NOSIGNAL);
  });
  return sent < 0 ? ResultOf(errno) : MachResult::kSuccess;
}

struct Packet {
  size_t size = 0;
  // Absent when the kernel had no packet to give but the news that no sender is left.
  bool has_sender = false;
  AuditToken sender;
  std::vector<base::ScopedFD> descriptors;
};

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

MachResult ReceivePacket(int socket, std::span<iovec> data, base::TimeDelta timeout,
                         Packet* packet) {
  ControlBuffer control;
  msghdr message;
  const ssize_t received = CallWithTimeout(socket, POLLIN, timeout, [&](int flags) {
    message = {.msg_iov = data.data(),
               .msg_iovlen = data.size(),
               .msg_control = &control,
               .msg_controllen = sizeof(control)};
    const ssize_t result = recvmsg(socket, &message, flags | MSG_CMSG_CLOEXEC);
    // Said once, before the packets that are still queued.
    if (result < 0 && errno == ECONNRESET) errno = EINTR;
    return result;
  });
  if (received < 0) return ResultOf(errno);
  packet->size = static_cast<size_t>(received);
  TakeControl(message, packet);
  const bool lost_something = message.msg_flags & (MSG_TRUNC | MSG_CTRUNC);
  return lost_something ? MachResult::kMalformed : MachResult::kSuccess;
}

// Large bodies.

base::ScopedFD StoreInMemory(std::span<const uint8_t> bytes) {
  base::ScopedFD memory(memfd_create("message", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  if (!base::WriteAll(memory.get(), bytes)) return base::ScopedFD();
  constexpr int kSeals = F_SEAL_SEAL | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE;
  return fcntl(memory.get(), F_ADD_SEALS, kSeals) == 0 ? std::move(memory) : base::ScopedFD();
}

bool CopyFromMemory(const base::ScopedFD& memory, size_t size, std::vector<uint8_t>* bytes) {
  // Only memory files have seals. Reading any other file might wait for whoever serves it.
  struct stat status;
  if (fcntl(memory.get(), F_GET_SEALS) < 0 || fstat(memory.get(), &status) != 0 ||
      static_cast<uint64_t>(status.st_size) != size) {
    return false;
  }
  bytes->resize(size);
  for (size_t done = 0; done < size;) {
    const ssize_t count =
        pread(memory.get(), bytes->data() + done, size - done, static_cast<off_t>(done));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    done += static_cast<size_t>(count);
  }
  return true;
}

// Crates of descriptors.

base::ScopedFD FillCrate(std::span<const int> descriptors, const MachSender& sender) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return base::ScopedFD();
  base::ScopedFD in(ends[0]), out(ends[1]);
  while (!descriptors.empty()) {
    const auto batch = descriptors.first(std::min(descriptors.size(), kMaxPacketDescriptors));
    char byte = 0;
    iovec data = {&byte, 1};
    if (SendPacket(in.get(), {&data, 1}, batch, sender, base::TimeDelta()) != MachResult::kSuccess)
      return base::ScopedFD();
    descriptors = descriptors.subspan(batch.size());
  }
  return out;
}

bool EmptyCrate(const base::ScopedFD& crate, size_t count, std::vector<base::ScopedFD>* out) {
  while (out->size() < count) {
    Packet batch;
    char byte;
    iovec data = {&byte, 1};
    // Everything was packed before the crate was sent, so there is nothing to wait for.
    const MachResult result = ReceivePacket(crate.get(), {&data, 1}, base::TimeDelta(), &batch);
    for (base::ScopedFD& descriptor : batch.descriptors) out->push_back(std::move(descriptor));
    if (result != MachResult::kSuccess || batch.descriptors.empty()) return false;
  }
  return out->size() == count;
}

MachHandle HandleOfKind(uint8_t kind, base::ScopedFD descriptor) {
  switch (kind) {
    case 0:
      return base::ScopedMachSendRight(descriptor.release());
    case 1:
      return base::ScopedMachReceiveRight(descriptor.release());
    default:
      return descriptor;
  }
}

// Turns a packet whose payload behind the header is `payload` into a message. After a failure its
// descriptors are still in `packet`.
MachResult Unpack(const Header& header, std::span<const uint8_t> payload, size_t max_bytes,
                  size_t max_handles, Packet& packet, MachMessage* message) {
  std::vector<base::ScopedFD>& descriptors = packet.descriptors;
  const size_t handle_count = header.handle_count;
  if (handle_count > kMaxMachMessageHandles || payload.size() < handle_count)
    return MachResult::kMalformed;
  const auto kinds = payload.first(handle_count);
  const auto bytes = payload.subspan(handle_count);

  const bool in_memory = header.byte_count > kMaxInlineBytes;
  const bool in_crate = handle_count > kMaxPacketHandles;
  if (descriptors.size() != (in_crate ? 1 : handle_count) + in_memory ||
      bytes.size() != (in_memory ? 0 : header.byte_count)) {
    return MachResult::kMalformed;
  }
  if (header.byte_count > max_bytes || handle_count > max_handles) return MachResult::kTooLarge;

  if (in_memory) {
    if (!CopyFromMemory(descriptors.back(), header.byte_count, &message->bytes))
      return MachResult::kMalformed;
    descriptors.pop_back();
  } else {
    message->bytes.assign(bytes.begin(), bytes.end());
  }
  if (in_crate) {
    base::ScopedFD crate = std::move(descriptors.front());
    descriptors.clear();
    const bool is_complete = EmptyCrate(crate, handle_count, &descriptors);
    // Another user may have packed more than he said.
    if (packet.sender.effective_uid() != geteuid()) CloseAside(std::move(crate));
    if (!is_complete) return MachResult::kMalformed;
  }
  for (size_t i = 0; i < handle_count; ++i)
    message->handles.push_back(HandleOfKind(kinds[i], std::move(descriptors[i])));
  message->id = header.id;
  message->sender = packet.sender;
  return MachResult::kSuccess;
}

MachResult ReceiveAndUnpack(int socket, base::TimeDelta timeout, size_t max_bytes,
                            size_t max_handles, Packet& packet, MachMessage* message) {
  Header header;
  uint8_t payload[kMaxMachMessageHandles + kMaxInlineBytes];
  iovec data[] = {{&header, sizeof(header)}, {payload, sizeof(payload)}};
  const MachResult result = ReceivePacket(socket, data, timeout, &packet);
  if (result != MachResult::kSuccess) return result;
  // Strangers can send empty packets too, but only the end of all senders comes from nobody.
  if (packet.size == 0 && !packet.has_sender) return MachResult::kPeerGone;
  if (packet.size < sizeof(header) || !packet.has_sender) return MachResult::kMalformed;
  const size_t payload_size = packet.size - sizeof(header);
  return Unpack(header, {payload, payload_size}, max_bytes, max_handles, packet, message);
}

}  // namespace

MachSender::MachSender() {
  uid_t real_uid, uid, saved_uid;
  gid_t real_gid, gid, saved_gid;
  getresuid(&real_uid, &uid, &saved_uid);
  getresgid(&real_gid, &gid, &saved_gid);
  if (uid != real_uid || gid != real_gid) claim_.emplace(getpid(), uid, gid);
}

bool CreateMachPort(base::ScopedMachReceiveRight* receive, base::ScopedMachSendRight* send) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return false;
  receive->reset(ends[0]);
  send->reset(ends[1]);
  PrepareToReceive(receive->get());
  PrepareToSend(send->get());
  return true;
}

MachResult SendMachMessage(const base::ScopedMachSendRight& to, uint32_t id,
                           std::span<const uint8_t> bytes, std::span<MachHandle> handles,
                           base::TimeDelta timeout, const MachSender& sender) {
  if (bytes.size() > kMaxMachMessageBytes || handles.size() > kMaxMachMessageHandles)
    return MachResult::kTooLarge;
  Header header = {id, static_cast<uint32_t>(handles.size()), bytes.size()};
  std::vector<uint8_t> kinds;
  std::vector<int> descriptors;
  for (const MachHandle& handle : handles) {
    kinds.push_back(static_cast<uint8_t>(handle.index()));
    descriptors.push_back(std::visit([](const auto& owner) { return owner.get(); }, handle));
  }

  base::ScopedFD crate, memory;
  if (handles.size() > kMaxPacketHandles) {
    crate = FillCrate(descriptors, sender);
    if (!crate.is_valid()) return ResultOf(errno);
    descriptors.assign(1, crate.get());
  }
  if (bytes.size() > kMaxInlineBytes) {
    memory = StoreInMemory(bytes);
    if (!memory.is_valid()) return ResultOf(errno);
    descriptors.push_back(memory.get());
    bytes = {};
  }

  iovec data[] = {{&header, sizeof(header)},
                  {kinds.data(), kinds.size()},
                  {const_cast<uint8_t*>(bytes.data()), bytes.size()}};
  const MachResult result = SendPacket(to.get(), data, descriptors, sender, timeout);
  if (result != MachResult::kSuccess) return result;
  for (MachHandle& handle : handles) std::visit([](auto& owner) { owner.reset(); }, handle);
  return result;
}

MachResult ReceiveMachMessage(const base::ScopedMachReceiveRight& from, MachMessage* message,
                              base::TimeDelta timeout, size_t max_bytes, size_t max_handles) {
  message->bytes.clear();
  message->handles.clear();
  Packet packet;
  const MachResult result =
      ReceiveAndUnpack(from.get(), timeout, max_bytes, max_handles, packet, message);
  if (result == MachResult::kSuccess) return result;
  message->bytes.clear();
  for (base::ScopedFD& refused : packet.descriptors) message->handles.push_back(std::move(refused));
  return result;
}

}  // namespace platform
