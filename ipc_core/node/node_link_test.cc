/*
 * Sends parcels and single messages over one link between two simulated nodes and checks what
 * comes out at the other end. The fixture connects the nodes and keeps the sender's end of the
 * link in `link_`. Tests put data into `connection_.portal_a` or build messages by hand, let
 * `DeliverAll` carry them across, and then read from `connection_.portal_b`, so several messages
 * can be queued before the receiver handles the first. The last tests work directly on a link or
 * on the record of retired sublinks, without any traffic.
 */
#include "ipc_core/node/node_link.h"

#include <gtest/gtest.h>
#include <string.h>

#include <initializer_list>
#include <string>

#include "base/functional/bind.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/route/router.h"
#include "ipc_core/route/router_link_state.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_links.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

using enum HandleType;

constexpr CreateNodeOptions kFixedCapacity{.memory_flags = kMemoryFixedParcelCapacity};

class NodeLinkTest : public testing::Test {
 protected:
  // The member initializers have already started the connection. Its messages have to be delivered
  // before the link is looked up, so that the tests start with a link that both nodes have set up.
  NodeLinkTest() {
    network_.DeliverAll();
    link_ = LinkBetween(sender_, receiver_);
  }
  ~NodeLinkTest() override { CloseAll({connection_.portal_a, connection_.portal_b}); }

  // Creates a box with an application object. The object is serialized as the text "object"
  // together with `attachment`, unless that is null.
  Handle BoxObject(Handle attachment, bool is_serializable = true) {
    // The application object is simply the value of the attachment's handle, so 0 makes the
    // serializer report no handle at all.
    BoxContents contents{.type = BoxType::kApplicationObject, .object = attachment};
    if (is_serializable) {
      // The serializer can be called without a buffer to learn the sizes. It then reports 6 bytes
      // and one or no handle, and returns kResourceExhausted. With a buffer it writes the 6
      // letters without a terminating zero and hands over the attachment.
      contents.serializer = [](uint64_t object, uint32_t, const void*, void* data,
                               size_t* num_bytes, Handle* handles, size_t* num_handles) {
        if (num_bytes) *num_bytes = 6;
        if (num_handles) *num_handles = object ? 1 : 0;
        if (!data) return Result::kResourceExhausted;
        memcpy(data, "object", 6);
        if (object) handles[0] = object;
        return Result::kOk;
      };
    }
    Handle box = kInvalidHandle;
    EXPECT_EQ(Api().Box(sender_, &contents, 0, nullptr, &box), Result::kOk);
    return box;
  }

  // Reads the parcel inside a box that has arrived. The unboxed object only serves to read that
  // parcel and is closed here, but the handles found in the parcel pass to the caller.
  static Received OpenSubparcel(Handle box) {
    BoxContents contents;
    EXPECT_EQ(Api().Unbox(box, 0, nullptr, &contents), Result::kOk);
    const Received received = Get(contents.object).value();
    Close(contents.object);
    return received;
  }

  // Opens a route whose second portal is on the node `receiver_`.
  std::pair<Handle, Handle> OpenRemoteRoute() {
    // The caller has to close both portals, because the fixture's destructor closes only those of
    // `connection_`.
    const auto [near, far] = OpenPortals(sender_);
    Put(connection_.portal_a, "", {far});
    network_.DeliverAll();
    return {near, Get(connection_.portal_b).value().handles.at(0)};
  }

  // The order of these members matters. The initializers below call `network_`, so it comes first,
  // and it is destroyed last, after `link_` has given up its reference.
  TestNetwork network_;
  const Handle sender_ = network_.AddBroker(&kFixedCapacity);
  const Handle receiver_ = network_.AddNonBroker(&kFixedCapacity);
  const TestNetwork::Connection connection_ = network_.Connect(sender_, receiver_);
  base::scoped_refptr<NodeLink> link_;
};

TEST_F(NodeLinkTest, SmallPayloadsCrossInSharedMemoryAndOthersInNumberedMessages) {
  std::vector<std::vector<uint8_t>> sent;
  network_.SetInterceptor([&](TransportId, std::vector<uint8_t>& bytes) { sent.push_back(bytes); });
  // 4088 is the largest of these sizes that still fits into shared memory: with 8 more bytes it
  // fills a block of 4096. One byte more has to travel inside the message.
  for (const size_t size : {0, 4088, 4089}) {
    const std::string payload(size, 'p');
    Put(connection_.portal_a, payload);
    network_.DeliverAll();
    EXPECT_EQ(GetText(connection_.portal_b), payload);
  }
  // The interceptor refers to the local `sent`, so it must be gone before this function returns
  // and the fixture closes its portals.
  network_.SetInterceptor(nullptr);
  // Each parcel costs exactly one message, wherever its payload travels.
  ASSERT_EQ(sent.size(), 3u);
  EXPECT_EQ(sent[1].size(), 96u);
  // The payload of 4089 bytes, rounded up to a multiple of 8, takes 4096 bytes, and 8 bytes
  // precede or follow it in addition to the usual 96.
  EXPECT_EQ(sent[2].size(), 96u + 8 + 4096);
  // Byte 8 counts the messages 0, 1, 2, including those whose payload is in shared memory.
  for (const size_t i : {0, 1, 2}) EXPECT_EQ(sent[i][8], i);
}

TEST_F(NodeLinkTest, ApplicationObjectsArriveAsSubparcelsWithTheirHandles) {
  const auto [near, far] = OpenPortals(sender_);
  Put(connection_.portal_a, "main", {BoxObject(kInvalidHandle), BoxObject(far)});
  // The other end of this route is already boxed and on its way, yet the parcel must follow it to
  // the receiver.
  Put(near, "inside");
  network_.DeliverAll();

  const Received main = Get(connection_.portal_b).value();
  EXPECT_EQ(main.data, "main");
  EXPECT_TRUE(OpenSubparcel(main.handles.at(0)).handles.empty());
  const Received second = OpenSubparcel(main.handles.at(1));
  EXPECT_EQ(second.data, "object");
  EXPECT_EQ(GetText(second.handles.at(0)), "inside");
  CloseAll({near, second.handles[0]});
}

TEST_F(NodeLinkTest, SubparcelsMayComeInAnyOrder) {
  // Of three pieces, number 2 comes first, then the main parcel with index 0, which has two
  // placeholders. All of them have the same sequence number, which marks them as one parcel.
  HandMadeParcel{{.subparcel_index = 2, .num_subparcels = 3}, "two"}.SendOver(*link_);
  HandMadeParcel{{.num_subparcels = 3}, "main", {kBoxedSubparcel, kBoxedSubparcel}}.SendOver(
      *link_);
  network_.DeliverAll();
  // Two of three pieces are not enough, even though the main parcel itself is there.
  EXPECT_FALSE(Get(connection_.portal_b));

  HandMadeParcel{{.subparcel_index = 1, .num_subparcels = 3}, "one"}.SendOver(*link_);
  network_.DeliverAll();
  const Received main = Get(connection_.portal_b).value();
  // Placeholders are filled by index and not by arrival: piece 1 goes into the first box and piece
  // 2 into the second.
  EXPECT_EQ(OpenSubparcel(main.handles.at(0)).data, "one");
  EXPECT_EQ(OpenSubparcel(main.handles.at(1)).data, "two");
}

TEST_F(NodeLinkTest, AParcelThatCannotBeSentBreaksItsOwnRouteAndThoseInsideIt) {
  using Attach = std::function<void(std::vector<Handle>&)>;
  // Each entry appends what makes the parcel unsendable. The handles before it are fine on their
  // own, so the failure comes from the appended ones.
  const std::pair<const char*, Attach> cases[] = {
      {"not serializable", [&](auto& handles) { handles.push_back(BoxObject(0, false)); }},
      {"nested", [&](auto& handles) { handles.push_back(BoxObject(BoxObject(0))); }},
      {"too many subparcels",
       [&](auto& handles) {
         // Together with the box around `boxed`, this makes kMaxSubparcels + 1 boxes.
         for (size_t i = 0; i < kMaxSubparcels; ++i) handles.push_back(BoxObject(0));
       }},
      {"too many handles",
       [&](auto& handles) {
         // The comparison with <= makes one driver object more than a message can hold.
         for (size_t i = 0; i <= DriverTransport::kMaxMessageHandles; ++i) {
           handles.push_back(BoxDriverObject(sender_, network_.CreateBlob("")));
         }
       }},
  };
  // Routes across the link take their states from shared memory. An unchanged count after each
  // case shows that the broken routes have given theirs back.
  const size_t free_states = CountFreeLinkStates(link_->memory());
  for (const auto& [what, attach] : cases) {
    SCOPED_TRACE(what);
    const auto [near, far] = OpenRemoteRoute();
    // One route is attached directly and one through a box. The ends that stay behind must both
    // learn that their peers are lost with the parcel.
    const auto [peer_of_attached, attached] = OpenPortals(sender_);
    const auto [peer_of_boxed, boxed] = OpenPortals(sender_);
    std::vector<Handle> handles = {attached, BoxObject(boxed)};
    attach(handles);
    // This parcel was sent before the failure, so it must still be readable although the route
    // breaks right after it.
    Put(near, "before");
    Put(near, "lost", handles);
    network_.DeliverAll();

    EXPECT_EQ(GetText(far), "before");
    for (const Handle portal : {near, far, peer_of_attached, peer_of_boxed}) {
      EXPECT_TRUE(IsPeerClosed(portal));
      Close(portal);
    }
    // The closures above have to reach both nodes before the states are counted.
    network_.DeliverAll();
    EXPECT_FALSE(IsPeerClosed(connection_.portal_b));
    EXPECT_EQ(CountFreeLinkStates(link_->memory()), free_states);
  }
}

TEST_F(NodeLinkTest, AParcelOfWhichTwoPartsNeedTheBrokerBreaksOnlyItsOwnRoute) {
  network_.RefuseObjectsBetweenNonBrokers();
  const auto direct = network_.Connect(receiver_, network_.AddNonBroker());
  const auto [near, moves] = OpenPortals(receiver_);
  Put(direct.portal_a, "", {moves});
  network_.DeliverAll();
  const Handle far = Get(direct.portal_b).value().handles.at(0);

  const auto box = [&] { return BoxDriverObject(receiver_, network_.CreateBlob("")); };
  // Only the first box contains a driver object, so a single part has to take the way through the
  // broker.
  Put(near, "one part", {BoxObject(box()), BoxObject(0)});
  network_.DeliverAll();
  // Here both the first box and the main parcel contain a driver object, so two parts need the
  // broker and the route breaks.
  Put(near, "two parts", {BoxObject(box()), box()});
  // This parcel uses another route of the same link, which must survive the failure.
  Put(direct.portal_a, "on the same link");
  // First deliver what `receiver_` sends directly to the new node, and only then what it sends
  // through the broker. `direct.end_b` is the new node's end of the transport to the broker. This
  // transport connected the two non-brokers at first, but `receiver_` has passed its own end on to
  // the broker.
  network_.SetPaused(direct.end_b, true);
  network_.DeliverAll();
  network_.SetPaused(direct.end_b, false);
  network_.DeliverAll();
  EXPECT_EQ(GetText(far), "one part");
  EXPECT_TRUE(IsPeerClosed(near));
  EXPECT_TRUE(IsPeerClosed(far));
  EXPECT_EQ(GetText(direct.portal_b), "on the same link");
  CloseAll({near, far, direct.portal_a, direct.portal_b});
}

TEST_F(NodeLinkTest, AnEarlyParcelWaitsForItsSublinkAndALateOneIsDropped) {
  const HandMadeParcel portal{.types = {kPortal}, .routers = {{.new_sublink = SublinkId{70}}}};
  // The receiver does not know sublink 70 yet. It has to keep this parcel until the next message
  // brings the portal that belongs to the sublink.
  HandMadeParcel{{.sublink = SublinkId{70}}, "early"}.SendOver(*link_);
  portal.SendOver(*link_);
  network_.DeliverAll();
  const Handle arrived = Get(connection_.portal_b).value().handles.at(0);
  EXPECT_EQ(GetText(arrived), "early");

  link_->Send(msg::RouteDisconnected{SublinkId{70}});
  // This message offers a new link to a router that no longer exists.
  link_->Send(msg::BypassWithLink{.sublink = SublinkId{70}, .new_sublink = SublinkId{71}});
  // Counted before the blobs exist. Each late parcel brings one blob, so the count returns to this
  // value only if the receiver destroys what it drops.
  const size_t live_before = network_.num_live_objects();
  // Neither id has a router: the route of 70 has been disconnected, and 71 was offered to that
  // missing router. Parcels for them must not wait as the early one did.
  for (const SublinkId sublink : {SublinkId{70}, SublinkId{71}}) {
    HandMadeParcel{.params = {.sublink = sublink, .sequence_number = 1},
                   .types = {kBoxedDriverObject},
                   .driver_objects = {network_.CreateBlob("late")}}
        .SendOver(*link_);
  }
  network_.DeliverAll();
  EXPECT_EQ(network_.num_live_objects(), live_before);
  Close(arrived);
}

TEST_F(NodeLinkTest, ARouteThatClosesOverItsNewLinkAtOnceIsNotDisconnected) {
  const auto closed = base::MakeRefCounted<Router>();
  // This router sits on the sender's node, behind sublink 70. It is closed before the new link is
  // offered, so the closure is still waiting for a link that can carry it.
  closed->SetOutwardLink(link_->AddRemoteRouterLink(SublinkId{70}, {}, LinkType::kPeripheralOutward,
                                                    LinkSide::kB, closed));
  closed->Close();
  int num_disconnections = 0;
  network_.SetInterceptor([&](TransportId, std::vector<uint8_t>& bytes) {
    num_disconnections += bytes[offsetof(NodeMessageHeader, id)] == msg::RouteDisconnected::kId;
  });
  // The other side of the new link is already stable. So `closed` reports its closure over the new
  // link and drops the link, while the node is still handling the message that offers the link.
  FragmentRef state = link_->memory().TryAllocateRouterLinkState();
  state.As<RouterLinkState>()->MarkSideStable(LinkSide::kA);
  // The message comes from the receiver's end because the router is on the sender's node.
  // Releasing `state` hands the fragment over to the message.
  LinkBetween(receiver_, sender_)
      ->Send(msg::BypassWithLink{SublinkId{70}, SublinkId{71}, std::move(state).Release()});
  network_.DeliverAll();
  network_.SetInterceptor(nullptr);
  // Only the test still refers to the router, so both of its links have let go of it.
  EXPECT_TRUE(closed->HasOneRef());
  EXPECT_EQ(num_disconnections, 0);
}

TEST_F(NodeLinkTest, ARouterLinkWorksBeforeItsStateHasArrived) {
  const auto router = base::MakeRefCounted<Router>();
  // The state lies at offset 64 of buffer 9, which the sender does not have yet. The link must
  // exist and accept calls all the same.
  const auto router_link = link_->AddRemoteRouterLink(
      SublinkId{5 | kSideBIdBit}, link_->memory().AdoptRouterLinkState({BufferId{9}, 64, 64}),
      LinkType::kCentral, LinkSide::kB, router);
  EXPECT_EQ(router_link->Describe(), "central link from " + NameOf(sender_).ToString() + " to " +
                                         NameOf(receiver_).ToString() + " via sublink 5.B");
  // Sublink 5.B is taken, so a second link with this id is refused with null.
  EXPECT_FALSE(link_->AddRemoteRouterLink(router_link->sublink(), {}, LinkType::kPeripheralInward,
                                          LinkSide::kA, router));
  // There is no state to write to yet, so the link has to remember the mark. Locking cannot be
  // postponed in this way and simply fails.
  router_link->MarkOwnSideStable();
  EXPECT_FALSE(router_link->TryLockStateForClosure());
  bool is_ready = false;
  router_link->WhenSharedStateReady(base::BindOnce([&] { is_ready = true; }));
  EXPECT_FALSE(is_ready);

  // The other node now shares buffer 9 in blocks of 64 bytes, which makes the fragment at offset
  // 64 available.
  LinkBetween(receiver_, sender_)
      ->ShareBlockBuffer(BufferId{9}, 64, DriverMemory::Allocate(network_.driver(), 4096));
  network_.DeliverAll();
  ASSERT_TRUE(is_ready);
  // The remembered mark has been applied, and the failed attempt to lock has left no trace.
  EXPECT_EQ(router_link->GetSharedState()->status(), RouterLinkState::kSideBStable);
}

TEST_F(NodeLinkTest, ARouterLinkThatHasEndedLeavesTheNextOneWithItsIdAlone) {
  const auto router = base::MakeRefCounted<Router>();
  const auto add = [&] {
    return link_->AddRemoteRouterLink(SublinkId{70}, {}, LinkType::kPeripheralInward, LinkSide::kA,
                                      router);
  };
  const auto earlier = add();
  earlier->Deactivate();
  const auto later = add();
  // The id now belongs to `later`. Ending `earlier` a second time must not remove the entry that
  // `later` has made.
  earlier->Deactivate();
  EXPECT_EQ(link_->GetRouter(SublinkId{70}), router);
  later->Deactivate();
}

TEST_F(NodeLinkTest, ALinkThatEndsBeforeItsActivationStaysEnded) {
  const auto [near, far] = network_.CreateTransports();
  // Owns the unused end of the transport, so that it is closed when the test ends.
  const DriverObject far_end(network_.driver(), far.handle);
  const auto link =
      NodeLink::CreateInactive(ObjectAs<Node>(sender_), {.remote_name = {1, 2}},
                               new DriverTransport(DriverObject(network_.driver(), near.handle)),
                               NodeLinkMemory::AllocateMemory(network_.driver()));
  bool is_answered = false;
  // The request cannot be fulfilled any more, but its callback must still run, or the caller would
  // wait for ever.
  link->RequestMemory(4096, base::BindOnce([&](DriverMemory) { is_answered = true; }));
  link->Deactivate();
  link->Activate();
  EXPECT_TRUE(is_answered);
  EXPECT_FALSE(link->AddRemoteRouterLink(SublinkId{0}, {}, LinkType::kCentral, LinkSide::kA,
                                         base::MakeRefCounted<Router>()));
  // A remaining reference would mean that the late activation has tied the link to its transport
  // again.
  EXPECT_TRUE(link->HasOneRef());
}

TEST(RetiredSublinksTest, RemembersIdsOfBothSidesUpToANumberOfGapsEach) {
  constexpr uint64_t kLast = UINT64_MAX;
  RetiredSublinks retired;
  const auto add = [&](std::initializer_list<uint64_t> ids) {
    for (const uint64_t id : ids) retired.Add(SublinkId{id}, /*max_ranges=*/3);
  };
  const auto expect = [&](bool contained, std::initializer_list<uint64_t> ids) {
    for (const uint64_t id : ids) EXPECT_EQ(retired.Contains(SublinkId{id}), contained) << id;
  };
  // Without the side bit, this gives the ranges 0, 3 and 5, which is the full number of three; the
  // second 3 changes nothing. The ids with the bit are counted separately and form two ranges.
  add({kLast, 0, kSideBIdBit, 3, 5, 3});
  expect(true, {0, 3, 5, kSideBIdBit, kLast});
  expect(false, {1, 4, kSideBIdBit - 1, kLast - 1});

  // Filling the gap between two ranges joins them, which makes room for another range.
  add({4, 1, 2, 7, 9});
  expect(true, {0, 1, 2, 3, 4, 5, 7, 9});
  // A fourth range is too many, so the lowest one, 0 to 5, is forgotten. The ranges of the other
  // side stay.
  add({11});
  expect(false, {0, 5, 6, 8, 10});
  expect(true, {7, 9, 11, kSideBIdBit, kLast});
}

}  // namespace
}  // namespace ipc_core
