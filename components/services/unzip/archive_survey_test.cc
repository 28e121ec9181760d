/*
 * Tests the survey functions with archives on disk, since they take open files. Most archives are
 * built in memory and then written. The encrypted ones come from an installed 7-Zip program.
 */
#include "components/services/unzip/archive_survey.h"

#include "base/process/launch.h"
#include "testing/file_fixture.h"
#include "zip/testing/archive_builder.h"

namespace unzip {
namespace {

using base::File;
using zip::testing::BuildArchive;
using zip::testing::LittleEndian;
using zip::testing::TestEntry;

class ArchiveSurveyTest : public testing::FileFixture {
 protected:
  // Each call writes to the same path, so a returned file should be used before the next call.
  File FileWith(const std::string& content) {
    Write("archive", content);
    return File(Path("archive"), File::FLAG_OPEN | File::FLAG_READ);
  }
};

TEST_F(ArchiveSurveyTest, KnowsShiftJisFromEverythingElse) {
  const std::string japanese =  // "新しいテキストのファイルですこれは"
      "\x90\x56\x82\xb5\x82\xa2\x83\x65\x83\x4c\x83\x58\x83\x67\x82\xcc\x83\x74\x83\x40\x83\x43"
      "\x83\x8b\x82\xc5\x82\xb7\x82\xb1\x82\xea\x82\xcd";
  EXPECT_EQ(DetectEncoding(FileWith(BuildArchive({{"a.txt"}, {japanese}}))), Encoding::kShiftJis);
  // In turn: plain ASCII, UTF-8, bytes of another code page, an archive without names, and no
  // archive at all. The German name is split because a hex escape would take the following "e" as
  // a further digit.
  for (const std::string& archive :
       {BuildArchive({{"a.txt"}}), BuildArchive({{"新しいテキストのファイルです"}}),
        BuildArchive({{"Gr\x94\xe1"
                       "e der Datei.txt"}}),
        BuildArchive({}), std::string("text")})
    EXPECT_EQ(DetectEncoding(FileWith(archive)), Encoding::kUnknown) << archive;
}

TEST_F(ArchiveSurveyTest, AddsTheSizesUpToTheFirstBadOne) {
  // In a zip archive, a 32-bit size of `UINT32_MAX` refers to the Zip64 extra field. That field
  // has the ID 1, the length 8 and then the 64-bit size.
  const auto stating = [](uint64_t size) {
    return TestEntry{
        .name = "large",
        .stated_size = UINT32_MAX,
        .extra_field = LittleEndian(1, 2) + LittleEndian(8, 2) + LittleEndian(size, 8)};
  };
  // The first entry always adds 3 bytes. Then 2^40 still fits, but `INT64_MAX` is more than the
  // `INT64_MAX - 3` that are left, and `UINT64_MAX` is too large in any case.
  const std::pair<std::string, ExtractedInfo> kCases[] = {
      {BuildArchive({}), {true, 0}},
      {BuildArchive({{"a", "123"}, stating(1ull << 40)}), {true, (1ull << 40) + 3}},
      {BuildArchive({{"a", "123"}, stating(INT64_MAX)}), {false, 3}},
      {BuildArchive({{"a", "123"}, stating(UINT64_MAX)}), {false, 3}},
      {"text", {false, 0}}};
  for (const auto& [archive, info] : kCases) EXPECT_EQ(GetExtractedSize(FileWith(archive)), info);
}

TEST_F(ArchiveSurveyTest, TellsHowEntriesAreEncrypted) {
  Write("secret", "12345");
  // 7-Zip is called "7zz" in some releases of Debian and "7z" in others.
  const std::string script = "$(command -v 7zz || command -v 7z) a -pword -mem=$0 \"$1\" \"$2\"";
  for (const std::string method : {"ZipCrypto", "AES256"}) {
    std::string output;
    // `sh -c` assigns the arguments after the script to `$0`, `$1` and `$2`, so the method arrives
    // as `$0`.
    ASSERT_TRUE(base::GetAppOutput(
        {"sh", "-c", script, method, Path(method + ".zip").value(), Path("secret").value()},
        &output));
    // The size is that of the five characters before encryption. Both methods set `is_encrypted`,
    // but only AES256 sets the last member.
    EXPECT_EQ(GetExtractedSize(FileWith(Read(method + ".zip"))),
              ExtractedInfo({true, 5, true, method == "AES256"}));
  }
}

}  // namespace
}  // namespace unzip
