// Tests of message pipes and data pipes between real processes.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <memory>
#include <optional>
#include <random>
#include <thread>

#include "base/functional/bind.h"
#include "base/synchronization/waitable_event.h"
#include "ferry/platform/platform_channel.h"
#include "ferry/public/system/data_pipe.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/public/system/message_pipe.h"
#include "ferry/public/system/trap.h"
#include "ferry/public/system/wrapped_handles.h"
#include "ferry/public/watchers/wait.h"
#include "ferry/testing/descriptors.h"
#include "ferry/testing/pipes.h"
#include "ipc_core/ipc_core.h"
#include "testing/eventually.h"

namespace ferry {
namespace {

using enum FerryResult;
using namespace test;
using testing::Eventually;
using Region = base::PlatformSharedMemoryRegion;

ScopedHandle WrappedFile(const std::string& text) {
  return WrapPlatformHandle(PlatformHandle(FileWith(text)));
}

std::string RandomText(size_t size, uint32_t seed) {
  std::minstd_rand random(seed + 1);
  std::string text(size, 0);
  for (char& c : text) c = static_cast<char>(random());
  return text;
}

TEST_CHILD(Echo) {
  const IpcSupportThread ipc;
  Echo(ConnectToParent());
  return 0;
}

class ConnectionTest : public testing::Test {
 protected:
  const IpcSupportThread ipc_;
};

TEST_F(ConnectionTest, CarriesAllSizesAndManyDescriptorsBothWaysAtOnce) {
  constexpr struct {
    size_t bytes, files;
  } kMessages[] = {{0, 0},      {1, 1},   {100, 0},       {4096, 3}, {16 << 10, 0},
                   {70'000, 0}, {0, 253}, {8 << 20, 300}, {7, 0}};
  Peer peer("Echo");
  ScopedHandle pipe = peer.Connect();
  // The peer sends the first messages back while the later ones are being written.
  for (const auto& [bytes, files] : kMessages) {
    std::vector<ScopedHandle> handles;
    for (size_t i = 0; i < files; ++i) handles.push_back(WrappedFile(std::to_string(i)));
    ASSERT_EQ(Write(pipe, RandomText(bytes, files), std::move(handles)), kOk);
  }
  for (const auto& [bytes, files] : kMessages) {
    std::vector<ScopedHandle> handles;
    ASSERT_TRUE(Read(pipe, &handles) == RandomText(bytes, files)) << bytes;
    ASSERT_EQ(handles.size(), files);
    for (size_t i = 0; i < files; ++i)
      ASSERT_EQ(TextOf(UnwrapPlatformHandle(std::move(handles[i])).TakeFD()), std::to_string(i));
  }
  pipe.reset();
  EXPECT_EQ(peer->Wait(), 0);
}

TEST_F(ConnectionTest, HandleThatCannotTravelIsRefusedAndThePipeGoesOn) {
  Peer peer("Echo");
  const ScopedHandle pipe = peer.Connect();
  Write(pipe, "hello");
  ASSERT_EQ(Read(pipe), "hello");
  PlatformHandleRecord nothing;
  FerryHandle empty;
  ASSERT_EQ(FerryWrapPlatformHandle(&nothing, nullptr, &empty), kOk);
  EXPECT_EQ(Write(pipe, "", HandlesOf(ScopedHandle(empty))), kInvalidArgument);
  Write(pipe, "still there");
  EXPECT_EQ(Read(pipe), "still there");
}

TEST_F(ConnectionTest, RightsAndSharedMemoryComeBackAsTheyLeft) {
  Peer peer("Echo");
  const ScopedHandle pipe = peer.Connect();
  PlatformChannel port;
  Region region = Region::CreateWritable(5000);
  const base::SharedMemoryMapping writable = region.Map();
  const base::UnguessableToken guid = region.guid();
  ASSERT_TRUE(region.ConvertToReadOnly());
  Write(pipe, "",
        HandlesOf(WrapPlatformHandle(port.TakeLocalEndpoint().TakePlatformHandle()),
                  WrapPlatformHandle(port.TakeRemoteEndpoint().TakePlatformHandle()),
                  WrapSharedMemoryRegion(std::move(region))));

  std::vector<ScopedHandle> handles;
  ASSERT_TRUE(Read(pipe, &handles));
  ASSERT_EQ(handles.size(), 3u);
  EXPECT_EQ(UnwrapPlatformHandle(std::move(handles[0])).type(), PlatformHandleType::kMachSendRight);
  EXPECT_EQ(UnwrapPlatformHandle(std::move(handles[1])).type(),
            PlatformHandleType::kMachReceiveRight);
  region = UnwrapSharedMemoryRegion(ScopedSharedBufferHandle(std::move(handles[2])));
  ASSERT_TRUE(region.IsValid());
  EXPECT_EQ(region.mode(), Region::Mode::kReadOnly);
  EXPECT_EQ(region.guid(), guid);
  writable.memory()[4999] = 7;
  EXPECT_EQ(region.Map().memory().back(), 7);
}

TEST_F(ConnectionTest, DataPipeLosesNothingWhileItsEndsTravel) {
  Peer peer("Echo");
  const ScopedHandle pipe = peer.Connect();
  DataPipe data({.element_size = 3, .capacity = 100});
  ScopedHandle producer = std::move(data.producer), consumer = std::move(data.consumer);
  const std::string sent = RandomText(6000, 0);
  std::string received;
  for (size_t written = 0, round = 0; received.size() < sent.size(); ++round) {
    uint32_t count = std::min<size_t>(60, sent.size() - written);
    if (FerryWriteData(producer.get(), sent.data() + written, &count, nullptr) == kOk)
      written += count;
    ScopedHandle& traveller = round % 2 ? producer : consumer;
    Write(pipe, "", HandlesOf(std::move(traveller)));
    traveller = ReadHandle(pipe);
    ASSERT_TRUE(traveller);
    char bytes[42];
    count = sizeof(bytes);
    if (FerryReadData(consumer.get(), nullptr, bytes, &count) == kOk) received.append(bytes, count);
  }
  EXPECT_TRUE(received == sent);
  producer.reset();
  EXPECT_EQ(Wait(consumer.get(), kSignalReadable), kFailedPrecondition);
}

TEST_F(ConnectionTest, ContextIsSerializedWhenItLeavesAndTakesADataPipeAlong) {
  Peer peer("Echo");
  const ScopedHandle pipe = peer.Connect();
  DataPipe data;
  ScopedMessageHandle message = CreateMessage();
  const auto serialize = [](FerryMessageHandle message, uintptr_t context) {
    const FerryHandle handle = reinterpret_cast<ScopedHandle*>(context)->release();
    constexpr Options kCommit = {.flags = kAppendCommitSize};
    void* buffer;
    FerryAppendMessageData(message, 2, &handle, 1, &kCommit, &buffer, nullptr);
    memcpy(buffer, "hi", 2);
  };
  const auto destroy = [](uintptr_t context) { delete reinterpret_cast<ScopedHandle*>(context); };
  FerrySetMessageContext(message.get(),
                         reinterpret_cast<uintptr_t>(new ScopedHandle(std::move(data.consumer))),
                         serialize, destroy, nullptr);
  ASSERT_EQ(FerryWriteMessage(pipe.get(), message.release(), nullptr), kOk);

  std::vector<ScopedHandle> handles;
  ASSERT_EQ(Read(pipe, &handles), "hi");
  ASSERT_EQ(handles.size(), 1u);
  uint32_t count = 1;
  ASSERT_EQ(FerryWriteData(data.producer.get(), "x", &count, nullptr), kOk);
  EXPECT_EQ(Wait(handles[0].get(), kSignalReadable), kOk);
}

TEST_F(ConnectionTest, WatchOfAPipeEndsWhenThatLeavesTheProcess) {
  static FerryResult last_event;
  last_event = kUnknown;
  Peer peer("Echo");
  const ScopedHandle pipe = peer.Connect();
  Write(pipe, "connected");
  ASSERT_TRUE(Read(pipe));
  const ScopedTrapHandle trap =
      CreateTrap([](const TrapEvent* event) { last_event = event->result; });
  MessagePipe sent;
  FerryAddTrigger(trap.get(), sent.handle0.get(), kSignalReadable,
                  TriggerCondition::kSignalsSatisfied, 1, nullptr);
  Write(pipe, "", HandlesOf(std::move(sent.handle0)));
  EXPECT_TRUE(ReadHandle(pipe));
  EXPECT_EQ(last_event, kCancelled);
  EXPECT_EQ(FerryArmTrap(trap.get(), nullptr, nullptr, nullptr), kNotFound);
}

TEST_F(ConnectionTest, AnEventThatWaitsForAHandlerWithinACallIsWithinItToo) {
  static ScopedHandle remote;
  static MessagePipe local;
  static ScopedTrapHandle trap;
  static std::atomic<int> num_events;
  static std::thread::id thread_of_last;
  static uint32_t flags_of_last;
  num_events = 0;
  Peer peer("Echo");
  remote = peer.Connect();
  local = MessagePipe();
  trap = CreateTrap([](const TrapEvent* event) {
    if (event->result != kOk) return;
    thread_of_last = std::this_thread::get_id();
    flags_of_last = event->flags;
    if (++num_events == 2) return;
    Read(local.handle0);
    EXPECT_EQ(FerryArmTrap(trap.get(), nullptr, nullptr, nullptr), kOk);
    Write(remote, "");
    EXPECT_TRUE(Eventually([] { return remote.QuerySignalsState().satisfied & kSignalReadable; }));
    usleep(20'000);
  });
  for (const FerryHandle pipe : {remote.get(), local.handle0.get()}) {
    FerryAddTrigger(trap.get(), pipe, kSignalReadable, TriggerCondition::kSignalsSatisfied, pipe,
                    nullptr);
  }
  ASSERT_EQ(FerryArmTrap(trap.get(), nullptr, nullptr, nullptr), kOk);
  Write(local.handle1, "");
  ASSERT_TRUE(Eventually([] { return num_events == 2; }));
  // The first event runs the handler on this thread, within the call of `Write`. Normally the
  // second event arrives on the IPC thread while this handler is still running. The IPC thread then
  // leaves the event to this thread, which delivers it within the call of `Write`, too. On a busy
  // machine, the handler may already have returned. Then the IPC thread delivers the event itself,
  // outside any call.
  EXPECT_EQ(flags_of_last,
            thread_of_last == std::this_thread::get_id() ? kTrapEventWithinApiCall : 0);
  trap.reset();
  remote.reset();
  local = {};
}

// Receives a pipe from the parent, and sends back every message that arrives on that pipe.
TEST_CHILD(EchoOnSentPipe) {
  const IpcSupportThread ipc;
  const ScopedHandle parent = ConnectToParent();
  Echo(ReadHandle(parent));
  return 0;
}

// Receives a pipe from the parent. Writes greetings to that pipe and expects each of them back.
TEST_CHILD(GreetOnSentPipe) {
  const IpcSupportThread ipc;
  const ScopedHandle parent = ConnectToParent();
  const ScopedHandle pipe = ReadHandle(parent);
  for (int i = 0; i < 100; ++i) {
    Write(pipe, "greeting");
    if (Read(pipe) != "greeting") return 1;
  }
  return 0;
}

TEST_F(ConnectionTest, PipeBetweenTwoChildrenWorksAndCloses) {
  Peer echo("EchoOnSentPipe"), greeter("GreetOnSentPipe");
  const ScopedHandle to_echo = echo.Connect(), to_greeter = greeter.Connect();
  MessagePipe between;
  Write(to_echo, "", HandlesOf(std::move(between.handle0)));
  Write(to_greeter, "", HandlesOf(std::move(between.handle1)));
  EXPECT_EQ(greeter->Wait(), 0);
  EXPECT_EQ(echo->Wait(), 0);
}

// The file descriptor over which a child reports to its parent. The tests that use it block the
// message pipes, so the reports can't be sent as messages.
constexpr int kReports = 4;

void Report() { CHECK(write(kReports, "", 1) == 1); }

// An `IpcSupportThread` for a child whose last messages are read only while the child is ending.
// The destructor of `IpcSupportThread` normally waits one second for that, which can be too short
// on a busy machine. So during the destructor, the clock of this process advances only when it is
// read, and only by 10 microseconds each time. The second then lasts for minutes.
//
// A child that has read its clock 200 times must be waiting for its last messages to be read. It
// reports that to the parent.
class PatientIpcSupport {
 public:
  PatientIpcSupport() {
    base::g_time_ticks_now_function = &Now;
    support_.emplace();
  }
  ~PatientIpcSupport() {
    end_ = clock_();
    is_ending_ = true;
  }

 private:
  static base::TimeTicks Now() {
    if (!is_ending_) return clock_();
    const int num_looks = ++num_looks_;
    if (num_looks == 200) Report();
    return end_ + base::Microseconds(10 * num_looks);
  }

  static inline const base::TimeTicksNowFunction clock_ = base::g_time_ticks_now_function;
  static inline base::TimeTicks end_;
  static inline std::atomic<bool> is_ending_ = false;
  static inline std::atomic<int> num_looks_ = 0;

  std::optional<IpcSupportThread> support_;
};

// A child that calls `Report`. The parent can wait for these reports.
class ReportingPeer : public Peer {
 public:
  explicit ReportingPeer(const std::string& name, base::Pipe reports = {})
      : Peer(name, {}, {.fds = {{reports.write_end.get(), kReports}}}),
        reports_(std::move(reports.read_end)) {}

  // Returns false if the child has ended without a report.
  bool WaitForReport() {
    char report;
    return read(reports_.get(), &report, 1) == 1;
  }

 private:
  const base::ScopedFD reports_;
};

TEST_CHILD(WriteLastWordsToSentPipe) {
  const PatientIpcSupport ipc;
  const ScopedHandle parent = ConnectToParent();
  const ScopedHandle first = ReadHandle(parent), second = ReadHandle(parent);
  Write(parent, "wait");
  Write(second, "over the parent");
  Report();
  if (!Read(first)) return 1;
  Write(second, "directly");
  return 0;
}

TEST_CHILD(ReadLastWordsFromSentPipe) {
  const IpcSupportThread ipc;
  const ScopedHandle parent = ConnectToParent();
  const ScopedHandle first = ReadHandle(parent), second = ReadHandle(parent);
  // This process has just offered the writer a shorter route for the second pipe. The offer and
  // this message travel over the same connection. So the writer knows the shorter route when it
  // reads this message.
  Write(first, "");
  return Read(second) == "over the parent" && Read(second) == "directly" && !Read(second) ? 0 : 1;
}

TEST_F(ConnectionTest, LastWordsOnAPipeFromAThirdProcessArriveThoughTheirWaysDiffer) {
  static base::WaitableEvent may_pass_on;
  may_pass_on.Reset();
  ReportingPeer writer("WriteLastWordsToSentPipe");
  Peer reader("ReadLastWordsFromSentPipe");
  const ScopedHandle to_writer = writer.Connect(), to_reader = reader.Connect();
  // The trap's handler runs when the writer's first message arrives, and blocks the thread that
  // receives messages. So everything that the writer sends later waits in this process until
  // `may_pass_on` is signalled.
  const ScopedTrapHandle trap = CreateTrap([](const TrapEvent* event) {
    if (event->result == kOk) may_pass_on.Wait();
  });
  FerryAddTrigger(trap.get(), to_writer.get(), kSignalReadable, TriggerCondition::kSignalsSatisfied,
                  1, nullptr);
  ASSERT_EQ(FerryArmTrap(trap.get(), nullptr, nullptr, nullptr), kOk);

  MessagePipe first, second;
  Write(to_writer, "", HandlesOf(std::move(first.handle0)));
  Write(to_reader, "", HandlesOf(std::move(first.handle1)));
  // Waits until the first pipe connects the writer and the reader directly, and no longer through
  // this process.
  ASSERT_TRUE(Eventually([] { return !ipc_core::HasUnfinishedRoutes(); }));

  Write(to_writer, "", HandlesOf(std::move(second.handle0)));
  EXPECT_TRUE(writer.WaitForReport());
  Write(to_reader, "", HandlesOf(std::move(second.handle1)));
  EXPECT_TRUE(writer.WaitForReport()) << "it has ended without waiting for the reader";
  may_pass_on.Signal();
  EXPECT_EQ(reader->Wait(), 0);
  EXPECT_EQ(writer->Wait(), 0);
}

TEST_F(ConnectionTest, KilledPeerClosesEveryPipeAndLeavesNoDescriptor) {
  std::minstd_rand random(1);
  size_t descriptors = 0;
  for (int round = 0; round < 30; ++round) {
    base::WaitableEvent gone;
    {
      Peer peer("Echo");
      const ScopedHandle pipe = peer.Connect(0, base::BindOnce([&] { gone.Signal(); }));
      std::vector<ScopedHandle> kept;
      for (int i = 0; i < 20; ++i) {
        MessagePipe further;
        Write(pipe, RandomText(random() % 40'000, i),
              HandlesOf(std::move(further.handle1), WrappedFile("file"), DataPipe().consumer));
        kept.push_back(std::move(further.handle0));
      }
      for (int answers = random() % 8; answers > 0; --answers) ASSERT_TRUE(Read(pipe));
      peer->Kill();
      while (Read(pipe)) {
      }
      for (const ScopedHandle& further : kept) EXPECT_EQ(Read(further), std::nullopt);
    }
    gone.Wait();
    if (round == 0) descriptors = CountDescriptors();
  }
  EXPECT_TRUE(Eventually([&] { return CountDescriptors() <= descriptors + 1; }));
}

// The queue of a port has room for this many messages. Further messages would have to wait for the
// reader, and an ending process waits for one second only.
constexpr int kBurst = 200;

TEST_CHILD(WriteBurstAndExit) {
  const IpcSupportThread ipc;
  const ScopedHandle pipe = ConnectToParent();
  if (!Read(pipe)) return 1;
  for (int i = 0; i < kBurst; ++i) Write(pipe, std::to_string(i));
  return 0;
}

TEST_F(ConnectionTest, AllThatAPeerWroteBeforeItEndedArrives) {
  Peer peer("WriteBurstAndExit");
  const ScopedHandle pipe = peer.Connect();
  Write(pipe, "go");
  EXPECT_EQ(peer->Wait(), 0);
  for (int i = 0; i < kBurst; ++i) ASSERT_EQ(Read(pipe), std::to_string(i));
  EXPECT_EQ(Read(pipe), std::nullopt);
}

TEST_CHILD(WriteAndExit) {
  const PatientIpcSupport ipc;
  Write(ConnectToParent(), "done");
  return 0;
}

TEST_F(ConnectionTest, WhatAPeerWroteBeforeTheConnectionWasMadeArrivesToo) {
  ReportingPeer peer("WriteAndExit");
  EXPECT_TRUE(peer.WaitForReport()) << "it has ended without waiting for the connection";
  EXPECT_EQ(Read(peer.Connect()), "done");
}

// Makes a second connection if the parent's first message contains an endpoint. Then counts the
// messages that arrive over the first connection. Returns their number divided by 100, because an
// exit code must be below 256.
TEST_CHILD(CountMessages) {
  const IpcSupportThread ipc;
  const ScopedHandle pipe = ConnectToParent();
  ScopedHandle newer;
  std::vector<ScopedHandle> handles;
  if (!Read(pipe, &handles)) return -1;
  if (!handles.empty()) {
    PlatformChannelEndpoint endpoint(UnwrapPlatformHandle(std::move(handles[0])));
    newer = IsolatedConnection().Connect(std::move(endpoint));
    Write(newer, "connected");
  }
  Write(pipe, "ready");
  int count = 0;
  while (Read(pipe) == std::to_string(count)) ++count;
  return count / 100;
}

TEST_F(ConnectionTest, ReaderThatStandsStillLosesNothingOfALinkThatIsNeededNoLonger) {
  constexpr int kMany = 20'000;
  Peer untrusted_peer("CountMessages"), peer("CountMessages");
  ScopedHandle to_untrusted_peer = untrusted_peer.Connect(kInvitationUntrustedPeer),
               to_peer = peer.Connect();
  PlatformChannel channel;
  Write(to_untrusted_peer, "");
  Write(to_peer, "",
        HandlesOf(WrapPlatformHandle(channel.TakeRemoteEndpoint().TakePlatformHandle())));
  const ScopedHandle newer = IsolatedConnection().Connect(channel.TakeLocalEndpoint());
  ASSERT_EQ(Read(newer), "connected");
  for (const ScopedHandle* pipe : {&to_untrusted_peer, &to_peer}) ASSERT_EQ(Read(*pipe), "ready");

  for (Peer* reader : {&untrusted_peer, &peer}) (*reader)->Kill(SIGSTOP);
  for (ScopedHandle* pipe : {&to_untrusted_peer, &to_peer}) {
    for (int i = 0; i < kMany; ++i) Write(*pipe, std::to_string(i));
    pipe->reset();
  }
  usleep(1'500'000);
  for (Peer* reader : {&untrusted_peer, &peer}) {
    (*reader)->Kill(SIGCONT);
    EXPECT_EQ((*reader)->Wait(), kMany / 100);
  }
}

// Makes a further connection over each endpoint that the parent sends, and sends back every message
// that arrives over that connection.
TEST_CHILD(EchoOnFurtherConnections) {
  const IpcSupportThread ipc;
  const ScopedHandle parent = ConnectToParent();
  Write(parent, "ready");
  while (ScopedHandle wrapped = ReadHandle(parent)) {
    PlatformChannelEndpoint endpoint(UnwrapPlatformHandle(std::move(wrapped)));
    Echo(IsolatedConnection().Connect(std::move(endpoint)));
  }
  return 0;
}

TEST_F(ConnectionTest, ManyConnectionsToOneProcessWorkAndLeaveNothing) {
  Peer peer("EchoOnFurtherConnections");
  const ScopedHandle first = peer.Connect();
  ASSERT_EQ(Read(first), "ready");
  const size_t with_first = CountDescriptors();
  for (int i = 0; i < 300; ++i) {
    PlatformChannel channel;
    Write(first, "",
          HandlesOf(WrapPlatformHandle(channel.TakeRemoteEndpoint().TakePlatformHandle())));
    const ScopedHandle further = IsolatedConnection().Connect(channel.TakeLocalEndpoint());
    Write(further, "again");
    ASSERT_EQ(Read(further), "again") << i;
  }
  // Besides the first connection, only the latest one is left. It has two ports.
  EXPECT_TRUE(Eventually([&] { return CountDescriptors() <= with_first + 2; }));
}

TEST_CHILD(EchoOnSentPipeThenToParent) {
  const IpcSupportThread ipc;
  const ScopedHandle parent = ConnectToParent();
  Echo(ReadHandle(parent));
  Echo(parent);
  return 0;
}

TEST_F(ConnectionTest, MessageThatNoPortTakesBreaksOnlyItsOwnPipe) {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  if (limit.rlim_max < 2 * platform::kMaxMachMessageHandles) GTEST_SKIP() << "Too few descriptors.";
  setrlimit(RLIMIT_NOFILE, &limit);

  Peer peer("EchoOnSentPipeThenToParent");
  const ScopedHandle pipe = peer.Connect();
  MessagePipe further;
  Write(pipe, "", HandlesOf(std::move(further.handle1)));
  std::vector<ScopedHandle> files(platform::kMaxMachMessageHandles + 1);
  for (ScopedHandle& file : files) file = WrappedFile("");
  Write(further.handle0, "too much", std::move(files));
  EXPECT_EQ(Read(further.handle0), std::nullopt);
  Write(pipe, "still there");
  EXPECT_EQ(Read(pipe), "still there");
}

TEST_CHILD(EchoOnSecondNamedPipe) {
  const IpcSupportThread ipc({.is_broker_process = false});
  IncomingInvitation invitation = IncomingInvitation::Accept(TakeParentEndpoint());
  if (Read(invitation.ExtractMessagePipe(uint64_t{2}))) return 1;
  if (Read(invitation.ExtractMessagePipe("any name")) != "first") return 2;
  Echo(invitation.ExtractMessagePipe(uint64_t{1}));
  return 0;
}

TEST_F(ConnectionTest, InvitationBringsItsPipesToAProcessThatIsNoBroker) {
  Peer peer("EchoOnSecondNamedPipe");
  OutgoingInvitation invitation;
  const ScopedHandle first = invitation.AttachMessagePipe("some name");
  ScopedHandle second = invitation.AttachMessagePipe(uint64_t{1});
  EXPECT_FALSE(invitation.AttachMessagePipe(uint64_t{7}));
  Write(first, "first");
  OutgoingInvitation::Send(std::move(invitation), {}, peer.TakeEndpoint());
  Write(second, "second");
  EXPECT_EQ(Read(second), "second");
  second.reset();
  EXPECT_EQ(peer->Wait(), 0);
}

TEST_CHILD(EchoWithInheritedBroker) {
  const IpcSupportThread ipc({.is_broker_process = false});
  const ScopedHandle parent =
      IncomingInvitation::Accept(TakeParentEndpoint(), kInvitationShareBroker)
          .ExtractMessagePipe("");
  Echo(ReadHandle(parent));
  return 0;
}

TEST_CHILD(PassPipeOnToOwnChild) {
  const IpcSupportThread ipc({.is_broker_process = false});
  const ScopedHandle parent =
      IncomingInvitation::Accept(TakeParentEndpoint()).ExtractMessagePipe("");
  Peer child("EchoWithInheritedBroker");
  OutgoingInvitation invitation;
  invitation.set_extra_flags(kInvitationShareBroker);
  const ScopedHandle to_child = invitation.AttachMessagePipe("");
  OutgoingInvitation::Send(std::move(invitation), {}, child.TakeEndpoint());
  Write(to_child, "", HandlesOf(ReadHandle(parent)));
  return child->Wait();
}

TEST_F(ConnectionTest, ChildSharesItsBrokerWithAGrandchild) {
  Peer peer("PassPipeOnToOwnChild");
  OutgoingInvitation invitation;
  const ScopedHandle to_child = invitation.AttachMessagePipe("");
  OutgoingInvitation::Send(std::move(invitation), {}, peer.TakeEndpoint());
  MessagePipe to_grandchild;
  Write(to_child, "", HandlesOf(std::move(to_grandchild.handle1)));
  Write(to_grandchild.handle0, "far", HandlesOf(WrappedFile("file")));
  EXPECT_EQ(TextOf(UnwrapPlatformHandle(ReadHandle(to_grandchild.handle0)).TakeFD()), "file");
  to_grandchild.handle0.reset();
  EXPECT_EQ(peer->Wait(), 0);
}

TEST_F(ConnectionTest, InvitationWithAGapFailsAndReleasesEverything) {
  PlatformChannel channel;
  OutgoingInvitation invitation;
  const ScopedHandle pipe = invitation.AttachMessagePipe(uint64_t{2});
  bool gone = false;
  OutgoingInvitation::Send(std::move(invitation), {}, channel.TakeLocalEndpoint(),
                           base::BindOnce([&] { gone = true; }));
  EXPECT_TRUE(gone);
  EXPECT_EQ(Read(pipe), std::nullopt);
  EXPECT_EQ(Read(IncomingInvitation::AcceptIsolated(channel.TakeRemoteEndpoint())), std::nullopt);
}

TEST_F(ConnectionTest, BadMessageIsReportedWithWhereItCameFrom) {
  static std::string report;
  FerrySetDefaultProcessErrorHandler(
      [](const ProcessErrorDetails* details) {
        report.assign(details->text, details->text_length);
      },
      nullptr);
  FerryNotifyBadMessage(CreateMessage().get(), "local", 5, nullptr);
  EXPECT_EQ(report, "local");

  Peer peer("Echo");
  const ScopedHandle pipe = peer.Connect();
  Write(pipe, "");
  ASSERT_EQ(Wait(pipe.get(), kSignalReadable), kOk);
  FerryMessageHandle message;
  ASSERT_EQ(FerryReadMessage(pipe.get(), nullptr, &message), kOk);
  FerryNotifyBadMessage(ScopedMessageHandle(message).get(), "remote", 6, nullptr);
  EXPECT_EQ(report, "Received bad user message: remote");
  FerrySetDefaultProcessErrorHandler(nullptr, nullptr);
}

// ---- Untrusted peers ----

TEST_CHILD(Misbehave) {
  const IpcSupportThread ipc;
  const ScopedHandle pipe = ConnectToParent();
  const std::string& how = argv[0];
  std::vector<ScopedHandle> kept;
  const auto once = [&] {
    if (how == "large") return Write(pipe, std::string(2 << 20, 'x'));
    if (how == "flood") return Write(pipe, "x");
    if (how == "file") {
      base::ScopedFD file(open("/dev/null", O_RDONLY | O_CLOEXEC));
      return Write(pipe, "", HandlesOf(WrapPlatformHandle(PlatformHandle(std::move(file)))));
    }
    if (how == "memory") return Write(pipe, "", HandlesOf(WrappedFile("")));
    if (how == "ring") return Write(pipe, "", HandlesOf(DataPipe({.capacity = 1 << 30}).consumer));
    MessagePipe further;
    kept.push_back(std::move(further.handle0));
    return Write(pipe, "", HandlesOf(std::move(further.handle1)));
  };
  // Waits until the connection is established. Before that, everything that this process writes
  // would pile up in this process.
  if (!Read(pipe)) return 1;
  const bool first_is_enough = how == "large" || how == "file" || how == "ring";
  while (once() == kOk && !first_is_enough) {
  }
  Read(pipe);
  return 0;
}

TEST_F(ConnectionTest, UntrustedPeerWhoAsksTooMuchIsDroppedWhileOthersAreServed) {
  Peer friendly("Echo");
  const ScopedHandle served = friendly.Connect(kInvitationUntrustedPeer);
  for (const char* how : {"large", "flood", "file", "memory", "ring", "pipes"}) {
    SCOPED_TRACE(how);
    base::WaitableEvent gone;
    Peer untrusted_peer("Misbehave", {how});
    const ScopedHandle unread =
        untrusted_peer.Connect(kInvitationUntrustedPeer, base::BindOnce([&] { gone.Signal(); }));
    Write(unread, "go");
    EXPECT_EQ(untrusted_peer->Wait(), 0);
    EXPECT_EQ(Wait(unread.get(), kSignalPeerClosed), kOk);
    while (Read(unread)) {
    }
    gone.Wait();
    Write(served, how, HandlesOf(MessagePipe().handle0));
    EXPECT_EQ(Read(served), how);
  }
}

// Replies to each message with a message that isn't serialized yet: it has a context, from which
// `serialize` writes the bytes when the message is sent. The IPC core sends such a message as a
// parcel within a parcel.
TEST_CHILD(SendLargeContextsOnRequest) {
  const IpcSupportThread ipc;
  const ScopedHandle pipe = ConnectToParent();
  const auto serialize = [](FerryMessageHandle message, uintptr_t size) {
    constexpr Options kCommit = {.flags = kAppendCommitSize};
    void* buffer;
    FerryAppendMessageData(message, size, nullptr, 0, &kCommit, &buffer, nullptr);
    memset(buffer, 'x', size);
  };
  while (Read(pipe)) {
    ScopedMessageHandle message = CreateMessage();
    FerrySetMessageContext(message.get(), 1'000'000, serialize, nullptr, nullptr);
    FerryWriteMessage(pipe.get(), message.release(), nullptr);
  }
  return 0;
}

TEST_F(ConnectionTest, UntrustedPeersMessagesCountAfterTheyAreRead) {
  Peer untrusted_peer("SendLargeContextsOnRequest");
  const ScopedHandle pipe = untrusted_peer.Connect(kInvitationUntrustedPeer);
  std::vector<ScopedMessageHandle> kept;
  while (kept.size() < 20 && Write(pipe, "next") == kOk &&
         Wait(pipe.get(), kSignalReadable) == kOk) {
    FerryMessageHandle message;
    ASSERT_EQ(FerryReadMessage(pipe.get(), nullptr, &message), kOk);
    kept.emplace_back(message);
  }
  EXPECT_EQ(kept.size(), 8u);
}

// Sits between the two sides of a connection and forwards their messages. Damages some of the
// messages that the accepting side sends.
class Vandal {
 public:
  Vandal(PlatformChannelEndpoint to_accepting_side, uint32_t seed)
      : to_peer_(to_accepting_side.TakePlatformHandle().TakeMachSendRight()), random_(seed) {
    from_us_ = ports_.TakeRemoteEndpoint().TakePlatformHandle().TakeMachReceiveRight();
    thread_ = std::jthread([this] { Run(); });
  }

  PlatformChannelEndpoint TakeEndpoint() { return ports_.TakeLocalEndpoint(); }

 private:
  static bool Receive(const base::ScopedMachReceiveRight& from, platform::MachMessage* message) {
    return ReceiveMachMessage(from, message) == platform::MachResult::kSuccess;
  }
  static void Send(const base::ScopedMachSendRight& to, platform::MachMessage& message) {
    (void)platform::SendMachMessage(to, message.id, message.bytes, message.handles);
  }

  void Run() {
    platform::MachMessage message;
    base::ScopedMachReceiveRight from_peer;
    base::ScopedMachSendRight to_us;
    CHECK(Receive(from_us_, &message) && platform::CreateMachPort(&from_peer, &to_us));
    std::swap(to_us, std::get<base::ScopedMachSendRight>(message.handles[0]));
    Send(to_peer_, message);
    const std::jthread undamaged([this] {
      for (platform::MachMessage ours; Receive(from_us_, &ours);) Send(to_peer_, ours);
      to_peer_.reset();
    });
    // Some damage makes both sides wait for each other for ever. So this loop also ends when the
    // peer has been silent for 100 ms.
    while (ReceiveMachMessage(from_peer, &message, base::Milliseconds(100)) ==
           platform::MachResult::kSuccess) {
      if (random_() % 6 == 0) {
        constexpr uint8_t kValues[] = {0, 1, 2, 3, 5, 8, 0x40, 0x7F, 0x80, 0xFF};
        message.bytes[random_() % message.bytes.size()] = kValues[random_() % std::size(kValues)];
      }
      Send(to_us, message);
    }
    to_us.reset();
  }

  PlatformChannel ports_;
  base::ScopedMachReceiveRight from_us_;
  base::ScopedMachSendRight to_peer_;
  std::minstd_rand random_;
  std::jthread thread_;
};

TEST_F(ConnectionTest, DamagedTrafficEndsAtMostItsOwnConnection) {
  Peer peer("EchoOnFurtherConnections");
  const ScopedHandle control = peer.Connect();
  for (uint32_t seed = 1; seed <= 100; ++seed) {
    PlatformChannel channel;
    Write(control, "",
          HandlesOf(WrapPlatformHandle(channel.TakeRemoteEndpoint().TakePlatformHandle())));
    Vandal vandal(channel.TakeLocalEndpoint(), seed);
    const ScopedHandle pipe =
        IsolatedConnection().Connect(vandal.TakeEndpoint(), {}, kInvitationUntrustedPeer);
    MessagePipe further;
    DataPipe data;
    Write(pipe, "pipe", HandlesOf(std::move(further.handle1)));
    Write(pipe, "data", HandlesOf(std::move(data.producer), WrappedFile("file")));
    Write(pipe, "memory", HandlesOf(WrapSharedMemoryRegion(Region::CreateUnsafe(100))));
    Write(further.handle0, "follows");
    std::vector<ScopedHandle> handles;
    for (int i = 0; i < 3 && Read(pipe, &handles); ++i) {
      for (const ScopedHandle& handle : handles) {
        uint32_t count = 8;
        FerryWriteData(handle.get(), "12345678", &count, nullptr);
        Write(handle, "back");
      }
    }
  }
  EXPECT_FALSE(control.QuerySignalsState().satisfied & kSignalPeerClosed);
}

TEST_CHILD(Flood) {
  const IpcSupportThread ipc;
  const ScopedHandle pipe = ConnectToParent();
  if (!Read(pipe)) return 1;
  while (Write(pipe, "x") == kOk) {
  }
  return 0;
}

TEST(IpcSupportThreadTest, EndsThoughAPeerKeepsSending) {
  Peer peer("Flood");
  ScopedHandle pipe;
  {
    const IpcSupportThread ipc;
    pipe = peer.Connect();
    Write(pipe, "go");
    ASSERT_EQ(Read(pipe), "x");
  }
  EXPECT_EQ(peer->Wait(), 0);
}

// A connection that can tell whether it has ended and released everything.
class WatchedConnection {
 public:
  explicit WatchedConnection(PlatformChannelEndpoint endpoint)
      : pipe_(OutgoingInvitation::SendIsolated(std::move(endpoint), "", {}, 0,
                                               base::BindOnce([gone = gone_] { *gone = true; }))) {}

  const ScopedHandle& pipe() const { return pipe_; }
  bool HasEnded() const {
    return *gone_ && (pipe_.QuerySignalsState().satisfied & kSignalPeerClosed);
  }

 private:
  const std::shared_ptr<std::atomic<bool>> gone_ = std::make_shared<std::atomic<bool>>(false);
  const ScopedHandle pipe_;
};

TEST(IpcSupportThreadTest, TakesItsConnectionsAlongHoweverFarTheyHaveCome) {
  Peer peer("Echo");
  // Nobody uses the other ends of these channels, so connections over them are never established.
  PlatformChannel called, calling, abandoned;
  std::optional<IpcSupportThread> ipc(std::in_place);
  const WatchedConnection established(peer.TakeEndpoint()), greeting(called.TakeLocalEndpoint()),
      awaiting_greeting(calling.TakeRemoteEndpoint());
  // This connection must also end when `ipc` is destroyed. Otherwise, the leak sanitizer reports
  // its routers, which hold references to each other until the message has been sent.
  Write(IsolatedConnection().Connect(abandoned.TakeLocalEndpoint()), "unsent");
  Write(established.pipe(), "hello");
  ASSERT_EQ(Read(established.pipe()), "hello");
  ipc.reset();
  EXPECT_TRUE(established.HasEnded());
  EXPECT_TRUE(greeting.HasEnded());
  EXPECT_TRUE(awaiting_greeting.HasEnded());
  EXPECT_EQ(peer->Wait(), 0);
}

TEST_F(ConnectionTest, EndsIfItsThreadEndsBeforeItCanStart) {
  PlatformChannel early, late;
  std::optional<base::SingleThreadTaskExecutor> never_run(std::in_place,
                                                          base::MessagePumpType::kIO);
  const ScopedIPCSupport support(never_run->task_runner(), ScopedIPCSupport::ShutdownPolicy::kFast);
  const WatchedConnection waiting(early.TakeLocalEndpoint());
  EXPECT_FALSE(waiting.HasEnded());
  never_run.reset();
  EXPECT_TRUE(waiting.HasEnded());
  EXPECT_TRUE(WatchedConnection(late.TakeLocalEndpoint()).HasEnded());
}

}  // namespace
}  // namespace ferry
