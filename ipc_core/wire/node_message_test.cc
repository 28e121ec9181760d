/*
 * Compares messages with fixed 32-bit words, so that a change of the layout is noticed even if
 * building and parsing still agree with each other. `kIntroduction` is the shared reference: one
 * test builds it, and others change single words or cut it short and parse the result. The
 * fixture's network counts live driver objects, which shows whether a failed message has closed
 * everything it was given.
 */
#include "ipc_core/wire/node_message.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "ipc_core/driver/driver_transport.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

using Words = std::vector<uint32_t>;

Words WordsOf(std::span<const uint8_t> bytes) {
  // The size must be a multiple of 4, because the division rounds down while `memcpy` copies all
  // bytes.
  Words words(bytes.size() / 4);
  memcpy(words.data(), bytes.data(), bytes.size());
  return words;
}

class NodeMessageTest : public testing::Test {
 protected:
  NodeMessageTest() {
    const auto [near, far] = network_.CreateTransports();
    transport_ = new DriverTransport(DriverObject(network_.driver(), near.handle));
    DriverObject(network_.driver(), far.handle).reset();
  }

  DriverObject Blob(std::string contents = "") {
    return DriverObject(network_.driver(), network_.CreateBlob(std::move(contents)));
  }

  // Parses `words` as a received message with `num_handles` handles. Each handle is a blob that
  // contains its index.
  bool Parse(NodeMessage& message, const Words& words, size_t num_bytes, int num_handles) {
    std::vector<DriverHandle> handles;
    // `release` gives up ownership, so from here on the parsed message is responsible for closing
    // the blob.
    for (int i = 0; i < num_handles; ++i) handles.push_back(Blob(std::to_string(i)).release());
    return message.ParseFromTransport(
        {{reinterpret_cast<const uint8_t*>(words.data()), num_bytes}, handles}, *transport_);
  }

  TestNetwork network_;
  base::scoped_refptr<DriverTransport> transport_;
};

// An `Introduction` message as 32-bit words. Each comment begins with the index of its line's first
// word.
// clang-format off
const Words kIntroduction = {
    0x000b0018, 0, 0, 0, 88, 0,  //  0: the header
    48, 0,                       //  6: the parameter block
    1, 0, 2, 0,                  //  8: the name
    0x0101, 7,                   // 12: side, type and protocol version
    0, 1,                        // 14: indexes of the transport and the buffer
    72, 0,                       // 16: where the capabilities are
    16, 1, 5, 0,                 // 18: the array with the capabilities
    24, 2,                       // 22: the table of driver objects
    112, 0x10000, 128, 0x10001,  // 24: the entries of this table
    16, 4, 3, 0,                 // 28: the two serialized driver objects
    16, 4, 3, 0,
};
// clang-format on

TEST_F(NodeMessageTest, IsLaidOutAsOtherNodesExpect) {
  NodeMessage message(msg::Introduction{});
  // Members in braces are initialized in order, so the transport gets index 0 and the buffer index
  // 1. The message is created beforehand because these calls need it.
  message.SetParams(msg::Introduction{.remote_name = {1, 2},
                                      .link_side = LinkSide::kB,
                                      .remote_node_type = NodeType::kNonBroker,
                                      .remote_protocol_version = 7,
                                      .transport = message.AddDriverObject(Blob()),
                                      .buffer = message.AddDriverObject(Blob()),
                                      .remote_capabilities = message.AppendWordArray(5)});
  // An empty array must not add any bytes. Otherwise the table wouldn't begin at 72 + 16 = 88.
  EXPECT_EQ(message.AllocateArray(8, 0), kNoArray);
  std::vector<DriverHandle> handles;
  ASSERT_TRUE(message.PackDriverObjects(*transport_, handles));
  EXPECT_EQ(WordsOf(message.bytes()), kIntroduction);
  EXPECT_EQ(handles.size(), 2u);
  CloseDriverHandles(network_.driver(), handles);
}

TEST_F(NodeMessageTest, EveryKnownIdHasTheAgreedBlockSize) {
  const std::map<int, size_t> expected = {
      {0, 64},  {1, 24},  {2, 24},  {3, 24},  {4, 88},  {5, 56},  {6, 16},
      {7, 48},  {10, 24}, {11, 48}, {12, 24}, {13, 40}, {14, 24}, {20, 72},
      {21, 32}, {22, 24}, {23, 16}, {30, 48}, {31, 64}, {32, 32}, {33, 24},
      {34, 48}, {35, 24}, {36, 16}, {64, 16}, {65, 16}, {66, 40}, {67, 40}};
  std::map<int, size_t> actual;
  for (int id = 0; id < 256; ++id) {
    if (const MessageDescription* description = DescribeMessage(id)) {
      // The 8 bytes are the block's own header, so id 11 gives 40 + 8 = 48, the block size in
      // `kIntroduction`.
      actual[id] = description->size + 8;
    }
  }
  EXPECT_EQ(actual, expected);
}

TEST_F(NodeMessageTest, ChecksEveryOffsetCountAndIndex) {
  constexpr struct {
    const char* what;
    size_t word;
    uint32_t value;
    bool is_valid = false;
  } kCases[] = {
      {"a reserved field", 1, 0xffffffff, true},
      {"an unknown id", 0, 0x00080018, true},
      {"a longer header of version 0", 0, 0x000b0020},
      {"a short header", 0, 0x000b0110},
      {"an unaligned header", 0, 0x000b011c},
      {"a header beyond the end", 0, 0x000b01f8},
      {"a table at the very end", 4, 140},
      {"a table beyond the end", 4, 0xfffffffc},
      {"no table", 4, 0},
      {"a block of a later version", 6, 56, true},
      {"a block without version 0", 6, 32},
      {"a block of no size", 6, 0},
      {"an unaligned block", 6, 44},
      {"a block beyond the end", 6, 128},
      {"a third side", 12, 0x0102},
      {"a third type of node", 12, 0x0201},
      {"no object", 14, 0xffffffff, true},
      {"one object for two fields", 14, 1},
      {"a missing object", 14, 2},
      {"no array", 16, 0, true},
      {"an array beyond the end", 16, 144},
      {"an array without room for its header", 18, 4},
      {"an array that is longer than the message", 18, 80},
      {"more elements than bytes", 19, 2},
      {"a count that overflows", 19, 0x20000001},
      {"more entries than bytes", 23, 3},
      {"an object's bytes beyond the end", 24, 144},
      {"one handle for two objects", 27, 0x10000},
      {"a missing handle", 27, 0x10003},
      {"handles that wrap", 27, 0x2ffff},
      {"an object that the driver refuses", 34, 99},
  };
  const size_t live_before = network_.num_live_objects();
  for (const auto& [what, word, value, is_valid] : kCases) {
    Words words = kIntroduction;
    words[word] = value;
    {
      NodeMessage message;
      // Only two of the three handles belong to objects, so even the valid cases have one that
      // parsing must close. Index 3 is the first that doesn't exist.
      EXPECT_EQ(Parse(message, words, words.size() * 4, 3), is_valid) << what;
    }
    // The message has been destroyed at this point, so objects that it had rebuilt must be gone
    // too.
    EXPECT_EQ(network_.num_live_objects(), live_before) << what;
  }
  // The last array ends exactly at byte 144, the end of the message, so every shorter size has to
  // fail.
  for (size_t size = 0; size < kIntroduction.size() * 4; ++size) {
    NodeMessage message;
    EXPECT_FALSE(Parse(message, kIntroduction, size, 2)) << size;
  }
}

TEST_F(NodeMessageTest, ReadsMessagesOfOlderAndNewerNodes) {
  // In version 0, the parameters end before the capabilities. So the value at the position of the
  // capabilities is ignored.
  Words older = kIntroduction;
  older[6] = 40;
  // As an offset this would be far beyond the end, so parsing succeeds only if the field is
  // skipped. A block of 40 bytes holds just the 32 bytes of version 0.
  older[16] = 0xdeadbeef;
  NodeMessage message;
  ASSERT_TRUE(Parse(message, older, older.size() * 4, 2));
  const auto params = message.params<msg::Introduction>();
  EXPECT_EQ(params.remote_name, (NodeName{1, 2}));
  EXPECT_EQ(message.GetFirstArrayWord(params.remote_capabilities), 0u);
  EXPECT_EQ(TestNetwork::BlobContents(message.ExtractDriverObject(params.buffer).handle()), "1");

  // The first word means a header of 32 bytes, version 1 and id 23. The two 99s are header fields
  // that this node doesn't know, and the block of 16 bytes begins at word 8.
  const Words with_longer_header = {0x00170120, 0, 0, 0, 0, 0, 99, 99, 16, 0, 42, 0};
  NodeMessage newer;
  ASSERT_TRUE(Parse(newer, with_longer_header, with_longer_header.size() * 4, 0));
  EXPECT_EQ(newer.params<msg::RouteDisconnected>().sublink, SublinkId{42});
}

TEST_F(NodeMessageTest, ReadsAnArrayAtAnOddOffset) {
  // The capabilities are at byte 49, so the array's numbers straddle the words: its size of 16 is
  // at byte 49, its count of 1 at 53 and the value 5 at 57.
  const Words words = {0x00010018, 0, 0, 0, 0, 0, 24, 0, 0, 1, 49, 0, 0x1000, 0x100, 0x0500, 0, 0};
  NodeMessage message;
  ASSERT_TRUE(Parse(message, words, words.size() * 4, 0));
  EXPECT_EQ(message.GetFirstArrayWord(message.params<msg::NonBrokerHandshake>().capabilities), 5u);
}

TEST_F(NodeMessageTest, AMessageThatCannotBeSentLeavesNoObjectOpen) {
  const size_t live_before = network_.num_live_objects();
  for (const bool has_empty_object : {true, false}) {
    std::vector<DriverObject> objects;
    // The `<=` adds one object more than the limit on handles.
    for (size_t i = 0; i <= DriverTransport::kMaxMessageHandles; ++i) objects.push_back(Blob());
    if (has_empty_object) objects[5].reset();
    NodeMessage message(msg::DeliverParcelDriverObjects{});
    message.AddDriverObjects(std::move(objects));
    // With an empty object, both conditions for a failure are met, and the empty object determines
    // the result.
    EXPECT_EQ(transport_->Transmit(message),
              has_empty_object ? Result::kFailedPrecondition : Result::kResourceExhausted);
    // `message` still exists here, so `Transmit` itself must have closed the objects, not the
    // destructor.
    EXPECT_EQ(network_.num_live_objects(), live_before);
  }
}

}  // namespace
}  // namespace ipc_core
