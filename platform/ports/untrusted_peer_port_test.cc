#include "platform/ports/untrusted_peer_port.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <stdint.h>
#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>
#include <iterator>
#include <optional>
#include <string>
#include <vector>

#include "base/core/check.h"
#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/scoped_dir.h"
#include "testing/silent_disk.h"

namespace platform {
namespace {

using testing::Child;
using testing::Eventually;

constexpr uid_t kHostile = 65'534, kHonest = 54'300;
constexpr int kStart = 3, kReady = 4, kReleased = 5;

std::string UniqueName() {
  static int count = 0;
  return "test.untrusted_peer." + std::to_string(getpid()) + "." + std::to_string(++count);
}

// Connects to a server. Returns the send right with which the server answers, or `std::nullopt` if
// the server refuses the client.
std::optional<base::ScopedMachSendRight> Call(const std::string& name) {
  base::ScopedMachReceiveRight answers;
  MachMessage welcome;
  if (BootstrapLookUp(name, &answers) != BootstrapResult::kSuccess ||
      ReceiveMachMessage(answers, &welcome, base::Seconds(20)) != MachResult::kSuccess) {
    return std::nullopt;
  }
  return std::get<base::ScopedMachSendRight>(std::move(welcome.handles.at(0)));
}

// Accepts the next client and sends it a send right. Returns the matching receive right, or an
// empty one if no client is waiting or the client was refused.
base::ScopedMachReceiveRight Welcome(const base::ScopedMachReceiveRight& port) {
  BootstrapClient client;
  base::ScopedMachReceiveRight receive;
  base::ScopedMachSendRight send;
  if (BootstrapAccept(port, &client) != MachResult::kSuccess) return receive;
  CHECK(CreateMachPortForUntrustedPeer(client.answer_to, &receive, &send));
  MachHandle right = std::move(send);
  (void)SendMachMessage(client.answer_to, 0, {}, {&right, 1});
  return receive;
}

// Accepts clients and receives their messages, until it is killed.
TEST_CHILD(Server) {
  base::ScopedMachReceiveRight port;
  CHECK(BootstrapCheckIn(argv[0], &port) == BootstrapResult::kSuccess);
  std::vector<base::ScopedMachReceiveRight> callers;
  MachMessage message;
  while (true) {
    if (auto caller = Welcome(port); caller.is_valid()) callers.push_back(std::move(caller));
    std::erase_if(callers, [&](const auto& caller) {
      const MachResult result = ReceiveMachMessage(caller, &message, base::TimeDelta());
      return result != MachResult::kSuccess && result != MachResult::kTimedOut;
    });
    usleep(100);
  }
}

// Publishes a port but accepts no clients. Closes the port when the test closes its end of the pipe
// `kStart`.
TEST_CHILD(Holder) {
  base::ScopedMachReceiveRight port;
  CHECK(BootstrapCheckIn(argv[0], &port) == BootstrapResult::kSuccess);
  close(kReady);
  char byte;
  (void)!read(kStart, &byte, 1);
  BootstrapRelease(std::move(port));
  close(kReleased);
  return pause();
}

TEST_CHILD(Client) { return Call(argv[0]) ? 0 : 1; }

// Connects many times, and sends a file over each connection.
TEST_CHILD(SendFiles) {
  for (int i = 0; i < 300; ++i) {
    MachHandle file = base::ScopedFD(open(argv[1].c_str(), O_RDWR | O_CLOEXEC));
    if (const auto server = Call(argv[0])) (void)SendMachMessage(*server, 0, {}, {&file, 1});
  }
  return 0;
}

// Connects many times, and sends a file over each new connection, which clients aren't allowed to
// do. Nobody receives these files, so they stay in the connections. Then writes to the file. If the
// file is on a `SilentDisk`, whose program never answers, closing such a connection now blocks for
// ever, because that also closes the file.
TEST_CHILD(LeaveFilesInCalls) {
  const base::ScopedFD written(open(argv[1].c_str(), O_RDWR | O_CLOEXEC));
  for (int i = 0; i < std::stoi(argv[2]); ++i) {
    base::ScopedMachReceiveRight answers;
    MachHandle file = base::ScopedFD(open(argv[1].c_str(), O_RDWR | O_CLOEXEC));
    if (BootstrapLookUp(argv[0], &answers) != BootstrapResult::kSuccess) continue;
    (void)SendMachMessage(base::ScopedMachSendRight(answers.release()), 0, {}, {&file, 1});
  }
  CHECK(write(written.get(), "x", 1) == 1);
  close(kReady);
  return pause();
}

bool IsServed(const std::string& name, uid_t user) {
  return Child("Client", {name}, {.uid = user}).Wait() == 0;
}

bool IsFree(const std::string& name) {
  base::ScopedMachReceiveRight port;
  return BootstrapCheckIn(name, &port) == BootstrapResult::kSuccess;
}

// Returns how many pages of memory the threads of a process use. After the end of the process, this
// is the memory that is still in use because a thread hangs in a system call.
int64_t MemoryOf(const Child& process) {
  int64_t sum = 0;
  for (const auto& thread :
       std::filesystem::directory_iterator("/proc/" + std::to_string(process.pid()) + "/task"))
    sum += std::stoll("0" + testing::ReadFile(thread.path() / "statm"));
  return sum;
}

void AwaitClosing(base::Pipe pipe) {
  pipe.write_end.reset();
  char byte;
  EXPECT_EQ(read(pipe.read_end.get(), &byte, 1), 0);
}

// A client and a server, both in this process.
struct Connection {
  Connection() {
    const std::string name = UniqueName();
    base::ScopedMachReceiveRight port;
    MachMessage welcome;
    CHECK(BootstrapCheckIn(name, &port) == BootstrapResult::kSuccess);
    CHECK(BootstrapLookUp(name, &answers) == BootstrapResult::kSuccess);
    from_caller = Welcome(port);
    CHECK(ReceiveMachMessage(answers, &welcome) == MachResult::kSuccess);
    to_server = std::get<base::ScopedMachSendRight>(std::move(welcome.handles.at(0)));
  }

  base::ScopedMachReceiveRight answers, from_caller;
  base::ScopedMachSendRight to_server;
};

TEST(UntrustedPeerPortTest, BringsBytesAndMemoryUntilSomethingElseComes) {
  Connection connection;
  const std::vector<uint8_t> bytes(100'000, 'x');
  base::Pipe pipe;
  MachHandle handles[] = {base::ScopedFD(memfd_create("memory", MFD_CLOEXEC)),
                          std::move(pipe.read_end)};
  for (MachHandle& handle : handles)
    ASSERT_EQ(SendMachMessage(connection.to_server, 7, bytes, {&handle, 1}), MachResult::kSuccess);

  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(connection.from_caller, &message), MachResult::kSuccess);
  EXPECT_EQ(message.id, 7u);
  EXPECT_TRUE(message.bytes == bytes);
  EXPECT_EQ(message.handles.size(), 1u);
  EXPECT_EQ(ReceiveMachMessage(connection.from_caller, &message), MachResult::kMalformed);
  EXPECT_EQ(ReceiveMachMessage(connection.from_caller, &message), MachResult::kPeerGone);
}

TEST(UntrustedPeerPortTest, EndsWithEitherSide) {
  Connection left_by_caller, left_by_server;
  ASSERT_EQ(SendMachMessage(left_by_caller.to_server, 7, {}), MachResult::kSuccess);
  left_by_caller.to_server.reset();
  MachMessage message;
  EXPECT_EQ(ReceiveMachMessage(left_by_caller.from_caller, &message), MachResult::kSuccess);
  EXPECT_EQ(ReceiveMachMessage(left_by_caller.from_caller, &message), MachResult::kPeerGone);

  left_by_server.from_caller.reset();
  EXPECT_TRUE(Eventually(
      [&] { return SendMachMessage(left_by_server.to_server, 7, {}) == MachResult::kPeerGone; }));
}

TEST_CHILD(SendThroughInheritedRight) {
  return SendMachMessage(base::ScopedMachSendRight(kStart), 0, {}) == MachResult::kSuccess ? 0 : 1;
}

TEST(UntrustedPeerPortTest, HearsNobodyButTheCaller) {
  Connection connection;
  EXPECT_EQ(Child("SendThroughInheritedRight", {}, {.fds = {{connection.to_server.get(), kStart}}})
                .Wait(),
            0);
  MachMessage message;
  EXPECT_EQ(ReceiveMachMessage(connection.from_caller, &message), MachResult::kPeerGone);
}

// A file system of a hostile user. Closing the file at `path()` blocks until this object is
// destroyed. If child processes use the file, a test must destroy this object before the `Child`
// objects, whose destructors wait until the processes have ended.
struct UnclosableFiles {
  std::string path() const { return directory / "file"; }

  testing::ScopedDir directory;
  testing::SilentDisk disk{base::FilePath(directory.path().string()),
                           testing::SilentDisk::Requests::kAllButClosing};
};

TEST(UntrustedPeerPortTest, FilesThatNeverCloseCostOnlyTheirUser) {
  const std::string name = UniqueName();
  std::optional<Child> server;
  UnclosableFiles files;
  if (!files.disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  server.emplace("Server", std::vector{name});
  ASSERT_TRUE(Eventually([&] { return IsServed(name, kHostile); }));

  EXPECT_EQ(Child("SendFiles", {name, files.path()}, {.uid = kHostile}).Wait(), 0);
  EXPECT_TRUE(Eventually([&] { return !IsServed(name, kHostile); }));
  EXPECT_TRUE(IsServed(name, kHonest));
  EXPECT_TRUE(IsServed(name, 0));

  EXPECT_GT(MemoryOf(*server), 0);
  server->Kill();
  EXPECT_TRUE(Eventually([&] { return IsFree(name); }));
  EXPECT_TRUE(Eventually([&] { return MemoryOf(*server) == 0; }));
}

TEST(UntrustedPeerPortTest, AUserIsServedAgainOnceTheirFilesAreClosed) {
  const std::string name = UniqueName();
  std::optional<UnclosableFiles> files(std::in_place);
  if (!files->disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  std::optional<Child> server(std::in_place, "Server", std::vector{name});
  ASSERT_TRUE(Eventually([&] { return IsServed(name, kHostile); }));
  EXPECT_EQ(Child("SendFiles", {name, files->path()}, {.uid = kHostile}).Wait(), 0);
  EXPECT_TRUE(Eventually([&] { return !IsServed(name, kHostile); }));
  files.reset();
  EXPECT_TRUE(Eventually([&] { return IsServed(name, kHostile); }));
}

TEST(UntrustedPeerPortTest, FilesLeftInCallsHoldNobodyUp) {
  const std::string name = UniqueName();
  std::optional<Child> server, hostile;
  UnclosableFiles files;
  if (!files.disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  server.emplace("Server", std::vector{name});
  ASSERT_TRUE(Eventually([&] { return IsServed(name, kHonest); }));

  base::Pipe ready;
  hostile.emplace("LeaveFilesInCalls", std::vector{name, files.path(), std::string("1000")},
                  Child::Options{.fds = {{ready.write_end.get(), kReady}}, .uid = kHostile});
  AwaitClosing(std::move(ready));
  EXPECT_TRUE(IsServed(name, kHonest));
  EXPECT_TRUE(IsServed(name, 0));

  server->Kill();
  EXPECT_TRUE(Eventually([&] { return IsFree(name); }));
}

// If a client sends something before the server has accepted the connection, the server closes the
// connection. Otherwise an untrusted user could fill the server's memory.
TEST(UntrustedPeerPortTest, CallsInWhichSomethingWasLeftAreClosed) {
  const std::string name = UniqueName();
  Child server("Server", {name});
  ASSERT_TRUE(Eventually([&] { return Call(name).has_value(); }));
  const auto count = [&](const char* what) {
    const std::filesystem::directory_iterator all("/proc/" + std::to_string(server.pid()) + what);
    return std::distance(begin(all), end(all));
  };

  base::Pipe ready;
  const Child hostile("LeaveFilesInCalls", {name, "/dev/null", "1000"},
                      {.fds = {{ready.write_end.get(), kReady}}});
  AwaitClosing(std::move(ready));
  // The server has one thread, and a sanitizer may add another one.
  EXPECT_TRUE(Eventually([&] { return count("/task") <= 2; }));
  EXPECT_LT(count("/fd"), 100);
}

TEST(UntrustedPeerPortTest, FilesLeftInCallsKeepNeitherTheNameNorItsOwner) {
  const std::string name = UniqueName();
  std::optional<Child> holder, hostile;
  UnclosableFiles files;
  if (!files.disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  base::Pipe start, has_name, ready, released;
  holder.emplace("Holder", std::vector{name},
                 Child::Options{.fds = {{start.read_end.get(), kStart},
                                        {has_name.write_end.get(), kReady},
                                        {released.write_end.get(), kReleased}}});
  released.write_end.reset();
  AwaitClosing(std::move(has_name));
  hostile.emplace("LeaveFilesInCalls", std::vector{name, files.path(), std::string("100")},
                  Child::Options{.fds = {{ready.write_end.get(), kReady}}, .uid = kHostile});
  AwaitClosing(std::move(ready));
  EXPECT_FALSE(IsFree(name));
  start.write_end.reset();
  EXPECT_TRUE(Eventually([&] { return IsFree(name); }));
  pollfd end = {released.read_end.get(), POLLIN, 0};
  EXPECT_EQ(poll(&end, 1, 300'000), 1);
}

}  // namespace
}  // namespace platform
