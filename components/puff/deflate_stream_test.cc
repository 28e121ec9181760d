#include "components/puff/deflate_stream.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "base/strings/string_util.h"
#include "zip/testing/archive_builder.h"

namespace puff {
namespace {

using zip::testing::Deflate;

constexpr size_t kNoLimit = 1 << 30;

Bytes ToBytes(std::string_view text) { return {text.begin(), text.end()}; }

// Returns content whose deflate stream uses all parts of the format. Some bytes are so rare that
// their code words are long, and repetitions have all lengths and distances.
std::string MakeContent(size_t size) {
  std::mt19937 random(1);
  std::string content;
  while (content.size() < size) {
    for (int i = random() % 300; i >= 0; --i) content += random() % (1 << random() % 9);
    const size_t distance = 1 + random() % std::min<size_t>(content.size(), 1 << random() % 16);
    for (int i = random() % 300; i > 0; --i) content += content[content.size() - distance];
  }
  return content;
}

Bytes FromBits(std::initializer_list<std::pair<uint32_t, int>> fields) {
  Bytes bytes;
  BitWriter out(&bytes);
  for (const auto& [bits, count] : fields) out.Write(bits, count);
  out.WritePadding(0);
  return bytes;
}

TEST(DeflateStreamTest, ExpandsAsTheFormatSays) {
  Bytes expanded;
  ASSERT_TRUE(ExpandStream(ToBytes(Deflate("abcabcabcabc")), kNoLimit, &expanded));
  EXPECT_EQ(expanded, Bytes({0b011, 4, 'a', 'b', 'c', 'a', 0x80, 3 - 1, 8 - 3, 0, 0}));
}

TEST(DeflateStreamTest, GivesBackTheStreamsOfZlib) {
  for (const size_t size : {0, 1, 200'000}) {
    const std::string content = MakeContent(size);
    for (const int strategy : {Z_DEFAULT_STRATEGY, Z_FILTERED, Z_HUFFMAN_ONLY, Z_RLE, Z_FIXED}) {
      for (int level = 0; level <= 9; ++level) {
        SCOPED_TRACE(testing::Message() << size << " " << strategy << " " << level);
        const std::string stream = Deflate(content, level, strategy);
        Bytes expanded, packed;
        ASSERT_EQ(ExpandStream(ToBytes(stream + "rest"), kNoLimit, &expanded), stream.size());
        ASSERT_TRUE(PackStream(expanded, stream.size(), &packed));
        EXPECT_TRUE(base::AsStringView(packed) == stream);
      }
    }
  }
}

TEST(DeflateStreamTest, KeepsPaddingThatIsNotZero) {
  // The stream consists of an empty stored block and an empty block with the fixed codes. Both have
  // padding bits that aren't 0.
  const Bytes stream = FromBits({{0, 3}, {0b10101, 5}, {0xFFFF0000, 32}, {3, 3}, {0, 7}, {45, 6}});
  Bytes expanded, packed;
  ASSERT_TRUE(ExpandStream(stream, kNoLimit, &expanded));
  ASSERT_TRUE(PackStream(expanded, kNoLimit, &packed));
  EXPECT_EQ(packed, stream);
}

TEST(DeflateStreamTest, RefusesHostileStreams) {
  // The first 17 bits of a block with Huffman codes of its own. They announce as few code lengths
  // as possible.
  constexpr std::pair<uint32_t, int> kOwnCodes = {0b101, 17};
  const std::pair<const char*, Bytes> kCases[] = {
      {"nothing", {}},
      {"unknown type", FromBits({{0b111, 3}, {0, 32}})},
      {"lengths disagree", FromBits({{1, 8}, {0xFFFF0001, 32}, {0, 8}})},
      {"stored bytes missing", FromBits({{1, 8}, {0xFFFD0002, 32}, {0, 8}})},
      {"too many words", FromBits({kOwnCodes, {01111, 12}, {0, 32}})},
      {"no words", FromBits({kOwnCodes, {0, 12}, {0, 32}})},
      {"repeats nothing", FromBits({kOwnCodes, {01001, 12}, {1, 32}})},
      {"repeats too far", FromBits({kOwnCodes, {01100, 12}, {0xFFFF, 32}})},
      {"length symbol 286", FromBits({{0b011, 3}, {0b01100011, 8}, {0, 32}})},
      {"distance symbol 30", FromBits({{0b011, 3}, {0b1000000, 7}, {0b01111, 5}, {0, 32}})}};
  for (const auto& [name, stream] : kCases) {
    Bytes expanded;
    EXPECT_FALSE(ExpandStream(stream, kNoLimit, &expanded)) << name;
  }
}

TEST(DeflateStreamTest, RefusesWhatIsCutOffTooLongOrHasMoreBehindIt) {
  const Bytes stream = ToBytes(Deflate(MakeContent(2000)));
  Bytes expanded;
  ASSERT_TRUE(ExpandStream(stream, kNoLimit, &expanded));
  const auto expands = [](ByteSpan in, size_t limit, Bytes out = {}) {
    return ExpandStream(in, limit, &out).has_value();
  };
  const auto packs = [](ByteSpan in, size_t limit, Bytes out = {}) {
    return PackStream(in, limit, &out);
  };
  for (size_t size = 0; size < stream.size(); ++size)
    EXPECT_FALSE(expands(ByteSpan(stream).first(size), kNoLimit)) << size;
  for (size_t size = 0; size < expanded.size(); ++size)
    EXPECT_FALSE(packs(ByteSpan(expanded).first(size), kNoLimit)) << size;
  EXPECT_FALSE(expands(stream, expanded.size() - 1));
  EXPECT_FALSE(packs(expanded, stream.size() - 1));
  expanded.push_back(0);
  EXPECT_FALSE(packs(expanded, kNoLimit));
}

TEST(DeflateStreamTest, WritesLittleMoreThanItMay) {
  // With level 0, the stream consists of stored blocks. The limit isn't checked within a block.
  const Bytes stream = ToBytes(Deflate(std::string(500'000, 'x'), 0));
  Bytes expanded, too_long, packed;
  ASSERT_TRUE(ExpandStream(stream, kNoLimit, &expanded));
  EXPECT_FALSE(ExpandStream(stream, 10, &too_long));
  EXPECT_LE(too_long.size(), 10 + kMaxOverrun);
  EXPECT_FALSE(PackStream(expanded, 10, &packed));
  EXPECT_LE(packed.size(), 10 + kMaxOverrun);
}

TEST(DeflateStreamTest, WhateverCanBePackedExpandsAgain) {
  const Bytes stream = ToBytes(Deflate(MakeContent(1500)));
  Bytes expanded;
  ASSERT_TRUE(ExpandStream(stream, kNoLimit, &expanded));
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    Bytes damaged = round % 2 ? stream : expanded, output, again, once_more;
    // In two of three rounds, damages one of the first 80 bytes, which contain the block's header
    // with the codes.
    damaged[random() % (round % 3 ? 80 : damaged.size())] ^= 1 << random() % 8;
    if (round % 2) {
      ExpandStream(damaged, kNoLimit, &output);
    } else if (PackStream(damaged, kNoLimit, &output)) {
      ASSERT_EQ(ExpandStream(output, kNoLimit, &again), output.size());
      ASSERT_TRUE(PackStream(again, kNoLimit, &once_more));
      EXPECT_EQ(once_more, output);
    }
  }
}

}  // namespace
}  // namespace puff
