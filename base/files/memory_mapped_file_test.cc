/*
 * Checks which regions of a file can be mapped, which access modes let a write through the mapping
 * reach the file, and how a mapping lengthens a file. Each test writes a file "f", maps it and
 * compares the mapped bytes, or the file's content afterwards, with the expected text.
 */
#include "base/files/memory_mapped_file.h"

#include "base/strings/string_util.h"
#include "testing/file_fixture.h"

namespace base {
namespace {

using MemoryMappedFileTest = testing::FileFixture;

constexpr uint32_t kReadWrite = File::FLAG_OPEN_ALWAYS | File::FLAG_READ | File::FLAG_WRITE;

TEST_F(MemoryMappedFileTest, MapsRegionsThatLieInTheFile) {
  std::string content(10000, 'x');
  content.replace(5000, 5, "hello");
  Write("f", content);
  // 5000 is no multiple of the usual 4096-byte page, so `data()` has to point into the middle of a
  // page. In the last two cases, offset plus size overflows: 1 + SIZE_MAX wraps to 0.
  const struct {
    MemoryMappedFile::Region region;
    std::string_view content;  // Empty if mapping fails.
  } cases[] = {
      {{5000, 5}, "hello"}, {{9999, 1}, "x"},     {{0, 0}, content},
      {{9999, 2}, ""},      {{20000, 1}, ""},     {{5000, 0}, ""},
      {{-1, 1}, ""},        {{INT64_MAX, 2}, ""}, {{1, SIZE_MAX}, ""},
  };
  for (const auto& [region, expected] : cases) {
    MemoryMappedFile mapping;
    EXPECT_EQ(mapping.Initialize(File(Path("f"), kReadWrite), region, MemoryMappedFile::READ_ONLY),
              !expected.empty())
        << region.offset << " " << region.size;
    EXPECT_EQ(AsStringView(mapping.bytes()), expected);
  }
}

TEST_F(MemoryMappedFileTest, WritesWhereTheAccessSaysSo) {
  constexpr struct {
    MemoryMappedFile::Access access;
    std::string_view content;
  } kCases[] = {{MemoryMappedFile::READ_WRITE, "Abc"}, {MemoryMappedFile::READ_WRITE_COPY, "abc"}};
  for (const auto& [access, content] : kCases) {
    Write("f", "abc");
    MemoryMappedFile mapping;
    ASSERT_TRUE(mapping.Initialize(File(Path("f"), kReadWrite), access));
    mapping.data()[0] = 'A';
    EXPECT_EQ(Read("f"), content);
    EXPECT_FALSE(mapping.Initialize(File(Path("f"), kReadWrite), access));
    EXPECT_TRUE(mapping.IsValid());
  }
}

TEST_F(MemoryMappedFileTest, LengthensTheFileOnRequest) {
  Write("f", "abc");
  constexpr MemoryMappedFile::Region kRegion = {5000, 10};
  {
    MemoryMappedFile mapping;
    ASSERT_TRUE(mapping.Initialize(File(Path("f"), kReadWrite), kRegion,
                                   MemoryMappedFile::READ_WRITE_EXTEND));
    mapping.data()[9] = '!';
  }
  // Byte 9 of the region is byte 5009 of the file, so 3 old bytes, 5006 zeros and the "!" make
  // 5010.
  EXPECT_EQ(Read("f"), "abc" + std::string(5006, '\0') + "!");
  MemoryMappedFile empty;
  // FLAG_OPEN_ALWAYS creates "new", so this fails because the file is empty, not because it is
  // missing.
  EXPECT_FALSE(empty.Initialize(File(Path("new"), kReadWrite)));
  EXPECT_FALSE(empty.Initialize(File()));
  EXPECT_FALSE(empty.IsValid());
}

}  // namespace
}  // namespace base
