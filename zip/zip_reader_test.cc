/*
 * Checks the reader against archives that are built in memory and written to a file. Most tests
 * call `Open`, which writes an archive with one entry and reads that entry, and then compare its
 * fields or extract it through `reader_`. The test with many entries uses its own readers, because
 * it must walk to the end.
 */
#include "zip/zip_reader.h"

#include <zlib.h>

#include "testing/file_fixture.h"
#include "zip/testing/archive_builder.h"

namespace zip {
namespace {

using testing::BuildArchive;
using testing::LittleEndian;
using testing::TestEntry;

class ZipReaderTest : public ::testing::FileFixture {
 protected:
  // Creates an archive that contains only `entry`. Opens the archive with `reader_`, and returns
  // the entry that `reader_` finds.
  const ZipReader::Entry* Open(const TestEntry& entry, const std::string& encoding = "") {
    Write("archive", BuildArchive({entry}));
    // Closes when `Open` returns, so later extractions also show that the reader doesn't need the
    // caller's handle.
    const base::File file(Path("archive"), base::File::FLAG_OPEN | base::File::FLAG_READ);
    // Destroys the previous reader, and with it the entry that an earlier call returned.
    reader_.emplace(encoding);
    EXPECT_TRUE(reader_->OpenFromPlatformFile(file.GetPlatformFile()));
    return reader_->Next();
  }

  std::optional<ZipReader> reader_;
};

TEST_F(ZipReaderTest, MakesNamesSafe) {
  // "..\a" keeps its dots because only a whole component is renamed. 0xC0 0xAE is an overlong form
  // of "." and invalid in UTF-8, so each byte becomes U+FFFD instead of acting as part of "..".
  const struct {
    std::string name, path;
    bool is_unsafe = false;
  } kCases[] = {{"a//b", "a/b"},
                {"../../etc/x", "UP/UP/etc/x"},
                {"/abs/x", "ROOT/abs/x"},
                {"//", "ROOT/"},
                {"./a/../", "DOT/a/UP/"},
                {"...", "..."},
                {"..\\a:\t", "..\uFFFDa\uFFFD\uFFFD"},
                {"\xC0\xAE\xC0\xAE/é", "\uFFFD\uFFFD\uFFFD\uFFFD/é"},
                {"a/..", "a/UP", true},
                {"/.", "ROOT/DOT", true},
                {"", "", true}};
  for (const auto& [name, path, is_unsafe] : kCases) {
    const ZipReader::Entry* entry = Open({name});
    ASSERT_TRUE(entry) << name;
    EXPECT_EQ(entry->raw_path, name);
    EXPECT_EQ(entry->path.value(), path);
    EXPECT_EQ(entry->is_unsafe, is_unsafe) << name;
    EXPECT_EQ(entry->is_directory, path.ends_with('/')) << name;
    EXPECT_FALSE(entry->last_modified);
  }
}

TEST_F(ZipReaderTest, ConvertsNames) {
  // In Shift_JIS, the second byte of "表" is 0x5C, which is a backslash in ASCII. It must not be
  // replaced as a backslash would be.
  EXPECT_EQ(Open({"\x95\x5C\x8E\xA6"}, "Shift_JIS")->path.value(), "表示");
  // This field holds a version, the checksum of the name in the header, and the real name in
  // UTF-8. `renamed` sets no name, so the checksum covers no bytes.
  const std::string field = "\1" + LittleEndian(crc32(0, Z_NULL, 0), 4) + "größe";
  const TestEntry renamed = {.extra_field = "up" + LittleEndian(field.size(), 2) + field};
  EXPECT_EQ(Open(renamed)->path.value(), "größe");

  // `Open` still expects the archive to open, since the encoding is first used in `Next`.
  EXPECT_FALSE(Open({"a"}, "no such encoding"));
  EXPECT_FALSE(reader_->ok());
}

TEST_F(ZipReaderTest, KnowsTheTimesThatNeedNoZone) {
  // Windows counts units of 100 ns from 1601, which is 11,644,473,600 seconds before 1970. Hence
  // the factor of 10'000'000 below.
  constexpr int64_t kWindowsSeconds = 11'644'473'600 + 1'600'000'000;
  const std::string unix_time = LittleEndian(1'600'000'000, 4);
  const std::string windows_time = std::string(4, '\0') + std::string("\1\0\x18\0", 4) +
                                   LittleEndian(kWindowsSeconds * 10'000'000, 8);
  // In "UT", bit 0 of the first byte announces the time of modification and bit 1 that of the last
  // access, so "\2" must give no time. "UX" stores the access time first; it is 0 here, so mixing
  // up the two would show.
  const struct {
    const char* name;
    std::string id, field;
    bool has_time;
  } kCases[] = {{"Unix", "UT", "\1" + unix_time, true},
                {"only when it was last used", "UT", "\2" + unix_time, false},
                {"cut off", "UT", "\1" + unix_time.substr(1), false},
                {"old Unix, as from a Mac", "UX", LittleEndian(0, 4) + unix_time, true},
                {"Windows", LittleEndian(10, 2), windows_time, true}};
  for (const auto& [name, id, field, has_time] : kCases) {
    const auto* entry =
        Open({.name = "a", .extra_field = id + LittleEndian(field.size(), 2) + field});
    ASSERT_TRUE(entry) << name;
    const auto time = base::Time::UnixEpoch() + base::Seconds(1'600'000'000);
    EXPECT_EQ(entry->last_modified, has_time ? std::optional(time) : std::nullopt) << name;
  }
}

TEST_F(ZipReaderTest, ExtractsOnlyWhatIsWholeAndWithinTheLimit) {
  // Returns a zip64 field with one number. Such a field contains only the numbers for which the
  // entry's header has 0xFFFFFFFF.
  const auto zip64_field = [](uint64_t number) {
    return LittleEndian(1, 2) + LittleEndian(8, 2) + LittleEndian(number, 8);
  };
  // The 7 in the zip64 field must be ignored, because the header itself states the size; otherwise
  // the 5 bytes would seem too short. The damaged entry may write all 5 bytes, as the checksum can
  // be compared only at the end.
  const struct {
    const char* name;
    TestEntry entry;
    uint64_t limit;
    bool succeeds;
    size_t most_written;
  } kCases[] = {
      {"at the limit", {"a", "12345"}, 5, true, 5},
      {"above the limit", {"a", "12345"}, 4, false, 4},
      {"no room at all", {"a", "12345"}, 0, true, 0},
      {"size in zip64",
       {.name = "a", .content = "12345", .stated_size = UINT32_MAX, .extra_field = zip64_field(5)},
       99,
       true,
       5},
      {"zip64 without the size",
       {.name = "a", .content = "12345", .extra_field = zip64_field(7)},
       99,
       true,
       5},
      {"shorter than stated", {.name = "a", .content = "12345", .stated_size = 6}, 99, false, 5},
      {"longer than stated", {.name = "a", .content = "12345", .stated_size = 2}, 99, false, 2},
      {"damaged", {.name = "a", .content = "12345", .stated_checksum = 1}, 99, false, 5}};
  for (const auto& [name, entry, limit, succeeds, most_written] : kCases) {
    ASSERT_TRUE(Open(entry)) << name;
    // These 3 bytes must disappear even if the extraction fails. If they stayed, they would exceed
    // the 2 bytes allowed for "longer than stated".
    std::string output = "old";
    EXPECT_EQ(reader_->ExtractCurrentEntryToString(limit, &output), succeeds) << name;
    EXPECT_LE(output.size(), most_written) << name;
    if (succeeds) {
      EXPECT_EQ(output, entry.content.substr(0, limit)) << name;
    }
  }
}

// Most packers store only the lowest 16 bits of the number of entries. So the reader must also find
// entries that this number doesn't include.
TEST_F(ZipReaderTest, ReadsMoreEntriesThanCanBeCounted) {
  // The lowest 16 bits of 65'537 are 1, so a reader that relied on them would stop after one
  // entry.
  std::vector<TestEntry> entries(65'537, {"a"});
  entries.back().name = "last";
  const std::string archive = BuildArchive(entries);
  std::string damaged = archive;
  // Turns the "P" in the signature of the last directory header into "Q". The reader must report
  // an error after 65'536 entries and not take this for the end.
  damaged[damaged.rfind("PK\1\2")] ^= 1;
  for (const bool is_whole : {true, false}) {
    Write("archive", is_whole ? archive : damaged);
    const base::File file(Path("archive"), base::File::FLAG_OPEN | base::File::FLAG_READ);
    ZipReader reader;
    ASSERT_TRUE(reader.OpenFromPlatformFile(file.GetPlatformFile()));
    size_t count = 0;
    while (reader.Next()) ++count;
    EXPECT_EQ(count, is_whole ? 65'537 : 65'536);
    EXPECT_EQ(reader.ok(), is_whole);
  }
}

TEST_F(ZipReaderTest, EmptiesALentFileAfterAnError) {
  base::File file(Path("output"), base::File::FLAG_CREATE | base::File::FLAG_WRITE);
  FileWriterDelegate writer(&file);
  ASSERT_TRUE(Open({"a", "12345"}));
  // Four of the five bytes are written before the limit stops the extraction, so a length of 0
  // shows that `OnError` has run. The lent file stays open and can still be measured.
  EXPECT_FALSE(reader_->ExtractCurrentEntry(writer, 4));
  EXPECT_EQ(file.GetLength(), 0);
}

}  // namespace
}  // namespace zip
