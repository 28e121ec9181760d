/*
 * Compresses strings with the helpers for test archives and checks that the decoder restores them,
 * tells its failures apart and refuses excessive sizes before it allocates.
 */
#include "zip/gzip.h"

#include <gtest/gtest.h>

#include "base/strings/string_util.h"
#include "zip/testing/archive_builder.h"

namespace zip {
namespace {

using base::AsByteSpan;

std::string Gzip(const std::string& content) { return testing::Deflate(content, 9, 0, 31); }

TEST(GzipTest, DecodesWholeStreams) {
  for (const std::string& content :
       {std::string(), std::string("text"), std::string(5 << 20, 'a')}) {
    // The old text would show if empty content left the output unchanged.
    std::string output = "old";
    EXPECT_TRUE(GunzipToString(AsByteSpan(Gzip(content)), &output));
    EXPECT_TRUE(output == content) << content.size();
  }
  std::string output;
  // The added bytes state a size of 5, but "text" has 4 bytes. Decoding succeeds, and only the
  // comparison of the lengths fails.
  EXPECT_FALSE(GunzipToString(AsByteSpan(Gzip("text") + std::string("\5\0\0\0", 4)), &output));
}

TEST(GzipTest, TellsDamageFromLackOfRoom) {
  const std::string stream = Gzip("0123456789");
  const struct {
    std::string stream;
    size_t room;
    // The second stream lacks one byte of its trailer: all ten digits can be decoded, but it still
    // counts as truncated. The third is a zlib stream.
    int status;
  } kCases[] = {{stream + "garbage", 20, 0},
                {stream.substr(0, stream.size() - 1), 20, -3},
                {testing::Deflate("0123456789", 9, 0, 15), 20, -3},
                {stream, 5, -5}};
  for (const auto& [bytes, room, status] : kCases) {
    std::vector<uint8_t> output(room);
    size_t length = 0;
    EXPECT_EQ(InflateGzipBuffer(output, &length, AsByteSpan(bytes)), status);
    EXPECT_EQ(length, status == 0 ? 10u : 0u);
  }
}

TEST(GzipTest, TakesNoMemoryForAnExcessiveSize) {
  std::string output;
  EXPECT_FALSE(GunzipToString(AsByteSpan(Gzip(std::string((64 << 20) + 1, 'a'))), &output));
  // The last four bytes now state 0x7fffffff, almost 2 GiB. The output stays empty because the
  // size is refused before `resize`.
  EXPECT_FALSE(GunzipToString(AsByteSpan(Gzip("text") + "\xff\xff\xff\x7f"), &output));
  EXPECT_EQ(output.size(), 0u);
  EXPECT_FALSE(GunzipToString(AsByteSpan("abc"), &output));
}

}  // namespace
}  // namespace zip
