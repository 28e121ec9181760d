/*
 * Tests the C API for message pipes, messages, shared buffers and mismatched handles, partly
 * through the C++ wrappers. Each test starts with a fresh pipe and an empty message from the
 * fixture. The tests pay special attention to ownership: who holds a handle, message or context
 * after a call, above all after one that fails. They often observe this from the other end of a
 * pipe, which sees when its peer is closed.
 */
#include "ferry/public/system/message_pipe.h"

#include <gtest/gtest.h>

#include "ferry/public/system/data_pipe.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/testing/pipes.h"

namespace ferry {
namespace {

using enum FerryResult;
using namespace test;

constexpr Options kCommit = {.flags = kAppendCommitSize};

class MessagePipeTest : public testing::Test {
 protected:
  // Must stay the first member. It initializes the C API, which the pipe and the message need when
  // they are created, and it is destroyed after them.
  const IpcSupportThread ipc_;
  MessagePipe pipe_;
  ScopedMessageHandle message_ = CreateMessage();
};

TEST_F(MessagePipeTest, SignalsAndResultsFollowThePipeToItsEnd) {
  std::vector<uint8_t> bytes;
  EXPECT_EQ(pipe_.handle0.QuerySignalsState(), (SignalsState{2, 55}));
  EXPECT_EQ(ReadMessageRaw(pipe_.handle0.get(), &bytes), kShouldWait);

  Write(pipe_.handle1, "last");
  EXPECT_EQ(pipe_.handle0.QuerySignalsState(), (SignalsState{3, 55}));
  // Both start with values that differ from the expected ones, so the checks below also prove that
  // the call writes them. The expected usage of 4 is the length of "last".
  uint64_t limit = 1, usage = 0;
  EXPECT_EQ(FerryQueryQuota(pipe_.handle0.get(), QuotaType::kQueuedBytes, nullptr, &limit, &usage),
            kOk);
  EXPECT_EQ(limit, 0u);
  EXPECT_EQ(usage, 4u);

  // Closing an end doesn't discard what it wrote before. The message can still be read, and only
  // then does reading change from kShouldWait, as at the start, to kFailedPrecondition.
  pipe_.handle1.reset();
  EXPECT_EQ(pipe_.handle0.QuerySignalsState(), (SignalsState{5, 37}));
  EXPECT_EQ(Read(pipe_.handle0), "last");
  EXPECT_EQ(pipe_.handle0.QuerySignalsState(), (SignalsState{4, 36}));
  EXPECT_EQ(ReadMessageRaw(pipe_.handle0.get(), &bytes), kFailedPrecondition);
}

TEST_F(MessagePipeTest, HandlesOfAMessageThatGoesNowhereAreClosed) {
  MessagePipe refused, unread;
  DataPipe data;
  // This write succeeds, but nobody reads the message. It is discarded with its handle when
  // `handle1` is closed.
  Write(pipe_.handle0, "", HandlesOf(std::move(unread.handle0)));
  pipe_.handle1.reset();
  EXPECT_EQ(
      Write(pipe_.handle0, "", HandlesOf(std::move(refused.handle0), std::move(data.consumer))),
      kFailedPrecondition);
  // The closed handles can't be examined themselves, so the test asks their peers. Comparing the
  // whole value also shows that no other signal is set.
  for (const ScopedHandle& peer :
       HandlesOf(std::move(refused.handle1), std::move(unread.handle1), std::move(data.producer))) {
    EXPECT_EQ(peer.QuerySignalsState().satisfied, kSignalPeerClosed);
  }
}

TEST_F(MessagePipeTest, FusedPipesAreOneAndUsedOnesAreClosed) {
  MessagePipe other, used;
  Write(pipe_.handle0, "through");
  // Joins the two inner ends, so that `pipe_.handle0` and `other.handle1` become the ends of one
  // pipe. A message that was already waiting in `pipe_` moves along.
  ASSERT_EQ(FerryFuseMessagePipes(pipe_.handle1.release(), other.handle0.release(), nullptr), kOk);
  EXPECT_EQ(Read(other.handle1), "through");
  // `other.handle1` has been read from by now, so it can't be fused. The call closes both handles
  // all the same, which the two reads below notice at the remaining ends.
  EXPECT_EQ(FerryFuseMessagePipes(other.handle1.release(), used.handle0.release(), nullptr),
            kFailedPrecondition);
  EXPECT_EQ(Read(pipe_.handle0), std::nullopt);
  EXPECT_EQ(Read(used.handle1), std::nullopt);
}

TEST_F(MessagePipeTest, GrowingBufferTakesItsWholeCapacityAlong) {
  void* buffer;
  uint32_t capacity;
  // Each call updates `buffer` and `capacity`, so the test must use the latest values after the
  // message has grown.
  const auto append = [&](uint32_t bytes, const Options* options = nullptr) {
    return FerryAppendMessageData(message_.get(), bytes, nullptr, 0, options, &buffer, &capacity);
  };
  ASSERT_EQ(FerryReserveMessageCapacity(message_.get(), 10, &capacity), kOk);
  EXPECT_EQ(capacity, 32u);
  ASSERT_EQ(append(1), kOk);
  EXPECT_EQ(FerryReserveMessageCapacity(message_.get(), 100, nullptr), kFailedPrecondition);
  // Fills all 32 bytes although only one has been appended. After growth to 1 + 39 = 40 bytes, all
  // 32 must still be there, not just the first.
  memset(buffer, 'x', capacity);
  ASSERT_EQ(append(39), kOk);
  EXPECT_EQ(capacity, 40u);
  EXPECT_EQ(std::string(static_cast<char*>(buffer), 32), std::string(32, 'x'));
  // In 32 bits, 40 + 4294967295 would wrap around to 39. The call must refuse instead and leave
  // the size at 40.
  EXPECT_EQ(append(UINT32_MAX), kResourceExhausted);

  uint32_t size;
  // The data can't be read until an append commits the size. After that, no more can be appended.
  EXPECT_EQ(FerryGetMessageData(message_.get(), nullptr, &buffer, &size, nullptr, nullptr),
            kFailedPrecondition);
  ASSERT_EQ(append(1, &kCommit), kOk);
  EXPECT_EQ(capacity, 80u);
  EXPECT_EQ(append(1), kFailedPrecondition);
  EXPECT_EQ(FerryGetMessageData(message_.get(), nullptr, &buffer, &size, nullptr, nullptr), kOk);
  // The sum of the successful appends: 1 + 39 + 1. The refused ones added nothing.
  EXPECT_EQ(size, 41u);
}

TEST_F(MessagePipeTest, MessageHandsItsHandlesOutOnce) {
  const FerryHandle given[] = {pipe_.handle0.release(), pipe_.handle1.release()};
  ASSERT_EQ(FerryAppendMessageData(message_.get(), 0, given, 2, &kCommit, nullptr, nullptr), kOk);
  FerryHandle taken[2] = {};
  // Too small for the two handles on purpose. The first `get(0)` then hands out nothing but raises
  // `count` to 2, which makes the same call succeed the next time.
  uint32_t count = 1;
  const auto get = [&](uint32_t flags) {
    const Options options = {.flags = flags};
    return FerryGetMessageData(message_.get(), &options, nullptr, nullptr, taken, &count);
  };
  EXPECT_EQ(get(kGetIgnoreHandles), kOk);
  EXPECT_EQ(get(0), kResourceExhausted);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(get(0), kOk);
  // Gives the handles an owner again, so that the fixture closes them.
  pipe_.handle0.reset(taken[0]);
  pipe_.handle1.reset(taken[1]);
  EXPECT_EQ(taken[0], given[0]);
  EXPECT_EQ(get(0), kNotFound);
  // The message itself is still readable after its handles are gone, provided that the caller
  // doesn't ask for them.
  EXPECT_EQ(get(kGetIgnoreHandles), kOk);
}

TEST_F(MessagePipeTest, ContextStaysItselfWithinTheProcessAndIsDestroyedOnce) {
  int destroyed = 0;
  const auto set_context = [&](const ScopedMessageHandle& message) {
    // The context is the address of `destroyed`, and the function that destroys it adds one to
    // that counter. No function for serializing is given, hence kNotFound from
    // `FerrySerializeMessage` below.
    return FerrySetMessageContext(
        message.get(), reinterpret_cast<uintptr_t>(&destroyed), nullptr,
        [](uintptr_t counter) { ++*reinterpret_cast<int*>(counter); }, nullptr);
  };
  ASSERT_EQ(set_context(message_), kOk);
  EXPECT_EQ(set_context(message_), kAlreadyExists);
  EXPECT_EQ(FerrySerializeMessage(message_.get(), nullptr), kNotFound);
  EXPECT_EQ(FerryReserveMessageCapacity(message_.get(), 1, nullptr), kFailedPrecondition);

  const FerryMessageHandle written = message_.release();
  FerryMessageHandle read;
  ASSERT_EQ(FerryWriteMessage(pipe_.handle0.get(), written, nullptr), kOk);
  ASSERT_EQ(FerryReadMessage(pipe_.handle1.get(), nullptr, &read), kOk);
  // Within the process, the reader gets the very same message object, with its context
  // unserialized.
  EXPECT_EQ(read, written);
  uintptr_t context;
  EXPECT_EQ(FerryGetMessageContext(read, nullptr, &context), kOk);
  EXPECT_EQ(context, reinterpret_cast<uintptr_t>(&destroyed));
  EXPECT_EQ(destroyed, 0);

  pipe_.handle1.reset();
  // A failed write destroys the message too, and its context with it. So the test must not destroy
  // `read` itself.
  EXPECT_EQ(FerryWriteMessage(pipe_.handle0.get(), read, nullptr), kFailedPrecondition);
  EXPECT_EQ(destroyed, 1);
}

TEST_F(MessagePipeTest, SharedBufferStaysWhatItsFirstDuplicateMadeIt) {
  // Runs once for each kind of first duplicate. The XOR below yields the opposite kind, which must
  // then be refused.
  for (const uint32_t flags : {0u, kDuplicateReadOnly}) {
    FerryHandle buffer, duplicate, refused;
    ASSERT_EQ(FerryCreateSharedBuffer(100, nullptr, &buffer), kOk);
    void *whole, *part;
    ASSERT_EQ(FerryMapBuffer(buffer, 0, 100, nullptr, &whole), kOk);
    // Offset 99 plus 2 bytes ends at 101, one past the buffer's 100. Offset 99 with 1 byte, mapped
    // further down, just fits.
    EXPECT_EQ(FerryMapBuffer(buffer, 99, 2, nullptr, &part), kResourceExhausted);
    const Options kind = {.flags = flags}, other_kind = {.flags = flags ^ kDuplicateReadOnly};
    ASSERT_EQ(FerryDuplicateBufferHandle(buffer, &kind, &duplicate), kOk);
    EXPECT_EQ(FerryDuplicateBufferHandle(buffer, &other_kind, &refused), kFailedPrecondition);
    SharedBufferInfo info;
    EXPECT_EQ(FerryGetBufferInfo(duplicate, nullptr, &info), kOk);
    EXPECT_EQ(info.size, 100u);
    ASSERT_EQ(FerryMapBuffer(duplicate, 99, 1, nullptr, &part), kOk);
    FerryClose(buffer);
    FerryClose(duplicate);

    // Both mappings outlive the handles closed above and still show the same memory.
    static_cast<char*>(whole)[99] = 'z';
    EXPECT_EQ(*static_cast<char*>(part), 'z');
    EXPECT_EQ(FerryUnmapBuffer(whole), kOk);
    EXPECT_EQ(FerryUnmapBuffer(part), kOk);
    EXPECT_EQ(FerryUnmapBuffer(part), kInvalidArgument);
  }
}

// A peer can send a handle of any kind where another kind is expected.
TEST_F(MessagePipeTest, HandleOfTheWrongKindIsRefused) {
  const DataPipe data;
  const FerryHandle portal = pipe_.handle0.get(), producer = data.producer.get();
  std::vector<uint8_t> bytes;
  uint32_t count = 1;
  char byte;
  void* address;
  PlatformHandleRecord record;
  // The list is complete before the loop starts, so every call has been made before the first
  // result is compared.
  for (const FerryResult result :
       {Write(data.producer, "x"), ReadMessageRaw(producer, &bytes),
        FerryReadData(producer, nullptr, &byte, &count), FerryEndReadData(producer, 0, nullptr),
        FerryWriteData(portal, "x", &count, nullptr),
        FerryMapBuffer(producer, 0, 1, nullptr, &address),
        FerryUnwrapPlatformHandle(portal, nullptr, &record),
        FerryArmTrap(producer, nullptr, nullptr, nullptr), FerryClose(kInvalidHandle)}) {
    EXPECT_EQ(result, kInvalidArgument);
  }
}

}  // namespace
}  // namespace ferry
