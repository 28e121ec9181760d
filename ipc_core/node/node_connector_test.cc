#include <gtest/gtest.h>

#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

TEST(NodeConnectorTest, EveryKindOfHandshakeJoinsTheInitialPortals) {
  for (uint64_t seed = 0; seed < 20; ++seed) {
    TestNetwork network(seed);
    const Handle broker = network.AddBroker();
    const Handle child = network.AddNonBroker();
    // The referral begins before the referrer knows his broker.
    const TestNetwork::Connection connections[] = {
        network.Connect(child, network.AddNonBroker()),
        network.Connect(broker, child),
        network.Connect(broker, network.AddBroker()),
    };
    for (const auto& connection : connections) {
      Put(connection.portal_a, "early");
      Put(connection.portal_b, "back");
      Close(connection.portal_b);
    }
    network.DeliverAll();
    for (const auto& connection : connections) {
      EXPECT_EQ(GetText(connection.portal_a), "back");
      EXPECT_TRUE(IsPeerClosed(connection.portal_a));
      Close(connection.portal_a);
    }
  }
}

}  // namespace
}  // namespace ipc_core
