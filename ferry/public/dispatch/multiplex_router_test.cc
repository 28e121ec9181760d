/*
 * Feeds hand-built messages into one end of a pipe and checks what a router at the other end
 * passes to its clients or sends back. `Start` connects `peer_` to a new router and attaches
 * `primary_`. A test then writes raw words to `peer_`, runs pending tasks or blocks in a
 * synchronous wait, and compares the letters that a `Client` has collected. A string such as
 * "ab!7bye" shows both the order of the messages and the place of the disconnect notice among
 * them.
 */
#include "ferry/public/dispatch/multiplex_router.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <functional>
#include <map>
#include <string>

#include "base/scheduler/executor/thread.h"
#include "ferry/public/message/test_support.h"
#include "testing/eventually.h"
#include "testing/output.h"

namespace ferry::test {
namespace {

// The tested router is created without the namespace bit, so ids that have the bit belong to the
// peer. A message that brings an id without it, such as 1, breaks the pipe.
constexpr InterfaceId kPeersId = kInterfaceIdNamespaceBit | 1;
constexpr uint32_t kSyncReply = kFlagIsSync | kFlagIsResponse;
const Words kNoParams = {8, 0};
const Words kControlHeader = Header(0xFFFFFFFE, 0, 0, kInvalidInterfaceId);

// Offsets count bytes from the word that holds them: the first 8 after the header leads two words
// on, to the inner structure, whose third word is the id. Its last two words are zero because
// there is no reason; `ClosedWithReason` has an offset there.
Words Closed(InterfaceId id) {
  return kControlHeader + Words{24, 0, 16, 0, 8, 0, 24, 0, id, 0, 0, 0};
}

// The id is 0, which addresses the primary endpoint. The text takes 8 bytes of array header and 3
// characters, hence 11 and 3. The characters share one word with 'b' in the lowest byte, and a
// zero word pads the array to 16 bytes.
Words ClosedWithReason() {
  return kControlHeader + Words{24, 0, 16, 0, 8, 0} + Words{24, 0, 0, 0, 8, 0} +
         Words{24, 0, 7, 0, 8, 0} + Words{11, 3, 'b' | 'y' << 8 | 'e' << 16, 0};
}

// Returns a pipe control message that contains one end of a pipe. Command 1 asks for a pause until
// that pipe is closed. Command 2 asks that the pipe be closed when all earlier messages were
// dispatched.
Words WithPipe(uint32_t command, uint32_t handle_index = 0) {
  // The index selects one of the handles attached to the message. Index 0 is an error if none is
  // attached, and 0xFFFFFFFF means that the handle is missing.
  return kControlHeader + Words{24, 0, 16, command, 8, 0, 16, 0, handle_index, 0};
}

Words Call(char name, InterfaceId to = kPrimaryInterfaceId) {
  return Header(name, 0, 0, to) + kNoParams;
}

Words CallThatBrings(InterfaceId id, InterfaceId to = kPrimaryInterfaceId) {
  Words words = Call('i', to) + Words{12, 1, id, 0};
  // This word is the offset of the array of ids. 24 bytes are six words, so it leads to word 16,
  // where the appended array begins.
  words[10] = 24;
  return words;
}

// Appends the name of each message to `events`. When the peer is gone, appends "!" and the reason.
class Client final : public AttachedEndpointClient {
 public:
  // `handle` must stay declared before `controller`: members are initialized in the order of
  // declaration, and the second initializer uses the first. Messages arrive on the sequence that
  // constructs the client.
  explicit Client(ScopedInterfaceEndpointHandle endpoint)
      : handle(std::move(endpoint)),
        controller(handle.GetGroupController()->AttachEndpointClient(
            handle, this, base::SequencedTaskRunner::GetCurrentDefault())) {}
  // The handle is invalid if a test has closed it with `ResetWithReason`. Otherwise the client
  // must be detached first, since destroying `handle` closes the endpoint.
  ~Client() {
    if (handle.IsValid()) handle.GetGroupController()->DetachEndpointClient(handle);
  }

  bool HandleIncomingMessage(Message* message) override {
    // The letter is added before the callback runs, so that `on_message` can decide by `events`
    // whether a wait is done.
    events += static_cast<char>(message->name());
    if (on_message) on_message();
    return true;
  }
  void NotifyError(const std::optional<DisconnectReason>& reason) override {
    // Later notices are ignored, so there is at most one "!" in `events`.
    if (std::exchange(disconnected_, true)) return;
    events += "!" + (reason ? std::to_string(reason->custom_reason) + reason->description : "");
  }
  bool IsSyncMethod(uint32_t ordinal) const override { return ordinal == 's'; }
  void ForgetAsyncRequest(uint64_t request_id) override { forgotten.push_back(request_id); }

  ScopedInterfaceEndpointHandle handle;
  InterfaceEndpointController* const controller;
  std::function<void()> on_message;
  std::string events;
  std::vector<uint64_t> forgotten;

 private:
  bool disconnected_ = false;
};

class MultiplexRouterTest : public IpcTest {
 protected:
  // Each test must have called `Start`, because `router_` is used here without a check. The client
  // goes first, so it isn't notified of the closing; the last line runs what the router has still
  // posted.
  ~MultiplexRouterTest() override {
    primary_.reset();
    router_->CloseMessagePipe();
    RunUntilIdle();
  }

  // Can be called repeatedly in a test. The old client is detached before its router is replaced,
  // and the new one is attached before anything is read from the pipe.
  void Start(RouterMode mode) {
    MessagePipe pipe;
    peer_ = std::move(pipe.handle1);
    primary_.reset();
    router_ = MultiplexRouter::Create(std::move(pipe.handle0), mode, /*set_namespace_bit=*/false,
                                      base::SequencedTaskRunner::GetCurrentDefault(), "Test");
    primary_.emplace(router_->CreateLocalEndpointHandle(kPrimaryInterfaceId));
    router_->StartReceiving();
  }

  ScopedHandle peer_;
  base::scoped_refptr<MultiplexRouter> router_;
  std::optional<Client> primary_;
};

TEST_F(MultiplexRouterTest, TellsThePeerOfClosedEndpoints) {
  Start(RouterMode::kMultiInterface);
  // The temporary handle dies at the end of the statement, which closes endpoint 5.
  EXPECT_TRUE(router_->CreateLocalEndpointHandle(5).IsValid());
  EXPECT_EQ(ReadWords(peer_), Closed(5));
  // The id is still taken: the router keeps an endpoint until both ends have closed it, and the
  // peer hasn't.
  EXPECT_FALSE(router_->CreateLocalEndpointHandle(5).IsValid());

  router_->DetachEndpointClient(primary_->handle);
  primary_->handle.ResetWithReason(7, "bye");
  EXPECT_EQ(ReadWords(peer_), ClosedWithReason());

  // Closing the primary endpoint without a reason sends no message.
  Start(RouterMode::kSingleInterface);
  primary_.reset();
  EXPECT_EQ(ReadWords(peer_), Words());
}

TEST_F(MultiplexRouterTest, HandsOnThePeersReasonAfterItsMessages) {
  Start(RouterMode::kSingleInterface);
  // Nobody has endpoint 9. The messages about it are dropped and neither reach the primary client
  // nor break the pipe.
  for (const Words& words : {Call('a'), Call('u', 9), Closed(9), Call('b'), ClosedWithReason()})
    WriteWords(peer_, words);
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "ab!7bye");
}

TEST_F(MultiplexRouterTest, BadMessagesBreakThePipe) {
  const struct {
    RouterMode mode;
    Words words;
    const char* log = "";
  } kCases[] = {
      {RouterMode::kSingleInterface, CallThatBrings(kPeersId)},
      {RouterMode::kSingleInterfaceWithSyncMethods, CallThatBrings(kPeersId)},
      {RouterMode::kMultiInterface, CallThatBrings(1)},
      {RouterMode::kSingleInterface, Header('a', kFlagIsSync | kFlagExpectsResponse) + kNoParams},
      {RouterMode::kSingleInterface, Call('a', kInvalidInterfaceId)},
      {RouterMode::kSingleInterface, Header(0xFFFFFFFE, 1, 0, kInvalidInterfaceId) + kNoParams,
       "MESSAGE_HEADER_INVALID_FLAGS"},
      {RouterMode::kSingleInterface, WithPipe(3), "(unknown tag in RunOrClosePipeInput)"},
      {RouterMode::kSingleInterface, WithPipe(1), "ILLEGAL_HANDLE"},
      {RouterMode::kSingleInterface, WithPipe(2, 0xFFFFFFFF), "UNEXPECTED_INVALID_HANDLE"},
  };
  // 'b' follows each bad message and must not arrive, since the pipe is closed by then.
  for (const auto& row : kCases) {
    SCOPED_TRACE(testing::PrintToString(row.words));
    Start(row.mode);
    WriteWords(peer_, row.words);
    WriteWords(peer_, Call('b'));
    EXPECT_THAT(testing::StderrOf(RunUntilIdle), testing::HasSubstr(row.log));
    EXPECT_EQ(primary_->events, "!");
    EXPECT_TRUE(IsPeerClosed(peer_));
  }
}

// 'a' keeps the queue waiting, so the router meets the control message while it can't dispatch it
// yet. That message is a bare header of six words, or 24 bytes, and there is no payload to
// inspect. The error takes effect after 'a' is delivered.
TEST_F(MultiplexRouterTest, LooksAheadSafelyAtAControlMessageWithoutPayload) {
  Start(RouterMode::kMultiInterface);
  ScopedInterfaceEndpointHandle unattached = router_->CreateLocalEndpointHandle(5);
  WriteWords(peer_, Call('a', 5));
  WriteWords(peer_, {24, 0, kInvalidInterfaceId, 0xFFFFFFFE, 0, 0});
  testing::StderrOf([&] {
    RunUntilIdle();
    const Client late(std::move(unattached));
    RunUntilIdle();
    EXPECT_EQ(late.events, "a!");
  });
}

// The primary client ignores the endpoint that 'i' brings, and the second message has no receiver
// at all. In both cases the router closes the endpoint, so that the peer isn't left with a dead
// one. The peer hasn't closed its end, so bringing the same id again is an error.
TEST_F(MultiplexRouterTest, EndpointsThatNobodyTakesAreClosedAndNeverComeTwice) {
  Start(RouterMode::kMultiInterface);
  WriteWords(peer_, CallThatBrings(kPeersId));
  WriteWords(peer_, CallThatBrings(kPeersId + 1, /*to=*/9));
  RunUntilIdle();
  EXPECT_EQ(ReadWords(peer_), Closed(kPeersId));
  EXPECT_EQ(ReadWords(peer_), Closed(kPeersId + 1));
  WriteWords(peer_, CallThatBrings(kPeersId));
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "i!");
}

TEST_F(MultiplexRouterTest, NoMessageWaitsForAnEndpointThatItOrALaterOneBrings) {
  Start(RouterMode::kMultiInterface);
  // No client can attach to this endpoint before the message is delivered, so waiting for one
  // would block the queue forever. The message is dropped and 'a' gets through.
  WriteWords(peer_, CallThatBrings(kPeersId, /*to=*/kPeersId));
  WriteWords(peer_, Call('a'));
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "a");

  // 'b' holds up the queue, so all four messages are in it together. If 'c' waited for the
  // endpoint that the message behind it brings, neither that message nor 'd' would ever be
  // dispatched.
  ScopedInterfaceEndpointHandle unattached = router_->CreateLocalEndpointHandle(5);
  for (const Words& words :
       {Call('b', 5), Call('c', kPeersId + 1), CallThatBrings(kPeersId + 1), Call('d')})
    WriteWords(peer_, words);
  RunUntilIdle();
  const Client late(std::move(unattached));
  RunUntilIdle();
  EXPECT_EQ(late.events, "b");
  EXPECT_EQ(primary_->events, "aid");
}

// 'a' has no client yet and holds back 'b'. The first reply to request 3 is awaited and overtakes
// both. It uses up the registration, so 'q', a second reply with the same id, keeps its place in
// the queue. Request 4 can't be answered once the peer is gone and is forgotten.
TEST_F(MultiplexRouterTest, MessagesWaitInOrderForAClientButAwaitedRepliesOvertake) {
  Start(RouterMode::kMultiInterface);
  ScopedInterfaceEndpointHandle unattached = router_->CreateLocalEndpointHandle(5);
  primary_->controller->RegisterExternalSyncWaiter(3);
  primary_->controller->RegisterExternalSyncWaiter(4);
  for (const Words& words : {Call('a', 5), Call('b'), Header('r', kSyncReply, 3) + kNoParams,
                             Header('q', kSyncReply, 3) + kNoParams}) {
    WriteWords(peer_, words);
  }
  peer_.reset();
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "r");
  EXPECT_THAT(primary_->forgotten, testing::ElementsAre(4));

  // Endpoint 6 is created after the peer has left, and its client is still told of the disconnect.
  const Client late(std::move(unattached)), later(router_->CreateLocalEndpointHandle(6));
  EXPECT_EQ(late.events, "");
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "rbq!");
  EXPECT_EQ(late.events, "a!");
  EXPECT_EQ(later.events, "!");
}

TEST_F(MultiplexRouterTest, PausesUntilAFlushIsComplete) {
  Start(RouterMode::kSingleInterface);
  MessagePipe flush, request;
  WriteWords(peer_, WithPipe(2), std::move(request.handle0));
  // The other end of this pipe is destroyed with the temporary at the end of the statement, so
  // this pause is over at once and 'a' isn't held back.
  WriteWords(peer_, WithPipe(1), MessagePipe().handle0);
  WriteWords(peer_, Call('a'));
  WriteWords(peer_, WithPipe(1), std::move(flush.handle0));
  WriteWords(peer_, Call('b'));
  RunUntilIdle();
  EXPECT_TRUE(IsPeerClosed(request.handle1));
  EXPECT_EQ(primary_->events, "a");
  flush.handle1.reset();
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "ab");
}

// In the first two cases the far end of the flush pipe travels inside 'a', which the pause itself
// holds back. Nobody can close it, so the departure of the peer must end the pause, and 'a' is
// still delivered. In the other two cases `flush` keeps the far end open, and 'a' is lost with the
// pipe.
TEST_F(MultiplexRouterTest, APauseThatNoFlushCanEndEndsWithTheConnection) {
  enum { kPeerLeavesAtOnce, kPeerLeavesLater, kPipeIsBroken, kPipeIsClosed };
  for (const int end : {kPeerLeavesAtOnce, kPeerLeavesLater, kPipeIsBroken, kPipeIsClosed}) {
    SCOPED_TRACE(end);
    const bool peer_leaves = end == kPeerLeavesAtOnce || end == kPeerLeavesLater;
    Start(RouterMode::kSingleInterface);
    MessagePipe flush;
    WriteWords(peer_, WithPipe(1), std::move(flush.handle0));
    WriteWords(peer_, Call('a'), peer_leaves ? std::move(flush.handle1) : ScopedHandle());
    // Without this run, the peer is gone before the router has even read the request for a pause.
    if (end != kPeerLeavesAtOnce) RunUntilIdle();
    EXPECT_EQ(primary_->events, "");
    if (peer_leaves) peer_.reset();
    if (end == kPipeIsBroken) router_->RaiseError();
    if (end == kPipeIsClosed) router_->CloseMessagePipe();
    RunUntilIdle();
    EXPECT_EQ(primary_->events, peer_leaves ? "a!" : "!");
  }
}

TEST_F(MultiplexRouterTest, PausesLeaveNothingBehind) {
  constexpr size_t kPauses = 2000;
  Start(RouterMode::kSingleInterface);
  const auto pause_again_and_again = [&] {
    for (size_t i = 0; i < kPauses; ++i) {
      MessagePipe flush;
      WriteWords(peer_, WithPipe(1), std::move(flush.handle0));
      RunUntilIdle();
      flush.handle1.reset();
      RunUntilIdle();
    }
    // Counts the bytes that are allocated at the moment, over the whole process.
    return mallinfo2().uordblks;
  };
  const size_t warmed_up = pause_again_and_again();
  // The first round fills caches and lazily created objects. The second may add fewer than 2000 *
  // 64 = 128000 bytes, so a leak of 64 bytes per pause is enough to fail.
  EXPECT_LT(pause_again_and_again(), warmed_up + kPauses * 64);
  WriteWords(peer_, Call('a'));
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "a");
}

TEST_F(MultiplexRouterTest, ASynchronousWaitOutlastsAPauseAndTakesAllQueuedSynchronousMessages) {
  Start(RouterMode::kSingleInterfaceWithSyncMethods);
  MessagePipe flush;
  WriteWords(peer_, WithPipe(1), std::move(flush.handle0));
  RunUntilIdle();
  WriteWords(peer_, Call('a'));
  for (const char name : {'p', 'q', 'r'}) WriteWords(peer_, Header(name, kSyncReply) + kNoParams);
  // No task runs between this and `SyncWatch`, so the wait itself has to notice that the pause is
  // over.
  flush.handle1.reset();

  bool done = false;
  primary_->on_message = [&] { done = primary_->events.ends_with('r'); };
  EXPECT_TRUE(primary_->controller->SyncWatch(&done));
  EXPECT_EQ(primary_->events, "pqr");
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "pqra");
}

TEST_F(MultiplexRouterTest, SynchronousMessagesThatWaitedForTheirClientReachItsWaitInOrder) {
  Start(RouterMode::kMultiInterface);
  ScopedInterfaceEndpointHandle unattached = router_->CreateLocalEndpointHandle(5);
  for (const char name : {'p', 'q', 'r'})
    WriteWords(peer_, Header(name, kSyncReply, 0, 5) + kNoParams);
  RunUntilIdle();

  // The replies must still be queued after attaching, because `on_message` is set only afterwards
  // and `done` depends on it.
  Client late(std::move(unattached));
  bool done = false;
  late.on_message = [&] { done = late.events.size() == 3; };
  EXPECT_TRUE(late.controller->SyncWatch(&done));
  EXPECT_EQ(late.events, "pqr");
}

TEST_F(MultiplexRouterTest, AnExclusiveWaitHoldsAllElseBackHoweverItEnds) {
  Start(RouterMode::kMultiInterface);
  WriteWords(peer_, Header('s', kFlagIsSync | kFlagExpectsResponse) + kNoParams);
  WriteWords(peer_, Header('q', kSyncReply, 1) + kNoParams);
  // The next two messages are for another endpoint.
  WriteWords(peer_, Header('r', kSyncReply, 2, 5) + kNoParams);
  WriteWords(peer_, Closed(5));
  WriteWords(peer_, Header('r', kSyncReply, 2) + kNoParams);
  EXPECT_TRUE(primary_->controller->SyncWatchExclusive(2));
  EXPECT_EQ(primary_->events, "r");
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "rsq");

  WriteWords(peer_, Call('a'));
  peer_.reset();
  // The wait fails because the peer is gone, but 'a' and the disconnect notice are left for later
  // tasks.
  EXPECT_FALSE(primary_->controller->SyncWatchExclusive(3));
  EXPECT_EQ(primary_->events, "rsq");
  RunUntilIdle();
  EXPECT_EQ(primary_->events, "rsqa!");

  Start(RouterMode::kMultiInterface);
  // The pipe stays open, but no reply can come from a closed endpoint. The wait must fail instead
  // of blocking.
  WriteWords(peer_, Closed(kPrimaryInterfaceId));
  RunUntilIdle();
  EXPECT_FALSE(primary_->controller->SyncWatchExclusive(4));
}

// Only the order of messages for the same client is fixed.
TEST_F(MultiplexRouterTest, ServesClientsOnTwoThreadsEachInTheOrderOfThePipe) {
  constexpr size_t kRounds = 200;
  Start(RouterMode::kMultiInterface);
  base::Thread thread("other");
  thread.Start();
  std::optional<Client> other;
  const auto answer = [](Client& client) {
    Message same(client.events.back(), 0);
    client.controller->SendMessage(&same);
  };
  thread.task_runner()->PostTask(
      FROM_HERE, base::BindOnce(
                     [&](ScopedInterfaceEndpointHandle handle) {
                       // The client is constructed on the other thread and therefore served there.
                       // Messages can't run before this task ends, so `on_message` is set in time.
                       other.emplace(std::move(handle));
                       other->on_message = [&] {
                         EXPECT_TRUE(thread.task_runner()->BelongsToCurrentThread());
                         answer(*other);
                       };
                     },
                     router_->CreateLocalEndpointHandle(5)));
  primary_->on_message = [&] { answer(*primary_); };
  std::string sent;
  while (sent.size() < kRounds) {
    const bool is_sync = sent.size() % 2;
    // Even positions get a letter from 'a' to 'o', which leaves 's' to the synchronous calls:
    // position 0 gives 'a', 1 gives 's', 2 gives 'c' and 16 gives 'b'.
    sent += is_sync ? 's' : static_cast<char>('a' + sent.size() % 15);
    const uint32_t flags = is_sync ? kFlagIsSync | kFlagExpectsResponse : 0;
    WriteWords(peer_, Header(sent.back(), flags, 0, 5) + kNoParams);
    WriteWords(peer_, Call(sent.back()));
  }

  std::map<InterfaceId, std::string> answers;
  // `RunUntilIdle` serves the primary client, while the other thread works by itself, hence the
  // repeated polling. Answers are sorted by interface id, since those of the two endpoints may
  // interleave freely.
  EXPECT_TRUE(testing::Eventually([&] {
    RunUntilIdle();
    for (Words words; !(words = ReadWords(peer_)).empty();)
      answers[words[2]] += static_cast<char>(words[3]);
    return answers[kPrimaryInterfaceId].size() + answers[5].size() == 2 * kRounds;
  }));
  // The client must be destroyed on its own thread. Stopping the thread before the test returns
  // also matters because its tasks refer to local variables.
  thread.task_runner()->PostTask(FROM_HERE, base::BindOnce([&] { other.reset(); }));
  thread.Stop();
  EXPECT_EQ(answers[kPrimaryInterfaceId], sent);
  EXPECT_EQ(answers[5], sent);
  EXPECT_EQ(ReadWords(peer_), Closed(5));
}

}  // namespace
}  // namespace ferry::test
