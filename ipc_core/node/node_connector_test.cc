/*
 * Checks how connection handshakes succeed, fail and clean up, judging them by what portals, open
 * transports and live driver objects show afterwards. The tests build a `TestNetwork`, start
 * connections on it and usually call `DeliverAll` before they look at the outcome, so whatever is
 * done before that call meets a handshake that may still be under way. Where a test has to
 * misbehave as the other node or vanish, it uses `RawConnection` and drives the far transport
 * itself. Refusals that `ConnectNode` reports directly are checked from its result, without any
 * delivery.
 */
#include <gtest/gtest.h>

#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

// Connects `node` to one end of a transport. The test itself uses the other end, `peer`.
struct RawConnection {
  RawConnection(TestNetwork& network, Handle node, uint32_t flags) {
    const auto [near, far] = network.CreateTransports();
    // The handle is handed to `ConnectNode` below, so the id is what remains for asking the
    // network whether this end is still open.
    end = near.id;
    peer = new DriverTransport(DriverObject(network.driver(), far.handle));
    result = Api().ConnectNode(node, near.handle, 1, flags, nullptr, &portal);
  }
  ~RawConnection() {
    if (portal) Close(portal);
  }

  TransportId end;
  base::scoped_refptr<DriverTransport> peer;
  // Starts out invalid so that the destructor has nothing to close if `ConnectNode` fails without
  // setting it.
  Handle portal = kInvalidHandle;
  Result result;
};

// The three connections cover a referral, a broker with a non-broker, and two brokers. The braced
// list is evaluated from top to bottom, which is what makes the referral start before its broker
// connection.
TEST(NodeConnectorTest, EveryKindOfHandshakeJoinsTheInitialPortals) {
  for (uint64_t seed = 0; seed < 40; ++seed) {
    TestNetwork network(seed);
    // Odd seeds run with two threads and even seeds without, so both ways of delivery get 20 of
    // the 40 rounds.
    if (seed % 2) network.StartThreads(2);
    const Handle broker = network.AddBroker();
    const Handle child = network.AddNonBroker();
    // In the first connection, `child` asks its broker to accept the other non-broker. The test
    // begins this before `child` itself is connected to its broker.
    const TestNetwork::Connection connections[] = {
        network.Connect(child, network.AddNonBroker()),
        network.Connect(broker, child),
        network.Connect(broker, network.AddBroker()),
    };
    // The texts are put before `DeliverAll`, so a portal has to keep parcels that it is given
    // before its handshake is over.
    for (const auto& connection : connections) {
      Put(connection.portal_a, "forth");
      Put(connection.portal_b, "back");
    }
    network.DeliverAll();
    for (const auto& connection : connections) {
      EXPECT_EQ(GetText(connection.portal_a), "back");
      EXPECT_EQ(GetText(connection.portal_b), "forth");
      Close(connection.portal_b);
      network.DeliverAll();
      EXPECT_TRUE(IsPeerClosed(connection.portal_a));
      Close(connection.portal_a);
    }
  }
}

TEST(NodeConnectorTest, OfTwoBrokersTheLargerNameIsSideA) {
  TestNetwork network;
  const Handle a = network.AddBroker();
  const Handle b = network.AddBroker();
  const auto connection = network.Connect(a, b);
  network.DeliverAll();
  // The test doesn't know which broker gets the larger name, so it compares two truth values.
  // Checking both ends also shows that they agree, with exactly one of them on side A.
  EXPECT_EQ(LinkBetween(a, b)->link_side() == LinkSide::kA, NameOf(a) > NameOf(b));
  EXPECT_EQ(LinkBetween(b, a)->link_side() == LinkSide::kA, NameOf(b) > NameOf(a));
  // At each end of the link, only a transport and the mapping of the shared memory are still open.
  EXPECT_EQ(network.num_live_objects(), 4u);
  CloseAll({connection.portal_a, connection.portal_b});
}

// Portals are joined by index. With two on one side and three on the other, indexes 0 and 1 form
// pairs, and `three[2]` is left over.
TEST(NodeConnectorTest, PortalsWithoutACounterpartSeeTheirPeerClosed) {
  TestNetwork network;
  const auto [a, b] = network.CreateTransports();
  std::vector<Handle> two(2);
  std::vector<Handle> three(3);
  Api().ConnectNode(network.AddBroker(), a.handle, 2, 0, nullptr, two.data());
  Api().ConnectNode(network.AddNonBroker(), b.handle, 3, kConnectNodeToBroker, nullptr,
                    three.data());
  Put(three[1], "second");
  network.DeliverAll();
  EXPECT_EQ(GetText(two[1]), "second");
  EXPECT_FALSE(IsPeerClosed(three[1]));
  EXPECT_TRUE(IsPeerClosed(three[2]));
  CloseAll(two);
  CloseAll(three);
}

TEST(NodeConnectorTest, RefusesFlagsThatDoNotSuitAndClosesTheTransport) {
  TestNetwork network;
  constexpr struct {
    bool is_broker;
    uint32_t flags;
  } kCases[] = {{false, 0}, {false, 1 | 2},  {false, 1 | 4}, {false, 2 | 4},
                {false, 8}, {false, 4 | 16}, {true, 2},      {true, 4}};
  // Each case gets a new node and a new transport, so no earlier refusal can influence it.
  for (const auto& [is_broker, flags] : kCases) {
    const RawConnection connection(network,
                                   is_broker ? network.AddBroker() : network.AddNonBroker(), flags);
    EXPECT_EQ(connection.result, Result::kInvalidArgument) << flags;
    // `ConnectNode` takes over the transport even when it refuses the request, so the caller has
    // nothing left to close.
    EXPECT_FALSE(network.IsOpen(connection.end));
  }
}

TEST(NodeConnectorTest, SaysSoIfItCannotEvenBegin) {
  TestNetwork network;
  const Handle broker = network.AddBroker();
  Handle portal = kInvalidHandle;
  // The blob is a driver object but can't work as a transport. This comes before memory is
  // refused, so that the lack of memory can't be the cause of the error.
  EXPECT_EQ(Api().ConnectNode(broker, network.CreateBlob("no transport"), 1, 0, nullptr, &portal),
            Result::kUnknown);
  network.RefuseMemory(true);
  EXPECT_EQ(RawConnection(network, broker, 0).result, Result::kResourceExhausted);
}

TEST(NodeConnectorTest, ABadHandshakeFailsForGood) {
  constexpr NodeName kSmallest{0, 1};
  constexpr NodeName kLargest{UINT64_MAX, UINT64_MAX};
  TestNetwork network;
  const Handle broker = network.AddBroker();
  // The buffer matters only if the peer has the larger name: 131072 bytes are then enough and
  // 131071 are not, while a peer with the smallest name gets by with 8. The last row asks for
  // 4194305 bytes, one more than 4 MiB.
  const struct {
    const char* what;
    NodeName name;
    size_t buffer_size;
    uint32_t flags = 0;
    bool is_accepted = false;
    bool tries_again = false;
  } cases[] = {
      {"sound", kLargest, 131072, 0, true},
      {"a buffer that isn't needed", kSmallest, 8, 0, true},
      {"our own name", NameOf(broker), 131072},
      {"no name", {}, 131072},
      {"a short buffer", kLargest, 131071},
      {"no buffer", kLargest, 0},
      {.what = "no buffer, and then a sound one", .name = kLargest, .tries_again = true},
      {"an untrusted peer's huge buffer", kLargest, (4 << 20) + 1, kConnectNodeToUntrustedPeer},
  };
  // Plays the other broker. It announces 1000 portals although the node has only one, and the
  // sound cases must still succeed.
  const auto shake_hands = [&](RawConnection& connection, NodeName name, size_t buffer_size) {
    DriverMemory buffer;
    if (buffer_size > 0) buffer = DriverMemory::Allocate(network.driver(), buffer_size);
    // The message is created first and gets its parameters afterwards, because they include the
    // value that `AddDriverObject` returns for the attached buffer.
    NodeMessage message(msg::BrokerPeerHandshake{});
    message.SetParams(
        msg::BrokerPeerHandshake{.broker_name = name,
                                 .num_initial_portals = 1000,
                                 .buffer = message.AddDriverObject(buffer.TakeDriverObject())});
    connection.peer->Transmit(message);
  };
  for (const auto& [what, name, buffer_size, flags, is_accepted, tries_again] : cases) {
    RawConnection connection(network, broker, kConnectNodeToBroker | flags);
    shake_hands(connection, name, buffer_size);
    // Both handshakes are sent before anything is delivered. The sound one must not revive a
    // connection that the first has already made fail.
    if (tries_again) shake_hands(connection, kLargest, 131072);
    network.DeliverAll();
    EXPECT_EQ(network.IsOpen(connection.end), is_accepted) << what;
    EXPECT_EQ(IsPeerClosed(connection.portal), !is_accepted) << what;
  }

  // A node that expects another broker gets the handshake of a non-broker, which must fail the
  // connection even though the message itself is an ordinary one.
  RawConnection connection(network, broker, kConnectNodeToBroker);
  NodeMessage unexpected(msg::NonBrokerHandshake{.num_initial_portals = 1});
  connection.peer->Transmit(unexpected);
  network.DeliverAll();
  EXPECT_TRUE(IsPeerClosed(connection.portal));
}

TEST(NodeConnectorTest, AFailedReferralClosesThePortalsAndSparesTheBrokerLink) {
  for (const bool lacks_memory : {false, true}) {
    TestNetwork network;
    const Handle child = network.AddNonBroker();
    const auto to_broker = network.Connect(network.AddBroker(), child);
    network.DeliverAll();

    // Memory is refused only after the broker link exists, since that link needs a buffer of its
    // own. In the other round memory is available, and the referred node disappears instead.
    network.RefuseMemory(lacks_memory);
    RawConnection referral(network, child, kConnectNodeShareBroker);
    if (!lacks_memory) referral.peer.reset();
    network.DeliverAll();
    EXPECT_TRUE(IsPeerClosed(referral.portal));
    EXPECT_FALSE(IsPeerClosed(to_broker.portal_b));
    CloseAll({to_broker.portal_a, to_broker.portal_b});
  }
}

// If the broker link isn't up yet, the referral is still waiting for it. If it is up, the link
// holds the referral's callback and runs it with null when it ends. The portal must close in both
// cases.
TEST(NodeConnectorTest, AReferralFailsWithTheBrokerThatItWaitsFor) {
  for (const bool is_connected : {false, true}) {
    TestNetwork network;
    const Handle child = network.AddNonBroker();
    const auto to_broker = network.Connect(network.AddBroker(), child);
    if (is_connected) network.DeliverAll();
    const RawConnection referral(network, child, kConnectNodeShareBroker);
    network.Cut(to_broker.end_a);
    network.DeliverAll();
    EXPECT_TRUE(IsPeerClosed(to_broker.portal_b));
    EXPECT_TRUE(IsPeerClosed(referral.portal)) << is_connected;
    CloseAll({to_broker.portal_a, to_broker.portal_b});
  }
}

TEST(NodeConnectorTest, AFurtherBrokerThatCannotBeReachedLeavesTheFirstOneAlone) {
  TestNetwork network;
  const Handle child = network.AddNonBroker();
  const auto to_broker = network.Connect(network.AddBroker(), child);
  network.DeliverAll();
  RawConnection further(network, child, kConnectNodeToBroker);
  // Drops the test's reference to the far end without answering, so the second handshake can't
  // complete.
  further.peer.reset();
  Put(to_broker.portal_a, "still there");
  network.DeliverAll();
  EXPECT_TRUE(IsPeerClosed(further.portal));
  EXPECT_EQ(GetText(to_broker.portal_b), "still there");
  EXPECT_FALSE(IsPeerClosed(to_broker.portal_b));
  CloseAll({to_broker.portal_a, to_broker.portal_b});
}

TEST(NodeConnectorTest, ANodeThatIsClosedDuringItsHandshakeKeepsNoLink) {
  TestNetwork network;
  const Handle closed = network.AddBroker();
  const auto connection = network.Connect(closed, network.AddBroker());
  // Nothing has been delivered by `DeliverAll` yet, so the node is closed with its handshake
  // unfinished.
  network.CloseNode(closed);
  network.DeliverAll();
  EXPECT_TRUE(IsPeerClosed(connection.portal_a));
  EXPECT_TRUE(IsPeerClosed(connection.portal_b));
  CloseAll({connection.portal_a, connection.portal_b});
  // A finished link would still hold a transport and a mapping at each end. Zero shows that the
  // other broker has let go of its side as well.
  EXPECT_EQ(network.num_live_objects(), 0u);
}

}  // namespace
}  // namespace ipc_core
