/*
 * Tests patches from end to end: most tests make a patch with the test tools, apply it through
 * real files, and compare the status or the new file. The fixture keeps the files "old", "patch"
 * and "new" in its directory, and each call of Apply overwrites all three. Small archives serve
 * the tests that damage patches many times, while the output of the zip program shows that real
 * packages work and that their patches are small.
 */
#include "components/puff/puff_patch.h"

#include <random>

#include "base/process/launch.h"
#include "base/strings/string_util.h"
#include "components/exe_delta/testing/patch_writer.h"
#include "components/puff/deflate_stream.h"
#include "components/puff/testing/patch_maker.h"
#include "testing/file_fixture.h"
#include "testing/output.h"
#include "zip/testing/archive_builder.h"

namespace puff {
namespace {

using base::AsByteSpan;
using base::File;
using zip::testing::BuildArchive;
using zip::testing::LittleEndian;

// The same seed gives the same words, so a shorter text is a prefix of a longer one. The text ends
// with a whole word and can be a few bytes longer than `size`.
std::string MakeText(size_t size, unsigned seed) {
  std::mt19937 random(seed);
  std::string text;
  while (text.size() < size) text += "word" + std::to_string(random() % 5000) + " ";
  return text;
}

std::string MakePatch(const std::string& old_file, const std::string& new_file) {
  const Bytes patch = testing::MakePuffPatch(AsByteSpan(old_file), AsByteSpan(new_file));
  return {patch.begin(), patch.end()};
}

class PuffPatchTest : public ::testing::FileFixture {
 protected:
  PatchStatus Apply(const std::string& old_file, const std::string& patch) {
    Write("old", old_file);
    Write("patch", patch);
    return ApplyPuffPatch(File(Path("old"), File::FLAG_OPEN | File::FLAG_READ),
                          File(Path("patch"), File::FLAG_OPEN | File::FLAG_READ),
                          File(Path("new"), File::FLAG_CREATE_ALWAYS | File::FLAG_WRITE));
  }

  // Returns a package of three files: a short header, followed by the output of the zip program.
  std::string MakePackage(const std::string& program, int level) {
    Write("program", program);
    Write("same", MakeText(20000, 2));
    // The size of the program is the seed, so a program with another length also changes this
    // file, while "same" stays equal.
    Write("version", MakeText(300, program.size()));
    std::string archive;
    // The shell gets the directory as `$0` and the level as `$1`, so level 6 becomes `-q6`. The
    // name `-` sends the archive to the standard output.
    EXPECT_TRUE(base::GetAppOutput({"sh", "-c", "cd \"$0\" && zip -q$1 - program same version",
                                    Path("").value(), std::to_string(level)},
                                   &archive));
    return "header" + archive;
  }

  // In the new archive, "a" is shifted by one byte and "b" is cut short.
  const std::string old_ = BuildArchive({{"a", MakeText(900, 1)}, {"b", MakeText(900, 2)}});
  const std::string new_ = BuildArchive({{"a", "x" + MakeText(900, 1)}, {"b", MakeText(800, 2)}});
};

TEST_F(PuffPatchTest, GivesBackTheStreamsOfTheZipProgram) {
  for (int level = 1; level <= 9; ++level)
    EXPECT_EQ(testing::FindStreams(AsByteSpan(MakePackage(MakeText(300'000, 1), level))).size(),
              3u);
}

TEST_F(PuffPatchTest, TwentyEditsMakeASmallPatch) {
  std::string program = MakeText(8'000'000, 1);
  const std::string old_package = MakePackage(program, 6);
  // Each edit adds 7 bytes, so all later content moves 20 times, by 140 bytes in the end. The
  // patch may still have at most 2% of the package's size.
  for (int i = 0; i < 20; ++i) program.insert(i * 400'000 + 7, "an edit");
  const std::string new_package = MakePackage(program, 6);
  const std::string patch = MakePatch(old_package, new_package);
  EXPECT_LT(patch.size(), new_package.size() / 50);
  ASSERT_EQ(Apply(old_package, patch), PatchStatus::kOk);
  EXPECT_TRUE(Read("new") == new_package);
}

TEST_F(PuffPatchTest, PatchesFilesWithoutStreams) {
  for (const auto& [from, to] : {std::pair<std::string, std::string>("plain text", new_),
                                 {old_, "plain text"},
                                 {old_, old_}}) {
    ASSERT_EQ(Apply(from, MakePatch(from, to)), PatchStatus::kOk);
    EXPECT_EQ(Read("new"), to);
  }
}

TEST_F(PuffPatchTest, ChecksEveryNumber) {
  const std::string patch = MakePatch(old_, new_);
  ASSERT_EQ(Apply(old_, patch), PatchStatus::kOk);
  using enum PatchStatus;
  // The positions of the two lists of streams, and of the size of the `exe_delta` patch, in units
  // of 4 bytes. Each list consists of the number of streams (2) and three numbers for each stream.
  constexpr int kOld = 2, kNew = 9, kDeltaSize = 16;
  // The status shows which step notices the number. `kOld + 2` is the packed size of the first old
  // stream: with 100,000, it overlaps the second stream, and ReadStreams refuses the patch. `kOld
  // + 4` is the offset of the second stream: a large one keeps the order, so only MakeImage finds
  // that it lies outside the old file. In the new list, the same change fails in WriteFileOfImage.
  const struct {
    int index;
    PatchStatus status;
  } kCases[] = {
      {0, kInvalidPatch},           {1, kInvalidPatch},           {kOld, kInvalidPatch},
      {kOld + 2, kInvalidPatch},    {kOld + 4, kWrongOldFile},    {kOld + 5, kWrongOldFile},
      {kOld + 6, kWrongOldFile},    {kNew, kInvalidPatch},        {kNew + 1, kInvalidPatch},
      {kNew + 4, kInvalidNewImage}, {kNew + 5, kInvalidNewImage}, {kNew + 6, kInvalidNewImage},
      {kDeltaSize, kInvalidPatch}};
  for (const auto& [index, status] : kCases) {
    for (const uint32_t number : {100'000u, UINT32_MAX}) {
      EXPECT_EQ(Apply(old_, std::string(patch).replace(index * 4, 4, LittleEndian(number, 4))),
                status)
          << index;
    }
  }
  EXPECT_EQ(Apply(old_, patch + "x"), kInvalidPatch);
  EXPECT_EQ(Apply(new_, patch), kWrongOldFile);
  // The streams still fit into this file, so the image can be built, and only CheckOldImage
  // notices the extra byte.
  EXPECT_EQ(Apply(old_ + "x", patch), kWrongOldFile);
  EXPECT_EQ(ApplyPuffPatch(File(), File(), File()), kFileReadError);
}

// Without a reservation, a vector doubles its memory whenever it is full. The heap would refuse
// that for images of more than 1 GiB.
TEST_F(PuffPatchTest, MakesRoomForAWholeImageAtOnce) {
  const std::string package = MakePackage(MakeText(2'000'000, 1), 6);
  const ByteSpan file = AsByteSpan(package);
  Bytes image;
  ASSERT_TRUE(MakeImage(file, testing::FindStreams(file), &image));
  EXPECT_LE(image.capacity(), image.size() + kMaxOverrun);
}

TEST_F(PuffPatchTest, RefusesANewImageThatIsTooLargeForTheHeap) {
  // The first size is the greatest that MakeRoom allows, so the patch gets as far as the check of
  // the old file. One byte more fails before that.
  for (const auto& [size, status] : {std::pair(2'000'000'000u, PatchStatus::kWrongOldFile),
                                     {2'000'000'001u, PatchStatus::kInvalidPatch}}) {
    // An `exe_delta` patch for an old image of `size` bytes. The old file is shorter, so even a
    // patch with an allowed size fails.
    exe_delta::testing::ElementStreams copy;
    copy.match = {{0, size}, {0, size}};
    copy.SetEquivalences({{0, 0, size}});
    Bytes delta = exe_delta::testing::WritePatch({}, {}, {copy});
    // The patch was written for empty images, so its size fields are set afterwards.
    for (const size_t size_field : {8, 16})
      exe_delta::MutableByteView(delta).Write<uint32_t>(size_field, size);
    // These 16 bytes are the magic, the version and two stream counts of 0.
    const std::string no_streams = MakePatch("old", "new").substr(0, 16);
    EXPECT_EQ(Apply("old", no_streams + LittleEndian(delta.size(), 4) +
                               std::string(base::AsStringView(testing::Compress(delta)))),
              status);
  }
}

TEST_F(PuffPatchTest, ReportsAnOutputThatCannotBeWritten) {
  ASSERT_EQ(Apply(old_, MakePatch(old_, new_)), PatchStatus::kOk);
  const auto read_only = [&](const char* name) {
    return File(Path(name), File::FLAG_OPEN | File::FLAG_READ);
  };
  // "new" exists since the call above, so this file opens and is valid. The error comes from the
  // first write instead of the check at the start.
  EXPECT_EQ(ApplyPuffPatch(read_only("old"), read_only("patch"), read_only("new")),
            PatchStatus::kFileWriteError);
}

TEST_F(PuffPatchTest, ADamagedPatchFailsOrGivesTheNewFile) {
  const std::string patch = MakePatch(old_, new_);
  for (size_t at = 0; at < patch.size(); ++at) {
    std::string damaged = patch;
    // The flipped bit changes with the position: byte 10 gets bit 2 flipped.
    damaged[at] ^= 1 << at % 8;
    bool is_applied = false;
    ::testing::StderrOf([&] { is_applied = Apply(old_, damaged) == PatchStatus::kOk; });
    // "new" must be read here, because the next call of Apply overwrites it. A flipped bit may be
    // harmless, but a shortened patch must always fail.
    EXPECT_TRUE(!is_applied || Read("new") == new_) << at;
    EXPECT_NE(Apply(old_, patch.substr(0, at)), PatchStatus::kOk) << at;
  }
}

}  // namespace
}  // namespace puff
