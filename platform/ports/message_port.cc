#include "platform/ports/message_port.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/ports/packet.h"
#include "platform/ports/port_socket.h"

namespace platform {
namespace {

// A message is sent as one packet. The packet contains this header, one byte for the kind of each
// handle, and the bytes of the message. The descriptors of the handles are attached to the packet.
// There are two exceptions:
//
// - More than `kMaxInlineBytes` bytes are stored in a memory file. Its descriptor is attached last.
// - If there are more than `kMaxPacketHandles` handles, their descriptors are put into a "crate".
//   That is a socket with several packets in its queue, each of which carries a part of the
//   descriptors. Only the descriptor of the crate is attached.
struct Header {
  uint32_t id;
  uint32_t handle_count;
  uint64_t byte_count;
};

constexpr size_t kMaxInlineBytes = 16 << 10;
// One descriptor fewer than a packet can carry: if a message has many bytes, they are sent in a
// memory file, which needs a descriptor too.
constexpr size_t kMaxPacketHandles = kMaxPacketDescriptors - 1;

// Returns a new memory file that contains `bytes` and can't be changed any more. On failure,
// returns an empty `ScopedFD` and sets errno.
base::ScopedFD StoreInMemory(std::span<const uint8_t> bytes) {
  base::ScopedFD memory(memfd_create("message", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  if (!memory.is_valid() || !base::WriteAll(memory.get(), bytes)) return base::ScopedFD();
  constexpr int kSeals = F_SEAL_SEAL | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE;
  return fcntl(memory.get(), F_ADD_SEALS, kSeals) == 0 ? std::move(memory) : base::ScopedFD();
}

bool CopyFromMemory(const base::ScopedFD& memory, size_t size, std::vector<uint8_t>* bytes) {
  // A hostile sender may have attached another kind of file, for example one from a FUSE file
  // system. Reading such a file can block for as long as the sender's program wants.
  struct stat status;
  if (!IsMemoryFile(memory.get()) || fstat(memory.get(), &status) != 0 ||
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

// Returns a new "crate" (see `Header`), which is a socket with copies of `descriptors` in its
// queue. On failure, returns an empty `ScopedFD` and sets errno.
base::ScopedFD FillCrate(std::span<const int> descriptors, const MachSender& sender) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return base::ScopedFD();
  base::ScopedFD in(ends[0]), out(ends[1]);
  while (!descriptors.empty()) {
    const auto batch = descriptors.first(std::min(descriptors.size(), kMaxPacketDescriptors));
    char byte = 0;
    iovec data = {&byte, 1};
    if (SendPacket(in.get(), {&data, 1}, batch, sender.claim(), base::TimeDelta()) !=
        MachResult::kSuccess)
      return base::ScopedFD();
    descriptors = descriptors.subspan(batch.size());
  }
  return out;
}

// Takes the descriptors that the sender has put into the queue of the socket `crate` (see
// `Header`), and adds them to `out`. Returns false if there aren't exactly `count` descriptors.
bool EmptyCrate(const base::ScopedFD& crate, size_t count, std::vector<base::ScopedFD>* out) {
  while (out->size() < count) {
    Packet batch;
    char byte;
    iovec data = {&byte, 1};
    // The sender has filled the crate before sending it, so don't wait for more descriptors.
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

// Turns a packet into a message. `payload` is the part of the packet after the header.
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
    if (!EmptyCrate(crate, handle_count, &descriptors)) return MachResult::kMalformed;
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
  static_assert(sizeof(header) + sizeof(payload) <= kMaxPacketBytes);
  iovec data[] = {{&header, sizeof(header)}, {payload, sizeof(payload)}};
  const MachResult result = ReceivePacket(socket, data, timeout, &packet);
  if (result != MachResult::kSuccess) return result;
  // When all senders have closed their ends, the kernel returns an empty packet without
  // credentials. Empty packets that a process has sent carry its credentials.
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
    if (!crate.is_valid()) return static_cast<MachResult>(errno);
    descriptors.assign(1, crate.get());
  }
  if (bytes.size() > kMaxInlineBytes) {
    memory = StoreInMemory(bytes);
    if (!memory.is_valid()) return static_cast<MachResult>(errno);
    descriptors.push_back(memory.get());
    bytes = {};
  }

  iovec data[] = {{&header, sizeof(header)},
                  {kinds.data(), kinds.size()},
                  {const_cast<uint8_t*>(bytes.data()), bytes.size()}};
  const MachResult result = SendPacket(to.get(), data, descriptors, sender.claim(), timeout);
  if (result != MachResult::kSuccess) return result;
  for (MachHandle& handle : handles) std::visit([](auto& owner) { owner.reset(); }, handle);
  return result;
}

bool HasUnreadMessages(const base::ScopedMachSendRight& right) {
  int size = 0;
  return ioctl(right.get(), TIOCOUTQ, &size) == 0 && size > 0;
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
  return result;
}

}  // namespace platform
