/*
 * Exercises a data pipe as a byte ring, from partial transfers and lent memory to signals and
 * waiting threads. The fixture's `Write` and `Read` turn each outcome into one string, so an
 * expectation shows either the bytes moved or a result number. Steps within a test rely on the
 * fill level and ring position that earlier steps left, so their order matters.
 */
#include "ferry/public/system/data_pipe.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/allocator/partition_arena/partition.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/public/watchers/wait.h"

namespace ferry {
namespace {

using enum FerryResult;

// Returns the transferred bytes. If the operation has failed, returns "#" and the number of the
// result, such as "#17" for kShouldWait.
std::string Describe(FerryResult result, std::string_view bytes) {
  return result == kOk ? std::string(bytes) : "#" + std::to_string(static_cast<int>(result));
}

class DataPipeTest : public testing::Test {
 protected:
  std::string Write(std::string_view text, uint32_t flags = 0) {
    const Options options = {.flags = flags};
    // `count` goes in as the bytes offered and comes back as the bytes taken, so a partial write
    // yields just the accepted prefix.
    uint32_t count = text.size();
    const FerryResult result = FerryWriteData(pipe_.producer.get(), text.data(), &count, &options);
    return Describe(result, text.substr(0, count));
  }
  std::string Read(uint32_t count, uint32_t flags = 0) {
    const Options options = {.flags = flags};
    // The filler exposes bytes that the call didn't copy: a query or discard sets only `count`, so
    // the result is that many question marks. Counts above 100 would overrun this buffer.
    std::string text(100, '?');
    const FerryResult result = FerryReadData(pipe_.consumer.get(), &options, text.data(), &count);
    return Describe(result, text.substr(0, count));
  }

  const IpcSupportThread ipc_;
  DataPipe pipe_{{.capacity = 8}};
};

TEST_F(DataPipeTest, BytesGoRoundTheRing) {
  EXPECT_EQ(Read(1), "#17");
  EXPECT_EQ(Write("abcdef"), "abcdef");
  EXPECT_EQ(Read(4), "abcd");
  EXPECT_EQ(Write("1234567", kDataAllOrNone), "#11");
  // "ef" still occupies 2 of the 8 bytes, so 6 of these 7 fit. The all-or-none attempt before took
  // nothing.
  EXPECT_EQ(Write("1234567"), "123456");
  EXPECT_EQ(Write("7"), "#17");
  EXPECT_EQ(Read(0, kDataQuery), "????????");
  EXPECT_EQ(Read(5, kDataPeek), "ef123");
  EXPECT_EQ(Read(1, kDataDiscard), "?");
  EXPECT_EQ(Read(1, kDataDiscard | kDataPeek), "#3");
  EXPECT_EQ(Read(8, kDataAllOrNone), "#11");
  pipe_.producer.reset();
  // Only 7 bytes are left. While the producer was open, the same request gave 11; now that no more
  // can arrive, it gives 9, yet a plain read still drains the rest.
  EXPECT_EQ(Read(8, kDataAllOrNone), "#9");
  EXPECT_EQ(Read(8), "f123456");
  EXPECT_EQ(Read(8), "#9");
}

TEST_F(DataPipeTest, CountsAreWholeElements) {
  EXPECT_FALSE(DataPipe({.element_size = 0}).producer);
  EXPECT_FALSE(DataPipe({.element_size = 4, .capacity = 2}).producer);
  pipe_ = DataPipe({.element_size = 3, .capacity = 8});
  EXPECT_EQ(Write("abcd"), "#3");
  EXPECT_EQ(Write("abcdefghi"), "abcdef");
  EXPECT_EQ(Read(2), "#3");
}

TEST_F(DataPipeTest, TwoPhasesLendOnePieceAtATime) {
  const FerryHandle producer = pipe_.producer.get(), consumer = pipe_.consumer.get();
  Write("abcdef");
  Read(4);
  void* space;
  uint32_t count;
  EXPECT_EQ(FerryEndWriteData(producer, 0, nullptr), kFailedPrecondition);
  ASSERT_EQ(FerryBeginWriteData(producer, nullptr, &space, &count), kOk);
  // Six bytes are free, but a lent piece is contiguous: writing resumes at offset 6, 2 bytes
  // before the ring's end.
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(Write("x"), "#16");
  EXPECT_EQ(FerryEndWriteData(producer, 3, nullptr), kInvalidArgument);
  // The rejected end call still finished its phase and added nothing, so a new phase can begin.
  ASSERT_EQ(FerryBeginWriteData(producer, nullptr, &space, &count), kOk);
  memcpy(space, "gh", 2);
  EXPECT_EQ(FerryEndWriteData(producer, 2, nullptr), kOk);
  Write("ij");

  const void* bytes;
  ASSERT_EQ(FerryBeginReadData(consumer, nullptr, &bytes, &count), kOk);
  EXPECT_EQ(std::string(static_cast<const char*>(bytes), count), "efgh");
  EXPECT_EQ(Read(1), "#16");
  // Consumes 3 of the 4 lent bytes: "h" stays ahead of "ij", which leaves room for 5.
  EXPECT_EQ(FerryEndReadData(consumer, 3, nullptr), kOk);
  EXPECT_EQ(Write("123456"), "12345");
  EXPECT_EQ(Read(8), "hij12345");
}

TEST_F(DataPipeTest, SignalsFollowTheRing) {
  const auto signals = [&] {
    const SignalsState producer = pipe_.producer.QuerySignalsState();
    const SignalsState consumer = pipe_.consumer.QuerySignalsState();
    return std::vector(
        {producer.satisfied, producer.satisfiable, consumer.satisfied, consumer.satisfiable});
  };
  using Row = std::vector<Signals>;
  EXPECT_EQ(signals(), Row({2, 22, 0, 29}));
  Write("12345678");
  EXPECT_EQ(signals(), Row({0, 22, 9, 29}));
  Read(1);
  // Bit 8 is gone after a read, although 7 bytes remain and keep bit 1 set.
  EXPECT_EQ(signals(), Row({2, 22, 1, 29}));
  pipe_.producer.reset();
  EXPECT_EQ(signals(), Row({0, 0, 5, 5}));
  Read(7);
  EXPECT_EQ(signals(), Row({0, 0, 4, 4}));

  pipe_ = DataPipe();
  pipe_.consumer.reset();
  EXPECT_EQ(signals(), Row({4, 4, 0, 0}));
  EXPECT_EQ(Write("x"), "#9");
}

// The producer notifies the consumer of each write. `QuerySignalsState` removes these notices, also
// while another thread waits for one.
TEST_F(DataPipeTest, ReaderMissesNeitherBytesNorWakeUpsWhileAnotherThreadLooks) {
  for (int round = 0; round < 30; ++round) {
    pipe_ = DataPipe({.capacity = 8});
    constexpr size_t kBytes = 500;
    // Both threads are joined at the end of the round, before the next one replaces `pipe_`.
    const std::jthread looker([&](std::stop_token stop) {
      while (!stop.stop_requested()) {
        pipe_.consumer.QuerySignalsState();
        std::this_thread::yield();
      }
    });
    const std::jthread writer([&] {
      for (size_t i = 0; i < kBytes; ++i)
        while (Write("x") != "x") Wait(pipe_.producer.get(), kSignalWritable);
      pipe_.producer.reset();
    });
    size_t received = 0;
    // Result 9 comes only once the producer is closed and the ring is drained. "#17" contains no
    // 'x', so it adds nothing to the total.
    for (std::string text; (text = Read(3)) != "#9";) {
      if (text == "#17") Wait(pipe_.consumer.get(), kSignalReadable);
      received += std::ranges::count(text, 'x');
    }
    ASSERT_EQ(received, kBytes);
  }
}

TEST_F(DataPipeTest, ACountBeyondTheCallersAllocationEndsTheProcess) {
  void* const bytes = partition_arena::InternalPartition().Alloc(32);
  uint32_t count = 33;
  // The death happens in a child process, so `bytes` and `count` are still intact here for the
  // next check.
  EXPECT_DEATH(FerryWriteData(pipe_.producer.get(), bytes, &count, nullptr), "");
  EXPECT_DEATH(FerryReadData(pipe_.consumer.get(), nullptr, bytes, &count), "");
  partition_arena::Partition::Free(bytes);
}

}  // namespace
}  // namespace ferry
