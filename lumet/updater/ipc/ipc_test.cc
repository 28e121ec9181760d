// Tests proxies and stubs together in one process. A process can't connect to its own ports. So a
// child process (`Relay`) owns the port that the proxies call, and forwards all messages to the
// stubs. Since the relay already uses the port's real name, the stubs use the name that belongs to
// the other scope.

#include <gmock/gmock.h>

#include <algorithm>
#include <iostream>
#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool_instance.h"
#include "components/named_ferry_ipc_server/dialer.h"
#include "components/named_ferry_ipc_server/message_pipe_server.h"
#include "ferry/public/bindings/remote.h"
#include "ferry/public/message/test_support.h"
#include "lumet/updater/ipc/dialer.h"
#include "lumet/updater/ipc/interfaces.h"
#include "lumet/updater/ipc/update_service_internal_proxy.h"
#include "lumet/updater/ipc/update_service_internal_stub.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/ipc/update_service_stub.h"
#include "lumet/updater/testing/test_machine.h"
#include "lumet/updater/util/paths.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace updater {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Priority = UpdateService_Priority;
using Result = UpdateService_Result;
using SameVersion = UpdateService_PolicySameVersionUpdate;

// The values differ from field to field, so two swapped fields would show up in a comparison.
// `downloaded_bytes` needs more than 32 bits and `error_code` is negative, so a lost upper half or
// a lost sign would show up too.
const UpdateState kState = {.app_id = "notes",
                            .state = UpdateState_State::kPatching,
                            .next_version = "2.0",
                            .downloaded_bytes = int64_t{1} << 40,
                            .total_bytes = 5,
                            .install_progress = 40,
                            .error_category = 3,
                            .error_code = -4,
                            .extra_code1 = 7,
                            .installer_text = "text",
                            .installer_cmd_line = "line"};

// Joins its arguments with single spaces, so `Words("CancelInstalls", "x")` gives "CancelInstalls
// x". A `bool` becomes 0 or 1. An empty last argument leaves a space at the end, which some
// expected texts below contain.
std::string Words(const auto&... words) {
  std::ostringstream text;
  ((text << words << ' '), ...);
  // Cuts off the space after the last word. Without any words, the length wraps around to the
  // largest `size_t`, and `substr` returns the empty text.
  return text.str().substr(0, text.str().size() - 1);
}

// Gives a plain closure the signature of `UpdateService::Callback`, so that `held` can also store
// the ends of `RunPeriodicTasks`. The result is dropped.
void EndAnyway(base::OnceClosure done, Result) { std::move(done).Run(); }

// Records the calls that it receives. Operations, such as `Update`, report `kState` and end with
// kRetryLater. If `holds` is true, operations don't end, and their callbacks are kept in `held`.
class FakeService final : public UpdateService {
 public:
  void GetVersion(base::OnceCallback<void(const base::Version&)> callback) override {
    std::move(callback).Run(version);
  }
  // Answers with the number of the reason, so the caller can see which reason arrived here.
  void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) override {
    std::move(callback).Run(static_cast<int>(reason));
  }
  // The negative answer shows whether the sign survives the way back.
  void RegisterApp(const RegistrationRequest& request,
                   base::OnceCallback<void(int)> callback) override {
    calls.push_back(Words("RegisterApp", request.app_id, request.keeps_place));
    std::move(callback).Run(-1);
  }
  // One application has an empty `ap_key` and the other has none, since a reader must be able to
  // tell these cases apart. The answer is bound first, so that it can be given at once or late
  // without a second copy of the code.
  void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) override {
    base::OnceClosure answer = base::BindOnce(
        std::move(callback),
        std::vector<AppState>{{.app_id = "a", .ap_key = ""}, {.app_id = "b", .cohort = "c"}});
    if (questions_to_hold == 0) return std::move(answer).Run();
    // Each late answer uses up one unit. Once the number is 0, questions are answered at once
    // again.
    --questions_to_hold;
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(FROM_HERE, std::move(answer),
                                                                    base::Milliseconds(100));
  }
  // Reports no states, so it can't go through `Operate`. When held, it adds an entry to `held` but
  // none to `states`.
  void RunPeriodicTasks(base::OnceClosure callback) override {
    calls.push_back("RunPeriodicTasks");
    if (holds) return held.push_back(base::BindOnce(&EndAnyway, std::move(callback)));
    std::move(callback).Run();
  }
  void CheckForUpdate(const std::string& id, Priority priority, SameVersion same_version,
                      const std::string& language, StateChangeCallback state,
                      Callback done) override {
    // The priority is recorded as a number, 1 for kBackground and 2 for kForeground, while
    // `same_version` is recorded by its name.
    Operate(Words("CheckForUpdate", id, static_cast<int>(priority), same_version, language), state,
            std::move(done));
  }
  void Update(const std::string& id, const std::string& index, Priority priority,
              SameVersion same_version, const std::string& language, StateChangeCallback state,
              Callback done) override {
    Operate(Words("Update", id, index, static_cast<int>(priority), same_version, language), state,
            std::move(done));
  }
  void UpdateAll(StateChangeCallback state, Callback done) override {
    Operate("UpdateAll", state, std::move(done));
  }
  void Install(const RegistrationRequest& request, const std::string& data,
               const std::string& index, Priority priority, const std::string& language,
               StateChangeCallback state, Callback done) override {
    Operate(Words("Install", request.app_id, data, index, static_cast<int>(priority), language),
            state, std::move(done));
  }
  void CancelInstalls(const std::string& id) override {
    calls.push_back(Words("CancelInstalls", id));
  }
  void RunInstaller(const std::string& id, const base::FilePath& path, const std::string& arguments,
                    const std::string& data, const std::string& settings,
                    const std::string& language, StateChangeCallback state,
                    Callback done) override {
    Operate(Words("RunInstaller", id, path.value(), arguments, data, settings, language), state,
            std::move(done));
  }
  // The two times differ, so that a swap of `last_checked` and `last_started` would be noticed.
  void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) override {
    std::move(callback).Run({"1.2",
                             {"1.0", "1.1"},
                             base::Time::FromInternalValue(5),
                             base::Time::FromInternalValue(6)});
  }
  void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) override {
    std::move(callback).Run("{}");
  }

  // Tests replace this with an invalid version to imitate an updater that isn't the active one.
  base::Version version{"1.2"};
  // Read when a call arrives. A change affects later calls, but not those that are already in
  // `held`.
  bool holds = false;
  int questions_to_hold = 0;  // The number of questions that will be answered 100 ms late.
  // The ends of unfinished calls, oldest first. Destroying an entry without running it means that
  // the call ends without a result.
  std::vector<Callback> held;
  // One entry for each operation that went through `Operate`, even if the operation has ended.
  // Indexes here needn't match those in `held`.
  std::vector<StateChangeCallback> states;
  // Holds only registrations, cancellations, periodic tasks and operations. Methods that just read
  // something leave no entry.
  std::vector<std::string> calls;

 private:
  // The state is reported before the operation ends, so a client gets exactly one state before the
  // result. `state` is also kept, so that a test can report further states later.
  void Operate(std::string call, const StateChangeCallback& state, Callback done) {
    calls.push_back(std::move(call));
    state.Run(kState);
    states.push_back(state);
    if (holds) return held.push_back(std::move(done));
    std::move(done).Run(Result::kRetryLater);
  }
};

// The scope that the test's own user doesn't have: kUser for root, kSystem for anybody else.
UpdaterScope OtherScope() {
  return TestMachine::IsRoot() ? UpdaterScope::kUser : UpdaterScope::kSystem;
}

// Declared here because `CopyMessages` and `Join` call each other.
void Join(ferry::ScopedHandle a, ferry::ScopedHandle b);

// Reads the messages that have arrived at `from`, and writes them to `to`. Returns false if the
// peer of `from` has closed its end.
//
// A message can contain an end of another pipe. That pipe would connect the test's process with
// itself, which isn't possible. So the message gets an end of a new pipe instead, and `Join`
// forwards the messages between the two pipes.
bool CopyMessages(const ferry::ScopedHandle& from, const ferry::ScopedHandle& to) {
  // This must be asked before reading. If the peer has closed its end by now, nothing more can
  // arrive, and the loop below reads all that is left. If it were asked after the loop, a message
  // written just before the closing could be lost.
  const bool is_last_time = ferry::test::IsPeerClosed(from);
  for (;;) {
    std::vector<uint8_t> bytes;
    std::vector<ferry::ScopedHandle> pipes;
    // Reading fails when no message is left. That ends this round, but the connection only ends if
    // the peer was already gone at the start.
    if (ferry::ReadMessageRaw(from.get(), &bytes, &pipes) != ferry::FerryResult::kOk)
      return !is_last_time;
    for (ferry::ScopedHandle& pipe : pipes) {
      ferry::MessagePipe stand_in;
      // `std::exchange` puts one end of the new pipe into the message and hands the original end
      // to `Join`, together with the other new end. Messages written before the receiver has its
      // end wait in the new pipe.
      Join(std::exchange(pipe, std::move(stand_in.handle0)), std::move(stand_in.handle1));
    }
    ferry::WriteMessageRaw(to.get(), bytes, std::move(pipes));
  }
}

// Copies in both directions, then posts itself again after 1 ms. The posted task owns both pipes.
// Once either peer is gone, the function returns without posting, which closes both ends, so the
// peer on the other side notices the disconnection as well. Messages from `a` are copied first, so
// they still reach `b` in the last round.
void Join(ferry::ScopedHandle a, ferry::ScopedHandle b) {
  if (!CopyMessages(a, b) || !CopyMessages(b, a)) return;
  base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
      FROM_HERE, base::BindOnce(&Join, std::move(a), std::move(b)), base::Milliseconds(1));
}

// Runs in the relay for each proxy that connects, and opens a separate connection to the stub for
// it. So the loss of one connection doesn't affect the others.
void JoinToServer(const std::string& name, ferry::ScopedMessagePipeHandle client,
                  const ferry::PeerConnectionInfo&, const std::any&,
                  std::unique_ptr<ferry::IsolatedConnection>) {
  const auto join = [](ferry::ScopedMessagePipeHandle client,
                       ferry::PlatformChannelEndpoint server) {
    Join(std::move(client), ferry::IsolatedConnection().Connect(std::move(server)));
  };
  // The callback owns the client's pipe while the stub's port is being dialed. Whatever the proxy
  // has sent meanwhile stays in the pipe, and `Join` forwards it later.
  ferry::DialServer(name, base::BindRepeating([] { return true; }), base::TimeDelta::Max(),
                    base::BindOnce(join, std::move(client)));
}

// Forwards messages between proxies and stubs. The arguments are the test machine's root directory,
// the name of the port that the proxies call, and the name of the stub's port.
TEST_CHILD(Relay) {
  // The child is a process of its own and doesn't inherit the setting from the test, so it has to
  // be told the root before it does anything else.
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  const ferry::IpcSupportThread ipc;
  const base::TaskEnvironment tasks;
  // Gives the same value for each peer without looking at it, so the relay turns nobody away.
  // `argv[2]`, the stub's name, is bound as the first argument of `JoinToServer`.
  ferry::NamedFerryMessagePipeServer server(
      {.server_name = argv[1]},
      base::BindRepeating([](const ferry::PeerConnectionInfo&) { return std::any(true); }),
      base::BindRepeating(&JoinToServer, argv[2]));
  server.StartServer();
  // Nothing quits this loop. The relay works until the test ends the process.
  base::RunLoop().Run();
  return 0;
}

// The proxies call the port of `scope()`, which belongs to the relay, and the stubs listen on that
// of `OtherScope()`. A test can make calls before `StartServer`, since the launcher reports
// success without starting anything, and the proxy goes on trying to connect.
class IpcTest : public testing::Test, protected TestMachine {
 protected:
  // Installs a launcher that only records that it was run. The tests create the stubs themselves.
  IpcTest() { PutLauncher(*GetCurrentLauncherPath(scope()), 0); }
  // The stub holds pointers to `started_` and `ended_`. These are declared after it and so would
  // be destroyed before it. Hence the stub goes first, and the remaining tasks run while all
  // members still exist.
  ~IpcTest() override {
    stub_.reset();
    base::TaskEnvironment::Flush();
  }

  // Writes a shell script that appends one line to the file "launches" on each run: its first
  // argument, a space and `$HOME`. Without an argument, the line starts with the space.
  // `exit_code` decides whether the launcher seems to have succeeded.
  void PutLauncher(const base::FilePath& path, int exit_code) {
    Put(path,
        "#!/bin/sh\necho \"$1 $HOME\" >>'" + Path("launches").value() + "'\nexit " +
            std::to_string(exit_code),
        0755);
  }

  // Creates a new stub. If there already is one, destroys it first.
  void StartServer() {
    // The old and the new stub use the same port name. So the old one is destroyed first, and the
    // tasks that are left in the thread pool run before the new one is created.
    stub_.reset();
    base::ThreadPoolInstance::Get()->FlushForTesting();
    stub_.emplace(service_, OtherScope(), ferry::test::Count(&started_),
                  ferry::test::Count(&ended_));
    // One relay serves all stubs of a test, since it dials the stub's name anew for each client.
    // The stub comes first, so that its port is there when the relay begins to accept clients.
    if (!relay_) StartRelay(ServerAddress::Service::kPublic);
  }

  // The order of the arguments is the one that `Relay` expects: the root, the name that proxies
  // call, and the name of the stub's port.
  void StartRelay(ServerAddress::Service service) {
    relay_.emplace(
        "Relay", std::vector{base::GetMachineRoot().value(), ServerAddress{scope(), service}.Name(),
                             ServerAddress{OtherScope(), service}.Name()});
  }

  // Checks the condition about every 2 ms, and runs this sequence's tasks in between. Replies
  // couldn't arrive without that. The condition may have side effects, such as reading a message
  // or counting rounds. If it fails to come true, the assertion only leaves this function, and the
  // test goes on.
  static void RunUntil(const auto& condition) {
    ASSERT_TRUE(testing::Eventually([&] {
      Await([](base::OnceClosure done) {
        base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(FROM_HERE, std::move(done),
                                                                        base::Milliseconds(2));
      });
      return condition();
    }));
  }

  // Opens a connection without a proxy, for tests that write the words of messages themselves or
  // use a bare `Remote`.
  ferry::ScopedMessagePipeHandle Dial() {
    base::TestFuture<ferry::ScopedMessagePipeHandle> pipe;
    DialUpdater({scope(), ServerAddress::Service::kPublic}, base::TimeDelta::Max(),
                pipe.GetCallback());
    return std::move(pipe.Get());
  }

  // The callback points to the test, so it must not run after the test has ended.
  UpdateService::StateChangeCallback NoteStates() {
    return base::BindRepeating([this](const UpdateState& state) { states_.push_back(state); });
  }

  // Waits for the answer. An invalid version means that the call failed or that the service
  // reported an invalid version.
  base::Version GetVersion() {
    return AwaitValue<const base::Version&>(
        [&](auto done) { proxy_->GetVersion(std::move(done)); });
  }

  // Declared first, and so destroyed last of these members. The proxy, the stub and their pipes
  // are gone by then.
  const ferry::IpcSupportThread ipc_;
  const base::scoped_refptr<FakeService> service_ = base::MakeRefCounted<FakeService>();
  base::scoped_refptr<UpdateService> proxy_ = UpdateServiceProxyFerryImpl::Create(scope());
  std::optional<UpdateServiceStub> stub_;
  // Stays empty until `StartServer` or `StartRelay` is called. Destroyed before the stub, since it
  // is declared after it.
  std::optional<testing::Child> relay_;
  std::vector<UpdateState> states_;
  // Counts the tasks that the stub has begun, as `ended_` counts those that are over. The
  // difference is the number of unfinished tasks.
  int started_ = 0;
  int ended_ = 0;
};

// Makes all calls before there is a server, and then drops the proxy. So the calls must wait in
// their order, and must survive without anybody who refers to the proxy.
TEST_F(IpcTest, CallsArriveInTheirOrderWithTheirParameters) {
  std::vector<Result> results;
  const auto done = [&] {
    return base::BindOnce([&](Result result) { results.push_back(result); });
  };
  proxy_->RegisterApp({.app_id = "r", .keeps_place = true}, base::DoNothing());
  proxy_->CheckForUpdate("c", Priority::kBackground, SameVersion::kAllowed, "de", NoteStates(),
                         done());
  proxy_->Update("u", "index", Priority::kForeground, SameVersion::kNotAllowed, "fr", NoteStates(),
                 done());
  proxy_->CancelInstalls("x");
  proxy_->UpdateAll(NoteStates(), done());
  proxy_->RunPeriodicTasks(base::DoNothing());
  proxy_->Install({.app_id = "i"}, "data", "index", Priority::kForeground, "it", NoteStates(),
                  done());
  proxy_->RunInstaller("n", base::FilePath("/p"), "arguments", "data", "settings", "nl",
                       NoteStates(), done());
  // The calls that are still waiting have to keep alive whatever they need.
  proxy_ = nullptr;
  StartServer();
  // Only five of the eight calls take `done()`. The other three are `RegisterApp`,
  // `CancelInstalls` and `RunPeriodicTasks`, which `ended_` covers below.
  RunUntil([&] { return results.size() == 5; });

  EXPECT_THAT(service_->calls,
              ElementsAre("RegisterApp r 1", "CheckForUpdate c 1 kAllowed de",
                          "Update u index 2 kNotAllowed fr", "CancelInstalls x", "UpdateAll",
                          "RunPeriodicTasks", "Install i data index 2 it",
                          "RunInstaller n /p arguments data settings nl"));
  EXPECT_THAT(results, testing::Each(Result::kRetryLater));
  EXPECT_EQ(started_, 8);
  EXPECT_EQ(ended_, 8);
  ASSERT_EQ(states_.size(), 5u);
  EXPECT_THAT(states_[0], testing::FieldsAre("notes", UpdateState_State::kPatching, "2.0",
                                             int64_t{1} << 40, 5, 40, 3, -4, 7, "text", "line"));
}

TEST_F(IpcTest, AnswersComeBack) {
  StartServer();
  EXPECT_EQ(GetVersion().GetString(), "1.2");
  // The stub can't send an invalid version as a number, so this checks that it arrives as an
  // invalid one and not as an error or an old value.
  service_->version = base::Version();
  EXPECT_FALSE(GetVersion().IsValid());
  EXPECT_EQ(AwaitValue<int>([&](auto done) { proxy_->RegisterApp({}, std::move(done)); }), -1);
  EXPECT_EQ(AwaitValue<int>([&](auto done) {
              proxy_->FetchPolicies(PolicyFetchReason::kScheduled, std::move(done));
            }),
            18);
  EXPECT_EQ(
      AwaitValue<const std::string&>([&](auto done) { proxy_->GetPoliciesJson(std::move(done)); }),
      "{}");

  const auto apps = AwaitValue<const std::vector<AppState>&>(
      [&](auto done) { proxy_->GetAppStates(std::move(done)); });
  ASSERT_EQ(apps.size(), 2u);
  // An empty key and a missing key must remain different after the transport.
  EXPECT_EQ(apps[0].ap_key, "");
  EXPECT_EQ(apps[1].ap_key, std::nullopt);
  EXPECT_EQ(apps[1].cohort, "c");

  const auto state =
      AwaitValue<const UpdaterState&>([&](auto done) { proxy_->GetUpdaterState(std::move(done)); });
  EXPECT_THAT(state.executable_dir_names, ElementsAre("1.0", "1.1"));
  EXPECT_EQ(state.last_checked.ToInternalValue(), 5);
  EXPECT_EQ(state.last_started.ToInternalValue(), 6);
  EXPECT_EQ(ended_, started_);
}

// Sends requests as clients of other versions would, with fewer parameters or with values that
// this version doesn't know. The stub has to fill the gaps with defaults instead of closing the
// connection.
TEST_F(IpcTest, UnderstandsOlderAndNewerClients) {
  using Observed = idl::UpdateService::Observed;
  using Text = std::string;
  // Declares the methods as those clients know them. The enums are plain `int32_t` here, so that
  // the test can send numbers that no enum value has.
  struct Client {
    using FetchWithoutReason = ferry::Method<1, "", ferry::Reply<int32_t>()>;
    using Fetch = ferry::Method<1, "", ferry::Reply<int32_t>(ferry::Since<4, int32_t>)>;
    using FirstUpdate = ferry::Method<6, "", Observed(Text, Text, int32_t, int32_t)>;
    using Update =
        ferry::Method<6, "", Observed(Text, Text, int32_t, int32_t, ferry::Since<1, bool>)>;
  };
  StartServer();
  const ferry::ScopedMessagePipeHandle pipe = Dial();
  // Sends one request and waits for the reply or for the end of the connection, for which it
  // returns -1. The payload is padded to 8 bytes. So a reply with a single `int32_t` ends with the
  // number and a zero word, and the number is the second word from the end.
  const auto ask = [&](uint32_t ordinal, const ferry::Message& request) {
    using ferry::test::operator+;
    ferry::test::WriteWords(pipe, ferry::test::Header(ordinal, ferry::kFlagExpectsResponse, 1) +
                                      ferry::test::PayloadOf(request));
    ferry::test::Words reply;
    RunUntil([&] {
      return !(reply = ferry::test::ReadWords(pipe)).empty() || ferry::test::IsPeerClosed(pipe);
    });
    return reply.empty() ? -1 : static_cast<int>(reply[reply.size() - 2]);
  };

  EXPECT_EQ(ask(1, Client::FetchWithoutReason::MakeRequest()), 0);
  // The number in the message isn't the value of the C++ enum: 1 arrives as 21 and 2 as 18. The
  // unknown 3 becomes kUnspecified, which is 0, just like the missing parameter above.
  for (const auto& [sent, reason] : {std::pair{0, 0}, {1, 21}, {2, 18}, {3, 0}})
    EXPECT_EQ(ask(1, Client::Fetch::MakeRequest(sent)), reason);
  // Neither 3 nor 2 is known for these parameters. They become kUnknown, recorded as 0, and
  // kNotAllowed. The language is missing and arrives as an empty text, hence the space at the end
  // of the expected call.
  ask(6, Client::FirstUpdate::MakeRequest("a", "i", 3, 2));
  // With `true` as the last parameter, the service gets `CheckForUpdate` instead of `Update`, and
  // the index "i" is dropped.
  ask(6, Client::Update::MakeRequest("b", "i", 2, 1, /*check_only=*/true));
  EXPECT_THAT(service_->calls,
              ElementsAre("Update a i 0 kNotAllowed ", "CheckForUpdate b 2 kAllowed "));
}

// Replaces one word at a time in a valid `Install` request. The stub may either answer the result
// or close that one connection, but other clients must not notice anything.
TEST_F(IpcTest, DamagedRequestsCostOnlyTheirOwnConnection) {
  using ferry::test::operator+;
  StartServer();
  const ferry::test::Words good =
      ferry::test::Header(7, ferry::kFlagExpectsResponse, 1) +
      ferry::test::PayloadOf(idl::UpdateService::Install::MakeRequest(
          {.app_id = "id", .ap_path = base::FilePath("/p"), .install_date = 1}, "data", "index",
          Priority::kForeground, "de"));
  int refused = 0;
  ferry::ScopedMessagePipeHandle pipe = Dial();
  for (size_t i = 0; i < good.size(); ++i) {
    // The three values clear a word, raise it by 8, which moves a size or an offset by one unit of
    // alignment, and set it to 2^32 - 8. Adding 8 to the last one gives 0 in 32 bits, so a check
    // that overflows would accept it.
    for (const uint32_t word : {0u, good[i] + 8, 0xFFFFFFF8u}) {
      ferry::test::Words bad = good;
      bad[i] = word;
      // Words 2 to 4 are the message's interface, method and flags. The tests in ferry/public cover
      // those.
      if (i >= 2 && i <= 4) continue;
      ferry::test::WriteWords(pipe, bad);
      RunUntil(
          [&] { return ferry::test::IsPeerClosed(pipe) || !ferry::test::ReadWords(pipe).empty(); });
      // Some changes leave the message valid, for example 0 in a word that already was 0. Then the
      // stub replies, and the same pipe serves for the next attempt.
      if (!ferry::test::IsPeerClosed(pipe)) continue;
      ++refused;
      pipe = Dial();
    }
  }
  // Makes sure that the loop really reached the checks of the format. If the stub accepted nearly
  // everything, the other expectations could still hold.
  EXPECT_GT(refused, 50);
  EXPECT_THAT(service_->calls, testing::Not(IsEmpty()));
  // The proxy has a connection of its own, which must work after all the refusals.
  EXPECT_TRUE(GetVersion().IsValid());
  EXPECT_EQ(ended_, started_);
}

// The client's connection ends with the inner block, while the service still holds the operation.
// The task must go on counting as unfinished, since otherwise the server might end in the middle
// of an update.
TEST_F(IpcTest, TaskLastsUntilItsResultEvenWithoutItsCaller) {
  StartServer();
  service_->holds = true;
  {
    ferry::Remote<idl::UpdateService> client{ferry::PendingRemote<idl::UpdateService>(Dial())};
    client.Call<idl::UpdateService::UpdateAll>(base::DoNothing());
    RunUntil([&] { return !service_->held.empty(); });
  }
  // A round trip over another connection gives the stub time to notice that the client is gone.
  GetVersion();
  EXPECT_EQ(started_ - ended_, 1);
  std::move(service_->held[0]).Run(Result::kSuccess);
  EXPECT_EQ(started_ - ended_, 0);
}

// The result travels through the observer's own pipe, so it can still be sent after the stub is
// destroyed. The proxy must read it before it treats the closed connection as a loss. kAppNotFound
// can't come from a repeated call, which would be held, nor from a failed connection.
TEST_F(IpcTest, ResultCountsThatWasSentJustBeforeTheServerEnded) {
  StartServer();
  service_->holds = true;
  base::TestFuture<Result> result;
  proxy_->UpdateAll(NoteStates(), result.GetCallback());
  RunUntil([&] { return !states_.empty(); });
  stub_.reset();
  std::move(service_->held[0]).Run(Result::kAppNotFound);
  EXPECT_EQ(result.Get(), Result::kAppNotFound);
}

// With two losses, the third attempt ends normally with kRetryLater. With three, the proxy gives
// up with kIPCConnectionFailed. The service sees three calls in both cases, so there is no fourth
// attempt, although a server that would answer it is running.
TEST_F(IpcTest, OperationThatLosesItsServerIsTriedThreeTimes) {
  for (const size_t losses : {2, 3}) {
    service_->calls.clear();
    service_->holds = true;
    StartServer();
    base::TestFuture<Result> result;
    // The proxy is a temporary object and is released right after the call. The repeated attempts
    // must work without it.
    UpdateServiceProxyFerryImpl::Create(scope())->UpdateAll(base::DoNothing(),
                                                            result.GetCallback());
    for (size_t lost = 0; lost < losses; ++lost) {
      RunUntil([&] { return !service_->held.empty(); });
      // Dropping both kinds of callbacks, and then the stub in `StartServer`, leaves the client
      // without a result, as if the process had died.
      service_->held.clear();
      service_->states.clear();
      // Set before the next server starts, because the repeated call arrives soon after that. For
      // two losses this gives true and then false, so the third call ends by itself.
      service_->holds = lost + 1 < losses;
      StartServer();
    }
    EXPECT_EQ(result.Get(), losses == 2 ? Result::kRetryLater : Result::kIPCConnectionFailed);
    EXPECT_EQ(service_->calls.size(), 3u);
  }
}

// The same proxy loses its server three times, which would be enough to end a single operation.
// Here each call succeeds, so earlier losses must not count against later calls.
TEST_F(IpcTest, ProxyOutlivesItsServer) {
  for (int server = 0; server < 4; ++server) {
    StartServer();
    EXPECT_TRUE(GetVersion().IsValid()) << server;
  }
}

// If the proxy waited for a background process that can't be started, this test would take nine
// minutes.
TEST_F(IpcTest, CallsFailAtOnceWhenNoServerCanCome) {
  PutLauncher(*GetCurrentLauncherPath(scope()), 78);
  EXPECT_FALSE(GetVersion().IsValid());
  const std::string launch = " " + base::GetHomeDir().value() + "\n";
  // One call runs the launcher three times before it fails. The line starts with a space because
  // the launcher gets no first argument for the public service.
  EXPECT_EQ(Read(Path("launches")), launch + launch + launch);

  // Now the launcher is missing instead of failing. Each kind of method reports this in its own
  // way: with a number, with a result or with an empty list.
  ASSERT_EQ(unlink(GetCurrentLauncherPath(scope())->value().c_str()), 0);
  EXPECT_EQ(AwaitValue<int>([&](auto done) { proxy_->RegisterApp({}, std::move(done)); }), 9);
  EXPECT_EQ(
      AwaitValue<Result>([&](auto done) { proxy_->UpdateAll(NoteStates(), std::move(done)); }),
      Result::kIPCConnectionFailed);
  EXPECT_THAT(AwaitValue<const std::vector<AppState>&>(
                  [&](auto done) { proxy_->GetAppStates(std::move(done)); }),
              IsEmpty());
}

TEST_F(IpcTest, ServerThatDiesBeforeItAnswersIsStartedAgain) {
  base::TestFuture<ferry::ScopedMessagePipeHandle> pipe;
  DialUpdater({scope(), ServerAddress::Service::kPublic}, base::Minutes(1), pipe.GetCallback());
  // The launcher reports success, but no server appears, so it has to be run a second time.
  // `IsReady` ends the waiting if the dialer gives up too early, and the last expectation then
  // fails.
  RunUntil([&] { return pipe.IsReady() || std::ranges::count(Read(Path("launches")), '\n') == 2; });
  StartServer();
  EXPECT_TRUE(pipe.Get().is_valid());
}

// The launcher of the other scope exists and would note each run. So the empty file shows that the
// dialer refused to run it, not that it couldn't find it.
TEST_F(IpcTest, LauncherIsNotRunWithTheRightsOfTheOtherScope) {
  PutLauncher(*GetCurrentLauncherPath(OtherScope()), 0);
  proxy_ = UpdateServiceProxyFerryImpl::Create(OtherScope());
  EXPECT_FALSE(GetVersion().IsValid());
  EXPECT_EQ(Read(Path("launches")), "");
}

// The launcher succeeds without starting a server, so only the 50 ms can end this call.
TEST_F(IpcTest, ClientWaitsNoLongerThanItsLimit) {
  proxy_ = UpdateServiceProxyFerryImpl::Create(scope(), base::Milliseconds(50));
  EXPECT_FALSE(GetVersion().IsValid());
}

// Both calls wait until the launcher was run with `--internal` as its first argument. Only then
// does the test create the stub and the relay for the internal port, and the calls must arrive in
// their order.
TEST_F(IpcTest, InternalServiceIsThatOfThisVersion) {
  struct Internal final : UpdateServiceInternal {
    void Run(base::OnceClosure done) override { Note("Run ", std::move(done)); }
    void Hello(base::OnceClosure done) override { Note("Hello ", std::move(done)); }
    void Note(const char* call, base::OnceClosure done) {
      calls += call;
      std::move(done).Run();
    }
    std::string calls;
  };
  // Uses `GetLauncherPath`, not `GetCurrentLauncherPath` as the other tests do, since the internal
  // service is started from there.
  PutLauncher(*GetLauncherPath(scope()), 0);
  const auto proxy = CreateUpdateServiceInternalProxy(scope());
  base::TestFuture<> done;
  proxy->Hello(base::DoNothing());
  proxy->Run(done.GetCallback());
  RunUntil([&] { return Read(Path("launches")).starts_with("--internal "); });

  const auto service = base::MakeRefCounted<Internal>();
  const UpdateServiceInternalStub stub(service, OtherScope(), ferry::test::Count(&started_),
                                       ferry::test::Count(&ended_));
  StartRelay(ServerAddress::Service::kInternal);
  done.Wait();
  EXPECT_EQ(service->calls, "Hello Run ");
  EXPECT_EQ(ended_, 2);
}

// Calls a method several times, and prints a line for each result. The arguments are the test
// machine's root directory, the method, and the number of calls.
TEST_CHILD(Caller) {
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  const ferry::IpcSupportThread ipc;
  const base::TaskEnvironment tasks;
  // The scope is fixed because this process may run as an ordinary user, while the stubs that it
  // calls are root's.
  const auto service = UpdateServiceProxyFerryImpl::Create(UpdaterScope::kSystem);
  const auto internal = CreateUpdateServiceInternalProxy(UpdaterScope::kSystem);
  // `std::endl` also flushes. The test reads the output while this process is running and then
  // kills it, so buffered lines would be lost.
  const auto done = base::BindRepeating([] { std::cout << "done" << std::endl; });
  const auto print = base::BindRepeating([](Result result) { std::cout << result << std::endl; });
  for (int i = 0; i < std::stoi(argv[2]); ++i) {
    if (argv[1] == "Run") internal->Run(done);
    if (argv[1] == "RunPeriodicTasks") service->RunPeriodicTasks(done);
    if (argv[1] == "UpdateAll") service->UpdateAll(base::DoNothing(), print);
    if (argv[1] == "Install") service->Install({}, "", "", {}, "", base::DoNothing(), print);
    if (argv[1] == "GetVersion") {
      service->GetVersion(
          base::BindOnce([](const base::Version& v) { std::cout << v.GetString() << std::endl; }));
    }
    if (argv[1] == "GetAppStates") {
      service->GetAppStates(base::BindOnce(
          [](const std::vector<AppState>& apps) { std::cout << apps.size() << std::endl; }));
    }
  }
  // Keeps the process and its connections alive, so that unanswered calls stay open until `CallAs`
  // has counted them.
  base::RunLoop().Run();
  return 0;
}

// Tests the calls of ordinary users to root's stubs. An operation doesn't end before the test calls
// `FinishOne`.
class UntrustedPeerTest : public IpcTest {
 protected:
  // The number of unfinished operations that the stub accepts from one untrusted user. The tests
  // below go exactly one call beyond it.
  static constexpr int kLimit = 64;
  // A user other than root. One test also uses the number below it, as a second untrusted user.
  static constexpr uid_t kUntrustedUser = 65534;

  // Passes `Run` on to the public service, so that these calls also end up in `held` and
  // `FinishOne` can end them.
  struct Internal final : UpdateServiceInternal {
    void Run(base::OnceClosure done) override { service->RunPeriodicTasks(std::move(done)); }
    void Hello(base::OnceClosure done) override { std::move(done).Run(); }
    base::scoped_refptr<FakeService> service;
  };

  void SetUp() override {
    if (!IsRoot()) GTEST_SKIP() << "Only root's server has untrusted peers";
    // The child processes run as other users and must be able to enter the test machine's
    // directory.
    ASSERT_TRUE(base::SetPosixFilePermissions(base::GetMachineRoot(), 0755));
    service_->holds = true;
    const auto internal = base::MakeRefCounted<Internal>();
    internal->service = service_;
    // Uses the real scope and no relay. The callers are separate processes here, and the stub has
    // to see which user each of them runs as.
    stub_.emplace(service_, scope(), ferry::test::Count(&started_), ferry::test::Count(&ended_));
    internal_stub_.emplace(internal, scope(), ferry::test::Count(&started_),
                           ferry::test::Count(&ended_));
    base::ThreadPoolInstance::Get()->FlushForTesting();
  }

  // Makes `times` calls from a child process that runs as `user`. Waits until the stub has accepted
  // or answered each call. If `are_answered` is true, waits until all calls are answered. Then
  // kills the child process, and returns the answers, one per line.
  std::string CallAs(uid_t user, const std::string& method, int times, bool are_answered = false) {
    base::FilePath answers;
    // The test opens the file itself and passes it on as the child's standard output, so the
    // child's user needs no right to write there.
    const base::ScopedFD output = base::CreateAndOpenFdForTemporaryFileInDir(Path(""), &answers);
    // Read before the child starts, so that calls from earlier children don't count.
    const int all = started_ + times;
    const testing::Child caller("Caller",
                                {base::GetMachineRoot().value(), method, std::to_string(times)},
                                {.fds = {{output.get(), STDOUT_FILENO}}, .uid = user});
    RunUntil([&] {
      const auto count = std::ranges::count(Read(answers), '\n');
      // An accepted operation raises `started_`, and a refused one prints a line. For 59 calls
      // with 58 free places, that is 58 + 1. A call that is accepted and also answered could count
      // twice, which is why `are_answered` looks at the lines alone.
      return are_answered ? count == times : started_ + count == all;
    });
    return Read(answers);
  }

  // Ends the oldest call; `held` must not be empty. The entry is removed before it runs, because
  // its end can start a waiting call at once, and that call adds itself to `held`.
  void FinishOne() {
    UpdateService::Callback finish = std::move(service_->held.front());
    service_->held.erase(service_->held.begin());
    std::move(finish).Run(Result::kSuccess);
  }

  // Destroyed before the destructor of `IpcTest` runs, so its counters still exist.
  std::optional<UpdateServiceInternalStub> internal_stub_;
};

TEST_F(UntrustedPeerTest, WithTooManyUnfinishedCallsShutsOutNobodyElse) {
  EXPECT_EQ(CallAs(kUntrustedUser, "RunPeriodicTasks", 6), "");
  // Six calls are already unfinished. Of these 59, the stub accepts 58, which makes 64, and
  // refuses one. The first six callers were killed, but their calls still count.
  EXPECT_EQ(CallAs(kUntrustedUser, "UpdateAll", kLimit - 6 + 1), "kRetryLater\n");
  // A refusal looks different for each method. `RunPeriodicTasks` has no result, so it just ends,
  // and `Install` gets kPermissionDenied.
  EXPECT_EQ(CallAs(kUntrustedUser, "RunPeriodicTasks", 1), "done\n");
  EXPECT_EQ(CallAs(kUntrustedUser, "Install", 1, /*are_answered=*/true), "kPermissionDenied\n");
  EXPECT_EQ(started_ - ended_, kLimit);

  // Another user has a limit of its own, and root has none, so all of these calls are accepted.
  EXPECT_EQ(CallAs(kUntrustedUser - 1, "UpdateAll", kLimit), "");
  EXPECT_EQ(CallAs(0, "UpdateAll", kLimit + 1), "");

  FinishOne();
  // The oldest call belonged to this user. Its end frees one place, so one of these two calls is
  // accepted and the other refused.
  EXPECT_EQ(CallAs(kUntrustedUser, "UpdateAll", 2), "kRetryLater\n");

  // The limit for operations doesn't affect calls that only read something.
  EXPECT_EQ(CallAs(kUntrustedUser, "GetVersion", 1, /*are_answered=*/true), "1.2\n");
  EXPECT_EQ(CallAs(kUntrustedUser, "GetAppStates", 1, /*are_answered=*/true), "2\n");
}

TEST_F(UntrustedPeerTest, IsDisconnectedRatherThanToldThatNothingIsInstalled) {
  // From each untrusted user, the stub accepts only 256 unfinished calls that just read something.
  // On the next call, it closes the connection. The proxy then connects again and repeats its
  // calls. So the client never gets an empty list of applications, for which it would print "0".
  service_->questions_to_hold = 256;
  // At least one of the 300 calls exceeds the limit while the 256 late answers are pending. The
  // repeated calls are answered at once, since `questions_to_hold` is used up by then. Each answer
  // should be "2".
  const std::string answers = CallAs(kUntrustedUser, "GetAppStates", 300, /*are_answered=*/true);
  EXPECT_EQ(answers.find('0'), std::string::npos);
}

// The internal stub must enforce the same limit, since `Run` leads to the same work. The 65th call
// is refused, root's call is accepted, and one finished call makes room for just one more.
TEST_F(UntrustedPeerTest, GetsNoFurtherThroughTheInternalService) {
  EXPECT_EQ(CallAs(kUntrustedUser, "Run", kLimit + 1), "done\n");
  EXPECT_EQ(CallAs(0, "Run", 1), "");
  FinishOne();
  EXPECT_EQ(CallAs(kUntrustedUser, "Run", 2), "done\n");
}

// The service gets only one untrusted call at a time, and none while trusted calls are running.
TEST_F(UntrustedPeerTest, WaitsForEverybodyElse) {
  const auto held = [&] { return service_->held.size(); };
  CallAs(kUntrustedUser, "UpdateAll", 3);
  EXPECT_EQ(held(), 1u);
  CallAs(0, "UpdateAll", 2);
  // Root's two calls don't wait for the untrusted one that is running.
  EXPECT_EQ(held(), 3u);
  FinishOne();
  // This ended the untrusted call. The next one doesn't start yet, because root's two calls are
  // unfinished.
  EXPECT_EQ(held(), 2u);
  FinishOne();
  FinishOne();
  // The second of these ends root's last call, which lets the next untrusted call start
  // immediately. That is why one is held again.
  EXPECT_EQ(held(), 1u);
  FinishOne();
  EXPECT_EQ(held(), 1u);
}

TEST_F(UntrustedPeerTest, CannotDelayARetirement) {
  int retired = 0;
  // Lets about five rounds of tasks pass. To show that something did not happen, the test has to
  // give it time to happen.
  const auto flush = [&] {
    int rounds = 5;
    RunUntil([&] { return --rounds == 0; });
  };
  CallAs(kUntrustedUser, "UpdateAll", 2);
  CallAs(0, "UpdateAll", 1);
  // At this point one untrusted call is running, another is waiting, and root's call is running.
  // Only root's call holds up the retirement.
  stub_->Retire(Retirement::kSoon, base::BindOnce([](int* retired) { ++*retired; }, &retired));
  flush();
  EXPECT_EQ(retired, 0);

  // The untrusted peer's call is running an installer, which must not be interrupted.
  UpdateState state = {.state = UpdateState_State::kInstalling, .install_progress = 0};
  service_->states.front().Run(state);
  // Ends root's call, which arrived last, but leaves its used entry in `held`.
  std::move(service_->held.back()).Run(Result::kSuccess);
  flush();
  EXPECT_EQ(retired, 0);
  state.state = UpdateState_State::kUpdated;
  service_->states.front().Run(state);
  flush();
  EXPECT_EQ(retired, 1);
  // The two entries are the untrusted call that never ended and the used one of root. So the
  // waiting untrusted call didn't reach the service.
  EXPECT_EQ(service_->held.size(), 2u);
}

TEST_F(UntrustedPeerTest, IsStillServedIfItsCallCameBeforeTheRetirement) {
  int retired = 0;
  const auto flush = [&] {
    int rounds = 5;
    RunUntil([&] { return --rounds == 0; });
  };
  CallAs(kUntrustedUser, "UpdateAll", 3);
  // One of the three calls is running and two are waiting. All three must still be served, unlike
  // with kSoon.
  stub_->Retire(Retirement::kAfterWaitingCalls,
                base::BindOnce([](int* retired) { ++*retired; }, &retired));
  // These come after the retirement was requested, so they must neither reach the service nor
  // delay its end.
  CallAs(kUntrustedUser, "UpdateAll", 2);
  for (int left = 3; left > 0; --left) {
    flush();
    EXPECT_EQ(retired, 0);
    // After each end, the next of the three calls has started. Had a later call been let in,
    // `held` wouldn't be empty after the loop.
    ASSERT_EQ(service_->held.size(), 1u);
    FinishOne();
  }
  flush();
  EXPECT_EQ(retired, 1);
  EXPECT_TRUE(service_->held.empty());
}

// Uses no fixture, since this process must have neither a thread pool nor a task environment at
// first. Each missing part is reported with its own message.
TEST(UpdateServiceProxyTest, SaysWhatItsProcessLacks) {
  const auto create = [] { UpdateServiceProxyFerryImpl::Create(UpdaterScope::kUser); };
  EXPECT_DEATH(create(), "needs a thread pool");
  base::ThreadPoolInstance::Create("test");
  EXPECT_DEATH(create(), "runs no tasks");
  // Removes the pool, so that later tests in this process can create their own.
  base::ThreadPoolInstance::Set(nullptr);
}

// Clients of other versions look for the public name, so it must stay the same and contains no
// version. The internal name contains the version, so that each updater only reaches its own
// internal service. The system scope adds a suffix.
TEST(ServerAddressTest, HasTheNamesThatBrowsersKnow) {
  using enum ServerAddress::Service;
  EXPECT_EQ((ServerAddress{UpdaterScope::kUser, kPublic}.Name()),
            "com.tarvel.BrowserUpdater.update");
  EXPECT_EQ((ServerAddress{UpdaterScope::kSystem, kInternal}.Name()),
            "com.tarvel.BrowserUpdater.update-internal." + GetUpdaterVersion() + ".system");
}

}  // namespace
}  // namespace updater
