/*
 * Runs small networks of nodes in which one node misbehaves, and checks how the others react.
 * Tests either send hand-made messages straight over the hostile node's link or let random traffic
 * run while messages or shared memory are damaged. Most of them work in a Scene: they send, then
 * call LinkSurvives, which delivers what is pending and says whether the server kept the link. The
 * checks in Scene's destructor run afterwards, so a test also fails if the damage spreads beyond
 * the link or something leaks.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>

#include "base/diagnostics/log_limit.h"
#include "base/functional/callback_helpers.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"
#include "ipc_core/untrusted_peer_limits.h"
#include "testing/output.h"

namespace ipc_core {
namespace {

using enum HandleType;

constexpr CreateNodeOptions kFixedCapacity{.memory_flags = kMemoryFixedParcelCapacity};
// Brokers get random names, so this fixed name stands for a node that isn't in the network.
constexpr NodeName kSomebody{1, 2};
// No test opens a route with this id, so messages that use it refer to a route that the server
// doesn't know.
constexpr SublinkId kUnknownSublink{999};

// A server with two clients, of which one attacks the server. At the end, the server must still
// serve the other client, and the network checks that nothing has leaked.
struct Scene {
  // The flags apply only to the connection with the hostile node. The one to the other client
  // stays an ordinary connection.
  explicit Scene(uint32_t server_flags, uint64_t seed = 1)
      : network(seed), attacked(network.Connect(server, attacker, server_flags)) {
    // The handshakes have to finish first. Before that, there is no link that LinkBetween could
    // find.
    network.DeliverAll();
    link = LinkBetween(attacker, server);
  }

  // GetText reads the next parcel in the queue, so a test that sends something over `served` must
  // read it on the server before the scene ends. Tests also mustn't close the four initial portals
  // or anything left in `portals`, because these are closed here.
  ~Scene() {
    Put(served.portal_b, "still there?");
    network.DeliverAll();
    EXPECT_EQ(GetText(served.portal_a), "still there?");
    CloseAll(portals);
    CloseAll({served.portal_a, served.portal_b, attacked.portal_a, attacked.portal_b});
  }

  // Delivers all pending messages first, so the answer covers everything the test has sent so far.
  // If the server has closed its end of the transport, its initial portal must have noticed as
  // well; otherwise the server's user would wait for a peer that is gone.
  bool LinkSurvives() {
    network.DeliverAll();
    const bool is_open = network.IsOpen(attacked.end_a);
    if (!is_open) {
      EXPECT_TRUE(IsPeerClosed(attacked.portal_a));
    }
    return is_open;
  }

  // Goes directly to the link, past the portals, so the header can contain values that no router
  // would write.
  void Send(const HandMadeParcel& parcel) { parcel.SendOver(*link); }
  void SendPortal(const RouterDescriptor& descriptor) {
    Send({.types = {kPortal}, .routers = {descriptor}});
  }
  void ShareBuffer(uint64_t id, uint32_t block_size, size_t size) {
    link->ShareBlockBuffer(BufferId{id}, block_size,
                           DriverMemory::Allocate(network.driver(), size));
  }
  DriverHandle Blob() { return network.CreateBlob(""); }

  TestNetwork network;
  const Handle server = network.AddBroker(&kFixedCapacity);
  const Handle attacker = network.AddBroker(&kFixedCapacity);
  const Handle client = network.AddBroker(&kFixedCapacity);
  const TestNetwork::Connection served = network.Connect(server, client);
  // Members are initialized in the order of their declaration, so this must stay below `network`,
  // `server` and `attacker`, which the constructor uses to create it. The server made the
  // connection as the first node, so `end_a` and `portal_a` are the server's, and `end_b` and
  // `portal_b` belong to the hostile node.
  const TestNetwork::Connection attacked;
  // The attacker's end of its link to the server.
  base::scoped_refptr<NodeLink> link;
  // Portals that a test wants to keep open until the end of the scene.
  std::vector<Handle> portals;
};

struct Attack {
  const char* what;
  // A plain function pointer, so the lambdas can't capture anything and the tables can be
  // constexpr. What an attack needs must come from the scene.
  void (*run)(Scene&);
};

// Every attack gets a new scene, because the one before may have ended its link. The trace is
// declared before the scene and so outlives it, which means that failures in the scene's
// destructor also show the name of the attack.
void ExpectLinkSurvives(std::span<const Attack> attacks, uint32_t server_flags, bool survives) {
  for (const auto& [what, run] : attacks) {
    SCOPED_TRACE(what);
    Scene scene(server_flags);
    run(scene);
    EXPECT_EQ(scene.LinkSurvives(), survives) << "flags " << server_flags;
  }
}

// These messages can't come from a correct peer, so the link must end whether or not the peer
// counts as untrusted. Where possible, a case breaks a single rule and is valid otherwise, so that
// no other check can hide a missing one.
TEST(HostilePeerTest, AMalformedMessageEndsItsLink) {
  constexpr Attack kAttacks[] = {
      {"20 bytes", [](Scene& s) { s.network.Inject(s.attacked.end_a, std::vector<uint8_t>(20)); }},
      {"a second handshake", [](Scene& s) { s.link->Send(msg::BrokerPeerHandshake{}); }},
      {"a referral from a broker", [](Scene& s) { s.link->Send(msg::ReferNewNode{}); }},
      {"an unasked referral", [](Scene& s) { s.link->Send(msg::ReferralAccepted{}); }},
      {"an unasked rejection", [](Scene& s) { s.link->Send(msg::ReferralRejected{}); }},
      {"an empty introduction", [](Scene& s) { s.link->Send(msg::Introduction{kSomebody}); }},
      {"a request for no memory", [](Scene& s) { s.link->Send(msg::RequestMemory{0}); }},
      {"unasked memory", [](Scene& s) { s.link->Send(msg::GrantMemory{4096}); }},
      {"no buffer",
       [](Scene& s) {
         // Announces a buffer with blocks of 64 bytes, but no memory is attached to the message.
         s.link->Send(msg::ShareBlockBuffer{BufferId{1}, 64});
       }},
      {"too many blocks", [](Scene& s) { s.ShareBuffer(1, 64, 64 * 32768); }},

      {"an unknown attachment", [](Scene& s) { s.Send({.types = {HandleType{4}}}); }},
      {"a missing router", [](Scene& s) { s.Send({.types = {kPortal}}); }},
      {"a spare router", [](Scene& s) { s.Send({.routers = {{}}}); }},
      {"a missing object", [](Scene& s) { s.Send({.types = {kBoxedDriverObject}}); }},
      {"a spare object", [](Scene& s) { s.Send({.driver_objects = {s.Blob()}}); }},
      {"a portal on its own route", [](Scene& s) { s.SendPortal({}); }},

      {"no parts", [](Scene& s) { s.Send({{.num_subparcels = 0}}); }},
      {"1025 parts", [](Scene& s) { s.Send({{.subparcel_index = 1, .num_subparcels = 1025}}); }},
      {"part 2 of 2", [](Scene& s) { s.Send({{.subparcel_index = 2, .num_subparcels = 2}}); }},
      {"a placeholder without a part", [](Scene& s) { s.Send({.types = {kBoxedSubparcel}}); }},
      {"a part without a placeholder", [](Scene& s) { s.Send({{.num_subparcels = 2}}); }},
      {"a placeholder in a subparcel",
       [](Scene& s) {
         // Part indexes start at 0, so this is the second of two parts, and its index and count
         // are valid. Only the placeholder is wrong here.
         s.Send({{.subparcel_index = 1, .num_subparcels = 2}, "", {kBoxedSubparcel}});
       }},
      {"one part twice",
       [](Scene& s) {
         // The parcel has three parts, so two copies of one part don't complete it even by number.
         // The link must end because of the repetition.
         for (int i = 0; i < 2; ++i) s.Send({{.subparcel_index = 1, .num_subparcels = 3}});
       }},
      {"parts of different wholes",
       [](Scene& s) {
         // Both parts have the same sublink and sequence number and so claim to belong to one
         // parcel. Each is valid alone, but one says that there are three parts and the other says
         // two.
         s.Send({{.subparcel_index = 2, .num_subparcels = 3}});
         s.Send({{.subparcel_index = 1, .num_subparcels = 2}});
       }},
      {"halves that don't fit",
       [](Scene& s) {
         // The parcel says that one driver object will follow separately, and then the second
         // message arrives without any.
         s.Send({.types = {kRelayedBoxedDriverObject}});
         s.link->Send(msg::DeliverParcelDriverObjects{});
       }},

      {"a payload beyond the buffer",
       [](Scene& s) {
         // The primary buffer has 131072 bytes, so only 8 are left after offset 131064. The offset
         // is a multiple of 8, so only the length is wrong.
         s.Send({{.parcel_fragment = {kPrimaryBufferId, 131064, 64}}});
       }},
      {"an unaligned payload",
       [](Scene& s) {
         s.Send({{.parcel_fragment = {kPrimaryBufferId, 1090, 64}}});
       }},
      {"a payload beyond a buffer that comes later",
       [](Scene& s) {
         // Buffer 1 isn't known yet, so the server can't check the range at once and has to keep
         // the parcel. When the buffer arrives with 4096 bytes, the payload would begin exactly at
         // its end, and the check must happen then.
         s.Send({{.parcel_fragment = {BufferId{1}, 4096, 64}}});
         s.ShareBuffer(1, 64, 4096);
       }},
      {"a short link state",
       [](Scene& s) {
         // Offset 1088 is 17 * 64 and so aligned, but the fragment has only 32 bytes instead of
         // the 64 used for link states elsewhere.
         s.link->Send(msg::BypassWithLink{{}, kUnknownSublink, {kPrimaryBufferId, 1088, 32}});
       }},
      {"an unaligned link state",
       [](Scene& s) {
         // The length is right this time, but 1092 is 4 bytes past a multiple of 64.
         s.link->Send(msg::BypassWithLink{{}, kUnknownSublink, {kPrimaryBufferId, 1092, 64}});
       }},
      {"a link state beyond a buffer that comes later",
       [](Scene& s) {
         s.link->Send(msg::BypassWithLink{{}, kUnknownSublink, {BufferId{1}, 4096, 64}});
         s.ShareBuffer(1, 64, 4096);
       }},
  };
  ExpectLinkSurvives(kAttacks, 0, false);
  ExpectLinkSurvives(kAttacks, kConnectNodeToUntrustedPeer, false);
}

// A node may send a message for a route while the news that the route has ended is still on its
// way. The receiver can't tell this from an attack, so it must drop such messages and keep the
// link, even for an untrusted peer.
TEST(HostilePeerTest, WhatMayHaveCrossedOtherMessagesIsIgnored) {
  constexpr Attack kHarmless[] = {
      {"an unknown id",
       [](Scene& s) {
         std::vector<uint8_t> bytes(24);
         bytes[0] = 24;
         bytes[2] = 8;
         s.network.Inject(s.attacked.end_a, bytes);
       }},
      {"part 1023", [](Scene& s) { s.Send({{.subparcel_index = 1023, .num_subparcels = 1024}}); }},
      {"an unknown sublink",
       [](Scene& s) {
         s.Send({{.sublink = kUnknownSublink}});
         s.link->Send(msg::RouteClosed{kUnknownSublink});
         s.link->Send(msg::StopProxying{kUnknownSublink});
         s.link->Send(msg::BypassWithLink{kUnknownSublink, kUnknownSublink});
         s.link->Send(msg::FlushRouter{kUnknownSublink});
       }},
      {"more unused ids than are remembered",
       [](Scene& s) {
         // Sends 15,000 different ids, from 1000 to 30998. The step of 2 leaves a gap after each
         // id, so they never form one continuous range.
         for (uint64_t id = 1000; id < 31'000; id += 2)
           s.link->Send(msg::BypassWithLink{kUnknownSublink, SublinkId{id}});
       }},
  };
  ExpectLinkSurvives(kHarmless, 0, true);
  ExpectLinkSurvives(kHarmless, kConnectNodeToUntrustedPeer, true);
}

// The broker must end its link to a child that sends messages reserved for brokers. Each attack
// needs a new network, because the previous link is gone.
TEST(HostilePeerTest, ANonBrokerCannotSpeakAsABroker) {
  const std::function<void(NodeLink&)> attacks[] = {
      [](NodeLink& link) { link.Send(msg::IntroductionRejected{kSomebody}); },
      [](NodeLink& link) {
        link.Send(msg::IndirectIntroductionRequest{kSomebody, kSomebody});
      },
      [](NodeLink& link) { link.Send(msg::RelayedMessage{kSomebody}); },
  };
  for (const auto& attack : attacks) {
    TestNetwork network;
    const Handle broker = network.AddBroker();
    const Handle child = network.AddNonBroker();
    const auto connection = network.Connect(broker, child);
    network.DeliverAll();
    attack(*LinkBetween(child, broker));
    network.DeliverAll();
    EXPECT_TRUE(IsPeerClosed(connection.portal_a));
    CloseAll({connection.portal_a, connection.portal_b});
  }
}

TEST(HostilePeerTest, NobodyIsAskedForWhatIsABrokersBusiness) {
  constexpr struct {
    void (*ask)(NodeLink&);
    bool asks_broker = false;
  } kAttacks[] = {
      {[](NodeLink& link) { link.RequestIntroduction(kSomebody); }},
      {[](NodeLink& link) { link.Send(msg::RelayRequest{kSomebody}); }},
      // If two brokers are connected, only the broker on side A accepts this request. The test
      // sends it to the broker on side B.
      {[](NodeLink& link) {
         link.Send(msg::IndirectIntroductionRequest{kSomebody, kSomebody});
       },
       /*asks_broker=*/true},
  };
  for (const auto& [ask, asks_broker] : kAttacks) {
    TestNetwork network;
    const Handle a = network.AddBroker();
    const Handle b = asks_broker ? network.AddBroker() : network.AddNonBroker();
    const auto connection = network.Connect(a, b);
    network.DeliverAll();
    const auto link = LinkBetween(a, b);
    // The test doesn't assume that `a` is on side A, so it looks up the side and sends from there.
    ask(link->link_side() == LinkSide::kA ? *link : *LinkBetween(b, a));
    network.DeliverAll();
    EXPECT_TRUE(IsPeerClosed(connection.portal_b));
    CloseAll({connection.portal_a, connection.portal_b});
  }
}

// ---- Untrusted peers ----

TEST(UntrustedPeerTest, MayNotSayWhatConcernsOtherNodesOrCostsMemory) {
  // The messages are well-formed, so an ordinary broker may send them without losing its link. The
  // same messages must end the link of an untrusted peer, which shows that the server refuses them
  // because of who sent them.
  constexpr Attack kPrivileges[] = {
      {"asking for a node", [](Scene& s) { s.link->RequestIntroduction(NameOf(s.client)); }},
      {"introducing",
       [](Scene& s) {
         const auto [given, kept] = s.network.CreateTransports();
         // Only one end of the transport is sent. The other must be closed here, or it would be
         // left over at the end.
         DriverObject(s.network.driver(), kept.handle).reset();
         // Introduces the client to the server, which already has a link to it. A server that
         // accepts introductions from this peer keeps its first link and ignores the new one.
         s.link->AcceptIntroduction(*LinkBetween(s.server, s.client), LinkSide::kA,
                                    DriverObject(s.network.driver(), given.handle),
                                    NodeLinkMemory::AllocateMemory(s.network.driver()));
       }},
      {"rejecting", [](Scene& s) { s.link->SendIntroductionRejected(kSomebody); }},
      {"offering", [](Scene& s) { s.link->Send(msg::OfferBypassLink{kSomebody}); }},
      {"asking for memory", [](Scene& s) { s.link->RequestMemory(4096, base::DoNothing()); }},
      {"relaying", [](Scene& s) { s.link->Send(msg::RelayRequest{kSomebody}); }},
      {"having relayed", [](Scene& s) { s.link->Send(msg::RelayedMessage{kSomebody}); }},
      {"half a parcel", [](Scene& s) { s.Send({.types = {kRelayedBoxedDriverObject}}); }},
      {"the other half", [](Scene& s) { s.link->Send(msg::DeliverParcelDriverObjects{}); }},
      {"a bypass toward another node",
       [](Scene& s) {
         s.link->Send(msg::BypassPeer{.sublink = kUnknownSublink, .bypass_target_node = kSomebody});
       }},
      {"a portal that is to bypass the attacker toward another node",
       [](Scene& s) {
         s.SendPortal({.new_sublink = SublinkId{50}, .proxy_peer_node_name = kSomebody});
       }},
  };
  ExpectLinkSurvives(kPrivileges, 0, true);
  ExpectLinkSurvives(kPrivileges, kConnectNodeToUntrustedPeer, false);
}

TEST(UntrustedPeerTest, EachLimitCanBeReachedAndEndsTheLinkWithOneLineBeyond) {
  // `allowed` steps must leave the link open, and one more must end it. For shared memory, each
  // step adds 2031616 bytes. Together with the 131072 bytes of the primary buffer, two steps make
  // exactly 4194304, and the third goes beyond that.
  constexpr struct {
    const char* logged;
    size_t allowed;
    void (*step)(Scene&, size_t index);
  } kLimits[] = {
      // Before the first step, the primary buffer and the route of the initial portals already
      // count toward the limits.
      {"32 shared buffers", 31, [](Scene& s, size_t i) { s.ShareBuffer(1 + i, 64, 512); }},
      {"4194304 bytes of shared memory", 2,
       [](Scene& s, size_t i) { s.ShareBuffer(1 + i, 4096, (2 << 20) - (64 << 10)); }},
      {"256 routes", 255,
       [](Scene& s, size_t) {
         const auto [kept, sent] = OpenPortals(s.attacker);
         // The other end has to stay open, because a closed route would no longer count.
         s.portals.push_back(kept);
         Put(s.attacked.portal_b, "", {sent});
       }},
      {"16 descriptors held", 16,
       [](Scene& s, size_t) {
         Put(s.attacked.portal_b, "", {BoxDriverObject(s.attacker, s.Blob())});
       }},
      {"8388608 bytes held", 8,
       [](Scene& s, size_t) { Put(s.attacked.portal_b, std::string((1 << 20) - 104, 'x')); }},
      {"8388608 bytes held", 32768, [](Scene& s, size_t) { Put(s.attacked.portal_b, ""); }},
      // Parcels also count toward the limit while the server can't deliver them yet. In the next
      // three cases, the server waits for an earlier parcel, for the other parts of the parcel, and
      // for the buffer that contains the parcel's data.
      {"8388608 bytes held", 32768,
       [](Scene& s, size_t i) { s.Send({{.sequence_number = i + 1}}); }},
      {"8388608 bytes held", 32768,
       [](Scene& s, size_t i) {
         // Each parcel has its own sequence number and consists only of its second part, so none
         // can ever be completed.
         s.Send({{.sequence_number = i, .subparcel_index = 1, .num_subparcels = 1024}});
       }},
      {"8388608 bytes held", 32768,
       [](Scene& s, size_t i) {
         s.Send({{.parcel_fragment = {BufferId{1 + i}, 64, 64}}});
       }},
      // The bytes of a parcel also count toward the limit if they are in shared memory.
      {"8388608 bytes held", 8,
       [](Scene& s, size_t) {
         // Buffer 1 never arrives, so the server has to go by the length in the header. It is a
         // little below 1 MiB, which leaves room for what the parcel itself takes, and so eight of
         // them fit into 8 MiB.
         s.Send({{.parcel_fragment = {BufferId{1}, 0, (1 << 20) - 96}}});
       }},
      // The server gets a portal whose link state is in a buffer that never arrives. Even after the
      // portal's route has ended, the server keeps waiting for the buffer, which takes memory.
      {"8388608 bytes held", 32000,
       [](Scene& s, size_t i) {
         // The exact number of repetitions that reaches the limit isn't fixed here. The first
         // 32,000 steps send one portal each and must fit, and the last step sends 1000 at once to
         // go beyond the limit for certain.
         for (size_t n = 0; n < (i < 32000 ? 1 : 1000); ++n) {
           s.Send({.params = {.sublink = kUnknownSublink},
                   .types = {kPortal},
                   .routers = {{.new_sublink = SublinkId{50},
                                .new_link_state_fragment = {BufferId{1}, 64, 64},
                                .new_decaying_sublink = SublinkId{51},
                                .flags = RouterDescriptor::kProxyAlreadyBypassed}}});
           // Without this, the open routes could reach their own limit of 256 long before the
           // bytes reach theirs. It also lets the next repetition use sublink 50 again.
           s.link->Send(msg::RouteDisconnected{SublinkId{50}});
         }
       }},
  };
  for (const auto& [logged, allowed, step] : kLimits) {
    SCOPED_TRACE(std::string(logged) + " after " + std::to_string(allowed));
    Scene scene(kConnectNodeToUntrustedPeer);
    for (size_t i = 0; i < allowed; ++i) step(scene, i);
    // Delivers the allowed steps before the capture begins, so that the log below contains only
    // what the extra step causes.
    ASSERT_TRUE(scene.LinkSurvives());

    // Lines logged earlier in the same process could otherwise suppress the one that is expected
    // now.
    base::ResetLogLimitsForTesting();
    const std::vector<std::string> log =
        testing::LinesOf(testing::StderrOf([&, step = step, allowed = allowed] {
          step(scene, allowed);
          // The server only sees the extra step when the messages are delivered, which happens in
          // here. So this call must be part of the capture.
          EXPECT_FALSE(scene.LinkSurvives());
        }));
    ASSERT_EQ(log.size(), 1u);
    EXPECT_TRUE(log[0].ends_with(std::string("more than ") + logged)) << log[0];
  }
}

TEST(UntrustedPeerTest, PortalsWithoutARouteCountAsWhatTheyTakeHere) {
  constexpr RouterDescriptor kClosed = {.new_sublink = SublinkId{50},
                                        .flags = RouterDescriptor::kPeerClosed};
  Scene scene(kConnectNodeToUntrustedPeer);
  // A message with a thousand portals has only about 100 KB, but the portals take much more memory
  // on the server.
  for (SequenceNumber thousands = 0; thousands < 30; ++thousands) {
    // Thirty messages of about 100 KB stay far below the limit of 8 MiB, so the link only ends if
    // the portals count as well. It must survive 2000 portals but not 30,000, so a portal has to
    // count as roughly 280 to 4194 bytes.
    scene.Send({.params = {.sequence_number = thousands},
                .types = std::vector(1000, kPortal),
                .routers = std::vector(1000, kClosed)});
    if (thousands == 1) {
      EXPECT_TRUE(scene.LinkSurvives());
    }
  }
  EXPECT_FALSE(scene.LinkSurvives());
}

// Altogether, the loop sends about 29 MiB, 300 routes and 300 descriptors, while the limits are 8
// MiB, 256 and 16. If reading or closing failed to give back any of these, the link would end
// before the loop does.
TEST(UntrustedPeerTest, WhatHasBeenReadOrClosedNoLongerCounts) {
  Scene scene(kConnectNodeToUntrustedPeer);
  const std::string payload(100 << 10, 'x');
  for (int i = 0; i < 300; ++i) {
    const auto [kept, sent] = OpenPortals(scene.attacker);
    Put(scene.attacked.portal_b, payload, {sent, BoxDriverObject(scene.attacker, scene.Blob())});
    scene.network.DeliverAll();
    ASSERT_EQ(GetText(scene.attacked.portal_a), payload);
    Close(kept);
  }
  EXPECT_TRUE(scene.LinkSurvives());
}

TEST(UntrustedPeerTest, ParcelsShareTheBudgetWithWhatTheDriverHolds) {
  TestNetwork network;
  const auto budget = base::MakeRefCounted<UntrustedPeerBudget>();
  const ConnectNodeOptions options{.untrusted_peer_budget = budget.get()};
  const auto [near, far] = network.CreateTransports();
  Handle ours = kInvalidHandle;
  Handle theirs = kInvalidHandle;
  Api().ConnectNode(network.AddBroker(), near.handle, 1,
                    kConnectNodeToBroker | kConnectNodeToUntrustedPeer, &options, &ours);
  Api().ConnectNode(network.AddBroker(), far.handle, 1, kConnectNodeToBroker, nullptr, &theirs);

  // Leaves 256 bytes, which is what an empty parcel counts: 8388608 / 32768. So the first parcel
  // below just fits and the second doesn't. The result must be kept in a variable, because the
  // bytes are held only as long as it exists.
  const auto unsent_frames = budget->Hold(kUntrustedPeerLimits.held_bytes - 256, 0);
  Put(theirs, "");
  network.DeliverAll();
  EXPECT_FALSE(IsPeerClosed(ours));
  Put(theirs, "");
  network.DeliverAll();
  EXPECT_TRUE(IsPeerClosed(ours));
  CloseAll({ours, theirs});
}

// A node lists untrusted links separately from the connections that it finds by name, so the
// second link can neither replace the first one nor be returned in its place.
TEST(UntrustedPeerTest, ABorrowedNameTakesNothingFromItsOwner) {
  Scene scene(0);
  const auto owners_link = LinkBetween(scene.server, scene.client);
  // The client connects a second time, now as an untrusted peer with the same node name. If the
  // server looks for the client by this name, it must still find the first link.
  const auto borrowed =
      scene.network.Connect(scene.server, scene.client, kConnectNodeToUntrustedPeer);
  Put(borrowed.portal_b, "hello");
  scene.network.DeliverAll();
  EXPECT_EQ(GetText(borrowed.portal_a), "hello");
  EXPECT_EQ(LinkBetween(scene.server, scene.client), owners_link);

  // Dropping the second link must not remove the entry that the first link has under the same
  // name.
  CloseAll({borrowed.portal_a, borrowed.portal_b});
  scene.network.DeliverAll();
  EXPECT_FALSE(scene.network.IsOpen(borrowed.end_a));
  EXPECT_EQ(LinkBetween(scene.server, scene.client), owners_link);
}

TEST(UntrustedPeerTest, IsNeitherFoundNorAskedNorGivenOthersRoutes) {
  Scene scene(kConnectNodeToUntrustedPeer);
  size_t num_sent_to_untrusted_peer = 0;
  scene.network.SetInterceptor([&](TransportId to, std::vector<uint8_t>&) {
    num_sent_to_untrusted_peer += to == scene.attacked.end_b;
  });
  // The server doesn't find the name among its listed connections. It has no other broker to ask
  // either, because it leaves out the client that asks and the untrusted peer isn't listed. So it
  // rejects the request without sending anything to the peer.
  LinkBetween(scene.client, scene.server)->RequestIntroduction(NameOf(scene.attacker));
  scene.network.DeliverAll();
  // The interceptor refers to a local variable that is destroyed before the scene, whose
  // destructor still delivers messages.
  scene.network.SetInterceptor(nullptr);
  EXPECT_EQ(num_sent_to_untrusted_peer, 0u);
  EXPECT_FALSE(LinkBetween(scene.client, scene.attacker));

  // The server passes the portal `moves` on to the untrusted peer. To shorten the route between
  // `stays` and `moves`, the server would have to introduce the untrusted peer to the client. The
  // server refuses that, and disconnects the route.
  const auto [stays, moves] = OpenPortals(scene.client);
  Put(scene.served.portal_b, "", {moves});
  scene.network.DeliverAll();
  Put(scene.attacked.portal_a, "", Get(scene.served.portal_a).value().handles);
  EXPECT_TRUE(scene.LinkSurvives());
  EXPECT_TRUE(IsPeerClosed(stays));
  Close(stays);
}

// An untrusted peer could send portal A in a parcel for portal B, and portal B in a parcel for
// portal A. If these parcels waited in the portals' queues, the portals would keep each other alive
// forever, together with the blobs in the parcels.
TEST(UntrustedPeerTest, CannotPutPortalsIntoEachOther) {
  const auto portal_on = [](Scene& s, msg::DeliverParcel params, uint64_t new_sublink) {
    s.Send({.params = params,
            .types = {kPortal, kBoxedDriverObject},
            .routers = {{.new_sublink = SublinkId{new_sublink}}},
            .driver_objects = {s.Blob()}});
  };
  // The first parcel is for sublink 100, which only the second parcel creates. With the buffer,
  // the first parcel is still waiting when sublink 100 appears, and it is delivered once
  // ShareBuffer provides its data. So the cycle has to be prevented at that later point too.
  for (const bool waits_for_buffer : {false, true}) {
    Scene scene(kConnectNodeToUntrustedPeer);
    msg::DeliverParcel early{.sublink = SublinkId{100}};
    if (waits_for_buffer) early.parcel_fragment = {BufferId{1}, 64, 64};
    portal_on(scene, early, 101);
    portal_on(scene, {.sublink = SublinkId{101}}, 100);
    scene.ShareBuffer(1, 64, 4096);
    EXPECT_TRUE(scene.LinkSurvives());
  }
}

TEST(UntrustedPeerTest, CannotEndOneOfTwoJoinedPortalsBehindTheOthersBack) {
  Scene scene(kConnectNodeToUntrustedPeer);
  // The descriptors make the two portals each other's peers. They also say that the second portal
  // has sent a parcel that the first portal hasn't received. So the first portal waits for this
  // parcel, which only the untrusted peer could deliver.
  scene.Send({.types = {kPortal, kPortal},
              .routers = {{.new_sublink = SublinkId{50}},
                          {.new_sublink = SublinkId{51},
                           .next_outgoing_sequence_number = 1,
                           .proxy_peer_node_name = NameOf(scene.server),
                           .proxy_peer_sublink = SublinkId{50}}}});
  // Closes the route of the first portal and then sends the parcel that it waits for. Only the
  // first portal hears of this from the peer, but both must report that their peer is closed.
  scene.link->Send(msg::RouteClosed{SublinkId{50}, 1});
  scene.Send({{.sublink = SublinkId{50}}});
  scene.network.DeliverAll();
  scene.portals = Get(scene.attacked.portal_a).value().handles;
  for (const Handle portal : scene.portals) EXPECT_TRUE(IsPeerClosed(portal));
}

TEST(UntrustedPeerTest, CannotHideAClosureByMakingJoinedPortalsCountDifferently) {
  Scene scene(kConnectNodeToUntrustedPeer);
  // The first portal expects parcel 7 next, while the second one hasn't sent any. When the second
  // closes, its count of sent parcels is lower than what the first believes to have received, and
  // the first must still see the closure.
  scene.Send({.types = {kPortal, kPortal},
              .routers = {{.new_sublink = SublinkId{50}, .next_incoming_sequence_number = 7},
                          {.new_sublink = SublinkId{51},
                           .proxy_peer_node_name = NameOf(scene.server),
                           .proxy_peer_sublink = SublinkId{50}}}});
  scene.network.DeliverAll();
  const std::vector<Handle> portals = Get(scene.attacked.portal_a).value().handles;
  Close(portals.at(1));
  EXPECT_TRUE(IsPeerClosed(portals[0]));
  Close(portals[0]);
}

TEST(UntrustedPeerTest, CannotKeepAPortalOpenByHidingItsPeerInIt) {
  Scene scene(kConnectNodeToUntrustedPeer);
  // Parcel 0 of the initial route is never sent, so this parcel waits in the queue of the server's
  // initial portal, with the new portal inside. The next message then makes these two portals each
  // other's peers. Nobody could ever take the new portal out and close it, so the server has to
  // close the route itself.
  scene.Send({.params = {.sequence_number = 1},
              .types = {kPortal},
              .routers = {{.new_sublink = SublinkId{50}}}});
  scene.link->Send(msg::BypassPeer{.sublink = SublinkId{50},
                                   .bypass_target_node = NameOf(scene.server),
                                   .bypass_target_sublink = SublinkId{0}});
  scene.network.DeliverAll();
  EXPECT_TRUE(IsPeerClosed(scene.attacked.portal_a));
}

// ---- Random damage ----

#ifdef TARVEL_SANITIZE
constexpr int kRuns = 300;
#else
// Each run uses its number as the seed, which the trace shows, so a failing run can be repeated. A
// sanitizer makes the runs slower, hence the smaller number above.
constexpr int kRuns = 1500;
#endif

// On both nodes, random portals send data, driver objects and portals. Received portals are sent
// back or closed.
void RunTraffic(Scene& scene, std::mt19937& random, const std::function<void()>& after_step) {
  struct Side {
    Handle node;
    // Never put into `portals`, so the traffic neither sends nor closes it.
    Handle initial;
    std::vector<Handle> portals;
  } sides[] = {{scene.server, scene.attacked.portal_a}, {scene.attacker, scene.attacked.portal_b}};

  for (int step = 0; step < 120; ++step) {
    auto& [node, initial, portals] = sides[random() % 2];
    std::ranges::shuffle(portals, random);
    // The carrier is the first portal, while the cases below send or close the last one. Since
    // closing needs more than two portals, the carrier is still open for the Put at the end of the
    // step.
    const Handle carrier = portals.size() > 1 && random() % 2 ? portals.front() : initial;
    std::vector<Handle> attached;
    switch (random() % 6) {
      case 0: {
        const auto [kept, sent] = OpenPortals(node);
        portals.push_back(kept);
        attached = {sent};
        break;
      }
      case 1:
        attached = {BoxDriverObject(node, scene.Blob())};
        break;
      case 2:
        // Send the portal only over the initial route. If it were sent over another route, the
        // parcel could end up in the queue of the very portal that it contains.
        if (!portals.empty() && Put(initial, "", {portals.back()}) == Result::kOk) {
          // If Put fails, the portal still belongs to this side and stays in the list.
          portals.pop_back();
        }
        // Also skips `after_step` and the deliveries below.
        continue;
      case 3:
        if (portals.size() > 2) {
          Close(portals.back());
          portals.pop_back();
        }
        break;
      default:
        // Reads until the queue is empty. Portals join the traffic on this side, and other objects
        // are closed so that they don't leak.
        while (const std::optional<Received> received = Get(carrier)) {
          for (const Handle handle : received->handles) {
            if (APIObject::FromHandle(handle)->kind() == ObjectKind::kPortal) {
              portals.push_back(handle);
            } else {
              Close(handle);
            }
          }
        }
    }
    // Sends between 1 and 8192 bytes. Put can fail, for example if the carrier's peer has been
    // closed, and the attached handles are then still owned here.
    if (Put(carrier, std::string(1 << random() % 14, 'x'), attached) != Result::kOk) {
      CloseAll(attached);
    }
    after_step();
    // Delivers at most five messages, so that others remain on their way while both sides go on.
    for (int i = random() % 6; i > 0; --i) scene.network.DeliverOne();
  }
  for (const Side& side : sides) CloseAll(side.portals);
}

TEST(HostilePeerTest, MutatedTrafficHarmsOnlyItsLink) {
  int num_ended = 0;
  testing::StderrOf([&] {
    for (int seed = 0; seed < kRuns; ++seed) {
      SCOPED_TRACE(seed);
      std::mt19937 random(seed);
      Scene scene(kConnectNodeToUntrustedPeer, seed);
      // Changes about one in twelve of the messages to the server and none in the other direction,
      // so the server alone has to cope with the damage.
      scene.network.SetInterceptor([&](TransportId to, std::vector<uint8_t>& bytes) {
        if (to != scene.attacked.end_a || random() % 12 != 0) return;
        uint8_t& byte = bytes[random() % std::min<size_t>(bytes.size(), 256)];
        switch (random() % 8) {
          case 0:
            return bytes.resize(random() % bytes.size());
          case 1:
            bytes[2] = 20 + random() % 17;
            return;
          case 2:
            byte = random();
            return;
          // Rounds the position down to a multiple of 4, for example 14 to 12, and adds -3 to 3 to
          // the byte there, which is the lowest byte of a little-endian number. The subtraction is
          // unsigned and wraps around, but only the low 8 bits are stored, so 5 can still become
          // 2.
          default:
            // A small change to a 32-bit number turns it into another sublink, length or count that
            // looks valid.
            bytes[(&byte - bytes.data()) & ~3] += random() % 7 - 3;
        }
      });
      RunTraffic(scene, random, [] {});
      num_ended += !scene.LinkSurvives();
      scene.network.SetInterceptor(nullptr);
    }
  });
  // With 1500 runs, more than 150 links must end and at least one must survive. Otherwise the
  // damage would be too weak to test anything, or so strong that the later traffic would never be
  // reached.
  EXPECT_GT(num_ended, kRuns / 10);
  EXPECT_LT(num_ended, kRuns);
}

TEST(HostilePeerTest, OverwrittenLinkMemoryHarmsOnlyItsLink) {
  testing::StderrOf([&] {
    for (int seed = 0; seed < kRuns / 2; ++seed) {
      SCOPED_TRACE(seed);
      std::mt19937 random(seed);
      Scene scene(kConnectNodeToUntrustedPeer, seed);
      // The whole primary buffer, which the server reads and writes too. The server therefore sees
      // a change at once, without any message.
      const std::span<uint8_t> memory =
          scene.link->memory().GetFragment({kPrimaryBufferId, 0, 131072}).bytes();
      RunTraffic(scene, random, [&] {
        if (random() % 4 != 0) return;
        // The positions of the counters, of the first link state, and of the blocks that are in
        // use.
        constexpr size_t kPlaces[] = {0, 8, 256, 1024, 96000, 98304, 102400, 106496, 114688};
        size_t offset = kPlaces[random() % std::size(kPlaces)];
        if (random() % 2) offset = 1024 + 64 * (random() % 16);
        // Half of the values are below 16, because small numbers are more likely to pass as valid
        // counts or states.
        memory[offset + random() % 8] = random() % 2 ? random() : random() % 16;
        // std::ref passes the generator itself. A copy would leave `random` where it was, and the
        // following steps would repeat the same numbers.
        if (random() % 1000 == 0) std::ranges::generate(memory, std::ref(random));
      });
      // Both results are fine, because the server may never look at the changed bytes. The call
      // delivers the remaining messages, and the scene's destructor then checks that the other
      // client is still served.
      scene.LinkSurvives();
    }
  });
}

}  // namespace
}  // namespace ipc_core
