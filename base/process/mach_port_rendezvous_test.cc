/*
 * Tests the passing of port rights between real processes. A test hands rights to `LaunchProcess`,
 * directly or through `RunChild`. The functions under `TEST_CHILD` run in the new process, take
 * the rights and report by exit code. Server, client and the policy from the environment are set
 * up once per process, so cases that need a fresh one run in another child. The last test drives
 * `DispatchSourceMach` alone.
 */
#include "base/process/mach_port_rendezvous.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/synchronization/waitable_event.h"
#include "platform/ports/bootstrap.h"
#include "testing/child.h"

namespace {
std::atomic<int> g_accepts_to_fail = 0;
}  // namespace

// Replaces the C library's function in this test program, so it must pass calls on when no failure
// is wanted. A failing call never reaches the kernel, so the connection stays in the queue for a
// later call.
extern "C" int accept4(int socket, sockaddr* address, socklen_t* size, int flags) {
  if (g_accepts_to_fail == 0)
    return static_cast<int>(syscall(SYS_accept4, socket, address, size, flags));
  --g_accepts_to_fail;
  errno = EMFILE;
  return -1;
}

namespace base {
namespace {

using platform::MachMessage;
using platform::MachResult;
using platform::SendMachMessage;

constexpr TimeDelta kTimeout = Seconds(60);

struct Port {
  Port() { EXPECT_TRUE(platform::CreateMachPort(&receive, &send)); }

  ScopedMachReceiveRight receive;
  ScopedMachSendRight send;
};

int RunChild(const std::string& child, MachPortsForRendezvous ports) {
  LaunchOptions options;
  options.rendezvous_ports = std::move(ports);
  // `WaitForExit` leaves this value unchanged if it fails, and -1 already stands for an end by a
  // signal.
  int exit_code = -2;
  LaunchProcess(testing::ChildCommandLine(child), std::move(options)).WaitForExit(&exit_code);
  return exit_code;
}

MachPortsForRendezvous PortUnderKey7() {
  MachPortsForRendezvous ports;
  ports.emplace(7, std::move(Port().receive));
  return ports;
}

// Children return these as exit codes 0, 1 and 2. `kNothingThere` means that there is a client
// without the key, as after a closed connection. `kNoAnswer` means that `GetInstance` returned
// null.
enum Outcome { kFound, kNothingThere, kNoAnswer };

TEST_CHILD(LookForKey7) {
  MachPortRendezvousClient* const parent = MachPortRendezvousClient::GetInstance();
  if (!parent) return kNoAnswer;
  return parent->TakeReceiveRight(7).is_valid() ? kFound : kNothingThere;
}

TEST_CHILD(AnswerByRights) {
  MachPortRendezvousClient* const parent = MachPortRendezvousClient::GetInstance();
  const ScopedMachReceiveRight receive = parent->TakeReceiveRight(7);
  const MachRendezvousPort answer_to = parent->TakePort(2);
  if (parent->TakeReceiveRight(7).is_valid()) return 1;

  MachMessage message;
  if (ReceiveMachMessage(receive, &message, kTimeout) != MachResult::kSuccess) return 2;
  const MachResult sent =
      SendMachMessage(std::get<ScopedMachSendRight>(answer_to), message.id + 1, message.bytes);
  return sent == MachResult::kSuccess ? 0 : 3;
}

TEST(MachPortRendezvousTest, ChildTakesItsRightsByKey) {
  Port to_child, from_child;
  const uint8_t text[] = {1, 2, 3};
  // The child doesn't exist yet. The message waits in the port and travels with the receive right.
  EXPECT_EQ(SendMachMessage(to_child.send, 41, text), MachResult::kSuccess);
  MachPortsForRendezvous ports;
  ports.emplace(7, std::move(to_child.receive));
  ports.emplace(2, std::move(from_child.send));
  EXPECT_EQ(RunChild("AnswerByRights", std::move(ports)), 0);

  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(from_child.receive, &message, kTimeout), MachResult::kSuccess);
  EXPECT_EQ(message.id, 42u);
  EXPECT_EQ(message.bytes, std::vector<uint8_t>({1, 2, 3}));
  // The only send right went to the child, which has ended. If the server had kept a copy, this
  // call would time out instead.
  EXPECT_EQ(ReceiveMachMessage(from_child.receive, &message, kTimeout), MachResult::kPeerGone);
}

TEST(MachPortRendezvousTest, RightsThatNobodyTakesAreReleased) {
  for (const char* const program : {"true", "/no/such/program"}) {
    Port port;
    LaunchOptions options;
    options.rendezvous_ports.emplace(1, std::move(port.send));
    const Process child = LaunchProcess({program, ""}, std::move(options));
    MachMessage message;
    // This comes before `WaitForExit`, so the release mustn't depend on the child having been
    // waited for.
    EXPECT_EQ(ReceiveMachMessage(port.receive, &message, kTimeout), MachResult::kPeerGone)
        << program;
    child.WaitForExit(nullptr);
  }
}

TEST(MachPortRendezvousTest, PausesWhileItHasNoDescriptorForACall) {
  const TimeTicks start = TimeTicks::Now();
  g_accepts_to_fail = 5;
  EXPECT_EQ(RunChild("LookForKey7", PortUnderKey7()), kFound);
  // The server sleeps 100 milliseconds after each of the five failures, about 500 in all, so 400
  // leaves a margin.
  EXPECT_GE(TimeTicks::Now() - start, Milliseconds(400));
}

TEST_CHILD(HaveChildren) {
  // The order matters. This process has no server until rights are first registered, so the first
  // child finds none. The second call starts the server, which stays, so the third child gets a
  // closed connection.
  return RunChild("LookForKey7", {}) == kNoAnswer &&
                 RunChild("LookForKey7", PortUnderKey7()) == kFound &&
                 RunChild("LookForKey7", {}) == kNothingThere
             ? 0
             : 1;
}

TEST(MachPortRendezvousTest, GrandchildrenAndOtherChildrenGetNothing) {
  EXPECT_EQ(RunChild("HaveChildren", PortUnderKey7()), 0);
}

TEST_CHILD(LookForKey7AsAnotherUser) {
  if (seteuid(65534) != 0) return -1;
  // Skips the leak checker, which can't examine a process that has changed its user.
  _exit(TestChildLookForKey7(argv));
}

TEST(MachPortRendezvousTest, AnotherUsersProcessGetsNothingWhateverItsId) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can start processes of other users";
  // The child is running under its registered process id, so only the comparison of user ids in
  // `TakePorts` turns it away.
  EXPECT_EQ(RunChild("LookForKey7AsAnotherUser", PortUnderKey7()), kNothingThere);
}

// Starts a server with the name that the parent's server would have, and then asks it for rights.
TEST_CHILD(AnswerInPlaceOfTheParent) {
  SetBaseBundleID("test.impostor");
  ScopedMachReceiveRight port;
  const std::string name = "test.impostor.MachPortRendezvousServer." + std::to_string(getppid());
  if (platform::BootstrapCheckIn(name, &port) != platform::BootstrapResult::kSuccess) return -1;
  std::thread impostor([&] {
    pollfd call = {port.get(), POLLIN, 0};
    EXPECT_EQ(poll(&call, 1, -1), 1);
    platform::BootstrapClient client;
    EXPECT_EQ(BootstrapAccept(port, &client), MachResult::kSuccess);
    // These bytes are 7 as a little-endian number and match the single handle, so `ReadAnswer`
    // would accept them. The refusal comes from `IsFromParent`, since the sender's id is the
    // child's own.
    const uint8_t key[] = {7, 0, 0, 0};
    platform::MachHandle handles[] = {std::move(Port().receive)};
    EXPECT_EQ(SendMachMessage(client.answer_to, 0x4d525a56, key, handles), MachResult::kSuccess);
  });
  const int outcome = TestChildLookForKey7(argv);
  impostor.join();
  return outcome;
}

TEST(MachPortRendezvousTest, RightsFromAnybodyButTheParentAreRefused) {
  EXPECT_EQ(testing::Child("AnswerInPlaceOfTheParent").Wait(), kNoAnswer);
}

TEST_CHILD(TellPolicy) { return static_cast<int>(GetPeerValidationPolicy()); }

TEST(MachPortRendezvousTest, ChildrenFollowTheirParentsPolicy) {
  const std::string variable = "MACH_PORT_RENDEZVOUS_PEER_VALDATION";
  const struct {
    const char* value;
    int policy;
  } kCases[] = {{"", 1}, {"0", 0}, {"2", 2}, {"3", 1}, {"-1", 1}, {"2x", 1}};
  for (const auto& [value, policy] : kCases) {
    testing::Child::Options options;
    options.environment = {variable + "=" + value};
    EXPECT_EQ(testing::Child("TellPolicy", {}, options).Wait(), policy) << value;
  }

  std::string output;
  EXPECT_TRUE(GetAppOutput({"printenv", variable}, &output));
  EXPECT_EQ(output, "1\n");
  std::map<std::string, std::string> changes = {{variable, "2"}};
  SetPeerValidationPolicyForChild(&changes);
  EXPECT_EQ(changes[variable], "2");
}

TEST(DispatchSourceTest, CallsTheHandlerForEachMessageUntilItGoes) {
  Port port;
  std::atomic<int> received = 0;
  WaitableEvent second_arrived;
  std::optional<DispatchSourceMach> source;
  source.emplace("test", port.receive.get(), BindRepeating([&] {
                   MachMessage message;
                   EXPECT_EQ(ReceiveMachMessage(port.receive, &message), MachResult::kSuccess);
                   if (message.id == 2) second_arrived.Signal();
                   // The signal comes before this pause and the count, so `reset` is called while
                   // the second call is still running. The final count of 2 shows that `reset`
                   // waits for it.
                   PlatformThread::Sleep(Milliseconds(50));
                   ++received;
                 }));
  EXPECT_EQ(SendMachMessage(port.send, 1, {}), MachResult::kSuccess);
  EXPECT_EQ(SendMachMessage(port.send, 2, {}), MachResult::kSuccess);
  EXPECT_FALSE(second_arrived.TimedWait(Milliseconds(20)));
  source->Resume();
  second_arrived.Wait();
  source.reset();
  EXPECT_EQ(received, 2);

  EXPECT_EQ(SendMachMessage(port.send, 3, {}), MachResult::kSuccess);
  MachMessage message;
  EXPECT_EQ(ReceiveMachMessage(port.receive, &message, Milliseconds(20)), MachResult::kSuccess);
}

}  // namespace
}  // namespace base
