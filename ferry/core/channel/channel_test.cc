/*
 * Exercises a channel over real ports, with an IO thread running the channel and the test's thread
 * driving it. The other side is either a second channel or a `RawPeer` that sends and receives
 * port messages by hand, so that it can also break the protocol. Whatever a channel reports
 * arrives on the IO thread, is turned into a string under a lock by `End`, and is awaited by the
 * test. A connection needs a handshake before the first frame: the initiating side sends a right
 * to its own port, and the accepting side answers through that right.
 */
#include "ferry/core/channel/channel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "base/functional/bind.h"
#include "base/scheduler/executor/thread.h"
#include "ferry/core/channel/channel_mac.h"
#include "ferry/platform/platform_channel.h"
#include "ferry/testing/descriptors.h"
#include "ipc_core/untrusted_peer_limits.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace ferry::core {
namespace {

using platform::MachHandle;
using platform::MachMessage;
using platform::MachResult;
using testing::ElementsAre;
using testing::Eventually;
using Bytes = std::vector<uint8_t>;

Bytes BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

// Builds the bytes of a frame with the full header of 16 bytes: `Frame("x")` has 17 bytes and a
// `total_size` of 17. `handle_count` is only what the header claims, so a test can let it differ
// from the handles that it really sends.
Bytes Frame(std::string_view payload, uint16_t handle_count = 0) {
  const FrameHeader header = {.handle_count = handle_count,
                              .total_size = static_cast<uint32_t>(16 + payload.size())};
  return BytesOf(std::string(reinterpret_cast<const char*>(&header), 16).append(payload));
}

std::vector<PlatformHandle> OneFile(const std::string& text) {
  std::vector<PlatformHandle> handles;
  handles.emplace_back(test::FileWith(text));
  return handles;
}

class IoThread : public base::Thread {
 public:
  IoThread() : Thread("io") {
    CHECK(StartWithOptions({.message_pump_type = base::MessagePumpType::kIO}));
  }
  // The thread has to be joined here, before `held_` and `released_` are destroyed, because a task
  // from `Hold` uses both.
  ~IoThread() override { Stop(); }

  // Between `Hold` and `Release`, the thread runs no other task.
  void Hold() {
    task_runner()->PostTask(FROM_HERE, base::BindOnce([this] {
                              held_.Signal();
                              released_.Wait();
                            }));
    // Returns only once the blocking task is running, so that whatever is posted from now on
    // queues up behind it.
    held_.Wait();
  }
  void Release() { released_.Signal(); }

 private:
  base::WaitableEvent held_, released_;
};

// Creates and starts a channel, and collects everything that the channel reports.
class End : private ChannelDelegate {
 public:
  End(const IoThread& io, ConnectionParams params)
      : channel_(Channel::Create(this, std::move(params), io.task_runner())) {
    channel_->Start();
  }
  // The channel reports to this object from the IO thread, so the object must stay alive until
  // `OnChannelDestroyed` has been called.
  ~End() override {
    ShutDown();
    CHECK(Eventually([&] { return destroyed_.load(); }));
  }

  Channel* operator->() { return channel_.get(); }
  // Clears `channel_` before the call, so a second call, such as the one in the destructor after a
  // test has shut the channel down itself, does nothing. `operator->` must not be used after this.
  void ShutDown(base::TimeDelta grace = Channel::kShutDownGrace) {
    if (channel_) std::exchange(channel_, nullptr)->ShutDown(grace);
  }

  bool is_destroyed() const { return destroyed_; }

  // Waits until there are at least `count` events, and returns all of them. An event is an error,
  // or the payload of a frame followed by the texts of its files.
  std::vector<std::string> WaitForEvents(size_t count) {
    // After a timeout, the events so far are still returned, so the caller's comparison shows what
    // did arrive. A `count` of 0 gives a snapshot without waiting.
    EXPECT_TRUE(Eventually([&] {
      const base::AutoLock lock(lock_);
      return events_.size() >= count;
    }));
    const base::AutoLock lock(lock_);
    return events_;
  }

 private:
  void OnChannelMessage(std::span<const uint8_t> payload,
                        std::vector<PlatformHandle> handles) override {
    std::string event(payload.begin(), payload.end());
    // Each file adds a plus sign and its text: the payload "text" with a file "file" becomes
    // "text+file", and an empty payload with three empty files becomes "+++".
    for (PlatformHandle& handle : handles) event += "+" + test::TextOf(handle.TakeFD());
    const base::AutoLock lock(lock_);
    events_.push_back(event);
  }
  void OnChannelError(ChannelError error) override {
    // Indexed by the value of the error, so the names must stay in the order of the enumerators of
    // `ChannelError`.
    constexpr const char* kNames[] = {"disconnected", "handshake failed", "malformed"};
    const base::AutoLock lock(lock_);
    events_.push_back(kNames[static_cast<int>(error)]);
  }
  void OnChannelDestroyed() override { destroyed_ = true; }

  // Guards `events_`, which the IO thread fills while the test's thread reads it.
  base::Lock lock_;
  std::vector<std::string> events_;
  std::atomic<bool> destroyed_ = false;
  // The last member, so that the lock, the events and the flag already exist when the channel is
  // created and starts to report to this object.
  base::scoped_refptr<Channel> channel_;
};

// The peer of a channel. The tests send and receive its port messages themselves.
struct RawPeer {
  // Plays the accepting side. Blocks until the handshake of the channel arrives, and takes from it
  // the right that `Send` needs.
  void Accept(PlatformChannelEndpoint endpoint) {
    in = endpoint.TakePlatformHandle().TakeMachReceiveRight();
    MachMessage handshake;
    ASSERT_EQ(ReceiveMachMessage(in, &handshake), MachResult::kSuccess);
    ASSERT_EQ(handshake.id, ChannelMac::kHandshakeId);
    out = std::move(std::get<base::ScopedMachSendRight>(handshake.handles.at(0)));
  }
  // Plays the initiating side: makes a port of its own and sends the right to it as the single
  // handle of an otherwise empty handshake.
  void Initiate(PlatformChannelEndpoint endpoint) {
    out = endpoint.TakePlatformHandle().TakeMachSendRight();
    base::ScopedMachSendRight for_peer;
    ASSERT_TRUE(platform::CreateMachPort(&in, &for_peer));
    MachHandle handle = std::move(for_peer);
    Send({}, {&handle, 1}, ChannelMac::kHandshakeId);
  }
  void Send(const Bytes& bytes, std::span<MachHandle> handles = {},
            uint32_t id = ChannelMac::kFrameId) {
    // Sending fails while other tests of the same user have too many descriptors in unread
    // messages.
    ASSERT_TRUE(Eventually([&] {
      return platform::SendMachMessage(out, id, bytes, handles) == MachResult::kSuccess;
    }));
  }
  // Strips the header of 16 bytes and returns the payload. The tests take std::nullopt to mean
  // that the channel has closed its end and nothing is left to read.
  std::optional<std::string> Receive() {
    MachMessage message;
    if (ReceiveMachMessage(in, &message) != MachResult::kSuccess) return std::nullopt;
    return std::string(message.bytes.begin() + 16, message.bytes.end());
  }

  base::ScopedMachReceiveRight in;
  base::ScopedMachSendRight out;
};

// A channel and a `RawPeer` that are connected to each other.
struct Connection {
  // `Accept` waits for a handshake that the channel sends from the IO thread, so the thread must
  // not be held while a connection is made.
  explicit Connection(const IoThread& io, bool untrusted_peer = false)
      : end(io,
            {ports.TakeLocalEndpoint(),
             untrusted_peer ? base::MakeRefCounted<ipc_core::UntrustedPeerBudget>() : nullptr}) {
    peer.Accept(ports.TakeRemoteEndpoint());
  }

  // Declared before `end`, whose initializer takes an endpoint from it. On destruction `peer` goes
  // first, so its rights are already closed when `end` waits for its channel.
  PlatformChannel ports;
  End end;
  RawPeer peer;
};

// A number of frames that don't all fit into the queue of a port.
constexpr int kFlood = 3000;
// The number at the front makes each text unique, so a lost or reordered frame shows up in a
// comparison. A flood of 3000 such texts is about 6 MB.
std::string FloodText(int i) { return std::to_string(i) + std::string(2000, '.'); }

class ChannelTest : public testing::Test {
 protected:
  // Declared in the fixture and thus outlives the channels in the test bodies, whose destructors
  // need the IO thread to finish.
  IoThread io_;
  PlatformChannel ports_;
};

TEST_F(ChannelTest, CarriesFramesBothWaysAlsoThoseWrittenBeforeTheHandshake) {
  End accepting(io_, {ports_.TakeRemoteEndpoint()});
  std::vector<std::string> sent;
  // 216 bytes and the header of 16 just fill the 232 bytes inside a `ChannelMessage`, and 217
  // bytes are the first size that needs the heap. The other side doesn't exist yet, so these
  // frames have to wait for the handshake.
  for (const size_t size : {0, 216, 217, 100'000}) {
    sent.emplace_back(size, 'a' + size % 26);
    accepting->Write(BytesOf(sent.back()));
  }
  End initiating(io_, {ports_.TakeLocalEndpoint()});
  initiating->Write(BytesOf("text"), OneFile("file"));
  EXPECT_EQ(initiating.WaitForEvents(sent.size()), sent);

  // What was written before the shutdown must still arrive, and the disconnection must be reported
  // after it.
  initiating.ShutDown();
  EXPECT_THAT(accepting.WaitForEvents(2), ElementsAre("text+file", "disconnected"));
}

TEST_F(ChannelTest, EndsAtTheFirstMalformedMessage) {
  // The arrays spell out a header of 8 bytes in little-endian order: two bytes for the header's
  // size, two for the handle count and four for the total. `files` is the number of handles really
  // sent.
  const struct {
    const char* what;
    Bytes bytes;
    int files = 0;
    uint32_t id = ChannelMac::kFrameId;
  } kCases[] = {
      {"no bytes", {}},
      {"half a header", {16, 0, 0, 0}},
      {"a header of 7 bytes", {7, 0, 0, 0, 8, 0, 0, 0}},
      {"a total below the header", {9, 0, 0, 0, 8, 0, 0, 0, 0}},
      {"a total beyond the message", {8, 0, 0, 0, 9, 0, 0, 0}},
      {"too few handles", Frame("x", 2), 1},
      {"too many handles", Frame("x", 1), 2},
      {"an unknown id", Frame("x"), 0, 7},
      {"a second handshake", {}, 1, ChannelMac::kHandshakeId},
  };
  for (const auto& [what, bytes, files, id] : kCases) {
    Connection connection(io_);
    // A valid frame with the short header, which has no `created_at`: 8 bytes of header and the
    // payload "s" make a total of 9. It shows that the channel works until the bad message comes.
    connection.peer.Send({8, 0, 0, 0, 9, 0, 0, 0, 's'});
    std::vector<MachHandle> handles;
    for (int i = 0; i < files; ++i) handles.push_back(test::FileWith("f"));
    connection.peer.Send(bytes, handles, id);
    connection.peer.Send(Frame("too late"));
    connection.end.WaitForEvents(2);
    connection.end.ShutDown();
    EXPECT_EQ(connection.peer.Receive(), std::nullopt);
    // By now the channel has closed its port, so the frame "too late" would be in this list if the
    // channel had read on after the error.
    EXPECT_THAT(connection.end.WaitForEvents(2), ElementsAre("s", "malformed")) << what;
  }
}

TEST_F(ChannelTest, HandshakeFailsWithoutAPeerOrAPort) {
  PlatformChannel other;
  // The returned endpoint is destroyed at once, which leaves the remote endpoint without a peer.
  other.TakeLocalEndpoint();
  ports_.ResetEmbeddedPlatformHandle();
  PlatformChannelEndpoint endpoints[] = {
      other.TakeRemoteEndpoint(), ports_.TakeLocalEndpoint(),
      PlatformChannelEndpoint(PlatformHandle(test::FileWith("")))};
  for (PlatformChannelEndpoint& endpoint : endpoints)
    EXPECT_THAT(End(io_, {std::move(endpoint)}).WaitForEvents(1), ElementsAre("handshake failed"));
}

TEST_F(ChannelTest, FrameBeforeTheHandshakeIsMalformed) {
  End end(io_, {ports_.TakeRemoteEndpoint()});
  // Skips `Initiate`, so the frame is the first message that the channel sees.
  RawPeer peer{.out = ports_.TakeLocalEndpoint().TakePlatformHandle().TakeMachSendRight()};
  peer.Send(Frame("early"));
  EXPECT_THAT(end.WaitForEvents(1), ElementsAre("malformed"));
}

// Runs in another process, which inherits the peer's send right as descriptor 3. The exit code is
// the result of the sending.
TEST_CHILD(SendFrame) {
  return static_cast<int>(platform::SendMachMessage(base::ScopedMachSendRight(3),
                                                    ChannelMac::kFrameId, Frame("intruder")));
}

TEST_F(ChannelTest, AcceptingSideHearsOnlyTheProcessThatShookHands) {
  End end(io_, {ports_.TakeRemoteEndpoint()});
  RawPeer peer;
  peer.Initiate(ports_.TakeLocalEndpoint());
  // Waiting for the child puts its frame into the port before the frame of the peer. If the
  // channel accepted it, "intruder" would be the first event.
  EXPECT_EQ(testing::Child("SendFrame", {}, {.fds = {{peer.out.get(), 3}}}).Wait(), 0);
  peer.Send(Frame("peer"));
  EXPECT_THAT(end.WaitForEvents(1), ElementsAre("peer"));
}

TEST_F(ChannelTest, ReadsWhatIsQueuedBeforeItReportsAFailedWrite) {
  Connection connection(io_);
  io_.Hold();
  // Enough for four turns of reading, so the channel must keep the failed write to itself over
  // several turns.
  std::vector<std::string> events(4 * ChannelMac::kMessagesPerTurn, "queued");
  for (const std::string& text : events) connection.peer.Send(Frame(text));
  // Closed while the IO thread is held, so the write that follows can't succeed.
  connection.peer.in.reset();
  connection.end->Write(BytesOf("unheard"));
  io_.Release();
  events.push_back("disconnected");
  EXPECT_EQ(connection.end.WaitForEvents(events.size()), events);
}

TEST_F(ChannelTest, AFullPortLeavesTimeForTasks) {
  constexpr size_t kFrames = 4 * ChannelMac::kMessagesPerTurn;
  Connection connection(io_);
  io_.Hold();
  for (size_t i = 0; i < kFrames; ++i) connection.peer.Send(Frame("queued"));
  // Posted while all frames are already in the port. It must get its turn before the channel has
  // read them all.
  io_.task_runner()->PostTask(FROM_HERE, base::BindOnce([&] {
                                EXPECT_LT(connection.end.WaitForEvents(0).size(), kFrames);
                              }));
  io_.Release();
  connection.end.WaitForEvents(kFrames);
  // The task refers to local variables, so the thread has to end before they go out of scope.
  io_.Stop();
}

TEST_F(ChannelTest, WaitsForASlowReaderWithoutRunning) {
  Connection connection(io_);
  for (int i = 0; i < kFlood; ++i) connection.end->Write(BytesOf(FloodText(i)));
  EXPECT_TRUE(Eventually([] {
    // `clock` counts the CPU time of the whole process. With 1'000'000 clocks per second, the
    // limit is 2 ms in a pause of 200 ms, which a channel that polls the full port would exceed.
    // The first rounds may fail while the frames are still being written.
    const clock_t before = clock();
    usleep(200'000);
    return clock() - before < CLOCKS_PER_SEC / 500;
  }));
  for (int i = 0; i < kFlood; ++i) ASSERT_EQ(connection.peer.Receive(), FloodText(i));
}

TEST_F(ChannelTest, EndOfTheLoopSendsWhatIsPendingThoughOthersNeverRead) {
  Connection deaf(io_), reading(io_), also_deaf(io_);
  // When the loop ends, the IO thread gives the peers one second to read what is pending. Write
  // only a few frames more than fit into a port, so that `reading` can receive all of them in this
  // time, even on a busy machine.
  int fitting = 0;
  RawPeer probe;
  // Nobody reads this port, so the loop below can count how many frames fit before sending fails.
  probe.Initiate(ports_.TakeLocalEndpoint());
  const Bytes frame = Frame(FloodText(0));
  while (platform::SendMachMessage(probe.out, 0, frame, {}, {}) == MachResult::kSuccess) ++fitting;
  for (Connection* connection : {&deaf, &reading, &also_deaf})
    for (int i = 0; i < fitting + 5; ++i) connection->end->Write(BytesOf(FloodText(0)));

  io_.StopSoon();
  // Gives the loop time to end before the first read, so that the rest goes out during the final
  // second and not through the running loop.
  usleep(50'000);
  int received = 0;
  while (reading.peer.Receive()) ++received;
  EXPECT_EQ(received, fitting + 5);
  io_.Stop();
}

TEST_F(ChannelTest, ShutDownGivesUpOnAPeerThatNeverReads) {
  Connection connection(io_);
  const size_t before = test::CountDescriptors();
  for (int i = 0; i < kFlood; ++i) connection.end->Write(BytesOf(FloodText(i)));
  connection.end->Write({}, OneFile("unsent"));
  connection.end.ShutDown();
  // The file was opened after the first count. If that count was 20, the file makes it 21, and the
  // test waits for 18: the file must be closed, and two descriptors of the connection as well.
  EXPECT_TRUE(Eventually([&] { return test::CountDescriptors() <= before - 2; }));
}

// With no time limit, a channel lasts until one of three things happens: its peer has read
// everything, the connection fails, or the thread ends. `reading`, `leaving` and `spoiling`, and
// `deaf` stand for these cases.
TEST_F(ChannelTest, ShutDownWithoutEndLastsUntilThePeerHasReadAllOrFailsOrTheThreadEnds) {
  Connection reading(io_), leaving(io_), spoiling(io_), deaf(io_);
  for (Connection* connection : {&reading, &leaving, &spoiling, &deaf}) {
    for (int i = 0; i < kFlood; ++i) connection->end->Write(BytesOf(FloodText(i)));
    connection->end.ShutDown(base::TimeDelta::Max());
  }
  // This peer sends all its frames before it reads any.
  for (int i = 0; i < kFlood; ++i) reading.peer.Send(Frame(FloodText(i)));
  for (int i = 0; i < kFlood; ++i) ASSERT_EQ(reading.peer.Receive(), FloodText(i));
  EXPECT_EQ(reading.peer.Receive(), std::nullopt);
  leaving.peer = {};
  // Writes a bare byte to the descriptor instead of a port message, which must make the channel
  // fail.
  ASSERT_EQ(write(spoiling.peer.out.get(), "x", 1), 1);
  for (Connection* connection : {&leaving, &spoiling})
    EXPECT_TRUE(Eventually([&] { return connection->end.is_destroyed(); }));
  EXPECT_FALSE(deaf.end.is_destroyed());
  io_.Stop();
  // Checked without waiting: the channel must be gone when `Stop` returns.
  EXPECT_TRUE(deaf.end.is_destroyed());
}

TEST_CHILD(WriteMoreFilesThanMayBeUnderWay) {
  constexpr int kFiles = 60;
  // Opened before the limit is lowered, since opening them would fail afterwards. Descriptors that
  // are already open stay open.
  std::vector<std::vector<PlatformHandle>> files;
  for (int i = 0; i < kFiles; ++i) files.push_back(OneFile("f"));
  IoThread io;
  Connection connection(io);
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit low = {.rlim_cur = kFiles / 3, .rlim_max = limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &low);
  for (auto& file : files) connection.end->Write({}, std::move(file));
  // Lets the IO thread run into the low limit of 20 with 60 files to send. After the limit is
  // restored, the channel must try again by itself, as nothing more is written.
  usleep(50'000);
  setrlimit(RLIMIT_NOFILE, &limit);
  for (int i = 0; i < kFiles; ++i)
    if (!connection.peer.Receive()) return 1;
  return 0;
}

TEST_F(ChannelTest, TriesAgainWhenTooManyDescriptorsAreUnderWay) {
#ifdef TARVEL_SANITIZE
  GTEST_SKIP() << "the sanitizers need descriptors themselves";
#endif
  testing::Child::Options options;
  // Root may be exempt from the limit, so the child then runs as another user.
  if (geteuid() == 0) options.uid = 54'321;
  EXPECT_EQ(testing::Child("WriteMoreFilesThanMayBeUnderWay", {}, options).Wait(), 0);
}

TEST_F(ChannelTest, LeakedRightsOutliveTheChannel) {
  RawPeer peer;
  {
    const End end(io_, {.endpoint = ports_.TakeRemoteEndpoint(), .leak_port_rights = true});
    peer.Initiate(ports_.TakeLocalEndpoint());
  }
  // The channel is gone, but its port must still exist, or this would fail.
  peer.Send(Frame("still open"));
}

// ---- Untrusted peers ----

TEST_F(ChannelTest, UntrustedPeerMaySendOnlySmallFramesAndMemory) {
  // The limit includes the header, so this payload makes a frame of exactly `frame_bytes`, and one
  // more byte is too much.
  const std::string largest(ipc_core::kUntrustedPeerLimits.frame_bytes - 16, 'x');
  Connection large(io_, /*untrusted_peer=*/true);
  large.peer.Send(Frame(largest));
  large.peer.Send(Frame(largest + "x"));
  EXPECT_TRUE(large.end.WaitForEvents(2) == std::vector<std::string>({largest, "malformed"}));

  MachHandle refused[] = {base::Pipe().read_end,
                          base::ScopedMachSendRight(test::FileWith("").release())};
  for (MachHandle& handle : refused) {
    Connection connection(io_, /*untrusted_peer=*/true);
    MachHandle memory = test::FileWith("memory");
    // A file is accepted first, which shows that the error comes from the kind of the second
    // handle and not from sending a handle at all.
    connection.peer.Send(Frame("", 1), {&memory, 1});
    connection.peer.Send(Frame("", 1), {&handle, 1});
    EXPECT_THAT(connection.end.WaitForEvents(2), ElementsAre("+memory", "malformed"));
  }
}

TEST_F(ChannelTest, UntrustedPeerMaySendNoMoreHandlesAtOnceThanAreHeldForThem) {
  constexpr uint16_t kMost = ipc_core::kUntrustedPeerLimits.held_descriptors;
  for (const uint16_t too_many : {kMost + 1, 300}) {
    Connection connection(io_, /*untrusted_peer=*/true);
    for (const uint16_t count : {kMost, too_many}) {
      std::vector<MachHandle> handles;
      for (int i = 0; i < count; ++i) handles.push_back(test::FileWith(""));
      connection.peer.Send(Frame("", count), handles);
    }
    // With an empty payload and empty files, the accepted frame leaves just one plus sign for each
    // handle.
    EXPECT_THAT(connection.end.WaitForEvents(2), ElementsAre(std::string(kMost, '+'), "malformed"));
  }
}

TEST_F(ChannelTest, UntrustedPeerWhoNeverReadsIsDropped) {
  Connection connection(io_, /*untrusted_peer=*/true);
  for (int i = 0; i < 4 * kFlood; ++i) connection.end->Write(BytesOf(FloodText(i)));
  EXPECT_THAT(connection.end.WaitForEvents(1), ElementsAre("disconnected"));
}

TEST_F(ChannelTest, LargeFramesWaitForAUntrustedPeerOnlyToTheirRealSize) {
  Connection connection(io_, /*untrusted_peer=*/true);
  const Bytes large(1'000'000);
  // The number of large frames that may wait for the peer in the channel at once.
  constexpr size_t kMost = ipc_core::kUntrustedPeerLimits.held_bytes / 1'000'000;
  // Half of these frames fit into the port, and the other half wait in the channel.
  for (size_t i = 0; i < 2 * kMost; ++i) connection.end->Write(large);
  for (size_t i = 0; i < 2 * kMost; ++i) ASSERT_TRUE(connection.peer.Receive());
  // One frame more than in the first round, which the limit no longer allows. The first round had
  // to be read completely before, so that it doesn't count any more.
  for (size_t i = 0; i <= 2 * kMost; ++i) connection.end->Write(large);
  EXPECT_THAT(connection.end.WaitForEvents(1), ElementsAre("disconnected"));
  connection.end.ShutDown();
  size_t unread = 0;
  while (connection.peer.Receive()) ++unread;
  // The frames in the port can still be read, but those that waited in the channel are dropped.
  EXPECT_EQ(unread, kMost);
}

TEST_F(ChannelTest, DescriptorsThatWaitForUntrustedPeersCountAgainstThem) {
  const auto budget = base::MakeRefCounted<ipc_core::UntrustedPeerBudget>();
  // With the thread held, nothing can be sent, so each descriptor stays in the channel and counts.
  io_.Hold();
  End end(io_, {ports_.TakeLocalEndpoint(), budget});
  for (size_t i = 0; i < ipc_core::kUntrustedPeerLimits.held_descriptors; ++i)
    end->Write({}, OneFile(""));
  EXPECT_FALSE(budget->is_exceeded());
  // The limit itself is allowed, and the first descriptor beyond it exceeds the budget.
  end->Write({}, OneFile(""));
  ASSERT_TRUE(budget->is_exceeded());
  io_.Release();
  EXPECT_THAT(end.WaitForEvents(1), ElementsAre("handshake failed"));
}

}  // namespace
}  // namespace ferry::core
