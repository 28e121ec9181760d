// Tests of routes between nodes, for cases that random_routes_test.cc rarely reaches or can't
// check.

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>

#include "ipc_core/memory/node_link_memory.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/objects/parcel_object.h"
#include "ipc_core/route/router.h"
#include "ipc_core/route/router_link_state.h"
#include "ipc_core/testing/router_watch.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"
#include "ipc_core/testing/trap_log.h"

namespace ipc_core {
namespace {

// Allocates until the memory has no free state left. The states stay taken for as long as the
// caller keeps the vector. Unless `RefuseMemory` is on, the memory may grow again afterwards.
std::vector<FragmentRef> TakeFreeLinkStates(NodeLinkMemory& memory) {
  std::vector<FragmentRef> states;
  for (FragmentRef state; !(state = memory.TryAllocateRouterLinkState()).is_null();)
    states.push_back(std::move(state));
  return states;
}

// Connects two brokers, because all processes of the updater are brokers. At the end, no router may
// exist any more.
class RouterTransferTest : public testing::Test {
 protected:
  // The members have already set up the connection here, and this completes its handshake, so
  // tests begin with a working route between `a_` and `b_`.
  RouterTransferTest() { network_.DeliverAll(); }
  // A test must close every portal it has added to `routers_`, or the count here isn't zero.
  ~RouterTransferTest() override {
    CloseAll({ab_.portal_a, ab_.portal_b});
    EXPECT_EQ(CountRouters(), 0u);
  }

  // Adds both portals to `routers_`, so that `CountRouters` still counts their routers when these
  // have become proxies or bridges.
  std::pair<Handle, Handle> Open(Handle node) {
    const auto [first, second] = OpenPortals(node);
    return {routers_.Add(first), routers_.Add(second)};
  }

  // Sends `portal` from the portal `from` to its peer `to`, and returns the handle that arrives
  // there.
  Handle Move(Handle portal, Handle from, Handle to) {
    // A successful `Put` takes the handle, so callers must go on with the returned one. The old
    // router may stay behind as a proxy for a while.
    EXPECT_EQ(Put(from, "", {portal}), Result::kOk);
    network_.DeliverAll();
    return routers_.Add(Get(to).value().handles.at(0));
  }
  Handle MoveToB(Handle portal) { return Move(portal, ab_.portal_a, ab_.portal_b); }
  Handle MoveToA(Handle portal) { return Move(portal, ab_.portal_b, ab_.portal_a); }

  // Delivers again after each pass that has forgotten a router, so the result is taken only when a
  // delivery leaves nothing more to forget. Proxies and bridges that are still in use count too.
  // Tests also call this just to let everything settle.
  size_t CountRouters() {
    do network_.DeliverAll();
    while (routers_.ForgetUnused());
    return routers_.size();
  }

  // Both parcels are under way at the same time. Earlier parcels must have been read before this
  // call, because `GetText` would return them instead.
  void ExpectJoined(Handle first, Handle second) {
    EXPECT_EQ(Put(first, "there"), Result::kOk);
    EXPECT_EQ(Put(second, "back"), Result::kOk);
    network_.DeliverAll();
    EXPECT_EQ(GetText(second), "there");
    EXPECT_EQ(GetText(first), "back");
  }

  // The order of the members matters: the nodes and the connection below are made by `network_`,
  // which must therefore come first and is destroyed last.
  TestNetwork network_;
  RouterWatch routers_;
  TrapLog traps_;
  const Handle a_ = network_.AddBroker();
  const Handle b_ = network_.AddBroker();
  const TestNetwork::Connection ab_ = network_.Connect(a_, b_);
};

TEST_F(RouterTransferTest, MergesAtBothEndsOfANewConnectionLeaveOnlyThePortals) {
  // Between 0 and 3 messages are delivered between the two merges, so the second merge meets the
  // new connection at different stages of its setup.
  for (int deliveries_before = 0; deliveries_before < 4; ++deliveries_before) {
    const auto connection = network_.Connect(network_.AddBroker(), b_);
    const auto [client, client_inner] = Open(a_);
    const auto [server, server_inner] = Open(b_);
    // Sent before either merge, so the request has to find its way through both bridges.
    ASSERT_EQ(Put(client, "request"), Result::kOk);
    ASSERT_EQ(Api().MergePortals(routers_.Add(connection.portal_a), client_inner, 0, nullptr),
              Result::kOk);
    for (int i = 0; i < deliveries_before; ++i) network_.DeliverOne();
    ASSERT_EQ(Api().MergePortals(routers_.Add(connection.portal_b), server_inner, 0, nullptr),
              Result::kOk);

    // Six routers were involved: `client`, `server`, their two inner portals and the two portals
    // of the connection. The four in the middle must be gone.
    EXPECT_EQ(CountRouters(), 2u);
    EXPECT_EQ(GetText(server), "request");
    ExpectJoined(client, server);
    CloseAll({client, server});
  }
}

TEST_F(RouterTransferTest, RoutesAreUnfinishedUntilTheOtherNodeHasDoneItsPart) {
  // Portal 0 is closed later, 1 and 2 are merged, and 3 is sent away. The peers of all four go to
  // `b_`.
  std::vector<Handle> stay(4);
  for (Handle& portal : stay) {
    const auto [stays, moves] = OpenPortals(a_);
    portal = stays;
    Put(ab_.portal_a, "", {moves});
  }
  EXPECT_FALSE(HasUnfinishedRoutes());

  const std::pair<const char*, std::function<void()>> steps[] = {
      {"closing", [&] { Close(stay[0]); }},
      {"merging", [&] { Api().MergePortals(stay[1], stay[2], 0, nullptr); }},
      {"sending away", [&] { Put(ab_.portal_a, "", {stay[3]}); }},
  };
  for (const auto& [what, step] : steps) {
    step();
    // Must be checked before anything is delivered, because the step has only done this node's
    // part so far.
    EXPECT_TRUE(HasUnfinishedRoutes()) << what;
    network_.DeliverAll();
    EXPECT_FALSE(HasUnfinishedRoutes()) << what;
  }
  while (const std::optional<Received> received = Get(ab_.portal_b)) CloseAll(received->handles);
}

TEST_F(RouterTransferTest, NodeThatEndsHarmsNoRouteThatItHasPassedOn) {
  constexpr int kAllIsDone = 20;
  for (int i = 0; i < 400; ++i) {
    SCOPED_TRACE(i);
    // Runs through 0 to 20, where 20 stands for delivering everything. The cycle of 21 is odd, so
    // each moment is tried with and without the pause below: moment 3 comes with it at `i` = 3 and
    // without it at `i` = 24.
    const int moment = i % (kAllIsDone + 1);
    const Handle node = network_.AddBroker();
    const auto to_a = network_.Connect(node, a_), to_b = network_.Connect(node, b_);
    network_.DeliverAll();
    const auto [staying, sent] = Open(b_);
    // `passing` is on the node that will end, and its peer is on `b_`. Sending it on to `a_` makes
    // a route that must get rid of the node in the middle.
    const Handle passing = Move(sent, to_b.portal_b, to_b.portal_a);
    // Not delivered yet, so this parcel is still on its way to the middle node when the portal
    // leaves there.
    ASSERT_EQ(Put(staying, "first"), Result::kOk);
    ASSERT_EQ(Put(to_a.portal_a, "", {passing}), Result::kOk);

    // In every second run, messages from `b_` to `a_` arrive last.
    network_.SetPaused(ab_.end_a, i % 2);
    for (int step = 0; step < moment; ++step) network_.DeliverOne();
    if (moment == kAllIsDone) network_.DeliverAll();
    for (const TransportId end : {to_a.end_a, to_b.end_a}) network_.Cut(end);
    // Everything else arrives while `a_` still waits for the messages of `b_`. Only then does the
    // pause end.
    network_.DeliverAll();
    network_.SetPaused(ab_.end_a, false);
    network_.DeliverAll();

    // The route may break if the node ends early, but both ends must agree on it. Once everything
    // was delivered before the cut, it must be whole.
    const bool is_whole = !IsPeerClosed(staying);
    EXPECT_TRUE(is_whole || moment < kAllIsDone);
    if (const auto parcel = Get(to_a.portal_b)) {
      const Handle moved = routers_.Add(parcel->handles.at(0));
      EXPECT_EQ(IsPeerClosed(moved), !is_whole);
      if (is_whole) {
        EXPECT_EQ(GetText(moved), "first");
        ExpectJoined(staying, moved);
      }
      Close(moved);
    }
    CloseAll({staying, to_a.portal_a, to_a.portal_b, to_b.portal_a, to_b.portal_b});
    // Checked in each run, so that a router left over by one moment isn't blamed on a later one.
    // The portals of `ab_` are never added to `routers_`, and so don't count.
    ASSERT_EQ(CountRouters(), 0u);
    network_.CloseNode(node);
  }
}

// One thread may be deactivating a router's old link while another has already looked up the
// router, to report that the old link has ended. The test makes this late report.
TEST_F(RouterTransferTest, EndOfALinkThatHasRetiredBreaksNothing) {
  const auto [staying, moving] = Open(a_);
  Router& router = *ObjectAs<Router>(staying);
  const Handle moved = MoveToB(moving);
  base::scoped_refptr<RemoteRouterLink> link;
  // Searches the first 100 sublinks for the one that leads to `staying`, to get hold of the link
  // that the next move will retire.
  for (uint64_t id = 0; id < 100 && !link; ++id) {
    const auto sublink = LinkBetween(a_, b_)->GetSublink(SublinkId{id});
    if (sublink && sublink->router == &router) link = sublink->router_link;
  }
  ASSERT_TRUE(link);
  const Handle back = MoveToA(moved);

  // `link` is no longer in use, since both portals are on `a_` again. Neither of the two ways to
  // report its end may touch the present route.
  router.ReceiveLinkDisconnected(*link);
  ExpectJoined(staying, back);
  router.ReceiveRouteDisconnected(link->GetLinkType(), link.get());
  ExpectJoined(staying, back);

  // `staying` must also ignore the end of its old link while its peer moves again. No link state is
  // free for a new link, so the peer's previous router still forwards parcels at that time.
  network_.RefuseMemory(true);
  // With these states taken, `DescribeWithLocalPeer` fails and the transfer falls back to a proxy.
  // Memory is refused only while they're being taken, so the route can still be completed later.
  const std::vector<FragmentRef> taken = TakeFreeLinkStates(LinkBetween(a_, b_)->memory());
  network_.RefuseMemory(false);
  ASSERT_EQ(Put(ab_.portal_a, "", {back}), Result::kOk);
  // Comes before the delivery, while `staying` still depends on the proxy.
  router.ReceiveLinkDisconnected(*link);
  network_.DeliverAll();
  const Handle moved_again = routers_.Add(Get(ab_.portal_b).value().handles.at(0));
  ExpectJoined(staying, moved_again);
  CloseAll({staying, moved_again});
}

TEST_F(RouterTransferTest, PortalThatMovesAgainAndAgainGivesEveryLinkStateBack) {
  NodeLinkMemory& memory = LinkBetween(a_, b_)->memory();
  network_.RefuseMemory(true);
  // Counts the free states and gives them back at once, because the vector is a temporary. Memory
  // stays refused for the rest of the test, so the supply can't grow and hide a leak.
  const size_t free_before = TakeFreeLinkStates(memory).size();

  auto [staying, moving] = Open(a_);
  for (int i = 0; i < 50'000; ++i) {
    moving = MoveToA(MoveToB(moving));
    // Lets each round finish before the next one begins. Only the two portals may be left, with no
    // proxy from either move.
    ASSERT_EQ(CountRouters(), 2u);
  }
  ExpectJoined(staying, moving);
  // Both portals are on `a_` again, so their open route must not hold any state of this memory.
  EXPECT_EQ(TakeFreeLinkStates(memory).size(), free_before);
  CloseAll({staying, moving});
}

TEST_F(RouterTransferTest, ProxyServesUntilMemoryIsGranted) {
  const Handle child = network_.AddNonBroker();
  // `child` has to ask `a_` for memory. While its end is paused, the answer can't reach it.
  const auto connection = network_.Connect(a_, child, 0, kConnectNodeToAllocationDelegate);
  network_.DeliverAll();
  network_.SetPaused(connection.end_b, true);
  // With no free state and no answer, the child can't give `staying` a direct link to the new
  // router, so the old router must serve as a proxy.
  const std::vector<FragmentRef> taken = TakeFreeLinkStates(LinkBetween(child, a_)->memory());

  const auto [staying, moving] = Open(child);
  ASSERT_EQ(Put(connection.portal_b, "", {moving}), Result::kOk);
  ASSERT_EQ(Put(staying, "through the proxy"), Result::kOk);
  // These are `staying` and the proxy. The new router isn't counted until its handle is added
  // below.
  EXPECT_EQ(CountRouters(), 2u);
  const Handle moved = routers_.Add(Get(connection.portal_a).value().handles.at(0));
  EXPECT_EQ(GetText(moved), "through the proxy");

  network_.SetPaused(connection.end_b, false);
  EXPECT_EQ(CountRouters(), 2u) << "the new router has come, and the proxy has gone";
  ExpectJoined(staying, moved);
  CloseAll({staying, moved, connection.portal_a, connection.portal_b});
}

TEST_F(RouterTransferTest, RouteThatCanNeverBeShortenedIsDisconnected) {
  // This time the refusal is final. Both ends must learn that the route has ended, instead of
  // depending on a proxy forever.
  network_.RefuseMemory(true);
  const std::vector<FragmentRef> taken = TakeFreeLinkStates(LinkBetween(a_, b_)->memory());
  const auto [staying, moving] = Open(a_);
  const Handle moved = MoveToB(moving);
  EXPECT_TRUE(IsPeerClosed(staying));
  EXPECT_TRUE(IsPeerClosed(moved));
  CloseAll({staying, moved});
}

TEST_F(RouterTransferTest, DisconnectedPortalTakesItsUnreadParcelsAlong) {
  const auto connection = network_.Connect(a_, network_.AddBroker());
  ASSERT_EQ(Put(connection.portal_b, "last words"), Result::kOk);
  network_.DeliverAll();
  // Cut only after the parcel has arrived, so that `portal_a` is disconnected but still has
  // something to read.
  network_.Cut(connection.end_b);
  network_.DeliverAll();
  ASSERT_TRUE(IsPeerClosed(connection.portal_a));

  // Here `StartProxying` keeps a router whose route was already disconnected, because its inward
  // edge is retiring and it must still pass on the unread parcel.
  const Handle moved = MoveToB(routers_.Add(connection.portal_a));
  EXPECT_EQ(GetText(moved), "last words");
  EXPECT_TRUE(IsPeerClosed(moved));
  CloseAll({moved, connection.portal_b});
}

TEST_F(RouterTransferTest, PortalsThatWaitForAHandshakeAreClosedWhenItFails) {
  const auto connection = network_.Connect(a_, network_.AddBroker());
  const auto [staying, moving] = Open(a_);
  // Nothing has been delivered since `Connect`, so the handshake is incomplete and the parcel with
  // `moving` has to wait.
  ASSERT_EQ(Put(connection.portal_a, "", {moving}), Result::kOk);
  network_.Cut(connection.end_a);
  // This call also delivers the news of the cut, so it must come before the check of `staying`.
  // Only `staying` is left, and the waiting portal is gone.
  EXPECT_EQ(CountRouters(), 1u);
  EXPECT_TRUE(IsPeerClosed(staying));
  CloseAll({staying, connection.portal_a, connection.portal_b});
}

TEST_F(RouterTransferTest, TrapsAreRemovedWhenThePortalLeaves) {
  const auto [staying, moving] = Open(a_);
  ASSERT_EQ(traps_.Add(moving, "moving", {.flags = kTrapNewLocalParcel}), Result::kOk);
  ASSERT_EQ(traps_.Add(staying, "staying", {.flags = kTrapPeerClosed}), Result::kOk);
  const Handle moved = MoveToB(moving);
  // No parcel has come: the event only tells that the trap is gone. The trap of `staying` must not
  // fire yet, since a move of its peer isn't a closure.
  EXPECT_EQ(traps_.Take(), "moving:513 ");
  Close(moved);
  network_.DeliverAll();
  EXPECT_EQ(traps_.Take(), "staying:2 ");
  Close(staying);
}

TEST_F(RouterTransferTest, LinkThatBreaksAtAnyMomentOfAMoveLeavesNobodyWaiting) {
  for (int moment = 0; moment < 40; ++moment) {
    SCOPED_TRACE(moment);
    const auto onward = network_.Connect(b_, network_.AddBroker());
    const auto [staying, moving] = Open(a_);
    const Handle passing = MoveToB(moving);
    ASSERT_EQ(Put(onward.portal_a, "", {passing}), Result::kOk);
    // The 40 moments stand for 0 to 19 deliveries, each with a cut at either end: moment 7
    // delivers 3 messages and then cuts `end_a`.
    for (int i = 0; i < moment / 2; ++i) network_.DeliverOne();
    network_.Cut(moment % 2 ? onward.end_a : onward.end_b);
    network_.DeliverAll();

    // Either the portal has arrived and is closed here, or it was lost. In both cases, `staying`
    // must see its peer closed.
    if (const auto parcel = Get(onward.portal_b)) Close(routers_.Add(parcel->handles.at(0)));
    CloseAll({onward.portal_a, onward.portal_b});
    // Nothing but `staying` may remain, although it isn't closed yet. A proxy that still waited
    // for the lost node would be counted here.
    EXPECT_EQ(CountRouters(), 1u);
    EXPECT_TRUE(IsPeerClosed(staying));
    Close(staying);
  }
}

// While `MergePortals` forwards the first parcel, the trap's handler cuts the connection over which
// the parcels came. Another thread could do the same at this moment.
TEST_F(RouterTransferTest, EndOfALinkNeverOvertakesWhatABridgeIsPassingOn) {
  for (int steps_of_bypass = 0; steps_of_bypass < 6; ++steps_of_bypass) {
    SCOPED_TRACE(steps_of_bypass);
    const auto connection = network_.Connect(a_, network_.AddBroker());
    Put(connection.portal_b, "first");
    Put(connection.portal_b, "second");
    network_.DeliverAll();

    const auto [reader, merged] = Open(a_);
    // Runs inside `MergePortals`, when "first" has reached `reader` but "second" may still be in
    // the bridge. The news of the cut must not get ahead of it.
    traps_.Add(reader, "", {.flags = kTrapNewLocalParcel}, [&] {
      Put(connection.portal_b, "third");
      for (int i = 0; i < steps_of_bypass; ++i) network_.DeliverOne();
      network_.Cut(connection.end_a);
      network_.DeliverAll();
    });
    ASSERT_EQ(Api().MergePortals(merged, routers_.Add(connection.portal_a), 0, nullptr),
              Result::kOk);
    EXPECT_TRUE(IsPeerClosed(reader));
    EXPECT_EQ(GetText(reader), "first");
    EXPECT_EQ(GetText(reader), "second");
    // "third" needs at least one delivery to reach `a_` before the cut. With 0 steps it's lost,
    // and the route ends after "second".
    EXPECT_EQ(GetText(reader), steps_of_bypass > 0 ? "third" : "(nothing)");
    CloseAll({reader, connection.portal_b});
  }
}

TEST_F(RouterTransferTest, UnsoundDescriptorsMakeNoRouter) {
  using D = RouterDescriptor;
  constexpr SublinkId kArrival{0};
  constexpr SublinkId kNew{100};
  constexpr SublinkId kOther{101};
  const auto link = LinkBetween(a_, b_);
  // `Release` gives up the reference without freeing the state, as a sender does when it passes
  // ownership along with the descriptor.
  const auto state = [&] { return link->memory().TryAllocateRouterLinkState().Release(); };
  const auto bypassed = [](SublinkId sublink, FragmentDescriptor state, SublinkId decaying) {
    return D{.new_sublink = sublink,
             .new_link_state_fragment = state,
             .new_decaying_sublink = decaying,
             .flags = D::kProxyAlreadyBypassed};
  };
  // `IsWellFormed` refuses sublinks that collide, a link state without `kProxyAlreadyBypassed`,
  // and sequences that begin at 2^63, one above `INT64_MAX`. `RestoreSequences` refuses a peer
  // that closed at length 0 although parcel 1 is expected next, and a length too far ahead. The
  // last four cases name no usable link state, so `AdoptRouterLinkState` yields null.
  const D kCases[] = {
      {.new_sublink = kArrival},
      {.new_sublink = kNew, .new_link_state_fragment = state()},
      {.new_sublink = kNew, .next_incoming_sequence_number = uint64_t{1} << 63},
      {.new_sublink = kNew, .next_outgoing_sequence_number = uint64_t{1} << 63},
      {.new_sublink = kNew, .next_incoming_sequence_number = 1, .flags = D::kPeerClosed},
      {.closed_peer_sequence_length = 1'000'001, .new_sublink = kNew, .flags = D::kPeerClosed},
      bypassed(kNew, state(), kNew),
      bypassed(kNew, state(), kArrival),
      bypassed(kNew, {}, kOther),
      bypassed(kNew, {kPrimaryBufferId, 1088, 56}, kOther),
      bypassed(kNew, {kPrimaryBufferId, 1028, 64}, kOther),
      bypassed(kNew, {kPrimaryBufferId, 1 << 20, 64}, kOther),
  };
  for (const D& descriptor : kCases) {
    EXPECT_FALSE(Router::CreateFromDescriptor(descriptor, *link, kArrival)) << &descriptor - kCases;
    // A refused descriptor must not leave a router behind on the link either. That's why
    // `AttachToPeer` adopts the state before it adds any link.
    EXPECT_FALSE(link->GetRouter(kNew) || link->GetRouter(kOther));
  }
  // A descriptor can't take over a sublink that another route uses.
  EXPECT_FALSE(Router::CreateFromDescriptor(bypassed(kArrival, state(), kOther), *link, kNew));
  // `AttachToPeer` had already added the link on `kOther` when the one on `kArrival` was refused,
  // so it has to take the first one back.
  EXPECT_FALSE(link->GetRouter(kOther));
  ExpectJoined(ab_.portal_a, ab_.portal_b);
}

TEST_F(RouterTransferTest, OnlyTheNeighbourDecidesWhatReplacesIt) {
  const Handle third = network_.AddBroker();
  const auto ac = network_.Connect(a_, third);
  network_.DeliverAll();
  Router& router = *ObjectAs<Router>(ab_.portal_a);
  const auto from_third = LinkBetween(a_, third);
  // A link that isn't the router's own. The router's neighbour is `b_`, and `third` has no part in
  // this route.
  const auto other_link = from_third->GetSublink(SublinkId{0})->router_link;

  EXPECT_FALSE(router.ReceiveBypassLink(*from_third, SublinkId{100},
                                        from_third->memory().TryAllocateRouterLinkState(), 0));
  EXPECT_FALSE(router.ReceiveBypassRequest(*other_link, NameOf(b_), SublinkId{0}));
  // The router isn't a proxy, so each message about the end of proxying must be refused.
  EXPECT_FALSE(router.ReceiveStopProxying(0, 0));
  EXPECT_FALSE(router.ReceiveStopProxyingToLocalPeer(0));
  EXPECT_FALSE(router.ReceiveProxyStopping(*other_link, 0));
  ExpectJoined(ab_.portal_a, ab_.portal_b);
  CloseAll({ac.portal_a, ac.portal_b});
}

TEST_F(RouterTransferTest, UntrustedPeerCannotAnswerToTheNameThatTheNeighbourHasGiven) {
  const Handle untrusted_peer = network_.AddBroker();
  const auto connection = network_.Connect(a_, untrusted_peer, kConnectNodeToUntrustedPeer);
  // This parcel serves only to find the node link over which it came, which is `a_`'s own link to
  // the untrusted peer.
  Put(connection.portal_b, "");
  network_.DeliverAll();
  Handle parcel;
  ASSERT_EQ(Api().Get(connection.portal_a, 0, nullptr, nullptr, nullptr, nullptr, nullptr, &parcel),
            Result::kOk);
  NodeLink& untrusted_peers_link = *ObjectAs<ParcelObject>(parcel)->parcel()->remote_source();

  const auto neighbour = LinkBetween(b_, a_)->GetSublink(SublinkId{0})->router_link;
  // Locks the link from the side of `b_`, as `DescribeForTransfer` does, and names the untrusted
  // peer as the node that may bypass it. The matching name alone must not be enough.
  ASSERT_TRUE(neighbour->TryLockStateForBypass(NameOf(untrusted_peer)));
  EXPECT_FALSE(ObjectAs<Router>(ab_.portal_a)
                   ->ReceiveBypassLink(untrusted_peers_link, SublinkId{100},
                                       untrusted_peers_link.memory().TryAllocateRouterLinkState(),
                                       0));
  // Gives up the bypass that was only pretended, so that the link is no longer locked.
  neighbour->UnlockState();
  ExpectJoined(ab_.portal_a, ab_.portal_b);
  CloseAll({parcel, connection.portal_a, connection.portal_b});
}

// An untrusted neighbour sends valid messages at the wrong time, and overwrites the shared states
// of links.
TEST_F(RouterTransferTest, LyingNeighbourHarmsOnlyItsOwnLink) {
  for (uint64_t seed = 0; seed < 2000 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    // The seed determines the choices of a run, so the trace tells which run to repeat. The loop
    // ends at the first seed that fails.
    std::mt19937_64 random(seed);
    const Handle liar = network_.AddBroker();
    const auto connection = network_.Connect(a_, liar, kConnectNodeToUntrustedPeer);
    network_.DeliverAll();
    const auto link = LinkBetween(liar, a_);

    // Sends portals to the untrusted node. They leave different kinds of routers behind on this
    // node: a bridge, proxies whose peer is on this node, and a proxy whose peer is on a third
    // node.
    const auto [merged, inner] = Open(a_);
    const auto [first, second] = Open(a_);
    const auto [third, far] = Open(a_);
    const Handle on_b = MoveToB(far);
    const auto [local, sent] = Open(a_);
    ASSERT_EQ(Api().MergePortals(routers_.Add(connection.portal_a), inner, 0, nullptr),
              Result::kOk);
    ASSERT_EQ(Put(merged, "", {first, second, third, sent}), Result::kOk);

    // Three times out of four this is a sublink from 12 to 21, and otherwise sublink 0, which the
    // connection's first route uses.
    const auto sublink = [&] { return SublinkId{random() % 4 ? 12 + random() % 10 : 0}; };
    const auto length = [&] { return SequenceNumber{random() % 3}; };
    const auto state = [&] { return link->memory().TryAllocateRouterLinkState().Release(); };
    const auto portal = [&] {
      RouterDescriptor descriptor = {.closed_peer_sequence_length = length(),
                                     .new_sublink = sublink(),
                                     .new_decaying_sublink = sublink(),
                                     .next_outgoing_sequence_number = length(),
                                     .next_incoming_sequence_number = length(),
                                     .decaying_incoming_sequence_length = length(),
                                     .flags = static_cast<uint8_t>(random() % 2 * (random() % 4)),
                                     .proxy_peer_sublink = sublink()};
      // Without this flag a descriptor with a link state is refused at once, and the lies would
      // get no further than `IsWellFormed`.
      if (descriptor.flags & RouterDescriptor::kProxyAlreadyBypassed)
        descriptor.new_link_state_fragment = state();
      if (random() % 2) descriptor.proxy_peer_node_name = link->remote_node_name();
      return descriptor;
    };
    for (int step = 0; step < 20; ++step) {
      if (const auto route = link->GetSublink(sublink())) {
        if (RouterLinkState* shared = route->router_link->GetSharedState()) {
          // An honest node changes only its own side. Here both sides are declared stable and
          // unlocked, whatever the routers are doing.
          for (const LinkSide side : {LinkSide::kA, LinkSide::kB}) {
            shared->MarkSideStable(side);
            shared->Unlock(side);
          }
        }
      }
      // Cases 0 to 10 each act once. The other 7 of the 18 values deliver messages, so the lies
      // meet routers at different stages.
      switch (random() % 18) {
        case 0:
          link->Send(msg::RouteClosed{sublink(), length()});
          break;
        case 1:
          link->Send(msg::BypassPeer{.sublink = sublink(),
                                     .bypass_target_node = link->remote_node_name(),
                                     .bypass_target_sublink = sublink()});
          break;
        case 2:
          link->Send(msg::StopProxying{sublink(), length(), length()});
          break;
        case 3:
          link->Send(msg::ProxyStopping{sublink(), length()});
          break;
        case 4:
          link->Send(msg::BypassWithLink{sublink(), sublink(), state(), length()});
          break;
        case 5:
          link->Send(msg::StopProxyingToLocalPeer{sublink(), length()});
          break;
        case 6:
          link->Send(msg::FlushRouter{sublink()});
          break;
        case 7:
          link->Send(msg::RouteDisconnected{sublink()});
          break;
        case 8:
          HandMadeParcel{{sublink(), length()}}.SendOver(*link);
          break;
        case 9:
          HandMadeParcel{{sublink(), length()}, "", {HandleType::kPortal}, {portal()}}.SendOver(
              *link);
          break;
        case 10:
          // Sends portals that came from the untrusted node back to it.
          if (const std::optional<Received> received = Get(random() % 2 ? merged : local)) {
            // Added before they're sent back, so that the routers which stay behind as proxies are
            // counted too.
            for (const Handle handle : received->handles) routers_.Add(handle);
            if (Put(merged, "", received->handles) != Result::kOk) CloseAll(received->handles);
          }
          break;
        default:
          for (int i = 0; i < 3; ++i) network_.DeliverOne();
      }
    }
    network_.DeliverAll();
    Close(connection.portal_b);
    network_.CloseNode(liar);
    network_.DeliverAll();

    // The untrusted node may have connected these portals to each other, or to a portal in a parcel
    // that nobody has received yet. So take all parcels and close the portals in them.
    for (const Handle portal : {merged, local, on_b}) {
      while (const std::optional<Received> received = Get(portal)) CloseAll(received->handles);
    }
    CountRouters();
    // If the peer of `merged` is still open, it must be `local`, because the untrusted node can
    // have joined these two. Closing `merged` must then close the peer of `local` as well.
    EXPECT_TRUE(IsPeerClosed(merged) || !IsPeerClosed(local));
    Close(merged);
    for (const Handle portal : {local, on_b}) {
      EXPECT_TRUE(IsPeerClosed(portal));
      Close(portal);
    }
    EXPECT_EQ(CountRouters(), 0u);
    // The route between `a_` and `b_` has nothing to do with the untrusted node and must work
    // after each run.
    ExpectJoined(ab_.portal_a, ab_.portal_b);
  }
}

}  // namespace
}  // namespace ipc_core
