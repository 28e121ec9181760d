/*
 * Exercises typed calls between a remote and a receiver over a pipe within one process, and also
 * writes raw messages by hand where one side has to misbehave. Calls land in an implementation
 * object that keeps its reply callbacks, so a test decides when, in which order or whether a reply
 * is sent. What happens is appended to a list of strings, whose order is what most checks compare.
 * Sending only queues work: a test has to flush or run the loop until it is idle before it looks
 * at results. The last part does the same for sets of receivers, where the list also names the
 * caller.
 */
#include "ferry/public/bindings/bindings.h"

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/functional/callback_helpers.h"
#include "base/task/task_annotator.h"
#include "base/trace_event/trace_recording.h"
#include "ferry/public/message/test_support.h"
#include "platform/trace/trace.pb.h"
#include "testing/output.h"

namespace ferry::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The highest `Since` in the list decides the version of the interface, here 2 from the number in
// the reply of `Ask`. Several tests depend on this 2, and on the method numbers 0, 7 and 2 that
// they write into raw headers.
struct Notes {
  static constexpr char kName[] = "test.Notes";
  using Add = Method<0, "Add", void(std::string)>;
  using Ask = Method<7, "Ask", Reply<std::string, Since<2, int32_t>>(Since<1, int32_t>)>;
  using Join = Method<2, "Join", void(PendingReceiver<Notes>)>;
  using All = Methods<Add, Ask, Join>;
};

// Plays the program of an earlier version: it has the same name and the same number for `Ask`, but
// lacks the later parameter, the later reply value and the other methods.
struct OldNotes {
  static constexpr char kName[] = "test.Notes";
  using Ask = Method<7, "Ask", Reply<std::string>()>;
  using All = Methods<Ask>;
};

// Serves both `Notes` and `OldNotes`, so one object can be put behind a receiver of either
// version.
class NotesImpl {
 public:
  void On(Notes::Add, const std::string& note) {
    // The note is appended before `on_add` runs, so it is recorded even if the hook destroys the
    // receiver that is delivering it.
    notes += note;
    if (on_add) on_add(note);
  }
  void On(Notes::Ask, int32_t number, Notes::Ask::Callback reply) {
    // Binds the notes as they are now, not as they are when the reply runs. Running the stored
    // closure sends the reply; destroying it unrun breaks the connection if that is still open.
    replies.push_back(base::BindOnce(std::move(reply), notes, number));
  }
  // The pipe end is kept unbound, which holds the connection open until a test binds or drops it.
  void On(Notes::Join, PendingReceiver<Notes> pending) { joined = std::move(pending); }

  void On(OldNotes::Ask, OldNotes::Ask::Callback reply) { std::move(reply).Run("old"); }

  std::string notes;
  std::function<void(const std::string&)> on_add;
  std::vector<base::OnceClosure> replies;
  PendingReceiver<Notes> joined;
};

class BindingsTest : public IpcTest {
 protected:
  // Returns a callback that appends `event` to `events_`.
  base::OnceClosure Log(std::string event) {
    return base::BindOnce([this, event] { events_.push_back(event); });
  }
  // Returns a callback that appends the reply to `events_`, or "dropped" if it is destroyed without
  // running.
  Notes::Ask::Callback LogReply() {
    // The text is shared by the callback and the closure runner, which is bound as its first
    // argument. If a reply comes, the body replaces "dropped" before the runner is destroyed, so
    // the reply is logged. If the callback is destroyed unrun, the runner logs the initial text.
    // Either way there is exactly one event.
    auto text = std::make_shared<std::string>("dropped");
    return base::BindOnce(
        [text](base::ScopedClosureRunner, std::string notes, int32_t number) {
          *text = notes + std::to_string(number);
        },
        base::ScopedClosureRunner(base::BindOnce([this, text] { events_.push_back(*text); })));
  }

  // Binds the receiver to a new pipe and returns the other end, so that the test can write and read
  // the caller's messages by hand.
  ScopedHandle RawCaller() { return receiver_.BindNewPipeAndPassRemote().PassPipe(); }
  // Binds the remote to a new pipe and returns the other end, so that the test can write and read
  // the receiver's messages by hand.
  ScopedHandle RawServer() { return remote_.BindNewPipeAndPassReceiver().PassPipe(); }

  // Declared before the endpoints, and so destroyed after them: a callback from `LogReply` that is
  // still waiting in `remote_` appends to this list when the remote is destroyed.
  std::vector<std::string> events_;
  NotesImpl impl_;
  Receiver<Notes> receiver_{&impl_};
  // Needs `receiver_` to be constructed already, so the order of these members matters.
  Remote<Notes> remote_{receiver_.BindNewPipeAndPassRemote()};
};

TEST_F(BindingsTest, RepliesFindTheirCallsInAnyOrder) {
  EXPECT_EQ(remote_.version(), 2u);
  remote_.Call<Notes::Add>("a");
  remote_.Call<Notes::Ask>(1, LogReply());
  remote_.Call<Notes::Add>("b");
  remote_.Call<Notes::Ask>(2, LogReply());
  remote_.FlushForTesting();
  ASSERT_EQ(impl_.replies.size(), 2u);
  // Runs the second reply first. It carries the notes from the time of its call, "ab", and the
  // number 2; the first one carries "a" and 1. So a mix-up of callbacks would show in the text.
  std::move(impl_.replies[1]).Run();
  std::move(impl_.replies[0]).Run();
  RunUntilIdle();
  EXPECT_THAT(events_, ElementsAre("ab2", "a1"));
}

TEST_F(BindingsTest, TheTaskKnowsWhichCallItHandles) {
  base::TaskAnnotator::Ipc ipc;
  // The information is copied inside the method because it describes the task that is running at
  // that moment.
  impl_.on_add = [&](auto) { ipc = base::TaskAnnotator::CurrentIpcForThread(); };
  remote_.Call<Notes::Add>("a");
  RunUntilIdle();
  EXPECT_STREQ(ipc.interface_name, "test.Notes");
  EXPECT_STREQ(ipc.method_name, "Add");
}

TEST_F(BindingsTest, InATraceAFlowLeadsFromEachCallToItsMethod) {
  base::trace_event::TraceRecording recording({"idl", "idl.flow"});
  for (const char* note : {"a", "b"}) remote_.Call<Notes::Add>(note);
  RunUntilIdle();
  platform::trace::Trace trace;
  ASSERT_TRUE(trace.ParseFromString(recording.Stop()));
  std::vector<uint64_t> sent, handled;
  for (const auto& packet : trace.packets()) {
    const auto& event = packet.event();
    if (event.name() == "Send ferry message") sent.push_back(event.started_flows(0));
    if (event.name() == "Add") handled.push_back(event.ended_flows(0));
  }
  ASSERT_EQ(sent.size(), 2u);
  EXPECT_NE(sent[0], sent[1]);
  // Comparing the lists in order shows that the first call's flow ends in the first method run and
  // the second's in the second.
  EXPECT_EQ(handled, sent);
}

TEST_F(BindingsTest, OlderAndNewerProgramsCallEachOther) {
  // `RawCaller` moves `receiver_` to a new pipe, so from here the new implementation is called by
  // the old interface.
  Remote<OldNotes> old_remote{PendingRemote<OldNotes>(ScopedMessagePipeHandle(RawCaller()))};
  old_remote.Call<OldNotes::Ask>(
      base::BindOnce([&](std::string text) { events_.push_back(text); }));
  // Set before the loop runs, since `On` takes its copy of the notes when the call is dispatched.
  impl_.notes = "new";
  RunUntilIdle();
  std::move(impl_.replies.at(0)).Run();
  RunUntilIdle();

  // Now the roles are swapped. The old side's reply has no number, so the new caller gets 0 and
  // logs "old0". `Add` doesn't exist in the old interface, so that call closes the pipe, but only
  // after the earlier reply has been delivered.
  Receiver<OldNotes> old_receiver(&impl_,
                                  PendingReceiver<OldNotes>(ScopedMessagePipeHandle(RawServer())));
  remote_.set_disconnect_handler(Log("lost"));
  remote_.Call<Notes::Ask>(5, LogReply());
  remote_.Call<Notes::Add>("unknown");
  EXPECT_THAT(testing::StderrOf(RunUntilIdle), HasSubstr("MESSAGE_HEADER_UNKNOWN_METHOD"));
  EXPECT_THAT(events_, ElementsAre("new", "old0", "lost"));
}

TEST_F(BindingsTest, ALostConnectionIsToldOnceAfterRepliesAndBeforeCallbacksAreDropped) {
  remote_.set_disconnect_handler(Log("replaced"));
  // Takes the place of the handler set just before, so "replaced" must not appear among the
  // events.
  remote_.set_disconnect_with_reason_handler(
      base::BindOnce([&](uint32_t reason, const std::string& text) {
        events_.push_back(std::to_string(reason) + text);
      }));
  remote_.Call<Notes::Ask>(1, LogReply());
  remote_.Call<Notes::Ask>(2, LogReply());
  RunUntilIdle();
  std::move(impl_.replies[1]).Run();
  receiver_.ResetWithReason(5, "bye");
  // The receiver is already reset, so running this reply has no effect, and its call counts as
  // unanswered.
  std::move(impl_.replies[0]).Run();
  // The remote learns of the loss only when its sequence handles it, which the flush below brings
  // about.
  EXPECT_TRUE(remote_.is_connected());
  remote_.FlushForTesting();
  // The notes are empty, so the reply to the second call reads just "2". It was sent before the
  // reset and therefore comes first; the unanswered callback is destroyed only after the handler
  // has run.
  EXPECT_THAT(events_, ElementsAre("2", "5bye", "dropped"));
  EXPECT_FALSE(remote_.is_connected());

  events_.clear();
  // The loss has already been reported, so a handler set now doesn't run, and a new call merely
  // has its callback destroyed.
  remote_.set_disconnect_handler(Log("too late"));
  remote_.Call<Notes::Ask>(3, LogReply());
  remote_.FlushForTesting();
  EXPECT_THAT(events_, ElementsAre("dropped"));
}

TEST_F(BindingsTest, CallsOfARemoteThatIsGoneStillArrive) {
  receiver_.set_disconnect_handler(base::BindOnce([&] { impl_.notes += "!"; }));
  remote_.set_disconnect_handler(Log("never"));
  remote_.Call<Notes::Add>("a");
  remote_.Call<Notes::Ask>(1, LogReply());
  // Destroys the waiting callback, which logs "dropped", and silences the remote's own handler.
  // The two messages already in the pipe are still delivered, and the receiver's handler adds "!"
  // after them.
  remote_.reset();
  EXPECT_FALSE(remote_.is_bound());
  RunUntilIdle();
  EXPECT_EQ(impl_.notes, "a!");
  EXPECT_THAT(events_, ElementsAre("dropped"));
}

TEST_F(BindingsTest, AReplyThatIsDroppedOnAnyThreadBreaksTheConnection) {
  for (const bool elsewhere : {false, true}) {
    events_.clear();
    remote_.Bind(receiver_.BindNewPipeAndPassRemote());
    remote_.set_disconnect_handler(Log("lost"));
    remote_.Call<Notes::Ask>(1, LogReply());
    RunUntilIdle();
    const auto drop = [&] { impl_.replies.clear(); };
    // The thread is joined at once, so the reply is certainly gone before the loop runs.
    elsewhere ? std::thread(drop).join() : drop();
    RunUntilIdle();
    EXPECT_THAT(events_, ElementsAre("lost", "dropped"));
  }
}

TEST_F(BindingsTest, CallbacksMayDestroyTheirOwnEndInTheMiddleOfABurst) {
  for (int i = 0; i < 3; ++i)
    remote_.Call<Notes::Ask>(i, base::BindOnce([&](std::string, int32_t) { remote_.reset(); }));
  remote_.Call<Notes::Ask>(3, LogReply());
  RunUntilIdle();
  for (base::OnceClosure& reply : impl_.replies) std::move(reply).Run();
  RunUntilIdle();
  EXPECT_THAT(events_, ElementsAre("dropped"));

  auto receiver = std::make_unique<Receiver<Notes>>(&impl_, remote_.BindNewPipeAndPassReceiver());
  impl_.on_add = [&](const std::string& note) {
    // Destroys the receiver from within the method it is calling. "b" is already recorded, "c"
    // must not arrive, so the notes end as "ab".
    if (note == "b") receiver.reset();
  };
  // The remote is reset from its own disconnect handler, the counterpart of the case above.
  remote_.set_disconnect_handler(base::BindOnce([&] { remote_.reset(); }));
  for (const char* note : {"a", "b", "c"}) remote_.Call<Notes::Add>(note);
  RunUntilIdle();
  EXPECT_EQ(impl_.notes, "ab");
  EXPECT_FALSE(remote_.is_bound());
}

// Exactly what a remote writes for `Ask` with the number 0, as
// `ARemoteHangsUpOnAnythingButItsReplies` checks.
const Words kAskParams = {16, 1, 0, 0};
const Words kAskReply = {16, 0, 8, 0, 8, 0};

// Builds the body of a control message: `tag` selects the kind of request or answer, and `member`
// holds its content. The name in the header decides which set of tags applies, so the same tag
// means different things under 0xFFFFFFFF and 0xFFFFFFFE.
Words Control(uint32_t tag, const Words& member) { return Words{24, 0, 16, tag, 8, 0} + member; }

TEST_F(BindingsTest, AReceiverHangsUpOnBadRequests) {
  const struct {
    Words words;
    const char* log;
  } kCases[] = {
      {Header(1) + Words{8, 0}, "MESSAGE_HEADER_UNKNOWN_METHOD"},
      {Header(7) + kAskParams, "MESSAGE_HEADER_INVALID_FLAGS"},
      {Header(7, kFlagIsResponse, 1) + kAskReply, "MESSAGE_HEADER_INVALID_FLAGS"},
      {Header(0, kFlagExpectsResponse, 1) + kAskReply, "MESSAGE_HEADER_INVALID_FLAGS"},
      {Header(0) + Words{16, 0, 0, 0}, "Message 0 rejected by interface test.Notes"},
      {Header(7, kFlagExpectsResponse | kFlagIsSync, 1) + kAskParams, ""},
      // Each of the next two control messages has the name (the first number) that the other one
      // should have.
      {Header(0xFFFFFFFF) + Control(0, {16, 0, 2, 0}), "Message 4294967295 rejected"},
      {Header(0xFFFFFFFE, 1) + Control(1, {8, 0}), "Message 4294967294 rejected"},
      {Header(0xFFFFFFFF, 1) + Control(2, {8, 0}), "(unknown tag in RunInput)"},
      {Header(0xFFFFFFFF, 1) + Words{24, 0, 0, 0, 0, 0}, "(null field 1)"},
      {Header(0xFFFFFFFF, kFlagIsResponse) + Words{24, 0, 0, 0, 0, 0}, "rejected"},
      {Header(0xFFFFFFFE) + Control(0, {16, 0, 3, 0}), "rejected"},
      {Header(0xFFFFFFFE) + Control(2, {8, 0}), "rejected"},
      {Header(0xFFFFFFFE) + Control(3, {8, 0}), "rejected"},
      {Header(0xFFFFFFFE) + Control(4, {8, 0}), "(unknown tag in RunOrClosePipeInput)"},
      // This message is valid, and says that the peer has closed its endpoint. So the call that the
      // test sends next is rejected.
      {Header(0xFFFFFFFE, 0, 0, kInvalidInterfaceId) + Control(0, {24, 0, 0, 0, 0, 0}),
       "Message 7 rejected"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(testing::PrintToString(row.words));
    int disconnects = 0;
    const ScopedHandle peer = RawCaller();
    receiver_.set_disconnect_handler(Count(&disconnects));
    WriteWords(peer, row.words);
    // A valid call follows each row. It must not reach the implementation, which shows that
    // nothing is dispatched after the pipe was given up. In the last row this call is itself what
    // gets rejected.
    WriteWords(peer, Header(7, kFlagExpectsResponse, 2) + kAskParams);
    // An empty `log` matches any output, so that row checks only that the pipe is closed.
    EXPECT_THAT(testing::StderrOf(RunUntilIdle), HasSubstr(row.log));
    EXPECT_EQ(disconnects, 1);
    EXPECT_TRUE(IsPeerClosed(peer));
    EXPECT_TRUE(impl_.replies.empty());
  }
}

TEST_F(BindingsTest, ARemoteHangsUpOnAnythingButItsReplies) {
  const Words kCases[] = {
      Header(0) + kAskReply,
      Header(7, kFlagExpectsResponse, 1) + kAskParams,
      Header(7, kFlagIsResponse, 2) + kAskReply,
      Header(7, kFlagIsResponse | kFlagIsSync, 1) + kAskReply,
      Header(7, kFlagIsResponse, 1) + Words{16, 0, 0, 0},
      Header(0, kFlagIsResponse, 1) + kAskReply,
      // Nothing has validated this reply, because `ValidateResponseGeneric` lets all replies to
      // control messages pass. So the reply must not reach the callback of `Ask`.
      Header(0xFFFFFFFF, kFlagIsResponse, 1) + kAskReply,
  };
  for (const Words& words : kCases) {
    SCOPED_TRACE(testing::PrintToString(words));
    events_.clear();
    const ScopedHandle peer = RawServer();
    remote_.set_disconnect_handler(Log("lost"));
    remote_.Call<Notes::Ask>(0, LogReply());
    // Shows that the waiting call has the request number 1. Rows with that number are therefore
    // refused for another reason, and the row with 2 because no call waits for it.
    EXPECT_EQ(ReadWords(peer), Header(7, kFlagExpectsResponse, 1) + kAskParams);
    WriteWords(peer, words);
    testing::StderrOf(RunUntilIdle);
    // The order is left open, because only the fact that the call ends without a reply matters
    // here.
    EXPECT_THAT(events_, testing::UnorderedElementsAre("lost", "dropped"));
  }
}

TEST_F(BindingsTest, AReceiverTellsItsVersionAndAnswersFlushes) {
  const ScopedHandle peer = RawCaller();
  // Demands version 2, which `Notes` has, so the pipe stays open. The same message with 3 is among
  // the bad requests above.
  WriteWords(peer, Header(0xFFFFFFFE) + Control(0, {16, 0, 2, 0}));
  WriteWords(peer, Header(0xFFFFFFFF, kFlagExpectsResponse, 4) + Control(0, {8, 0}));
  WriteWords(peer, Header(0xFFFFFFFF, kFlagExpectsResponse, 5) + Control(1, {8, 0}));
  RunUntilIdle();
  // The answers bear the request numbers 4 and 5 of their questions, and the first one tells the
  // version, 2.
  EXPECT_EQ(ReadWords(peer), Header(0xFFFFFFFF, kFlagIsResponse, 4) + Control(0, {16, 0, 2, 0}));
  EXPECT_EQ(ReadWords(peer), (Header(0xFFFFFFFF, kFlagIsResponse, 5) + Words{24, 0, 0, 0, 0, 0}));
  EXPECT_FALSE(IsPeerClosed(peer));
}

TEST_F(BindingsTest, AReceiverIsIdleOnlyWithoutOwedRepliesAndFurtherConnections) {
  const Words ack = Header(0xFFFFFFFE) + Control(2, {8, 0});
  const Words idle = Header(0xFFFFFFFE) + Control(3, {8, 0});
  const ScopedHandle peer = RawCaller();
  MessagePipe further;
  // Turns on the reports that the rest of the test reads. The two messages after it are
  // acknowledged one by one, this one isn't.
  WriteWords(peer, Header(0xFFFFFFFE) + Control(1, {16, 0, 0, 0}));
  WriteWords(peer, Header(7, kFlagExpectsResponse, 1) + kAskParams);
  WriteWords(peer, Header(2) + Words{16, 0, 0, 0}, std::move(further.handle0));
  RunUntilIdle();
  EXPECT_EQ(ReadWords(peer), ack);
  EXPECT_EQ(ReadWords(peer), ack);

  // Binding the end that came with `Join` keeps that further connection alive, so paying the owed
  // reply isn't enough to become idle.
  Receiver<Notes> second(&impl_, std::move(impl_.joined));
  std::move(impl_.replies.at(0)).Run();
  RunUntilIdle();
  // The word at index 3 of a message is its method number, so this is the reply of `Ask`. The
  // empty read after it shows that no idle report was sent.
  EXPECT_EQ(ReadWords(peer).at(3), 7u);
  EXPECT_EQ(ReadWords(peer), Words());

  second.reset();
  RunUntilIdle();
  EXPECT_EQ(ReadWords(peer), idle);
  EXPECT_EQ(ReadWords(peer), Words());

  WriteWords(peer, Header(7, kFlagExpectsResponse, 2) + kAskParams);
  RunUntilIdle();
  EXPECT_EQ(ReadWords(peer), ack);
  EXPECT_EQ(ReadWords(peer), Words());
  // No further connection is left now, so the receiver reports that it is idle right after this
  // reply.
  std::move(impl_.replies.at(1)).Run();
  RunUntilIdle();
  EXPECT_EQ(ReadWords(peer).at(3), 7u);
  EXPECT_EQ(ReadWords(peer), idle);
}

TEST_F(BindingsTest, ASelfOwningReceiverGoesWithItsConnection) {
  auto impl = std::make_unique<NotesImpl>();
  // This closure is never run. It only holds a runner that logs "destroyed" when the
  // implementation is deleted.
  impl->replies.push_back(
      base::DoNothingWithBoundArgs(base::ScopedClosureRunner(Log("destroyed"))));
  impl->on_add = [&](const std::string& note) { events_.push_back(note); };
  const auto receiver =
      SelfOwningReceiver<Notes>::Create(std::move(impl), remote_.BindNewPipeAndPassReceiver());
  receiver->set_disconnect_handler(Log("lost"));
  remote_.Call<Notes::Add>("a");
  remote_.reset();
  RunUntilIdle();
  EXPECT_THAT(events_, ElementsAre("a", "lost", "destroyed"));
  // `receiver` doesn't own the object and becomes null when the object deletes itself.
  EXPECT_FALSE(receiver);
}

// Doesn't use the fixture, because the executor has to end before the endpoints do.
TEST(BindingsShutdownTest, EndpointsAndRepliesMayOutliveTheTasksOfTheirThread) {
  const IpcSupportThread ipc;
  NotesImpl impl;
  Receiver<Notes> receiver(&impl);
  Remote<Notes> remote;
  {
    const base::SingleThreadTaskExecutor executor;
    remote.Bind(receiver.BindNewPipeAndPassRemote());
    remote.Call<Notes::Ask>(1, base::DoNothing());
    // Makes sure that `Ask` has been dispatched and its reply stored. The `Add` after it is still
    // waiting when the executor is destroyed, and must not be dispatched later.
    remote.FlushForTesting();
    remote.Call<Notes::Add>("never dispatched");
  }
  ASSERT_EQ(impl.replies.size(), 1u);
  // Dropping an owed reply and resetting both ends has to work although this thread no longer runs
  // tasks.
  impl.replies.clear();
  remote.reset();
  receiver.reset();
  EXPECT_EQ(impl.notes, "");
}

class ReceiverSetTest : public IpcTest {
 protected:
  // The set numbers its receivers from 1 in the order in which they are added. Tests rely on root
  // being 1 and guest being 2.
  ReceiverSetTest() {
    EXPECT_EQ(set_->Add(&impl_, root_.BindNewPipeAndPassReceiver(), "root"), 1u);
    EXPECT_EQ(set_->Add(&impl_, guest_.BindNewPipeAndPassReceiver(), "guest"), 2u);
    set_->set_disconnect_handler(base::BindRepeating([this] { NoteCaller("lost"); }));
  }

  // Logs for example "a:guest2". Requires that `set_` still exists and is meaningful only while
  // the set runs a method or its disconnect handler.
  void NoteCaller(const std::string& what) {
    callers_.push_back(what + ":" + set_->current_context() +
                       std::to_string(set_->current_receiver()));
  }

  NotesImpl impl_;
  // Optional, so that a test can destroy the set while it is in use.
  std::optional<ReceiverSet<Notes, std::string>> set_{std::in_place};
  Remote<Notes> root_, guest_;
  std::vector<std::string> callers_;
};

TEST_F(ReceiverSetTest, TellsWhoCallsAndWhoIsGone) {
  impl_.on_add = [&](const std::string& note) { NoteCaller(note); };
  guest_.Call<Notes::Add>("a");
  guest_.reset();
  RunUntilIdle();
  root_.Call<Notes::Add>("b");
  RunUntilIdle();
  // Outside of a call there is no current receiver, which the number 0 expresses.
  EXPECT_EQ(set_->current_receiver(), 0u);

  // The guest's receiver went with its connection, so there is nothing left to remove. Removing
  // root succeeds but doesn't run the disconnect handler: no "lost:root1" is logged.
  EXPECT_FALSE(set_->Remove(2));
  EXPECT_TRUE(set_->Remove(1));
  RunUntilIdle();
  EXPECT_FALSE(root_.is_connected());
  EXPECT_THAT(callers_, ElementsAre("a:guest2", "lost:guest2", "b:root1"));
  // Numbers aren't reused: 1 and 2 are free by now, yet the next receiver gets 3.
  EXPECT_EQ(set_->Add(&impl_, root_.BindNewPipeAndPassReceiver()), 3u);
}

// Turns every message away before dispatch. After such a refusal the second function must not be
// called, so it reports a test failure.
struct RefuseAll : MessageFilter {
  bool WillDispatch(Message*) override { return false; }
  void DidDispatchOrReject(Message*, bool) override { ADD_FAILURE(); }
};

TEST_F(ReceiverSetTest, TheCallerIsTheSameAgainWhateverHappensInANestedLoop) {
  Remote<Notes> third;
  set_->Add(&impl_, third.BindNewPipeAndPassReceiver(), "third", std::make_unique<RefuseAll>());
  impl_.on_add = [&](const std::string& note) {
    if (note == "outer") {
      root_.Call<Notes::Add>("inner");
      root_.Call<Notes::Add>("remove");
      // Runs a nested loop within the guest's call, so root's calls are handled in the middle of
      // it. "between" then checks that the guest is the current caller again.
      RunUntilIdle();
      NoteCaller("between");
      // The refusal closes this connection, so the disconnect handler runs for `third` inside the
      // nested loop and changes the current caller once more.
      third.Call<Notes::Add>("refused");
      RunUntilIdle();
    }
    // Removes the receiver that is making this very call. Its number and context must stay
    // readable until the method returns, hence "remove:root1".
    if (note == "remove") set_->Remove(1);
    NoteCaller(note);
  };
  guest_.Call<Notes::Add>("outer");
  RunUntilIdle();
  EXPECT_THAT(callers_, ElementsAre("inner:root1", "remove:root1", "between:guest2", "lost:third3",
                                    "outer:guest2"));
}

TEST_F(ReceiverSetTest, MayBeDestroyedByAMethod) {
  // The set is destroyed while it dispatches root's call. The guest's message is already waiting
  // but must not be delivered, so the notes stay "a".
  impl_.on_add = [&](auto) { set_.reset(); };
  root_.Call<Notes::Add>("a");
  guest_.Call<Notes::Add>("b");
  RunUntilIdle();
  EXPECT_EQ(impl_.notes, "a");
  EXPECT_FALSE(guest_.is_connected());
}

TEST_F(ReceiverSetTest, MayBeDestroyedByItsDisconnectHandler) {
  set_->set_disconnect_handler(base::BindRepeating([&] { set_.reset(); }));
  // Both connections are lost before the loop runs, so the handler destroys the set while the
  // other loss is still to be handled.
  guest_.reset();
  root_.reset();
  RunUntilIdle();
  EXPECT_FALSE(set_);
}

}  // namespace
}  // namespace ferry::test
