/*
 * Reads intact, damaged, missing and unreadable files through `JSONFileValueDeserializer` and
 * checks the result, error code, message and read size of each.
 */
#include "base/values/json_deserializer.h"

#include "base/values/json_reader.h"
#include "testing/file_fixture.h"

namespace base {
namespace {

using JsonDeserializerTest = testing::FileFixture;

TEST_F(JsonDeserializerTest, FileErrorsAreToldApart) {
  ASSERT_TRUE(CreateDirectory(Path("folder")));
  // The byte order mark counts towards the size: 3 bytes and the 3 of "[1]" make 6.
  Write("valid", "\xEF\xBB\xBF[1]");
  Write("damaged", "[1");
  Write("empty", "");
  // A link to itself exists but can't be opened, so it must not be reported as absent.
  ASSERT_TRUE(CreateSymbolicLink(FilePath("circle"), Path("circle")));

  const struct {
    const char* name;
    int code;
    std::string message;
    size_t size;
  } kCases[] = {
      {"valid", 0, "", 6},
      {"damaged", kJsonErrorInvalidFormat,
       "expected a comma or the closing bracket at line 1 column 3", 2},
      {"empty", kJsonErrorInvalidFormat, "unexpected end of the text at line 1 column 1", 0},
      {"absent", kJsonErrorNoSuchFile, "File doesn't exist.", 0},
      {"valid/below", kJsonErrorNoSuchFile, "File doesn't exist.", 0},
      {"circle", kJsonErrorCannotReadFile, "Can't read file.", 0},
      {"folder", kJsonErrorCannotReadFile, "Can't read file.", 0},
  };
  for (const auto& [name, expected_code, expected_message, size] : kCases) {
    JSONFileValueDeserializer file(Path(name), kJsonParseExtensions);
    // On success both variables must keep these initial values, which the first case expects.
    int code = 0;
    std::string message;
    EXPECT_EQ(file.Deserialize(&code, &message) != nullptr, expected_code == 0) << name;
    EXPECT_EQ(code, expected_code) << name;
    EXPECT_EQ(message, expected_message) << name;
    EXPECT_EQ(file.LastReadSize(), size) << name;
    // Both pointers may be null, and a second read must have the same outcome.
    EXPECT_EQ(file.Deserialize(nullptr, nullptr) != nullptr, expected_code == 0) << name;
  }
}

}  // namespace
}  // namespace base
