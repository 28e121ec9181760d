/*
 * Tests the driver's function table, `kIpcCoreDriver`, and the objects behind it against a running
 * node. The first tests call the table directly: they write messages as 32-bit words, in which a
 * header with its own size and the object's type comes before the body, and the fixture's
 * `Deserialize` feeds them in over `transport_`. The later ones send through portals of the IPC
 * core, and check what the other end sees after a bad notice, a removed trigger or a message with
 * the wrong handles.
 */
#include "ferry/core/ipc_core_driver/driver.h"

#include <gtest/gtest.h>

#include "ferry/core/ipc_core_driver/data_pipe.h"
#include "ferry/core/ipc_core_driver/ferry_trap.h"
#include "ferry/core/ipc_core_driver/message_object.h"
#include "ferry/core/ipc_core_driver/node.h"
#include "ferry/core/ipc_core_driver/platform_handles.h"
#include "ferry/core/ipc_core_driver/transport.h"

namespace ferry::core {
namespace {

using enum ipc_core::Result;
using ipc_core::DriverHandle;
using ipc_core::Result;
using Region = SharedBuffer::Region;
using Words = std::vector<uint32_t>;

class DriverTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The static variable keeps the node from being initialized again if the suite runs a second
    // time in the same process, as with --gtest_repeat.
    static const bool initialized = InitializeIpcCoreNode({.is_broker = true});
    ASSERT_TRUE(initialized);
  }

  static base::scoped_refptr<Transport> TransportTo(
      EndpointType destination,
      base::scoped_refptr<ipc_core::UntrustedPeerBudget> untrusted_peer = nullptr) {
    return base::MakeRefCounted<Transport>(
        PlatformChannelEndpoint(),
        Transport::Settings{.source = EndpointType::kBroker,
                            .destination = destination,
                            .untrusted_peer = std::move(untrusted_peer)});
  }
  // The handle is borrowed: `transport_` keeps the reference, so tests must not close it. The cast
  // to the base class comes first because `FromHandle` reads a handle as the address of a
  // `DriverObjectBase`.
  DriverHandle transport() const {
    return reinterpret_cast<DriverHandle>(static_cast<DriverObjectBase*>(transport_.get()));
  }

  // Deserializes `words` as if a peer had sent them, together with a memory region of 60 bytes.
  Result Deserialize(const Words& words, bool read_only = false, DriverHandle* kept = nullptr) {
    Region region = Region::CreateWritable(60);
    EXPECT_TRUE(read_only ? region.ConvertToReadOnly() : region.ConvertToUnsafe());
    const DriverHandle memory =
        TransmissiblePlatformHandle::Wrap(PlatformHandle(region.TakeDescriptor()));
    DriverHandle object = 0;
    const Result result = kIpcCoreDriver.Deserialize(words.data(), 4 * words.size(), &memory, 1,
                                                     transport(), 0, nullptr, &object);
    // A caller that passes `kept` takes over the object and has to close it. The exchange leaves 0
    // behind, so that the next line doesn't close the object too.
    if (kept) *kept = std::exchange(object, 0);
    kIpcCoreDriver.Close(object, 0, nullptr);
    return result;
  }

  base::scoped_refptr<Transport> transport_ = TransportTo(EndpointType::kNonBroker);
};

TEST_F(DriverTest, SerializesAfterTellingTheSize) {
  auto buffer = SharedBuffer::Create(Region::CreateUnsafe(60));
  const SharedBufferGuid guid = buffer->guid();
  const DriverHandle object = ToDriverHandle(std::move(buffer));
  const auto serialize = [&](DriverHandle over, void* data, size_t* size, DriverHandle* handles,
                             size_t* count) {
    return kIpcCoreDriver.Serialize(object, over, 0, nullptr, data, size, handles, count);
  };
  // A missing transport and missing room must give different results, and null pointers for the
  // size and the count must be accepted.
  EXPECT_EQ(serialize(0, nullptr, nullptr, nullptr, nullptr), kAborted);
  EXPECT_EQ(serialize(transport(), nullptr, nullptr, nullptr, nullptr), kResourceExhausted);
  size_t size = 0, count = 0;
  EXPECT_EQ(serialize(transport(), nullptr, &size, nullptr, &count), kResourceExhausted);
  // 8 bytes of header and 32 bytes of body. The one handle is for the memory.
  ASSERT_EQ(size, 40u);
  ASSERT_EQ(count, 1u);

  // 10 words are the 40 bytes from above. They start as ~0 so that a word that `Serialize` skips
  // shows up in the comparison, even where 0 is expected.
  Words words(10, ~0u);
  DriverHandle handle;
  ASSERT_EQ(serialize(transport(), words.data(), &size, &handle, &count), kOk);
  const auto word = [](uint64_t value) { return static_cast<uint32_t>(value); };
  // The header is 8 bytes long and has type 1, `kSharedBuffer`. The body follows: its own size of
  // 32, the buffer's 60 bytes, mode 2 for unsafe memory, a 0, and the two halves of the GUID, each
  // with its low word first.
  EXPECT_EQ(words, Words({8, 1, 32, 60, 2, 0, word(guid.low), word(guid.low >> 32), word(guid.high),
                          word(guid.high >> 32)}));
  kIpcCoreDriver.Close(handle, 0, nullptr);
}

TEST_F(DriverTest, RefusesObjectsThatAreNotWhatTheyClaim) {
  const auto buffer = [](uint32_t size, uint32_t mode, uint32_t guid = 1) {
    return Words{8, 1, 32, size, mode, 0, guid, 0, 0, 0};
  };
  const auto data_pipe = [](uint32_t kind, uint32_t element, uint32_t offset, uint32_t size,
                            uint32_t mode = 2) {
    // A record of 24 bytes describes the pipe's end, from the word 24 up to `size`. The record of
    // 32 bytes after it has the layout of a shared buffer and describes the ring, whose 60 bytes
    // match the region that `Deserialize` supplies.
    return Words{8, 5, 24, kind, element, 0, offset, size, 32, 60, mode, 0, 1, 0, 0, 0};
  };
  // The ring's 60 bytes decide most of the data pipe cases. Elements of 3 bytes fill it exactly,
  // while elements of 7 leave 4 bytes over. Offset 57 is where the last element of 3 starts, and
  // 60 is already outside. 60 bytes of data fit, and 61 don't. For the read-only ring, mode 0 and
  // the memory agree, so the refusal comes from the ring's needs and not from a mismatch.
  const struct {
    const char* what;
    Words words;
    Result result = kInvalidArgument;
    bool read_only = false;
  } kCases[] = {
      {"half a header", {8}},
      {"a header beyond the end", {12, 3}},
      {"an unknown type", {8, 9}},
      {"a trap", {8, 6}, kUnimplemented},
      {"a plain handle", {8, 3}, kOk},
      {"a descriptor", {8, 4, 8, 1}, kOk},
      {"an unknown kind of handle", {8, 4, 8, 2}},
      {"a misaligned body", {8, 4, 12, 1, 0}},
      {"a buffer", buffer(60, 2), kOk},
      {"a buffer beyond its file", buffer(1 << 20, 2)},
      {"an empty buffer", buffer(0, 2)},
      {"an unknown mode", buffer(60, 3)},
      {"a buffer without a name", buffer(60, 2, 0)},
      {"read-only memory called unsafe", buffer(60, 2), kInvalidArgument, true},
      {"a data pipe", data_pipe(1, 3, 57, 60), kOk},
      {"an unknown end", data_pipe(2, 1, 0, 0)},
      {"empty elements", data_pipe(0, 0, 0, 0)},
      {"elements that don't fill the ring", data_pipe(0, 7, 0, 0)},
      {"an offset beyond the ring", data_pipe(0, 1, 60, 0)},
      {"more than the ring holds", data_pipe(1, 1, 0, 61)},
      {"half an element", data_pipe(1, 3, 0, 4)},
      {"a read-only ring", data_pipe(0, 1, 0, 0, 0), kInvalidArgument, true},
      {"a transport", {8, 0, 1, 0}, kOk},
      {"a transport to a broker", {8, 0, 0, 0}},
      {"a transport to a trusted peer", {8, 0, 1, 0x100}},
      {"a transport to neither kind of node", {8, 0, 2, 0}},
  };
  for (const auto& [what, words, result, read_only] : kCases) {
    EXPECT_EQ(Deserialize(words, read_only), result) << what;
    // Each accepted message is also shortened word by word, down to no bytes at all, and must be
    // refused at each length. A buffer of 10 words is thus tried with 9 words down to 0.
    for (Words cut = words; result == kOk && !cut.empty();) {
      cut.pop_back();
      EXPECT_EQ(Deserialize(cut), kInvalidArgument) << what << " cut to " << cut.size();
    }
  }
  // Over a transport to a broker, the values 0 and 0x100, each refused above, are accepted even
  // together.
  transport_ = TransportTo(EndpointType::kBroker);
  EXPECT_EQ(Deserialize({8, 0, 0, 0x100}), kOk);
  // The words {8, 0, 1, 0} were accepted over the fixture's first transport. A peer with an
  // `UntrustedPeerBudget` must not get them through.
  transport_ =
      TransportTo(EndpointType::kBroker, base::MakeRefCounted<ipc_core::UntrustedPeerBudget>());
  EXPECT_EQ(Deserialize({8, 0, 1, 0}), kInvalidArgument) << "a transport from an untrusted peer";
}

TEST_F(DriverTest, MapsOnlyUnsafeMemoryForTheCore) {
  for (const uint32_t mode : {0, 1, 2}) {
    // `mapping` and `duplicate` start at 0 because the loop at the end closes all three handles,
    // even if a call was refused.
    DriverHandle memory, mapping = 0, duplicate = 0;
    ASSERT_EQ(Deserialize({8, 1, 32, 60, mode, 0, 1, 0, 0, 0}, mode == 0, &memory), kOk);
    void* address;
    // Mode 2 can be mapped and duplicated, mode 0 can only be duplicated, and mode 1 allows
    // neither.
    EXPECT_EQ(kIpcCoreDriver.MapSharedMemory(memory, 0, nullptr, &address, &mapping),
              mode == 2 ? kOk : kResourceExhausted);
    EXPECT_EQ(kIpcCoreDriver.DuplicateSharedMemory(memory, 0, nullptr, &duplicate),
              mode == 1 ? kResourceExhausted : kOk);
    for (const DriverHandle handle : {memory, mapping, duplicate})
      kIpcCoreDriver.Close(handle, 0, nullptr);
  }
}

TEST_F(DriverTest, NoticeThatMakesNoSenseEndsADataPipe) {
  // A notice is a little-endian count of 4 bytes. The first one here is a byte too short, 5 isn't
  // a whole number of 2-byte elements, 8 is more than fits beside the 2 bytes already written, and
  // the last one is 2^31.
  const std::vector<uint8_t> kNotices[] = {{1, 0, 0}, {5, 0, 0, 0}, {8, 0, 0, 0}, {0, 0, 0, 128}};
  for (const std::vector<uint8_t>& notice : kNotices) {
    const auto pipe = DataPipeEnd::CreatePair(2, 8);
    uint32_t count = 2;
    ASSERT_EQ(pipe->producer->WriteData("ok", &count, 0), FerryResult::kOk);
    // Send an invalid notice, and then a valid one. The valid notice must have no effect, because
    // the invalid one has ended the pipe.
    for (const auto& sent : {notice, std::vector<uint8_t>{2, 0, 0, 0}}) {
      // Writing to the control portal directly goes around `WriteData`, which would send only
      // counts that match the ring.
      GetIpcCoreApi().Put(pipe->producer->GetControlPortal(), sent.data(), sent.size(), nullptr, 0,
                          0, nullptr);
    }
    char bytes[8];
    count = sizeof(bytes);
    // What was written before the invalid notice can still be read. If the later notice of 2 bytes
    // had counted, this read would return 4.
    EXPECT_EQ(pipe->consumer->ReadData(bytes, &count, 0), FerryResult::kOk);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(pipe->consumer->ReadData(bytes, &count, 0), FerryResult::kFailedPrecondition);
  }
}

TEST_F(DriverTest, WatchingAPipeForAWhileLeavesNothingOnIt) {
  const PortalPair pipe;
  for (const bool closes_trap : {false, true}) {
    const auto trap = base::MakeRefCounted<FerryTrap>([](const TrapEvent*) {});
    ASSERT_EQ(trap->AddTrigger(pipe.first, kSignalReadable, 1), FerryResult::kOk);
    // The pipe is empty, so nothing is readable and arming succeeds. `Arm` touches `event_count`
    // only after it has written an event, so null is fine here.
    ASSERT_EQ(trap->Arm({}, nullptr), FerryResult::kOk);
    EXPECT_FALSE(trap->HasOneRef());
    // The cast is needed because both branches of the conditional must have type void.
    closes_trap ? trap->Close() : (void)trap->RemoveTrigger(1);
    // If a trap of the core were still installed on the portal, it would hold a reference to
    // `trap`.
    EXPECT_TRUE(trap->HasOneRef());
  }
  for (const auto portal : {pipe.first, pipe.second}) CloseHandle(portal);
}

TEST_F(DriverTest, MessageWhoseDataPipeLacksItsPortalLosesAllHandles) {
  for (const bool with_a_box_instead : {false, true}) {
    const PortalPair carrier, passenger;
    auto pipe = DataPipeEnd::CreatePair(1, 8);
    // Only the box of the consumer is sent, without the control portal that a data pipe needs in
    // order to work at the receiver.
    std::vector<ipc_core::Handle> handles = {Box(pipe->consumer)};
    if (with_a_box_instead) {
      handles.push_back(passenger.first);
      // The last handle is now a box where a portal is expected. `passenger.first` travels along
      // to show what happens to an unrelated handle of such a message.
      handles.push_back(Box(SharedBuffer::Create(Region::CreateUnsafe(8))));
    } else {
      // Closing this end by hand lets the last check on `passenger.second` hold in both rounds.
      CloseHandle(passenger.first);
    }
    ASSERT_EQ(
        GetIpcCoreApi().Put(carrier.first, "x", 1, handles.data(), handles.size(), 0, nullptr),
        kOk);
    std::unique_ptr<MessageObject> message;
    ASSERT_EQ(MessageObject::Read(carrier.second, &message), FerryResult::kOk);
    // 9 is a value that the call has to overwrite, so the 0 below is really its answer.
    uint32_t count = 9;
    EXPECT_EQ(message->GetDataAndHandles(nullptr, nullptr, nullptr, &count), FerryResult::kOk);
    EXPECT_EQ(count, 0u);
    // The passenger's peer is closed, so the receiver has dropped the unrelated portal too and not
    // leaked it.
    EXPECT_EQ(MessageObject::Read(passenger.second, &message), FerryResult::kFailedPrecondition);
    for (const auto portal : {carrier.first, carrier.second, passenger.second}) CloseHandle(portal);
  }
}

}  // namespace
}  // namespace ferry::core
