#include "components/services/unzip/xz_decoder.h"

#include <random>

#include "base/process/launch.h"
#include "testing/file_fixture.h"

namespace unzip {
namespace {

using base::File;

class XzDecoderTest : public testing::FileFixture {
 protected:
  std::string Encode(const std::string& content) {
    Write("plain", content);
    std::string stream;
    EXPECT_TRUE(base::GetAppOutput({"xz", "-1c", Path("plain").value()}, &stream));
    return stream;
  }

  bool Decode(const std::string& stream, const char* output = "decoded") {
    Write("encoded", stream);
    return DecodeXz(File(Path("encoded"), File::FLAG_OPEN | File::FLAG_READ),
                    File(Path(output), File::FLAG_CREATE_ALWAYS | File::FLAG_WRITE));
  }
};

TEST_F(XzDecoderTest, DecodesOneStreamAfterTheOther) {
  std::mt19937 random(1);
  std::string noise(300'000, '\0');
  for (char& byte : noise) byte = random();
  const std::string zeroes(2'000'000, '\0');
  ASSERT_TRUE(Decode(Encode(noise) + Encode("") + Encode(zeroes)));
  EXPECT_TRUE(Read("decoded") == noise + zeroes);
}

TEST_F(XzDecoderTest, SucceedsOnlyAtTheEndOfAStream) {
  const std::string stream = Encode("some text");
  for (size_t size = 0; size < stream.size(); ++size) {
    EXPECT_FALSE(Decode(stream.substr(0, size))) << size;
    std::string damaged = stream;
    damaged[size] ^= 1;
    EXPECT_FALSE(Decode(damaged)) << size;
  }
  EXPECT_FALSE(Decode(stream + "garbage"));
  EXPECT_FALSE(Decode(stream, "missing/decoded"));
}

TEST_F(XzDecoderTest, FailsOnAFullDisk) {
  const testing::SmallDisk disk(Path("disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_FALSE(Decode(Encode(std::string(1 << 20, 'a')), "disk/decoded"));
}

}  // namespace
}  // namespace unzip
