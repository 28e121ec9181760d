/*
 * Tests ports inside one process that holds both ends, so a message stays in the port's queue
 * until the same thread receives it. One test creates a port without a name, and the other reaches
 * its port through a name. Both close one end midway and check what the other end then reports.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"
#include "testing/child.h"

namespace platform {
namespace {

using ::testing::ElementsAre;

// The process ID keeps simultaneous test runs apart, and the counter separates calls within a run:
// process 1234 first gets "test.ports.1234.1".
std::string UniqueName() {
  static int count = 0;
  return "test.ports." + std::to_string(getpid()) + "." + std::to_string(++count);
}

TEST(PortsTest, CarriesMessagesInOrderAndThenTellsThatNoSenderIsLeft) {
  base::ScopedMachReceiveRight receive;
  base::ScopedMachSendRight send;
  ASSERT_TRUE(CreateMachPort(&receive, &send));
  const uint8_t bytes[] = {1, 2, 3};
  EXPECT_EQ(SendMachMessage(send, 7, bytes), MachResult::kSuccess);
  EXPECT_EQ(SendMachMessage(send, 8, {}), MachResult::kSuccess);
  // Closes the only send right while two messages are queued. Both must still arrive, and only the
  // third receive reports `kPeerGone`.
  send.reset();

  MachMessage message;
  ASSERT_EQ(ReceiveMachMessage(receive, &message), MachResult::kSuccess);
  EXPECT_EQ(message.id, 7u);
  EXPECT_THAT(message.bytes, ElementsAre(1, 2, 3));
  EXPECT_EQ(message.sender, AuditToken(getpid(), geteuid(), getegid()));
  ASSERT_EQ(ReceiveMachMessage(receive, &message), MachResult::kSuccess);
  EXPECT_EQ(message.id, 8u);
  EXPECT_EQ(ReceiveMachMessage(receive, &message), MachResult::kPeerGone);
}

TEST(PortsTest, NameLeadsToItsPortAndBelongsToOneOwner) {
  const std::string name = UniqueName();
  base::ScopedMachReceiveRight receive, second;
  base::ScopedMachSendRight send;
  EXPECT_EQ(BootstrapLookUp(name, &send), BootstrapResult::kUnknownName);
  ASSERT_EQ(BootstrapCheckIn(name, &receive), BootstrapResult::kSuccess);
  EXPECT_EQ(BootstrapCheckIn(name, &second), BootstrapResult::kNameInUse);
  ASSERT_EQ(BootstrapLookUp(name, &send), BootstrapResult::kSuccess);
  EXPECT_EQ(SendMachMessage(send, 1, {}), MachResult::kSuccess);
  MachMessage message;
  // Shows that the refused check-in above left the name with `receive`.
  EXPECT_EQ(ReceiveMachMessage(receive, &message), MachResult::kSuccess);

  // Closing the receive right ends the port and frees its name, so `second` can now take it.
  receive.reset();
  EXPECT_EQ(SendMachMessage(send, 1, {}), MachResult::kPeerGone);
  EXPECT_EQ(BootstrapLookUp(name, &send), BootstrapResult::kUnknownName);
  EXPECT_EQ(BootstrapCheckIn(name, &second), BootstrapResult::kSuccess);
}

}  // namespace
}  // namespace platform
