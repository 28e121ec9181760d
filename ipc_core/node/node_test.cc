/*
 * Builds small networks of simulated brokers and non-brokers and checks how they find each other
 * by name, relay messages, and end their links and routes. `Nodes` supplies the steps that the
 * tests share: joining two nodes, asking for a link, and moving or using a portal. Requests are
 * queued first and take effect when `DeliverAll` runs, so a test can let several of them cross.
 * Many tests repeat this with different seeds, which are passed to the network and also choose
 * between variants of the scenario.
 */
#include "ipc_core/node/node.h"

#include <gtest/gtest.h>

#include <deque>
#include <optional>
#include <string>

#include "base/functional/bind.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

using Connection = TestNetwork::Connection;
using LinkRef = base::scoped_refptr<NodeLink>;

// A network whose destructor also closes the portals of the connections that `Join` has made.
class Nodes : public TestNetwork {
 public:
  using TestNetwork::TestNetwork;
  // This body runs before the destructor of the base class, so the nodes still exist when their
  // portals are closed.
  ~Nodes() { CloseAll(portals_); }

  // Delivers everything that is pending, not just the messages of this connection. The portals
  // belong to this object afterwards, so a test that wants to close them itself calls `Connect`
  // instead.
  Connection Join(Handle a, Handle b) {
    const Connection connection = Connect(a, b);
    portals_.insert(portals_.end(), {connection.portal_a, connection.portal_b});
    DeliverAll();
    return connection;
  }

  Handle AddChildOf(Handle broker) {
    const Handle child = AddNonBroker();
    Join(broker, child);
    return child;
  }

  // Lets the node `asker` ask for a link to the node `name`. Returns a reference to the variable
  // that will contain the result.
  const std::optional<LinkRef>& AskFor(Handle asker, const NodeName& name) {
    // The variable has three states: no value while the request is open, a null link if it was
    // refused, and a link if it succeeded.
    std::optional<LinkRef>& answer = answers_.emplace_back();
    ObjectAs<Node>(asker)->EstablishLink(
        name, base::BindOnce([&answer](LinkRef link) { answer = link; }));
    return answer;
  }

  // Sends `portal` from the portal `from` to its peer `to`, and returns the handle that arrives
  // there.
  Handle Move(Handle portal, Handle from, Handle to) {
    // `to` must have no unread parcel, because `Get` takes the next one, whatever it contains.
    EXPECT_EQ(Put(from, "", {portal}), Result::kOk);
    DeliverAll();
    return Get(to).value().handles.at(0);
  }

  // An unread older parcel at `to` makes this false as well, since only the next parcel is
  // compared with the text.
  bool Carries(Handle from, Handle to) {
    Put(from, "ping");
    DeliverAll();
    return GetText(to) == "ping";
  }

 private:
  std::vector<Handle> portals_;
  // A deque, because appending to it leaves references to its elements valid. Callers and
  // callbacks keep such references while further requests are added.
  std::deque<std::optional<LinkRef>> answers_;
};

// Returns true if `a` and `b` are the two ends of the same link, and use the same shared memory.
bool AreJoined(const std::optional<LinkRef>& a, const std::optional<LinkRef>& b) {
  // All nodes live in the process of the test, so it is enough to compare the address of the first
  // 8 bytes of the primary buffer. The comparison of the sides rules out that both arguments are
  // the same end.
  constexpr FragmentDescriptor kStart{kPrimaryBufferId, 0, 8};
  return a && *a && b && *b && (*a)->IsListed() && (*b)->IsListed() &&
         (*a)->link_side() != (*b)->link_side() &&
         (*a)->memory().GetFragment(kStart).address() ==
             (*b)->memory().GetFragment(kStart).address();
}

// A request that is still open is not a refusal.
bool IsRefusal(const std::optional<LinkRef>& answer) { return answer && !*answer; }

constexpr NodeName kNobody{1, 2};

// ---- Introductions ----

TEST(NodeTest, NodesThatAskForEachOtherAtOnceGetOneLink) {
  enum class Kind { kChild, kBroker, kOtherBrokersChild };
  // The last pair needs two brokers: `middle` knows the first child, but only the other broker
  // knows the second one.
  constexpr std::pair<Kind, Kind> kPairs[] = {
      {Kind::kChild, Kind::kChild},
      {Kind::kChild, Kind::kBroker},
      {Kind::kBroker, Kind::kBroker},
      {Kind::kChild, Kind::kOtherBrokersChild},
  };
  for (uint64_t seed = 0; seed < 200; ++seed) {
    Nodes nodes(seed);
    const Handle middle = nodes.AddBroker();
    const auto add = [&](Kind kind) {
      if (kind == Kind::kChild) return nodes.AddChildOf(middle);
      const Handle broker = nodes.AddBroker();
      nodes.Join(middle, broker);
      return kind == Kind::kBroker ? broker : nodes.AddChildOf(broker);
    };
    // Each of the four pairs gets 50 of the 200 seeds.
    const Handle a = add(kPairs[seed % 4].first);
    const Handle b = add(kPairs[seed % 4].second);
    // All three requests are made before anything is delivered, so neither node knows that the
    // other one is asking too.
    const auto& first = nodes.AskFor(a, NameOf(b));
    const auto& again = nodes.AskFor(a, NameOf(b));
    const auto& opposite = nodes.AskFor(b, NameOf(a));
    nodes.DeliverAll();
    EXPECT_TRUE(AreJoined(first, opposite)) << seed;
    // The repeated request must get the very same link object, not a second link to the same node.
    EXPECT_EQ(first, again);
  }
}

TEST(NodeTest, AnUnknownNameIsRefusedAlsoByBrokersInARing) {
  for (uint64_t seed = 0; seed < 500; ++seed) {
    Nodes nodes(seed);
    // One to five brokers, depending on the seed.
    std::vector<Handle> askers(1 + seed % 5);
    for (Handle& broker : askers) broker = nodes.AddBroker();
    for (size_t i = 1; i < askers.size(); ++i) nodes.Join(askers[i - 1], askers[i]);
    // Closes the chain to a ring. Two brokers are already neighbours, and a single one has none.
    // With seed 2, the links are 0-1, 1-2 and 2-0, so a question passed on carelessly could circle
    // for ever and this test would not end.
    if (askers.size() > 2) nodes.Join(askers.back(), askers.front());
    askers.push_back(nodes.AddChildOf(askers.front()));

    std::vector<const std::optional<LinkRef>*> answers;
    // With odd seeds every node asks at the same time, with even seeds only the child, which is
    // the last element.
    for (size_t i = seed % 2 ? 0 : askers.size() - 1; i < askers.size(); ++i) {
      answers.push_back(&nodes.AskFor(askers[i], kNobody));
    }
    nodes.DeliverAll();
    for (const auto* answer : answers) EXPECT_TRUE(IsRefusal(*answer)) << seed;
  }
}

TEST(NodeTest, AnIntroductionToOneselfOrWithoutMemoryIsRefused) {
  Nodes nodes;
  const Handle broker = nodes.AddBroker();
  const Handle a = nodes.AddChildOf(broker);
  const Handle b = nodes.AddChildOf(broker);
  const auto& for_itself = nodes.AskFor(b, NameOf(b));
  nodes.DeliverAll();
  EXPECT_TRUE(IsRefusal(for_itself));
  // The senseless request must not cost the node its link to the broker.
  EXPECT_TRUE(LinkBetween(b, broker));

  // Refused only now, after the nodes have joined, so that just the introduction of `a` to `b`
  // lacks memory.
  nodes.RefuseMemory(true);
  const auto& answer = nodes.AskFor(a, NameOf(b));
  nodes.DeliverAll();
  EXPECT_TRUE(IsRefusal(answer));
}

TEST(NodeTest, TheNextBrokerIsAskedIfOneDoesNotKnowTheName) {
  // Each broker is once the only one that knows the name, so the result cannot depend on which of
  // them is asked first.
  for (size_t knows = 0; knows < 3; ++knows) {
    Nodes nodes;
    const Handle asker = nodes.AddBroker();
    const Handle wanted = nodes.AddBroker();
    const Handle brokers[] = {nodes.AddBroker(), nodes.AddBroker(), nodes.AddBroker()};
    for (const Handle broker : brokers) nodes.Join(asker, broker);
    nodes.Join(brokers[knows], wanted);
    const auto& answer = nodes.AskFor(asker, NameOf(wanted));
    nodes.DeliverAll();
    EXPECT_TRUE(AreJoined(answer, LinkBetween(wanted, asker)));
  }
}

TEST(NodeTest, ASilentBrokerIsNotWaitedForOnceItIsGoneOrTheNameIsConnected) {
  Nodes nodes;
  const Handle asker = nodes.AddBroker();
  const Handle wanted = nodes.AddBroker();
  const Connection to_silent = nodes.Join(asker, nodes.AddBroker());
  // `end_b` is the end of the silent broker. It no longer receives anything, so neither of the two
  // requests below gets an answer from it.
  nodes.SetPaused(to_silent.end_b, true);
  const auto& for_wanted = nodes.AskFor(asker, NameOf(wanted));
  const auto& for_nobody = nodes.AskFor(asker, kNobody);

  // The direct connection answers the request for `wanted`, although the silent broker still owes
  // a reply. The other request has to stay open.
  nodes.Join(asker, wanted);
  EXPECT_TRUE(AreJoined(for_wanted, LinkBetween(wanted, asker)));
  EXPECT_FALSE(for_nobody);
  // With its link gone, the silent broker can never reply, so the request that waits for it must
  // end with a refusal.
  nodes.Cut(to_silent.end_a);
  nodes.DeliverAll();
  EXPECT_TRUE(IsRefusal(for_nobody));
}

TEST(NodeTest, APipePassedThroughAThirdBrokerNoLongerNeedsItAndCloses) {
  for (uint64_t seed = 0; seed < 20; ++seed) {
    Nodes nodes(seed);
    const Handle first = nodes.AddBroker();
    const Handle middle = nodes.AddBroker();
    const Connection left = nodes.Join(first, middle);
    const Connection right = nodes.Join(middle, nodes.AddBroker());
    const auto [stays, moves] = OpenPortals(first);
    // The portal goes from `first` to `middle` and on to the third broker. Each step delivers
    // everything, so the route has had time to leave `middle` out.
    const Handle moved =
        nodes.Move(nodes.Move(moves, left.portal_a, left.portal_b), right.portal_a, right.portal_b);
    // If the route still led through `middle`, this would break it.
    nodes.CloseNode(middle);
    EXPECT_TRUE(nodes.Carries(stays, moved));

    // Either end closes first, depending on the seed, and the other one has to hear of it without
    // the help of `middle`.
    Close(seed % 2 ? stays : moved);
    nodes.DeliverAll();
    EXPECT_TRUE(IsPeerClosed(seed % 2 ? moved : stays));
    Close(seed % 2 ? moved : stays);
  }
}

TEST(NodeTest, ANonBrokerEndsWithItsBroker) {
  Nodes nodes;
  const Handle child = nodes.AddNonBroker();
  const Connection to_broker = nodes.Join(nodes.AddBroker(), child);
  // The sibling joins through `child` and has no broker connection of its own.
  const Connection to_sibling = nodes.Join(child, nodes.AddNonBroker());
  EXPECT_TRUE(NameOf(child).is_valid());

  // Left open on purpose: the end of the broker must settle this request too.
  const auto& answer = nodes.AskFor(child, kNobody);
  nodes.Cut(to_broker.end_a);
  nodes.DeliverAll();
  EXPECT_TRUE(IsRefusal(answer));
  EXPECT_FALSE(NameOf(child).is_valid());
  // The link to the sibling ends as well, although its own transport was not cut.
  EXPECT_TRUE(IsPeerClosed(to_sibling.portal_b));
}

// ---- Relaying ----

TEST(NodeTest, TheBrokerCarriesWhatADirectTransportCannot) {
  for (uint64_t seed = 0; seed < 30; ++seed) {
    Nodes nodes(seed);
    nodes.RefuseObjectsBetweenNonBrokers();
    const Handle sender = nodes.AddChildOf(nodes.AddBroker());
    const Connection direct = nodes.Join(sender, nodes.AddNonBroker());

    // For the first large parcel, the sender adds a buffer, which has to go through the broker. The
    // following parcels can arrive before this buffer.
    const std::string large(10000, 'x');
    for (int i = 0; i < 4; ++i) {
      const auto [kept, sent] = OpenPortals(sender);
      // The parcel and the closure are in the route before its other end is sent, and must travel
      // along with it.
      Put(kept, "inside");
      Close(kept);
      // The portal stands between two driver objects. The objects take the way through the broker,
      // so the receiver must put them back into the first and third place. The number at the end
      // of the text shows whether the parcels keep their order.
      Put(direct.portal_a, large + std::to_string(i),
          {BoxDriverObject(sender, nodes.CreateBlob("first")), sent,
           BoxDriverObject(sender, nodes.CreateBlob("second"))});
    }
    nodes.DeliverAll();
    for (int i = 0; i < 4; ++i) {
      const Received received = Get(direct.portal_b).value();
      EXPECT_EQ(received.data, large + std::to_string(i));
      ASSERT_EQ(received.handles.size(), 3u);
      EXPECT_EQ(GetText(received.handles[1]), "inside");
      // Takes ownership of the unboxed handle, which is why the third handle is missing from the
      // `CloseAll` below.
      const DriverObject second(nodes.driver(), UnboxDriverObject(received.handles[2]));
      EXPECT_EQ(TestNetwork::BlobContents(second.handle()), "second");
      CloseAll({received.handles[0], received.handles[1]});
    }
  }
}

TEST(NodeTest, WhatNoTransportCarriesIsNotRelayedForEver) {
  Nodes nodes;
  const Handle child = nodes.AddNonBroker();
  const Connection connection = nodes.Join(nodes.AddBroker(), child);
  // `end_b` is the child's only way to its broker. If it refuses an object, asking the broker to
  // relay it would need the same transport again.
  nodes.RefuseObjectsFrom(connection.end_b);
  Put(connection.portal_b, "", {BoxDriverObject(child, nodes.CreateBlob(""))});
  nodes.DeliverAll();
  // The route breaks at both ends instead, and `DeliverAll` has come to an end.
  EXPECT_TRUE(IsPeerClosed(connection.portal_a));
  EXPECT_TRUE(IsPeerClosed(connection.portal_b));
}

TEST(NodeTest, ARelayedMessageHarmsNobodyButItsSender) {
  Nodes nodes;
  const Handle broker = nodes.AddBroker();
  const Handle sender = nodes.AddChildOf(broker);
  const Handle receiver = nodes.AddNonBroker();
  const Connection direct = nodes.Join(sender, receiver);
  const auto relay = [&](const NodeName& destination, std::span<const uint8_t> data) {
    // Built in two steps, because the array can only be appended to a message that exists, and the
    // parameters need the result of appending it.
    NodeMessage request(msg::RelayRequest{});
    request.SetParams(msg::RelayRequest{destination, request.AppendArray(data)});
    LinkBetween(sender, broker)->Transmit(request);
    nodes.DeliverAll();
  };

  // Three requests that must have no effect: an unknown destination, a message of a kind that is
  // not relayed, and no message at all.
  const NodeMessage not_relayable(msg::RouteDisconnected{SublinkId{0}});
  relay(kNobody, not_relayable.bytes());
  relay(NameOf(receiver), not_relayable.bytes());
  relay(NameOf(receiver), {});
  EXPECT_TRUE(nodes.Carries(direct.portal_a, direct.portal_b));

  // This kind of message is relayed, but here it comes without any memory. The receiver gives up
  // its link to the sender, who is responsible for it, and keeps the one to the broker that only
  // passed it on.
  relay(NameOf(receiver), NodeMessage(msg::ShareBlockBuffer{}).bytes());
  EXPECT_TRUE(IsPeerClosed(direct.portal_b));
  EXPECT_TRUE(LinkBetween(receiver, broker));
}

// ---- Several links to one name ----

TEST(NodeTest, ADisplacedLinkServesItsRoutesAndEndsWithTheLast) {
  Nodes nodes;
  const Handle a = nodes.AddBroker();
  const Handle b = nodes.AddBroker();
  // Made with `Connect`, because the test closes these two portals itself further down.
  const Connection older = nodes.Connect(a, b);
  nodes.DeliverAll();
  const Connection newer = nodes.Join(a, b);
  EXPECT_TRUE(nodes.Carries(older.portal_a, older.portal_b));

  // The nodes now find only the newer link when they look for each other by name. But a portal can
  // still move over the older link to `b` and back.
  const auto [stays, moves] = OpenPortals(a);
  const Handle back =
      nodes.Move(nodes.Move(moves, older.portal_a, older.portal_b), older.portal_b, older.portal_a);
  EXPECT_TRUE(nodes.Carries(stays, back));
  const Handle moved = nodes.Move(back, older.portal_a, older.portal_b);
  // From here on, the route between `stays` and `moved` is the only one left on the older link.
  CloseAll({older.portal_a, older.portal_b});
  EXPECT_TRUE(nodes.Carries(stays, moved));

  Put(stays, "last words");
  Close(stays);
  nodes.DeliverAll();
  // The last route has ended, so the transport is closed, even though its last parcel has not been
  // read yet. That parcel is already at the receiver and does not need the link.
  EXPECT_FALSE(nodes.IsOpen(older.end_a));
  EXPECT_EQ(GetText(moved), "last words");
  EXPECT_TRUE(nodes.Carries(newer.portal_a, newer.portal_b));
  Close(moved);
}

TEST(NodeTest, ARouteIsDisconnectedRatherThanJoinedToTheWrongLink) {
  for (const bool over_older : {false, true}) {
    Nodes nodes;
    const Handle a = nodes.AddBroker();
    const Handle b = nodes.AddBroker();
    Connection out = nodes.Join(a, b);
    Connection back = nodes.Join(a, b);
    // In one run the portal leaves over the older link and returns over the newer one, in the
    // other run the reverse.
    if (!over_older) std::swap(out, back);

    // Each link numbers its sublinks separately. So the route from `bystander` to `its_peer` gets
    // the same sublink id on the link `back` that the route from `stays` to `moves` gets on the
    // link `out`. The nodes must not confuse these two routes.
    const auto [bystander, its_peer] = OpenPortals(a);
    const Handle moved_peer = nodes.Move(its_peer, back.portal_a, back.portal_b);
    const auto [stays, moves] = OpenPortals(a);
    // The portal comes back over a different link than it left on. The two nodes cannot match the
    // ends of this route, so they break it.
    const Handle returned =
        nodes.Move(nodes.Move(moves, out.portal_a, out.portal_b), back.portal_b, back.portal_a);

    EXPECT_TRUE(IsPeerClosed(stays));
    EXPECT_TRUE(IsPeerClosed(returned));
    EXPECT_TRUE(nodes.Carries(bystander, moved_peer));
    // These portals were not made by `Join`, so nobody else closes them.
    CloseAll({bystander, moved_peer, stays, returned});
  }
}

TEST(NodeTest, AThousandConnectionsInARowLeaveNothing) {
  for (const uint32_t server_flags : {0u, kConnectNodeToUntrustedPeer}) {
    Nodes nodes;
    const Handle server = nodes.AddBroker();
    const Handle client = nodes.AddBroker();
    for (int i = 0; i < 1000; ++i) {
      const Connection connection = nodes.Connect(server, client, server_flags);
      // The client writes and closes before anything of the connection has been delivered. The
      // request must arrive nevertheless.
      Put(connection.portal_b, "request");
      Close(connection.portal_b);
      nodes.DeliverAll();
      // Stops at the first failure instead of reporting up to a thousand of them.
      ASSERT_EQ(GetText(connection.portal_a), "request");
      Close(connection.portal_a);
    }
    // The last closure is still pending at this point and would distort the count.
    nodes.DeliverAll();
    // With `server_flags`, the peer is untrusted, and all links have ended with their routes.
    // Without them, the newest link is listed and stays open. It has a transport and a memory
    // mapping at each end.
    EXPECT_EQ(nodes.num_live_objects(), server_flags ? 0u : 4u);
  }
}

}  // namespace
}  // namespace ipc_core
