/*
 * Tests that handles keep their kind and owner when they pass through records, and that channels
 * connect processes through real ports. The child reports by its exit code: 1 and 2 stand for
 * failed checks, and otherwise it is the id of the message that the parent has sent.
 */
#include "ferry/platform/platform_channel.h"

#include <gtest/gtest.h>

#include "base/files/places.h"
#include "ferry/platform/named_platform_channel.h"
#include "ferry/testing/descriptors.h"
#include "platform/ports/bootstrap.h"
#include "testing/child.h"
#include "testing/output.h"

namespace ferry {
namespace {

using platform::MachResult;

TEST(PlatformHandleTest, KeepsItsKindThroughARecord) {
  using enum PlatformHandleType;
  for (const PlatformHandleType type : {kFileDescriptor, kMachSendRight, kMachReceiveRight}) {
    // A file descriptor serves for all three kinds, since the conversion only passes the number
    // on. The handle must release it before it is destroyed, or it would treat the number as a
    // port.
    const uint64_t descriptor = test::FileWith("x").release();
    PlatformHandle handle =
        PlatformHandle::FromFerryPlatformHandle({.type = type, .value = descriptor});
    PlatformHandle moved = std::move(handle);
    EXPECT_FALSE(handle.is_valid());
    PlatformHandleRecord record;
    moved.ToFerryPlatformHandle(&record);
    EXPECT_EQ(record.type, type);
    EXPECT_EQ(record.value, descriptor);
    // The first conversion has released the descriptor, so the second one finds an empty handle.
    moved.ToFerryPlatformHandle(&record);
    EXPECT_EQ(record.type, kInvalid);
    EXPECT_EQ(record.value, 0u);
    // Succeeds only if the descriptor is still open, which shows that no handle has closed it.
    EXPECT_EQ(close(descriptor), 0);
  }
}

TEST(PlatformHandleTest, TakesNothingFromShortOrUnknownRecords) {
  // The first record claims 8 bytes, fewer than the struct has, and the second has the unknown
  // kind 3. A handle that wrongly took the value 1 as a descriptor would close the standard
  // output.
  for (const PlatformHandleRecord& record :
       {PlatformHandleRecord{8, PlatformHandleType::kFileDescriptor, 1},
        PlatformHandleRecord{16, PlatformHandleType{3}, 1}}) {
    EXPECT_FALSE(PlatformHandle::FromFerryPlatformHandle(record).is_valid());
  }
}

// A child process that takes its endpoint from the command line, and returns the id of the message
// that arrives at this endpoint.
TEST_CHILD(RecoverEndpoint) {
  base::CommandLine command_line, wrong_key;
  command_line.InitFromArgv(argv);
  wrong_key.AppendSwitchASCII(PlatformChannel::kHandleSwitch, "key");
  // These attempts come first, to show that a failed one doesn't use up the port.
  for (const base::CommandLine& other : {base::CommandLine(), wrong_key})
    if (PlatformChannel::RecoverPassedEndpointFromCommandLine(other).is_valid()) return 1;
  PlatformChannelEndpoint endpoint =
      PlatformChannel::RecoverPassedEndpointFromCommandLine(command_line);
  if (PlatformChannel::RecoverPassedEndpointFromCommandLine(command_line).is_valid()) return 2;
  platform::MachMessage message;
  (void)ReceiveMachMessage(endpoint.TakePlatformHandle().TakeMachReceiveRight(), &message);
  return message.id;
}

TEST(PlatformChannelTest, ChildRecoversItsEndOnce) {
  PlatformChannel channel;
  base::LaunchOptions options;
  base::CommandLine switches;
  ASSERT_TRUE(channel.PrepareToPassRemoteEndpoint(&options, &switches));
  // The preparation has moved the remote end into `options`, so nothing is left to take.
  EXPECT_FALSE(channel.TakeRemoteEndpoint().is_valid());
  const auto send = channel.TakeLocalEndpoint().TakePlatformHandle().TakeMachSendRight();
  // The child doesn't exist yet. The message waits in the port's queue, and reaches the child
  // together with the receive right.
  ASSERT_EQ(platform::SendMachMessage(send, 42, {}), MachResult::kSuccess);

  // The last argument is the switch that `PrepareToPassRemoteEndpoint` has just added.
  const base::Process child = base::LaunchProcess(
      testing::ChildCommandLine("RecoverEndpoint", {"child", switches.argv().back()}),
      std::move(options));
  int exit_code = 0;
  ASSERT_TRUE(child.WaitForExit(&exit_code));
  EXPECT_EQ(exit_code, 42);
}

TEST(NamedPlatformChannelTest, HasOneOwnerWhomClientsReach) {
  NamedPlatformChannel server({});
  const std::string name = server.server_name();
  EXPECT_TRUE(name.starts_with(base::BaseBundleID() + ".ferry.")) << name;
  auto port = server.TakeServerEndpoint().TakePlatformHandle().TakeMachReceiveRight();

  // `server` still has the name, so a second channel can't check in. It logs the error and stays
  // empty.
  const std::string log = testing::StderrOf(
      [&] { EXPECT_FALSE(NamedPlatformChannel({name}).TakeServerEndpoint().is_valid()); });
  EXPECT_NE(log.find("bootstrap_check_in " + name), std::string::npos) << log;

  // Connecting doesn't wait for the server to accept, so one thread can play both parts here.
  EXPECT_EQ(NamedPlatformChannel::ConnectToServer(name).TakePlatformHandle().type(),
            PlatformHandleType::kMachReceiveRight);
  platform::BootstrapClient client;
  EXPECT_EQ(BootstrapAccept(port, &client), MachResult::kSuccess);

  // Gives up the name, so the next lookup must fail.
  platform::BootstrapRelease(std::move(port));
  EXPECT_FALSE(NamedPlatformChannel::ConnectToServer(name).is_valid());
}

}  // namespace
}  // namespace ferry
