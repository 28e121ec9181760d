#include "platform/ports/message_port.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <iterator>
#include <random>
#include <string>
#include <thread>
#include <utility>

#include "base/core/check.h"
#include "base/core/time_ticks.h"
#include "testing/child.h"

// If set, the replaced `recvmsg` below calls this function once, when it finds no message in a
// socket. The function sends a message to the socket and closes the last sending end.
static std::function<void()> on_empty_socket;

// Replaces `recvmsg` of the C library, to imitate a race in the kernel: the last sender sends a
// message and closes its end just after the kernel has found no message. The kernel then reports
// that all senders are gone, although there is a message.
extern "C" ssize_t recvmsg(int socket, msghdr* message, int flags) {
  static const auto real = reinterpret_cast<decltype(&recvmsg)>(dlsym(RTLD_NEXT, "recvmsg"));
  const ssize_t result = real(socket, message, flags);
  if (result >= 0 || errno != EAGAIN || !on_empty_socket) return result;
  std::exchange(on_empty_socket, nullptr)();
  message->msg_controllen = 0;
  message->msg_flags = 0;
  return 0;
}

namespace platform {
namespace {

using ::testing::IsEmpty;

constexpr base::TimeDelta kNoWait;

struct Port {
  Port() { CHECK(CreateMachPort(&receive, &send)); }

  base::ScopedMachReceiveRight receive;
  base::ScopedMachSendRight send;
};

size_t OpenDescriptors() {
  return static_cast<size_t>(std::distance(std::filesystem::directory_iterator("/proc/self/fd"),
                                           std::filesystem::directory_iterator()));
}

base::ScopedFD NewFile() { return base::ScopedFD(memfd_create("handle", MFD_CLOEXEC)); }

// Returns handles of all three kinds: send rights, receive rights and files. To the kernel all of
// them are just descriptors, so this function uses memory files for all kinds. `IdentitiesOf`
// recognizes each handle by its file.
std::vector<MachHandle> MakeHandles(size_t count) {
  std::vector<MachHandle> handles;
  for (size_t i = 0; i < count; ++i) {
    if (i % 3 == 0) handles.emplace_back(base::ScopedMachSendRight(NewFile().release()));
    if (i % 3 == 1) handles.emplace_back(base::ScopedMachReceiveRight(NewFile().release()));
    if (i % 3 == 2) handles.emplace_back(NewFile());
  }
  return handles;
}

// Returns the kind and the inode number of each handle.
std::vector<std::pair<size_t, ino_t>> IdentitiesOf(std::span<const MachHandle> handles) {
  std::vector<std::pair<size_t, ino_t>> identities;
  for (const MachHandle& handle : handles) {
    struct stat file = {};
    CHECK(fstat(std::visit([](const auto& owner) { return owner.get(); }, handle), &file) == 0);
    identities.emplace_back(handle.index(), file.st_ino);
  }
  return identities;
}

std::vector<uint8_t> MakeBytes(uint32_t seed, size_t size) {
  std::minstd_rand random(seed);
  std::vector<uint8_t> bytes(size);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  return bytes;
}

TEST(MessagePortTest, DeliversInOrderAndThenTellsThatNoSenderIsLeft) {
  Port port;
  base::ScopedMachSendRight second = RetainMachSendRight(port.send);
  ASSERT_EQ(SendMachMessage(port.send, 7, MakeBytes(1, 3)), MachResult::kSuccess);
  ASSERT_EQ(SendMachMessage(second, 8, {}), MachResult::kSuccess);
  port.send.reset();

  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kSuccess);
  EXPECT_EQ(message.id, 7u);
  EXPECT_EQ(message.bytes, MakeBytes(1, 3));
  EXPECT_EQ(message.sender, AuditToken(getpid(), geteuid(), getegid()));
  ASSERT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kSuccess);
  EXPECT_EQ(message.id, 8u);
  EXPECT_THAT(message.bytes, IsEmpty());
  EXPECT_EQ(ReceiveMachMessage(port.receive, &message, kNoWait), MachResult::kTimedOut);
  second.reset();
  EXPECT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kPeerGone);
}

TEST(MessagePortTest, DeliversWhatTheLastSenderSaysWhileThePortIsFoundEmpty) {
  Port port;
  on_empty_socket = [&] {
    EXPECT_EQ(SendMachMessage(port.send, 7, {}), MachResult::kSuccess);
    port.send.reset();
  };
  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(port.receive, &message, kNoWait), MachResult::kSuccess);
  EXPECT_EQ(message.id, 7u);
  EXPECT_EQ(ReceiveMachMessage(port.receive, &message, kNoWait), MachResult::kPeerGone);
}

TEST(MessagePortTest, ReceiveRightTakesItsQueuedMessagesAlong) {
  Port carrier, moved;
  ASSERT_EQ(SendMachMessage(moved.send, 1, {}), MachResult::kSuccess);
  MachHandle handles[] = {std::move(moved.receive)};
  ASSERT_EQ(SendMachMessage(carrier.send, 0, {}, handles), MachResult::kSuccess);
  ASSERT_EQ(SendMachMessage(moved.send, 2, {}), MachResult::kSuccess);

  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(carrier.receive, &message), MachResult::kSuccess);
  const auto received = std::get<base::ScopedMachReceiveRight>(std::move(message.handles.at(0)));
  for (const uint32_t id : {1u, 2u}) {
    ASSERT_EQ(ReceiveMachMessage(received, &message), MachResult::kSuccess);
    EXPECT_EQ(message.id, id);
  }
}

TEST(MessagePortTest, UndeliveredMessageReleasesItsRights) {
  Port port, inner;
  MachHandle handles[] = {std::move(inner.send)};
  ASSERT_EQ(SendMachMessage(port.send, 0, {}, handles), MachResult::kSuccess);
  port.receive.reset();

  MachMessage message;
  EXPECT_EQ(ReceiveMachMessage(inner.receive, &message), MachResult::kPeerGone);
  MachHandle kept[] = {NewFile()};
  EXPECT_EQ(SendMachMessage(port.send, 0, {}, kept), MachResult::kPeerGone);
  EXPECT_TRUE(std::get<base::ScopedFD>(kept[0]).is_valid());
}

// The receiver must not be able to send anything back. If it sent a file, the sender would close
// this file together with the send right, and could block for ever.
TEST(MessagePortTest, ReceiverLeavesNothingWithTheSender) {
  const Port port;
  EXPECT_EQ(send(port.receive.get(), "x", 1, MSG_NOSIGNAL), -1);
}

TEST(MessagePortTest, FullQueueIsToldOrWaitedFor) {
  Port port;
  uint32_t sent = 0;
  while (SendMachMessage(port.send, sent, MakeBytes(0, 4000), {}, kNoWait) == MachResult::kSuccess)
    ++sent;
  EXPECT_GE(sent, 26u);
  MachHandle kept[] = {NewFile()};
  EXPECT_EQ(SendMachMessage(port.send, sent, {}, kept, base::Milliseconds(20)),
            MachResult::kTimedOut);
  EXPECT_TRUE(std::get<base::ScopedFD>(kept[0]).is_valid());

  std::thread waiting_sender([&] {
    EXPECT_EQ(SendMachMessage(port.send, sent, {}, kept, base::Seconds(60)), MachResult::kSuccess);
  });
  MachMessage message;
  for (uint32_t id = 0; id <= sent; ++id) {
    ASSERT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kSuccess);
    ASSERT_EQ(message.id, id);
  }
  waiting_sender.join();
}

TEST(MessagePortTest, ManyThreadsCanSendThroughOneRight) {
  constexpr uint32_t kThreads = 4, kMessages = 500;
  Port port;
  std::vector<std::thread> senders;
  for (uint32_t thread = 0; thread < kThreads; ++thread) {
    senders.emplace_back([&, thread] {
      for (uint32_t i = 0; i < kMessages; ++i)
        EXPECT_EQ(SendMachMessage(port.send, thread, MakeBytes(i, i)), MachResult::kSuccess);
    });
  }
  uint32_t next[kThreads] = {};
  MachMessage message;
  for (uint32_t i = 0; i < kThreads * kMessages; ++i) {
    ASSERT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kSuccess);
    const uint32_t number = next[message.id]++;
    ASSERT_EQ(message.bytes, MakeBytes(number, number));
  }
  for (std::thread& sender : senders) sender.join();
}

// What a hostile process may send instead of a message. `words` consists of the header (the id, the
// number of handles, and the number of bytes in two halves), the kinds of the handles, and the
// bytes.
struct Forgery {
  const char* what;
  std::vector<uint32_t> words;
  enum { kNothing, kMemory, kFileOnDisk, kPipe, kSocket } descriptor = kNothing;
  MachResult result = MachResult::kMalformed;
};

void SendForgery(const base::ScopedMachSendRight& to, const Forgery& forgery) {
  int ends[2] = {-1, -1};
  if (forgery.descriptor == Forgery::kMemory) ends[0] = NewFile().release();
  if (forgery.descriptor == Forgery::kFileOnDisk) {
    ends[0] = open("/var/tmp", O_TMPFILE | O_RDWR, 0600);  // "/tmp" may be a tmpfs.
    CHECK(ftruncate(ends[0], 1 << 20) == 0);
  }
  if (forgery.descriptor == Forgery::kPipe) CHECK(pipe(ends) == 0);
  if (forgery.descriptor == Forgery::kSocket)
    CHECK(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) == 0);
  const base::ScopedFD first(ends[0]), second(ends[1]);

  iovec data = {const_cast<uint32_t*>(forgery.words.data()), forgery.words.size() * 4};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr packet = {.msg_iov = &data, .msg_iovlen = 1};
  if (first.is_valid()) {
    packet.msg_control = control;
    packet.msg_controllen = sizeof(control);
    cmsghdr* rights = CMSG_FIRSTHDR(&packet);
    *rights = {
        .cmsg_len = CMSG_LEN(sizeof(int)), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
    memcpy(CMSG_DATA(rights), ends, sizeof(int));
  }
  CHECK(sendmsg(to.get(), &packet, 0) >= 0);
}

TEST(MessagePortTest, RefusesForgeriesAndGoesOn) {
  std::vector<uint32_t> many_kinds(4 + 75);
  many_kinds[1] = 300;
  const Forgery kForgeries[] = {
      {"an empty packet", {}},
      {"half a header", {1, 0}},
      {"fewer bytes than said", {1, 0, 5, 0, 0}},
      {"more bytes than said", {1, 0, 0, 0, 0}},
      {"a handle that did not come", {1, 1, 3, 0, 0}},
      {"a handle that was not announced", {1, 0, 0, 0}, Forgery::kMemory},
      {"more handles than a message can have", {1, 0xffffffff, 0, 0}, Forgery::kMemory},
      {"large bytes from a pipe that nobody fills", {1, 0, 1 << 20, 0}, Forgery::kPipe},
      {"large bytes from an empty file", {1, 0, 1 << 20, 0}, Forgery::kMemory},
      // The receiver must refuse this file without reading it. It might be on a FUSE file system of
      // an untrusted user, where reading can block for ever.
      {"large bytes from an ordinary file", {1, 0, 1 << 20, 0}, Forgery::kFileOnDisk},
      {"more bytes than allowed", {1, 0, 0, 1}, Forgery::kMemory, MachResult::kTooLarge},
      {"many handles in a file", many_kinds, Forgery::kMemory},
      {"many handles in a socket that nobody fills", many_kinds, Forgery::kSocket},
  };
  Port port;
  MachMessage message;
  for (const Forgery& forgery : kForgeries) {
    const size_t descriptors = OpenDescriptors();
    SendForgery(port.send, forgery);
    ASSERT_EQ(SendMachMessage(port.send, 9, {}), MachResult::kSuccess);
    EXPECT_EQ(ReceiveMachMessage(port.receive, &message), forgery.result) << forgery.what;
    EXPECT_EQ(OpenDescriptors(), descriptors) << forgery.what;
    ASSERT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kSuccess) << forgery.what;
    EXPECT_EQ(message.id, 9u) << forgery.what;
  }
}

TEST(MessagePortTest, MessageThatLosesHandlesIsRefused) {
  Port port;
  std::vector<MachHandle> handles = MakeHandles(10);
  ASSERT_EQ(SendMachMessage(port.send, 0, {}, handles), MachResult::kSuccess);
  const size_t descriptors = OpenDescriptors();

  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  const rlimit tight = {static_cast<rlim_t>(NewFile().get()) + 5, limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &tight), 0);
  MachMessage message;
  EXPECT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kMalformed);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  EXPECT_EQ(OpenDescriptors(), descriptors);
}

TEST(MessagePortTest, LargeBytesNeedADescriptor) {
  const Port port;
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  const rlimit none = {0, limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  EXPECT_EQ(SendMachMessage(port.send, 0, MakeBytes(0, 20'000)), static_cast<MachResult>(EMFILE));
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
}

// The remaining tests use a real second process. It gets a receive right as descriptor 3, and a
// send right as descriptor 4.

constexpr int kChildReceives = 3, kChildSends = 4;

TEST_CHILD(Echo) {
  const base::ScopedMachReceiveRight requests(kChildReceives);
  const base::ScopedMachSendRight answers(kChildSends);
  MachMessage message;
  while (ReceiveMachMessage(requests, &message) == MachResult::kSuccess)
    if (SendMachMessage(answers, message.id, message.bytes, message.handles) !=
        MachResult::kSuccess)
      return 1;
  return 0;
}

// A child process that is connected to this process by two ports, one for each direction.
class Peer {
 public:
  explicit Peer(const std::string& role, testing::Child::Options options = {})
      : child_(role, {}, WithPorts(std::move(options))) {
    to_child_.receive.reset();
    from_child_.send.reset();
  }

  base::ScopedMachSendRight& to() { return to_child_.send; }
  const base::ScopedMachReceiveRight& from() const { return from_child_.receive; }
  testing::Child& child() { return child_; }

 private:
  testing::Child::Options WithPorts(testing::Child::Options options) {
    options.fds = {{to_child_.receive.get(), kChildReceives},
                   {from_child_.send.get(), kChildSends}};
    return options;
  }

  Port to_child_, from_child_;
  testing::Child child_;
};

TEST(MessagePortProcessTest, CarriesAnySizeAndManyHandlesBothWays) {
  const size_t descriptors = OpenDescriptors();
  {
    Peer peer("Echo");
    uint32_t id = 0;
    for (const size_t size : {0, 1, 4096, 16384, 16385, 1 << 20, 8 << 20}) {
      for (const size_t handle_count : {0, 1, 252, 253, 300}) {
        const std::vector<uint8_t> bytes = MakeBytes(++id, size);
        std::vector<MachHandle> handles = MakeHandles(handle_count);
        const auto identities = IdentitiesOf(handles);
        ASSERT_EQ(SendMachMessage(peer.to(), id, bytes, handles), MachResult::kSuccess);
        MachMessage answer;
        ASSERT_EQ(ReceiveMachMessage(peer.from(), &answer), MachResult::kSuccess);
        EXPECT_EQ(answer.id, id);
        EXPECT_TRUE(answer.bytes == bytes) << size << " bytes";
        EXPECT_EQ(IdentitiesOf(answer.handles), identities);
      }
    }
    peer.to().reset();
    EXPECT_EQ(peer.child().Wait(), 0);
  }
  EXPECT_EQ(OpenDescriptors(), descriptors);
}

// The test below sends messages in both directions. The size of a message and the number of its
// handles depend on the message's id, so that the receiver can check them.
constexpr size_t kChatSizes[] = {0, 3000, 20000, 200000};
constexpr size_t kChatHandles[] = {0, 2, 260};

MachResult SendChat(const base::ScopedMachSendRight& to, uint32_t id) {
  std::vector<MachHandle> handles = MakeHandles(kChatHandles[id % 3]);
  return SendMachMessage(to, id, MakeBytes(id, kChatSizes[id % 4]), handles, kNoWait);
}

bool IsWholeChat(const MachMessage& message) {
  return message.bytes == MakeBytes(message.id, kChatSizes[message.id % 4]) &&
         message.handles.size() == kChatHandles[message.id % 3];
}

TEST_CHILD(Chat) {
  const base::ScopedMachReceiveRight from(kChildReceives);
  const base::ScopedMachSendRight to(kChildSends);
  MachMessage message;
  for (uint32_t id = 0;; ++id) {
    (void)SendChat(to, id);
    (void)ReceiveMachMessage(from, &message, kNoWait);
  }
}

TEST(MessagePortProcessTest, KilledPeerLeavesWholeMessagesAndNoDescriptors) {
  std::minstd_rand random(static_cast<uint32_t>(getpid()));
  MachMessage message;
  for (int round = 0; round < 20; ++round) {
    const size_t descriptors = OpenDescriptors();
    {
      Peer peer("Chat");
      // The first message shows that the child is running.
      ASSERT_EQ(ReceiveMachMessage(peer.from(), &message), MachResult::kSuccess);
      const auto end = base::TimeTicks::Now() + base::Microseconds(random() % 5000);
      for (uint32_t id = 0; base::TimeTicks::Now() < end; ++id) (void)SendChat(peer.to(), id);
      peer.child().Kill();

      MachResult result;
      while ((result = ReceiveMachMessage(peer.from(), &message)) == MachResult::kSuccess)
        ASSERT_TRUE(IsWholeChat(message)) << "message " << message.id;
      EXPECT_EQ(result, MachResult::kPeerGone);
      // A process that ends closes its descriptors one after the other. So its receive right may
      // still be open when its send right is already closed. Wait until the process has ended.
      peer.child().Wait();
      EXPECT_EQ(SendChat(peer.to(), 0), MachResult::kPeerGone);
      pollfd sender = {.fd = peer.to().get()};
      EXPECT_EQ(poll(&sender, 1, 0), 1);
      EXPECT_TRUE(sender.revents & POLLHUP);
    }
    message.handles.clear();
    ASSERT_EQ(OpenDescriptors(), descriptors);
  }
}

// Sends a message through each send right that it receives, and keeps running.
TEST_CHILD(SendThroughReceivedRight) {
  const base::ScopedMachReceiveRight requests(kChildReceives);
  MachMessage message;
  while (ReceiveMachMessage(requests, &message) == MachResult::kSuccess)
    (void)SendMachMessage(std::get<base::ScopedMachSendRight>(message.handles.at(0)), 1, {});
  return 0;
}

void ExpectSender(const testing::Child::Options& options, uid_t uid, gid_t gid) {
  Port port;
  Peer peer("SendThroughReceivedRight", options);
  MachHandle handles[] = {RetainMachSendRight(port.send)};
  ASSERT_EQ(SendMachMessage(peer.to(), 0, {}, handles), MachResult::kSuccess);
  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(port.receive, &message, base::Seconds(60)), MachResult::kSuccess);
  EXPECT_EQ(message.sender, AuditToken(peer.child().pid(), uid, gid));
}

TEST(MessagePortProcessTest, SenderIsTheProcessThatSendsWhoeverMadeThePort) {
  ExpectSender({}, geteuid(), getegid());
}

TEST(MessagePortProcessTest, SenderIsTheEffectiveUser) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can start a program as another user";
  constexpr uid_t kReal = 65534, kEffective = 12345;
  constexpr gid_t kGroup = 23456;
  ExpectSender({.uid = kReal, .effective_uid = kEffective, .effective_gid = kGroup}, kEffective,
               kGroup);
  ExpectSender({.uid = kReal, .effective_uid = kReal, .effective_gid = kGroup}, kReal, kGroup);
}

TEST_CHILD(SendAsWhoItOnceWas) {
  Port port;
  MachMessage message;
  const auto send = [&](const MachSender& sender) {
    return SendMachMessage(port.send, 1, {}, {}, kNoWait, sender);
  };
  const MachSender kept;
  const uid_t former = geteuid();
  CHECK(send(kept) == MachResult::kSuccess);
  CHECK(ReceiveMachMessage(port.receive, &message) == MachResult::kSuccess);
  CHECK(message.sender.effective_uid() == former);

  CHECK(setresuid(getuid(), getuid(), getuid()) == 0);
  // Skip the search for memory leaks, which fails in a process that has changed its user.
  _exit(send(kept) == static_cast<MachResult>(EPERM) ? 0 : 1);
}

TEST(MessagePortProcessTest, KeptSenderCannotNameAUserThatWasGivenUp) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can start a program as another user";
  EXPECT_EQ(testing::Child("SendAsWhoItOnceWas", {}, {.uid = 65534, .effective_uid = 0}).Wait(), 0);
}

}  // namespace
}  // namespace platform
