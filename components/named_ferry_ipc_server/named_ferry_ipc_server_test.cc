/*
 * Runs a server inside the test process and calls it mostly from child processes, whose exit codes
 * tell how the server treated them. The fixture itself implements `Greeter`, so calls,
 * disconnections and kept pipes show up in its members. The server answers through tasks on the
 * test's own thread, so a test must keep the message loop running while it waits for a child,
 * which `RunUntil` and `Finish` do. The last two tests check the counting of untrusted users
 * directly, without a server.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>

#include "base/diagnostics/log_limit.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/testing/task_environment.h"
#include "components/named_ferry_ipc_server/client.h"
#include "components/named_ferry_ipc_server/typed_ferry_ipc_server.h"
#include "ferry/public/bindings/bindings.h"
#include "ferry/public/message/test_support.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/public/watchers/wait.h"
#include "ferry/testing/descriptors.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/output.h"

namespace ferry {
namespace {

using testing::Child;
using testing::Eventually;
using testing::HasSubstr;

// Only a test that runs as root can start children under this user.
constexpr uid_t kUntrustedUser = 54'300;

struct Greeter {
  static constexpr char kName[] = "test.Greeter";
  // Replies with the client's effective user, as the server sees it.
  using WhoAmI = Method<0, "WhoAmI", SyncReply<uint32_t>()>;
  // Replies whether the server has received an open file.
  using Take = Method<1, "Take", SyncReply<bool>(base::File)>;
  using Keep = Method<2, "Keep", SyncReply<bool>(ScopedMessagePipeHandle)>;
  using All = Methods<WhoAmI, Take, Keep>;
};

// Connects to a server. Waits until the server has taken its name.
PlatformChannelEndpoint Call(const std::string& name) {
  PlatformChannelEndpoint endpoint;
  // Each try replaces `endpoint`, so the connection of the successful try is returned.
  CHECK(Eventually([&] { return (endpoint = ConnectToNamedFerryIpcServer(name)).is_valid(); }));
  return endpoint;
}

// These values are also the exit codes of the children: 0, 1 and 2.
enum ClientOutcome { kServed, kRefused, kMistaken };

ClientOutcome AskWhoAmI(ScopedMessagePipeHandle pipe) {
  const base::SingleThreadTaskExecutor tasks;
  Remote<Greeter> greeter{PendingRemote<Greeter>(std::move(pipe))};
  // An empty result means that the connection ended without a reply, which counts as a refusal. A
  // reply with another user than this process's effective one is a mistake of the server.
  const std::optional<uint32_t> user = greeter.CallSync<Greeter::WhoAmI>();
  return !user ? kRefused : *user == geteuid() ? kServed : kMistaken;
}

TEST_CHILD(Client) {
  const IpcSupportThread ipc;
  const ClientOutcome outcome = AskWhoAmI(IsolatedConnection().Connect(Call(argv[0])));
  // Skip the search for memory leaks, which fails in a process whose real and effective users
  // differ.
  if (getuid() != geteuid()) _exit(outcome);
  return outcome;
}

TEST_CHILD(ClientWithAFile) {
  const IpcSupportThread ipc;
  const base::SingleThreadTaskExecutor tasks;
  Remote<Greeter> greeter{PendingRemote<Greeter>(IsolatedConnection().Connect(Call(argv[0])))};
  // Proves that the server serves this client at all. A refusal after this call is therefore due
  // to the file.
  CHECK(greeter.CallSync<Greeter::WhoAmI>());
  base::Pipe pipe;
  const auto taken = greeter.CallSync<Greeter::Take>(base::File(std::move(pipe.read_end), false));
  // A missing reply and a reply of false both count as refused. `_exit` is needed as in `Client`,
  // because the tests run this child with differing real and effective users.
  _exit(taken.value_or(false) ? kServed : kRefused);
}

TEST_CHILD(ClientThatIsNoBroker) {
  const IpcSupportThread ipc({.is_broker_process = false});
  // Without a broker of its own, this client can't use an isolated connection. It accepts the
  // server's invitation and takes the pipe out of it by name.
  IncomingInvitation invitation = IncomingInvitation::Accept(Call(argv[0]));
  return AskWhoAmI(invitation.ExtractMessagePipe("greeter"));
}

// Connects again and again. Each time, sends one end of a new pipe to the server, which keeps it.
// So the connection stays open when the client closes its remote. Returns how many connections the
// server has served.
TEST_CHILD(Hoarder) {
  const IpcSupportThread ipc;
  const base::SingleThreadTaskExecutor tasks;
  std::vector<ScopedMessagePipeHandle> left;
  // Tries twice as often as the limit allows, 32 times for a limit of 16, so that connections
  // which are wrongly no longer counted show up as a higher result.
  for (int i = 0; i < 2 * UntrustedPeerAdmission::kMaxPerUser; ++i) {
    MessagePipe pipe;
    Remote<Greeter> greeter{PendingRemote<Greeter>(IsolatedConnection().Connect(Call(argv[0])))};
    if (!greeter.CallSync<Greeter::Keep>(std::move(pipe.handle0))) break;
    // Keeps the other end alive. If it were closed, the pipe that the server holds would no longer
    // keep the connection in use.
    left.push_back(std::move(pipe.handle1));
  }
  _exit(left.size());
}

// Calls the server once, and stays connected until the server disconnects this client.
TEST_CHILD(StayingClient) {
  const IpcSupportThread ipc;
  const base::SingleThreadTaskExecutor tasks;
  Remote<Greeter> greeter{PendingRemote<Greeter>(IsolatedConnection().Connect(Call(argv[0])))};
  base::RunLoop loop;
  // Set before the call, so that the loop also ends if the server disconnects at once.
  greeter.set_disconnect_handler(loop.QuitClosure());
  // The reply doesn't matter. The call lets the test see in `calls_` that this client has arrived.
  greeter.Call<Greeter::WhoAmI>(base::BindOnce([](uint32_t) {}));
  loop.Run();
  return 0;
}

// Connects a thousand times and sends nothing. Keeps the connections that the server accepts, and
// writes their number to descriptor 3.
TEST_CHILD(SilentCrowd) {
  std::vector<base::ScopedMachReceiveRight> kept;
  for (int i = 0; i < 1000; ++i) {
    auto port = Call(argv[0]).TakePlatformHandle().TakeMachReceiveRight();
    platform::MachMessage handshake;
    // The server's handshake is the sign of acceptance. A refused connection yields an error here
    // and isn't counted.
    if (ReceiveMachMessage(port, &handshake) != platform::MachResult::kSuccess) continue;
    kept.push_back(std::move(port));
    // Keep this right open, because closing it would end the connection.
    (void)std::get<base::ScopedMachSendRight>(handshake.handles.at(0)).release();
  }
  // The number must fit into one byte. Without the cap, 272 connections would be reported as 16,
  // which is just the limit that the test expects.
  const uint8_t count = std::min<size_t>(kept.size(), 255);
  base::WriteAll(3, {&count, 1});
  // Holds the connections until the process is killed.
  return pause();
}

// Connects again and again. Makes the server end the connection each time, alternately by an
// invalid call and by an invalid frame.
TEST_CHILD(Vandal) {
  using test::operator+;
  // `Greeter` has only the methods 0 to 2, so the server must reject a call of method 99.
  const test::Words unknown_call = test::Header(/*name=*/99) + test::Words{8, 0};
  const IpcSupportThread ipc;
  // Three times the number of records that the log limit allows, so that an unlimited log would be
  // clearly longer.
  for (int i = 0; i < 3 * base::kLogLimitRecords; ++i) {
    const ScopedMessagePipeHandle pipe = IsolatedConnection().Connect(Call(argv[0]));
    test::WriteWords(pipe, unknown_call);
    // Waits until the server has dealt with the message and closed the pipe, before the next
    // connection is made.
    Wait(pipe.get(), kSignalPeerClosed);

    const auto port = Call(argv[0]).TakePlatformHandle().TakeMachReceiveRight();
    platform::MachMessage message;
    if (ReceiveMachMessage(port, &message) != platform::MachResult::kSuccess) continue;
    CHECK(write(std::get<base::ScopedMachSendRight>(message.handles.at(0)).get(), "x", 1) == 1);
    // Reads whatever still arrives until receiving fails, which shows that the server has ended
    // this connection too.
    while (ReceiveMachMessage(port, &message) == platform::MachResult::kSuccess) {
    }
  }
  return 0;
}

class NamedFerryIpcServerTest : public testing::Test {
 public:
  void On(Greeter::WhoAmI, Greeter::WhoAmI::Callback reply) {
    ++calls_;
    // The context is available only while a call or disconnection is being handled, so it is read
    // here and not later.
    std::move(reply).Run(server_->CurrentContext().peer.audit_token.effective_uid());
  }

  void On(Greeter::Take, base::File file, Greeter::Take::Callback reply) {
    std::move(reply).Run(file.IsValid());
  }

  void On(Greeter::Keep, ScopedMessagePipeHandle pipe, Greeter::Keep::Callback reply) {
    // The pipe stays open until the fixture is destroyed, which keeps the connection of a
    // `Hoarder` open as well.
    kept_.push_back(std::move(pipe));
    std::move(reply).Run(true);
  }

 protected:
  // The log limits are shared by the whole process. Records of earlier tests would otherwise use
  // up what the tests here count.
  NamedFerryIpcServerTest() { base::ResetLogLimitsForTesting(); }
  ~NamedFerryIpcServerTest() override {
    // The server's callbacks use this fixture, so the server goes first. Afterwards its name must
    // become free.
    server_.reset();
    EXPECT_TRUE(Eventually([&] { return !ConnectToNamedFerryIpcServer(name_).is_valid(); }));
  }

  void StartServer(NamedServerOptions options = {}) {
    options.server_name = name_;
    // Replaces and thereby destroys an earlier server. The provider reads `refuses_` anew for each
    // client, and null makes the server refuse that client.
    server_.emplace(
        std::move(options),
        base::BindRepeating([this](const PeerConnectionInfo&) -> Implementation<Greeter> {
          return refuses_ ? nullptr : this;
        }));
    server_->SetDisconnectHandler(base::BindRepeating([this] { ++disconnections_; }));
    server_->StartServer();
  }

  template <typename Condition>
  void RunUntil(Condition condition) {
    // Runs all pending tasks before each look at the condition, because the server's progress
    // depends on them. A failure here returns only from this function, so the caller continues.
    ASSERT_TRUE(Eventually([&] {
      base::RunLoop loop;
      loop.QuitWhenIdle();
      loop.Run();
      return condition();
    }));
  }
  void RunUntilReadable(const base::ScopedFD& descriptor) {
    pollfd wanted = {.fd = descriptor.get(), .events = POLLIN};
    // With a timeout of 0, `poll` never blocks, so the thread gets back to serving clients between
    // two looks.
    RunUntil([&] { return poll(&wanted, 1, 0) == 1; });
  }
  // Calling `Wait` at once would block the thread that must answer the child, and both would wait
  // for ever. So this runs the loop until the child has ended. A child that doesn't end in time is
  // killed, so that `Wait` returns.
  int Finish(Child& child) {
    RunUntilReadable(base::OpenProcessDescriptor(child.pid()));
    if (HasFatalFailure()) child.Kill();
    return child.Wait();
  }
  int RunChild(const std::string& name, const Child::Options& options = {}) {
    Child child(name, {name_}, options);
    return Finish(child);
  }

  // Members are destroyed in reverse order, so the IPC support and the task environment outlive
  // the pipes and the server.
  const IpcSupportThread ipc_;
  base::TaskEnvironment tasks_;
  const std::string name_ = "test.greeter." + base::UnguessableToken::Create().ToString();
  bool refuses_ = false;
  int calls_ = 0;
  int disconnections_ = 0;
  std::vector<ScopedMessagePipeHandle> kept_;
  std::optional<TypedFerryIpcServer<Greeter>> server_;
};

TEST_F(NamedFerryIpcServerTest, ServesClientsAndHearsThemGo) {
  EXPECT_FALSE(ConnectToNamedFerryIpcServer(name_).is_valid());
  StartServer();
  Child killed("StayingClient", {name_});
  // Makes sure that the staying client is connected before the next one comes and goes. The first
  // disconnection counted is then that of `Client`.
  RunUntil([&] { return calls_ == 1; });
  EXPECT_EQ(RunChild("Client"), kServed);
  RunUntil([&] { return disconnections_ == 1; });
  killed.Kill();
  RunUntil([&] { return disconnections_ == 2; });
}

TEST_F(NamedFerryIpcServerTest, RefusesWhomTheProviderRefuses) {
  refuses_ = true;
  StartServer();
  Child client("Client", {name_});
  const std::string pid = std::to_string(client.pid());
  EXPECT_THAT(
      testing::StderrOf([&] { EXPECT_EQ(Finish(client), kRefused); }),
      HasSubstr("Process " + pid + " is not a trusted ferry endpoint. Connection refused."));
  // Neither number can be negative, so a sum of 0 means that the refused client caused no call and
  // no disconnection.
  EXPECT_EQ(calls_ + disconnections_, 0);
}

TEST_F(NamedFerryIpcServerTest, StopDropsClientsAlsoThoseJustArrivingAndStartServesAgain) {
  StartServer();
  Child staying("StayingClient", {name_});
  RunUntil([&] { return calls_ == 1; });
  // The server accepts the next client on another thread, which then posts a task to this thread.
  // `StopServer` is called before that task runs.
  const size_t descriptors = test::CountDescriptors();
  const auto arriving = Call(name_).TakePlatformHandle().TakeMachReceiveRight();
  // Uses `Eventually` and not `RunUntil`, which would already run the posted task. Both ends of
  // the connection are in this process, so the accepted connection adds at least two descriptors.
  ASSERT_TRUE(Eventually([&] { return test::CountDescriptors() >= descriptors + 2; }));

  server_->StopServer();
  // `StayingClient` returns 0 only after the server has disconnected it.
  EXPECT_EQ(Finish(staying), 0);
  platform::MachMessage handshake;
  platform::MachResult result;
  RunUntil([&] {
    // Doesn't wait, so that the loop can run between the tries. A timeout only means that nothing
    // has happened yet.
    result = ReceiveMachMessage(arriving, &handshake, base::TimeDelta());
    return result != platform::MachResult::kTimedOut;
  });
  EXPECT_EQ(result, platform::MachResult::kPeerGone);
  RunUntil([&] { return !ConnectToNamedFerryIpcServer(name_).is_valid(); });
  // Clients that `StopServer` drops aren't reported to the disconnect handler.
  EXPECT_EQ(disconnections_, 0);

  server_->StartServer();
  EXPECT_EQ(RunChild("Client"), kServed);
}

TEST_F(NamedFerryIpcServerTest, DisconnectHandlerMayDestroyTheServer) {
  StartServer();
  // The handler is called from within the server, so the server must not use its own members after
  // the call.
  server_->SetDisconnectHandler(base::BindRepeating([this] { server_.reset(); }));
  EXPECT_EQ(RunChild("Client"), kServed);
  RunUntil([&] { return !server_; });
}

TEST_F(NamedFerryIpcServerTest, TakesItsNameOnceThatIsFree) {
  base::ScopedMachReceiveRight held;
  ASSERT_EQ(platform::BootstrapCheckIn(name_, &held), platform::BootstrapResult::kSuccess);
  const std::string log = testing::StderrOf([&] {
    StartServer();
    // Waits for the first attempt to take the name, so that its error message falls within the
    // captured output.
    base::ThreadPoolInstance::Get()->FlushForTesting();
  });
  EXPECT_THAT(log, HasSubstr("bootstrap_check_in " + name_));
  platform::BootstrapRelease(std::move(held));
  // The server must take the name by itself, without another `StartServer`. The child keeps trying
  // to connect until then.
  EXPECT_EQ(RunChild("Client"), kServed);
}

TEST_F(NamedFerryIpcServerTest, NamedPipesReachClientsThatAreNoBrokers) {
  StartServer({.message_pipe_id = "greeter"});
  EXPECT_EQ(RunChild("ClientThatIsNoBroker"), kServed);
  server_.reset();
  // The second server has the same name, so the first must have given it up.
  RunUntil([&] { return !ConnectToNamedFerryIpcServer(name_).is_valid(); });
  StartServer({.message_pipe_id = uint64_t{77}});
  EXPECT_EQ(RunChild("ClientThatIsNoBroker"), kServed);
}

TEST_F(NamedFerryIpcServerTest, StartAllowsAllDescriptorsThatItMay) {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // Lowers only the soft limit, so that `StartServer` has something to raise.
  limit.rlim_cur = 256;
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  StartServer();
  getrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(limit.rlim_cur, limit.rlim_max);
}

TEST_F(NamedFerryIpcServerTest, KnowsClientsByTheirEffectiveUser) {
  if (geteuid() != 0) GTEST_SKIP() << "Needs root.";
  StartServer();
  EXPECT_EQ(RunChild("Client", {.uid = kUntrustedUser}), kServed);
  // Tells the effective user from the real one. A server that looked at the real user would report
  // 0 here, and the client would return `kMistaken`.
  EXPECT_EQ(RunChild("Client", {.uid = 0, .effective_uid = kUntrustedUser}), kServed);
  EXPECT_EQ(RunChild("Client", {.uid = kUntrustedUser, .effective_uid = 0}), kServed);
}

TEST_F(NamedFerryIpcServerTest, TakesNoDescriptorsFromUntrustedPeers) {
  if (geteuid() != 0) GTEST_SKIP() << "Needs root.";
  StartServer();
  // The effective user decides here too: root's file is taken although the real user is untrusted,
  // and in the opposite case it is refused.
  EXPECT_EQ(RunChild("ClientWithAFile", {.uid = kUntrustedUser, .effective_uid = 0}), kServed);
  EXPECT_EQ(RunChild("ClientWithAFile", {.uid = 0, .effective_uid = kUntrustedUser}), kRefused);
}

TEST_F(NamedFerryIpcServerTest, CrowdOfOneUntrustedPeerShutsOutNobodyElse) {
  if (geteuid() != 0) GTEST_SKIP() << "Needs root.";
  StartServer();
  // Serves one client first, so that the count below includes whatever stays open after first use.
  ASSERT_EQ(RunChild("Client"), kServed);
  const size_t descriptors = test::CountDescriptors();

  base::Pipe report;
  std::optional<Child> crowd;
  const std::string log = testing::StderrOf([&] {
    crowd.emplace("SilentCrowd", std::vector{name_},
                  Child::Options{.fds = {{report.write_end.get(), 3}}, .uid = kUntrustedUser});
    RunUntilReadable(report.read_end);
  });
  uint8_t kept = 0;
  ASSERT_EQ(read(report.read_end.get(), &kept, 1), 1);
  EXPECT_EQ(kept, UntrustedPeerAdmission::kMaxPerUser);
  // With 16 of 1000 connections kept, 984 are refused, but only the first refusal is logged.
  EXPECT_THAT(testing::LinesOf(log), testing::ElementsAre(HasSubstr("Further ones are refused")));

  EXPECT_EQ(RunChild("Client"), kServed);
  // Each untrusted user has a separate count, and the crowd's 16 places are far from the common
  // limit of 128.
  EXPECT_EQ(RunChild("Client", {.uid = kUntrustedUser + 1}), kServed);
  EXPECT_EQ(RunChild("Client", {.uid = kUntrustedUser}), kRefused);

  crowd.reset();
  RunUntil([&] { return test::CountDescriptors() <= descriptors + 2; });
  EXPECT_TRUE(Eventually([&] { return RunChild("Client", {.uid = kUntrustedUser}) == kServed; }));
}

TEST_F(NamedFerryIpcServerTest, UntrustedPeersAreCountedAsLongAsTheyAreServed) {
  if (geteuid() != 0) GTEST_SKIP() << "Needs root.";
  StartServer();
  // A weak pointer, because a strong one would itself keep the place counted.
  std::weak_ptr<const UntrustedPeerAdmission::Place> place;
  server_->SetDisconnectHandler(base::BindRepeating([&] {
    place = server_->CurrentContext().peer.place;
    // While the handler runs, the client still has its place. It must be given up only afterwards.
    EXPECT_FALSE(place.expired());
    ++disconnections_;
  }));
  EXPECT_EQ(RunChild("Client", {.uid = kUntrustedUser}), kServed);
  RunUntil([&] { return disconnections_ == 1 && place.expired(); });
}

TEST_F(NamedFerryIpcServerTest, UntrustedPeersAreCountedAsLongAsTheirConnectionLasts) {
  if (geteuid() != 0) GTEST_SKIP() << "Needs root.";
  StartServer();
  // If closing the remote already freed the place, all 32 attempts would be served.
  EXPECT_EQ(RunChild("Hoarder", {.uid = kUntrustedUser}), UntrustedPeerAdmission::kMaxPerUser);
}

TEST_F(NamedFerryIpcServerTest, BadMessagesCannotFillTheLog) {
  StartServer();
  Child vandal("Vandal", {name_});
  const std::vector<std::string> log =
      testing::LinesOf(testing::StderrOf([&] { EXPECT_EQ(Finish(vandal), 0); }));
  for (const char* text : {"Invalid message", "rejected by interface", "mach_msg receive"})
    EXPECT_THAT(log, testing::Contains(HasSubstr(text)).Times(base::kLogLimitRecords)) << text;
  // Apart from the lines matched above, exactly one more is expected for each of the three kinds.
  EXPECT_EQ(log.size(), 3u * (base::kLogLimitRecords + 1));
}

TEST(UntrustedPeerAdmissionTest, AUsersServerKnowsRootAndItsUser) {
  const uid_t user = geteuid();
  // Root gives up its effective user for a while, because otherwise root and the server's own user
  // would be the same. For an ordinary user this changes nothing.
  ASSERT_EQ(seteuid(user == 0 ? kUntrustedUser : user), 0);
  EXPECT_FALSE(IsUntrustedUser(0));
  EXPECT_FALSE(IsUntrustedUser(geteuid()));
  EXPECT_TRUE(IsUntrustedUser(geteuid() + 1));
  // Later tests in this process depend on the original user.
  ASSERT_EQ(seteuid(user), 0);
}

TEST(UntrustedPeerAdmissionTest, AllUsersTogetherHaveALimitToo) {
  base::ResetLogLimitsForTesting();
  const auto admission = base::MakeRefCounted<UntrustedPeerAdmission>();
  std::vector<std::unique_ptr<UntrustedPeerAdmission::Place>> places;
  // Users 1 to 128 take one place each. This exhausts the common limit while each user stays far
  // below the limit of 16.
  for (uid_t user = 1; user <= UntrustedPeerAdmission::kMaxTogether; ++user)
    ASSERT_TRUE(places.emplace_back(admission->Admit(user)));
  const std::string log = testing::StderrOf([&] {
    for (int round = 0; round < 2; ++round) {
      EXPECT_FALSE(admission->Admit(1));
      EXPECT_FALSE(admission->Admit(1000));
      // The place must be freed before the next `Admit`, since the assignment would drop the old
      // one only after `Admit` had returned null. Freeing it also lets the next refusal be logged,
      // so the four refusals in two rounds give two lines.
      places.back().reset();
      EXPECT_TRUE(places.back() = admission->Admit(1000));
    }
  });
  EXPECT_EQ(testing::LinesOf(log).size(), 2u) << log;
}

}  // namespace
}  // namespace ferry
