#include "base/files/read_stream.h"

#include <unistd.h>

#include <string>
#include <vector>

#include "testing/file_fixture.h"

namespace base {
namespace {

using ReadStreamTest = testing::FileFixture;

TEST_F(ReadStreamTest, ReadsFromTheStartUpToTheLimit) {
  std::string text(100'000, 'x');
  text.back() = 'y';
  Write("file", text);
  // The second stream is in memory and doesn't tell its size.
  for (FILE* stream : {OpenFile(Path("file"), "rb"), fmemopen(text.data(), text.size(), "rb")}) {
    for (const size_t limit : {size_t{0}, text.size() - 1, text.size(), SIZE_MAX}) {
      std::vector<uint8_t> bytes;
      const auto resize = [&](size_t size) {
        bytes.resize(size);
        return std::span(bytes);
      };
      EXPECT_EQ(ReadStreamToSpanWithMaxSize(stream, limit, resize), limit >= text.size());
      EXPECT_TRUE(std::string(bytes.begin(), bytes.end()) == text.substr(0, limit)) << limit;
    }
    fclose(stream);
  }
}

TEST(ReadFromFDTest, ReadsAllOrFails) {
  Pipe pipe;
  ASSERT_EQ(write(pipe.write_end.get(), "abcde", 5), 5);
  pipe.write_end.reset();
  char buffer[4] = {};
  EXPECT_TRUE(ReadFromFD(pipe.read_end.get(), buffer, 3));
  EXPECT_STREQ(buffer, "abc");
  EXPECT_FALSE(ReadFromFD(pipe.read_end.get(), buffer, 3));
}

}  // namespace
}  // namespace base
