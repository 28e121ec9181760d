/*
 * Runs patches on real files in a temporary directory, and compares the status, the resulting file
 * and the exact log text. The tests are tables: each row writes its input files anew, so rows
 * don't depend on what an earlier one left behind. One test goes through
 * `ApplyExeDeltaMappedFiles`, because only that function can be told the path of the new file.
 */
#include "components/exe_delta/exe_delta_integration.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/patch_maker.h"

namespace exe_delta {
namespace {

using testing::Bytes;

// The old text has 37 bytes and the new one 47, so the sizes of the two files differ as well.
constexpr std::string_view kOld = "What the old file says, line by line.";
constexpr std::string_view kNew = "What the new file says, line by line, and more.";

Bytes AsBytes(std::string_view text) { return Bytes(text.begin(), text.end()); }

// Returns a string, so that patches fit into the same tables and the same `Open` as plain text. It
// is built from iterators and therefore keeps zero bytes.
std::string GoodPatch() {
  const Bytes patch = testing::MakePatch(AsBytes(kOld), AsBytes(kNew), ExecutableType::kNoOp);
  return std::string(patch.begin(), patch.end());
}

class ExeDeltaFilesTest : public ::testing::Test {
 protected:
  // A failed `ASSERT_TRUE` here keeps the test body from running without a directory.
  void SetUp() override { ASSERT_TRUE(directory_.CreateUniqueTempDir()); }

  base::FilePath Path(std::string_view name) const { return directory_.GetPath().Append(name); }

  // Replaces the content on each call. The file is open for writing too, because the new file is
  // mapped for both. `EXPECT_TRUE` is used since gtest's `ASSERT` macros need a function that
  // returns void.
  base::File Open(std::string_view name, std::string_view content) const {
    EXPECT_TRUE(base::WriteFile(Path(name), content));
    return base::File(Path(name),
                      base::File::FLAG_OPEN | base::File::FLAG_READ | base::File::FLAG_WRITE);
  }

  std::string Read(std::string_view name) const {
    std::string content;
    EXPECT_TRUE(base::ReadFileToString(Path(name), &content));
    return content;
  }

  base::ScopedTempDir directory_;
};

TEST_F(ExeDeltaFilesTest, BuildsTheNewFile) {
  // The empty file must grow to 47 bytes. The one with 100 bytes keeps its length, and its last 53
  // bytes stay 'x'.
  const struct {
    std::string before;
    std::string after;
  } kCases[] = {{"", std::string(kNew)},
                {std::string(100, 'x'), std::string(kNew) + std::string(100 - kNew.size(), 'x')}};
  for (const auto& [before, after] : kCases) {
    EXPECT_EQ(ApplyExeDeltaFiles(Open("old", kOld), Open("patch", GoodPatch()), Open("new", before),
                                 false),
              PatchStatus::kOk);
    EXPECT_EQ(Read("new"), after);
  }
}

TEST_F(ExeDeltaFilesTest, SaysWhichFileIsWrong) {
  std::string bad_patch = GoodPatch();
  // The first byte belongs to the header's `magic`, so reading stops before any element.
  bad_patch[0] = 'z';
  // This patch is read without an error, but its result is empty. The failure comes only when 0
  // bytes of the new file are to be mapped.
  const std::string patch_to_nothing = [] {
    const Bytes patch = testing::WritePatch(AsBytes(kOld), {}, {});
    return std::string(patch.begin(), patch.end());
  }();
  // An empty `closed_file` matches none of the names, so all three files are opened in those rows.
  const struct {
    std::string_view closed_file;
    std::string old_content;
    std::string patch;
    PatchStatus status;
    std::string log;
  } kCases[] = {
      {"patch", std::string(kOld), GoodPatch(), PatchStatus::kFileReadError,
       "Error with file patch_name: Invalid file.\n"},
      {"old", std::string(kOld), GoodPatch(), PatchStatus::kFileReadError,
       "Error with file old_name: Invalid file.\n"},
      {"new", std::string(kOld), GoodPatch(), PatchStatus::kFileWriteError,
       "Error with file new_name: Invalid file.\n"},
      {"", "", GoodPatch(), PatchStatus::kFileReadError,
       "Error with file old_name: Can't map file to memory.\n"},
      {"", std::string(kOld), "", PatchStatus::kFileReadError,
       "Error with file patch_name: Can't map file to memory.\n"},
      {"", std::string(kOld), patch_to_nothing, PatchStatus::kFileWriteError,
       "Error with file new_name: Can't map file to memory.\n"},
      {"", std::string(kOld), bad_patch, PatchStatus::kPatchReadError,
       "Patch contains invalid magic.\nError reading patch header.\n"},
      {"", "something else", GoodPatch(), PatchStatus::kInvalidOldImage,
       "Invalid old_image.\nFatal error encountered while applying patch.\n"},
  };
  // Each row expects only its own messages, so `Take` must also empty the capture.
  testing::LogCapture log;
  for (const auto& row : kCases) {
    const auto open = [&](std::string_view name, std::string_view content) {
      // A default-constructed `base::File` is invalid, which leads to "Invalid file." without
      // touching the disk.
      return name == row.closed_file ? base::File() : Open(name, content);
    };
    EXPECT_EQ(ApplyExeDeltaFiles(open("old", row.old_content), open("patch", row.patch),
                                 open("new", ""), false),
              row.status);
    EXPECT_EQ(log.Take(), row.log);
  }
}

TEST_F(ExeDeltaFilesTest, DeletesAnUnfinishedFileThatItCanName) {
  // The last row must be one that leaves the file in place, because the check after the loop reads
  // it.
  const struct {
    bool keep;
    bool placeholders;
    bool exists;
  } kCases[] = {{false, false, false}, {true, false, true}, {false, true, true}};
  testing::LogCapture discarded_log;
  for (const auto& [keep, placeholders, exists] : kCases) {
    PatchFileNames names;
    names.new_name = Path("new");
    names.placeholders = placeholders;
    EXPECT_EQ(ApplyExeDeltaMappedFiles(Open("old", "something else"), Open("patch", GoodPatch()),
                                       Open("new", ""), names, keep),
              PatchStatus::kInvalidOldImage);
    EXPECT_EQ(base::PathExists(Path("new")), exists);
  }
  // The mapping had extended the empty file to 47 bytes, and the old image was refused before
  // anything was written. So only zero bytes are there.
  EXPECT_EQ(Read("new"), std::string(kNew.size(), '\0'));
}

}  // namespace
}  // namespace exe_delta
