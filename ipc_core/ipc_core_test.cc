// Tests `IpcCoreApi` on a single node.

#include "ipc_core/ipc_core.h"

#include <gtest/gtest.h>
#include <string.h>

#include <tuple>

#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_network.h"
#include "ipc_core/testing/trap_log.h"

namespace ipc_core {
namespace {

using enum Result;

// Opens a route from `a_` to `b_`, and closes it at the end of the test.
class IpcCoreTest : public testing::Test {
 protected:
  IpcCoreTest() { std::tie(a_, b_) = OpenPortals(node_); }
  // A test that closes one of these portals must also reset its handle, as `CloseA` does, or the
  // portal would be closed a second time here.
  ~IpcCoreTest() override {
    for (const Handle portal : {a_, b_}) {
      if (portal) Close(portal);
    }
  }

  void CloseA() { Close(std::exchange(a_, kInvalidHandle)); }
  Handle NewBox(std::string text) { return BoxDriverObject(node_, network_.CreateBlob(text)); }

  static PortalStatus StatusOf(Handle portal) {
    PortalStatus status = {.size = 40};
    EXPECT_EQ(Api().QueryPortalStatus(portal, 0, nullptr, &status), kOk);
    EXPECT_EQ(status.size, 32u);
    return status;
  }

  // What a two-phase get has lent. `data` is a copy, so tests can still compare it after `EndGet`.
  struct Lent {
    Result result;
    Transaction transaction = 0;
    std::string data;
  };
  // Offers no room for handles, so a parcel that has some can only be lent with
  // `kBeginGetPartial`.
  static Lent BeginGet(Handle source, uint32_t flags = 0) {
    Lent lent;
    const void* data = nullptr;
    size_t size = 0;
    lent.result =
        Api().BeginGet(source, flags, nullptr, &data, &size, nullptr, nullptr, &lent.transaction);
    if (size) lent.data.assign(static_cast<const char*>(data), size);
    return lent;
  }
  static Result EndGet(Handle source, const Lent& lent, uint32_t flags = 0) {
    return Api().EndGet(source, lent.transaction, flags, nullptr, nullptr);
  }
  // Passes no buffers at all. The tests use it where no parcel can be read, so that the result
  // alone tells why.
  static Result GetWithoutRoom(Handle source) {
    return Api().Get(source, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  }

  TestNetwork network_;
  const Handle node_ = network_.AddBroker();
  // The destructor's body closes the portals before any member is destroyed, so traps that fire at
  // that point can still reach this log.
  TrapLog traps_;
  Handle a_;
  Handle b_;
};

TEST_F(IpcCoreTest, RefusesBadArguments) {
  const IpcCoreApi& api = Api();
  Handle out[13];
  IpcCoreApi short_api = {.size = 135};
  IpcCoreDriver short_driver = TestNetwork::driver();
  short_driver.size = 111;
  IpcCoreDriver partial_driver = TestNetwork::driver();
  partial_driver.MapSharedMemory = nullptr;
  const CreateNodeOptions short_options = {.size = 47};
  PortalStatus short_status = {.size = 24};
  const TrapConditions conditions;
  BoxContents no_object;
  const Handle null_handle = kInvalidHandle;

  // Typical faults are a null pointer, a size that is too small and a handle of the wrong kind.
  // `EndPut` and `EndGet` name transaction 8, though none has been begun on `a_`.
  const Result results[] = {
      IpcCoreGetApi(nullptr),
      IpcCoreGetApi(&short_api),
      api.Close(kInvalidHandle, 0, nullptr),
      api.CreateNode(&short_driver, 0, nullptr, out),
      api.CreateNode(&partial_driver, 0, nullptr, out),
      api.CreateNode(&TestNetwork::driver(), 0, &short_options, out),
      api.ConnectNode(node_, 1, 0, 0, nullptr, out),
      api.ConnectNode(a_, 1, 1, 0, nullptr, out),
      api.OpenPortals(a_, 0, nullptr, out, out + 1),
      api.MergePortals(a_, node_, 0, nullptr),
      api.QueryPortalStatus(a_, 0, nullptr, &short_status),
      api.Put(node_, "", 0, nullptr, 0, 0, nullptr),
      api.Put(a_, nullptr, 1, nullptr, 0, 0, nullptr),
      api.Put(a_, "", 0, &null_handle, 1, 0, nullptr),
      api.BeginPut(a_, 0, nullptr, nullptr, nullptr, nullptr),
      api.EndPut(a_, 8, 0, nullptr, 0, kEndPutAbort, nullptr),
      api.Get(node_, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
      api.EndGet(a_, 8, 0, nullptr, nullptr),
      api.Trap(a_, &conditions, nullptr, 0, 0, nullptr, nullptr, nullptr),
      api.Reject(a_, 0, 0, nullptr),
      api.Box(node_, &no_object, 0, nullptr, out),
      api.Unbox(a_, 0, nullptr, &no_object),
  };
  for (const Result& result : results) EXPECT_EQ(result, kInvalidArgument) << &result - results;

  EXPECT_EQ(api.ConnectNode(node_, 1, 13, 0, nullptr, out), kOutOfRange);
  const BoxContents subparcel = {.type = BoxType::kSubparcel, .object = 1};
  EXPECT_EQ(api.Box(node_, &subparcel, 0, nullptr, out), kUnimplemented);
}

TEST_F(IpcCoreTest, PeerGetsEverythingBeforeTheClosure) {
  EXPECT_EQ(GetWithoutRoom(b_), kUnavailable);
  ASSERT_EQ(Put(a_, "one"), kOk);
  ASSERT_EQ(Put(a_, "three"), kOk);
  CloseA();

  const PortalStatus status = StatusOf(b_);
  // `b_` isn't dead yet, because two parcels still wait there.
  EXPECT_EQ(status.flags, kPortalStatusPeerClosed);
  EXPECT_EQ(status.num_local_parcels, 2u);
  EXPECT_EQ(status.num_local_bytes, 8u);
  EXPECT_EQ(Put(b_, "late"), kNotFound);
  EXPECT_EQ(GetText(b_), "one");
  EXPECT_EQ(GetText(b_), "three");
  EXPECT_EQ(StatusOf(b_).flags, kPortalStatusPeerClosed | kPortalStatusDead);
  EXPECT_EQ(GetWithoutRoom(b_), kNotFound);
  EXPECT_EQ(BeginGet(b_).result, kUnavailable);
}

TEST_F(IpcCoreTest, GetTakesAllOrNothingUnlessPartial) {
  ASSERT_EQ(Put(a_, "0123456789", {NewBox("x"), NewBox("y"), NewBox("z")}), kOk);
  char data[10];
  Handle handles[3];
  size_t num_bytes = 4;
  size_t num_handles = 3;
  EXPECT_EQ(Api().Get(b_, 0, nullptr, nullptr, &num_bytes, handles, &num_handles, nullptr),
            kInvalidArgument);
  // This failed get writes the parcel's real size into `num_bytes`. The 10 bytes are then enough
  // for the next call, which fails only because it has room for two handles instead of three.
  EXPECT_EQ(Api().Get(b_, 0, nullptr, data, &num_bytes, handles, &num_handles, nullptr),
            kResourceExhausted);
  EXPECT_EQ(num_bytes, 10u);
  num_handles = 2;
  EXPECT_EQ(Api().Get(b_, 0, nullptr, data, &num_bytes, handles, &num_handles, nullptr),
            kResourceExhausted);
  EXPECT_EQ(num_handles, 3u);

  num_bytes = 4;
  num_handles = 1;
  Handle parcel;
  ASSERT_EQ(Api().Get(b_, kGetPartial, nullptr, data, &num_bytes, handles, &num_handles, &parcel),
            kOk);
  EXPECT_EQ(std::string(data, num_bytes), "0123");
  EXPECT_EQ(num_handles, 1u);
  Close(handles[0]);
  // The partial get has also taken the parcel out of the portal's queue. The rest of it is reached
  // through `parcel`.
  EXPECT_EQ(GetWithoutRoom(b_), kUnavailable);

  // The partial get has copied 4 bytes and taken one handle. The parcel still has all of its 10
  // bytes and the other two handles.
  EXPECT_EQ(BeginGet(parcel).result, kResourceExhausted);
  EXPECT_EQ(BeginGet(parcel, kBeginGetOverlapped).result, kInvalidArgument);
  const Lent lent = BeginGet(parcel, kBeginGetPartial);
  EXPECT_EQ(lent.data, "0123456789");
  EXPECT_EQ(GetWithoutRoom(parcel), kAlreadyExists);
  EXPECT_EQ(EndGet(parcel, lent), kOk);
  EXPECT_EQ(EndGet(parcel, lent), kInvalidArgument);
  const std::optional<Received> rest = Get(parcel);
  ASSERT_TRUE(rest);
  EXPECT_EQ(rest->handles.size(), 2u);
  CloseAll(rest->handles);
  EXPECT_EQ(Api().Reject(parcel, 0, 0, nullptr), kFailedPrecondition);
  Close(parcel);
}

TEST_F(IpcCoreTest, TwoPhaseGetsLendParcels) {
  for (const char* text : {"1", "2", "3", "4"}) ASSERT_EQ(Put(a_, text), kOk);

  // Without `kBeginGetOverlapped`, a two-phase get is exclusive: until it ends, other gets fail.
  // Aborting it leaves "1" at the front of the queue, so the next get lends the same parcel again.
  const Lent aborted = BeginGet(b_);
  EXPECT_EQ(GetWithoutRoom(b_), kAlreadyExists);
  EXPECT_EQ(BeginGet(b_, kBeginGetOverlapped).result, kAlreadyExists);
  EXPECT_EQ(EndGet(b_, aborted, kEndGetAbort), kOk);
  const Lent first = BeginGet(b_);
  EXPECT_EQ(first.data, "1");
  EXPECT_EQ(EndGet(b_, first), kOk);

  // An overlapped get takes its parcel out of the queue at once. So the next one lends "3", and an
  // ordinary get can read "4" while both are still open.
  const Lent second = BeginGet(b_, kBeginGetOverlapped);
  const Lent third = BeginGet(b_, kBeginGetOverlapped);
  EXPECT_EQ(second.data + third.data, "23");
  EXPECT_EQ(BeginGet(b_).result, kAlreadyExists);
  EXPECT_EQ(GetText(b_), "4");
  EXPECT_EQ(EndGet(b_, third), kOk);
  // Aborting an overlapped get doesn't put its parcel back, so "2" is gone and the queue is empty.
  EXPECT_EQ(EndGet(b_, second, kEndGetAbort), kOk);
  EXPECT_EQ(GetWithoutRoom(b_), kUnavailable);
}

TEST_F(IpcCoreTest, TwoPhasePutsAreOrderedByTheirEnds) {
  Transaction transactions[3];
  for (Transaction& transaction : transactions) {
    void* data = nullptr;
    size_t size = 4;
    ASSERT_EQ(Api().BeginPut(a_, 0, nullptr, &data, &size, &transaction), kOk);
    memset(data, 'a' + (&transaction - transactions), size);
  }
  // More than the 4 bytes of the buffer are refused, but the transaction stays open, so the next
  // line can end it with 3.
  EXPECT_EQ(Api().EndPut(a_, transactions[2], 5, nullptr, 0, 0, nullptr), kInvalidArgument);
  EXPECT_EQ(Api().EndPut(a_, transactions[2], 3, nullptr, 0, 0, nullptr), kOk);
  EXPECT_EQ(Api().EndPut(a_, transactions[1], 4, nullptr, 0, kEndPutAbort, nullptr), kOk);
  EXPECT_EQ(Api().EndPut(a_, transactions[0], 4, nullptr, 0, 0, nullptr), kOk);
  // The third put ended first, with 3 of its 4 bytes. The aborted second put sends nothing.
  EXPECT_EQ(GetText(b_), "ccc");
  EXPECT_EQ(GetText(b_), "aaaa");
  EXPECT_EQ(GetWithoutRoom(b_), kUnavailable);
}

TEST_F(IpcCoreTest, CallerKeepsTheHandlesOfAFailedPut) {
  const auto [c, d] = OpenPortals(node_);
  Transaction transaction;
  // Begun while `a_` is still open, so that the `EndPut` below fails because of the closure and
  // not for lack of a transaction.
  ASSERT_EQ(Api().BeginPut(b_, 0, nullptr, nullptr, nullptr, &transaction), kOk);
  // `c` comes first in each list, and the second handle makes the put fail: the peer, the sending
  // portal itself, a duplicate, or a node. If a failed put kept or closed `c`, the later steps
  // would fail.
  for (const std::vector<Handle>& handles :
       {std::vector{c, a_}, std::vector{c, b_}, std::vector{c, c}, std::vector{c, node_}}) {
    EXPECT_EQ(Put(b_, "", handles), kInvalidArgument);
  }
  ASSERT_EQ(Put(d, "lent"), kOk);
  const Lent lent = BeginGet(c);
  EXPECT_EQ(Put(b_, "", {c}), kInvalidArgument);
  ASSERT_EQ(EndGet(c, lent), kOk);

  CloseA();
  EXPECT_EQ(Put(b_, "", {c}), kNotFound);
  EXPECT_EQ(Api().EndPut(b_, transaction, 0, &c, 1, 0, nullptr), kNotFound);
  EXPECT_EQ(Put(c, "still open"), kOk);
  EXPECT_EQ(GetText(d), "still open");
  CloseAll({c, d});
}

TEST_F(IpcCoreTest, PortalsInUnreadParcelsAreClosedWithTheReader) {
  const auto [c, d] = OpenPortals(node_);
  // `c` now waits at `a_`, which never reads it. Closing `a_` destroys the parcel with `c` in it,
  // and only then does `d` see its peer close.
  ASSERT_EQ(Put(b_, "", {c}), kOk);
  EXPECT_FALSE(IsPeerClosed(d));
  CloseA();
  EXPECT_TRUE(IsPeerClosed(d));
  Close(d);
}

TEST_F(IpcCoreTest, EachTrapFiresOnceWhenItsConditionComesTrue) {
  ASSERT_EQ(traps_.Add(b_, "new", {.flags = kTrapNewLocalParcel}), kOk);
  ASSERT_EQ(traps_.Add(b_, "two", {.flags = kTrapAboveMinLocalParcels, .min_local_parcels = 1}),
            kOk);
  ASSERT_EQ(traps_.Add(b_, "bytes", {.flags = kTrapAboveMinLocalBytes, .min_local_bytes = 4}), kOk);
  ASSERT_EQ(traps_.Add(b_, "closed", {.flags = kTrapPeerClosed}), kOk);
  ASSERT_EQ(traps_.Add(b_, "dead", {.flags = kTrapDead}), kOk);
  // No parcel ever arrives at `a_`. This trap fires only when its own portal is closed, which is
  // reported as 512 + 1.
  ASSERT_EQ(traps_.Add(a_, "never", {.flags = kTrapNewLocalParcel}), kOk);

  // The number after each trap's name is its event's `condition_flags`. It always contains 512,
  // which is `kTrapWithinApiCall`.
  ASSERT_EQ(Put(a_, "12"), kOk);
  EXPECT_EQ(traps_.Take(), "new:640 ");
  ASSERT_EQ(Put(a_, "34"), kOk);
  EXPECT_EQ(traps_.Take(), "two:520 ");
  ASSERT_EQ(Put(a_, "5"), kOk);
  // After "34" there were exactly 4 bytes, which isn't above the minimum. The fifth byte fires the
  // trap.
  EXPECT_EQ(traps_.Take(), "bytes:528 ");
  CloseA();
  EXPECT_EQ(traps_.Take(), "closed:514 never:513 ");
  GetText(b_);
  GetText(b_);
  EXPECT_EQ(traps_.Take(), "");
  GetText(b_);
  EXPECT_EQ(traps_.Take(), "dead:516 ");
}

TEST_F(IpcCoreTest, TrapIsNotInstalledIfAConditionHolds) {
  ASSERT_EQ(Put(a_, "abc"), kOk);
  const TrapConditions conditions = {.flags = kTrapAboveMinLocalParcels | kTrapNewLocalParcel |
                                              kTrapPeerClosed};
  uint32_t satisfied = 0;
  PortalStatus status;
  // If the trap were installed, closing `a_` at the end of the test would run this handler and
  // fail the test.
  EXPECT_EQ(Api().Trap(
                b_, &conditions, [](const TrapEvent*) { ADD_FAILURE(); }, 0, 0, nullptr, &satisfied,
                &status),
            kFailedPrecondition);
  // The waiting parcel counts toward the minimum but isn't a new arrival, so only one of the three
  // flags is reported.
  EXPECT_EQ(satisfied, kTrapAboveMinLocalParcels);
  EXPECT_EQ(status.num_local_bytes, 3u);
}

TEST_F(IpcCoreTest, TrapThatIsTakenBackNeverFires) {
  for (const char* name : {"taken", "left"})
    ASSERT_EQ(traps_.Add(b_, name, {.flags = kTrapNewLocalParcel}), kOk);
  EXPECT_EQ(traps_.TakeBack(b_, "taken"), kOk);
  ASSERT_EQ(Put(a_, ""), kOk);
  EXPECT_EQ(traps_.Take(), "left:640 ");
  // One trap was already taken back and the other has already fired, so neither can be found any
  // more.
  for (const char* name : {"taken", "left"}) EXPECT_EQ(traps_.TakeBack(b_, name), kNotFound);
}

TEST_F(IpcCoreTest, HandlerMayUseAndCloseBothPortals) {
  // The handler runs inside the `Put` below. It empties `b_` before it closes `a_`, so `b_` is
  // dead at once and "second" fires with 512 + 4.
  ASSERT_EQ(traps_.Add(b_, "first", {.flags = kTrapNewLocalParcel},
                       [&] {
                         EXPECT_EQ(GetText(b_), "hello");
                         EXPECT_EQ(traps_.Add(b_, "second", {.flags = kTrapDead}), kOk);
                         CloseA();
                         Close(std::exchange(b_, kInvalidHandle));
                       }),
            kOk);
  EXPECT_EQ(Put(a_, "hello"), kOk);
  EXPECT_EQ(traps_.Take(), "first:640 second:516 ");
}

TEST_F(IpcCoreTest, MergeJoinsThePeersOfUnusedPortals) {
  const auto [c, d] = OpenPortals(node_);
  EXPECT_EQ(Api().MergePortals(c, c, 0, nullptr), kInvalidArgument);
  EXPECT_EQ(Api().MergePortals(c, d, 0, nullptr), kInvalidArgument);
  ASSERT_EQ(Put(a_, "early"), kOk);
  // A portal that has sent a parcel can't be merged. One where a parcel merely waits can be, as
  // `b_` shows below, but not during a two-phase get.
  EXPECT_EQ(Api().MergePortals(c, a_, 0, nullptr), kFailedPrecondition);
  const Lent lent = BeginGet(b_);
  EXPECT_EQ(Api().MergePortals(c, b_, 0, nullptr), kFailedPrecondition);
  ASSERT_EQ(EndGet(b_, lent, kEndGetAbort), kOk);

  // `MergePortals` connects the peers of `c` and `b_`, which are `d` and `a_`. But `a_` is closed
  // before that, while the parcel "early" still waits at `b_`. So `b_` and `c` must forward this
  // parcel to `d`.
  CloseA();
  ASSERT_EQ(traps_.Add(c, "merged", {.flags = kTrapDead}), kOk);
  // The merge consumes `c` and `b_`. Storing `d` in `b_` lets the destructor close it.
  ASSERT_EQ(Api().MergePortals(c, std::exchange(b_, d), 0, nullptr), kOk);
  EXPECT_EQ(traps_.Take(), "merged:513 ");
  EXPECT_EQ(GetText(d), "early");
  EXPECT_TRUE(IsPeerClosed(d));
}

TEST_F(IpcCoreTest, ApplicationObjectIsDestroyedUnlessUnboxed) {
  int destroyed = 0;
  // `object` is the address of a local variable, so the last box must be destroyed before the test
  // body returns.
  const BoxContents contents = {.type = BoxType::kApplicationObject,
                                .object = reinterpret_cast<uint64_t>(&destroyed),
                                .destructor = [](uint64_t object, uint32_t, const void*) {
                                  ++*reinterpret_cast<int*>(object);
                                }};
  Handle boxes[2];
  for (Handle& box : boxes) ASSERT_EQ(Api().Box(node_, &contents, 0, nullptr, &box), kOk);

  // The two peeks leave the object in its box. The third call has no flags and takes it out, after
  // which the destructor is no longer called for it.
  for (const uint32_t flags : {kUnboxPeek, kUnboxPeek, 0u}) {
    BoxContents found;
    ASSERT_EQ(Api().Unbox(boxes[0], flags, nullptr, &found), kOk);
    EXPECT_EQ(found.type, contents.type);
    EXPECT_EQ(found.object, contents.object);
    EXPECT_EQ(found.destructor, contents.destructor);
  }
  // An application object needs no serializer as long as it stays on its node.
  ASSERT_EQ(Put(b_, "", {boxes[1]}), kOk);
  EXPECT_EQ(destroyed, 0);
  // Destroys the unread parcel together with `boxes[1]`. The count becomes 1 and not 2, because
  // the object from `boxes[0]` was unboxed.
  CloseA();
  EXPECT_EQ(destroyed, 1);
}

}  // namespace
}  // namespace ipc_core
