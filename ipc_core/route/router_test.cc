// Tests a single portal. The test takes the role of its neighbour, and delivers parcels and
// messages in any order.

#include "ipc_core/route/router.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "ipc_core/route/local_router_link.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/trap_log.h"

namespace ipc_core {
namespace {

// As long as nothing has been read, a parcel with the number `kWindow` is still kept, and this
// number is the first that ends the route.
constexpr SequenceNumber kTooFar = ParcelQueue::kWindow + 1;

class RouterTest : public testing::Test {
 protected:
  // The routers are closed while `traps_` still exists, so traps that are still set can report to
  // it.
  ~RouterTest() override {
    router().Close();
    routers_.second->Close();
  }

  Router& router() { return *routers_.first; }
  Handle portal() { return routers_.first->handle(); }
  Handle peer() { return routers_.second->handle(); }

  // Plays the neighbour's delivery. `ReceiveInboundParcel` must return true even for a parcel that
  // the router drops, such as a duplicate or one that comes after a disconnection.
  void Arrive(SequenceNumber number, std::string_view text, Parcel::Objects objects = {}) {
    auto parcel = std::make_unique<Parcel>(number);
    parcel->AllocateData(text.size(), false, nullptr);
    std::ranges::copy(text, parcel->data().begin());
    parcel->SetObjects(std::move(objects));
    EXPECT_TRUE(router().ReceiveInboundParcel(std::move(parcel)));
  }

  TrapLog traps_;
  const Router::Pair routers_ = Router::OpenPair();
};

TEST_F(RouterTest, ClosureThatOvertakesParcelsWaitsForThem) {
  ASSERT_EQ(traps_.Add(portal(), "new", {.flags = kTrapNewLocalParcel}), Result::kOk);
  ASSERT_EQ(traps_.Add(portal(), "closed", {.flags = kTrapPeerClosed}), Result::kOk);
  Arrive(1, "b");
  // Parcel 1 is already here, so a length of 1, which has room only for parcel 0, contradicts it.
  // A length of 2 fits and may be repeated, but can't be changed afterwards.
  EXPECT_FALSE(router().ReceiveRouteClosed(LinkType::kCentral, 1));
  EXPECT_TRUE(router().ReceiveRouteClosed(LinkType::kCentral, 2));
  EXPECT_TRUE(router().ReceiveRouteClosed(LinkType::kCentral, 2));
  EXPECT_FALSE(router().ReceiveRouteClosed(LinkType::kCentral, 1));
  // Sending fails as soon as the closure is known, but parcel 1 can't be read and no trap fires
  // until parcel 0 has filled the gap.
  EXPECT_EQ(Put(portal(), "pointless"), Result::kNotFound);
  EXPECT_EQ(GetText(portal()), "(nothing)");
  EXPECT_EQ(traps_.Take(), "");

  Arrive(0, "a");
  EXPECT_EQ(traps_.Take(), "closed:2 new:128 ");
  EXPECT_EQ(GetText(portal()), "a");
  EXPECT_EQ(GetText(portal()), "b");
}

TEST_F(RouterTest, DisconnectionKeepsWhatLiesBeforeTheGapEvenIfItIsLent) {
  Arrive(0, "a");
  Arrive(1, "b");
  Arrive(3, "lost");
  Transaction transaction;
  // Lends out parcel 0 during the disconnection. The route then ends at the gap: 0 and 1 stay, 3
  // is lost, and a 2 that comes later is dropped. The portal is dead only when "a" and "b" are
  // both gone.
  ASSERT_EQ(router().BeginGet(0, nullptr, nullptr, nullptr, nullptr, &transaction), Result::kOk);

  router().ReceiveRouteDisconnected(LinkType::kCentral);
  Arrive(2, "late");
  EXPECT_TRUE(IsPeerClosed(peer()));
  EXPECT_EQ(router().QueryStatus().flags, kPortalStatusPeerClosed);
  ASSERT_EQ(router().EndGet(transaction, 0, nullptr), Result::kOk);
  EXPECT_EQ(GetText(portal()), "b");
  EXPECT_EQ(router().QueryStatus().flags, kPortalStatusPeerClosed | kPortalStatusDead);
}

TEST_F(RouterTest, DisconnectedRouterDisconnectsALaterLink) {
  const auto broken = base::MakeRefCounted<Router>();
  const auto other = base::MakeRefCounted<Router>();
  broken->ReceiveRouteDisconnected(LinkType::kCentral);
  const auto [link, other_link] = LocalRouterLink::CreatePair(
      LinkType::kCentral, *broken, *other, LocalRouterLink::InitialState::kUnstable);
  // `other` gets its side first, so that `broken` can reach it when it's given its own side. The
  // test still holds both links at the end, and neither may keep a router alive.
  other->SetOutwardLink(other_link);
  broken->SetOutwardLink(link);
  EXPECT_TRUE(IsPeerClosed(other->handle()));
  EXPECT_TRUE(broken->HasOneRef() && other->HasOneRef());
}

TEST_F(RouterTest, TrapThatComesJustAfterTheClosureStillGetsItsEvent) {
  auto closed = base::MakeRefCounted<Router>();
  closed->Close();
  ASSERT_EQ(traps_.Add(closed->handle(), "late", {.flags = kTrapDead}), Result::kOk);
  closed.reset();
  EXPECT_EQ(traps_.Take(), "late:1 ");
}

TEST_F(RouterTest, ParcelTooFarAheadDisconnectsBothEnds) {
  Arrive(kTooFar - 1, "just in");
  EXPECT_FALSE(IsPeerClosed(portal()));
  Arrive(kTooFar, "out");
  EXPECT_TRUE(IsPeerClosed(portal()));
  EXPECT_TRUE(IsPeerClosed(peer()));
}

TEST_F(RouterTest, ClosureTooFarAheadDisconnectsBothEnds) {
  EXPECT_TRUE(router().ReceiveRouteClosed(LinkType::kCentral, kTooFar));
  EXPECT_TRUE(IsPeerClosed(portal()));
  EXPECT_TRUE(IsPeerClosed(peer()));
}

TEST_F(RouterTest, DroppedParcelsCloseTheirPortalsWithoutTheLock) {
  Arrive(0, "first");
  // The disconnection must come last, because it ends the route. It throws away parcel 5, since
  // parcels 1 to 4 are missing.
  const std::function<void(Parcel::Objects)> kWaysToDrop[] = {
      [&](Parcel::Objects objects) { Arrive(0, "duplicate", std::move(objects)); },
      [&](Parcel::Objects objects) {
        Arrive(5, "beyond the gap", std::move(objects));
        router().ReceiveRouteDisconnected(LinkType::kCentral);
      }};
  for (const auto& drop : kWaysToDrop) {
    const auto [attached, watcher] = Router::OpenPair();
    // The handler queries the very router that drops the parcel. If that router closed `attached`
    // with its lock held, the query would deadlock. In both rounds, only "first" is left to count.
    ASSERT_EQ(traps_.Add(watcher->handle(), "closed", {.flags = kTrapPeerClosed},
                         [&] { EXPECT_EQ(router().QueryStatus().num_local_parcels, 1u); }),
              Result::kOk);
    drop({attached});
    EXPECT_EQ(traps_.Take(), "closed:2 ");
  }
}

TEST_F(RouterTest, ABridgeThatHasEndedIsReleasedWithThePeersLastParcel) {
  const auto [attached, watcher] = Router::OpenPair();
  const auto [near, merged] = Router::OpenPair();
  auto bridge = base::MakeRefCounted<Router>();
  // The other side of this link never becomes stable. So the bridge isn't bypassed, and can't
  // report that `near` is closed.
  bridge->SetOutwardLink(LocalRouterLink::CreatePair(LinkType::kCentral, *bridge,
                                                     *base::MakeRefCounted<Router>(),
                                                     LocalRouterLink::InitialState::kUnstable)
                             .first);
  ASSERT_EQ(bridge->Merge(*merged), Result::kOk);

  // The peer's closure overtakes its only parcel. Then `near` is closed, which ends the bridge.
  EXPECT_TRUE(bridge->ReceiveRouteClosed(LinkType::kCentral, 1));
  near->Close();
  // The length of 1 has told the bridge to wait for parcel 0. Now nobody can take this parcel, so
  // `attached` must be closed with it.
  auto last = std::make_unique<Parcel>(0);
  last->SetObjects({attached});
  bridge->ReceiveInboundParcel(std::move(last));
  bridge.reset();
  EXPECT_TRUE(IsPeerClosed(watcher->handle()));
}

TEST_F(RouterTest, DeeplyNestedPortalsAreClosedWithALittleStack) {
  auto [nest, watcher] = Router::OpenPair();
  // Each round puts the previous portal into a parcel for `reader`, which becomes the next shell.
  // A closure that recursed through all 100'000 levels would exhaust the stack. `watcher` faces
  // the innermost portal, so it sees a closure only if the whole chain is undone.
  for (int i = 0; i < 100'000; ++i) {
    const auto [sender, reader] = Router::OpenPair();
    ASSERT_EQ(Put(sender->handle(), "", {APIObject::ReleaseAsHandle(std::move(nest))}),
              Result::kOk);
    sender->Close();
    nest = reader;
  }
  Close(APIObject::ReleaseAsHandle(std::move(nest)));
  EXPECT_TRUE(IsPeerClosed(watcher->handle()));
}

}  // namespace
}  // namespace ipc_core
