#include "components/exe_delta/exe_delta_apply.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>
#include <random>
#include <string_view>

#include "components/exe_delta/testing/format_checks.h"
#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/patch_maker.h"
#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta {
namespace {

using std::string_view_literals::operator""sv;
using testing::Bytes;
using testing::ElementStreams;

Bytes Range(size_t size, uint8_t first) {
  Bytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

// Applies a patch whose only element is `element`, and returns the new image.
Bytes Apply(const Bytes& old_image, const Bytes& new_image, ElementStreams element,
            PatchStatus expected_status = PatchStatus::kOk) {
  element.match.old_region = {0, old_image.size()};
  element.match.new_region = {0, new_image.size()};
  const Bytes patch = testing::WritePatch(old_image, new_image, {element});
  const auto reader = PatchReader::Create(patch);
  Bytes result(new_image.size());
  if (!reader) {
    ADD_FAILURE() << "The patch is malformed";
    return result;
  }
  EXPECT_EQ(ApplyImage(old_image, *reader, result), expected_status);
  return result;
}

// This patch is written byte by byte. Other tests make their patches with code that shares
// definitions with the reader, so they wouldn't notice a wrong definition.
TEST(ExeDeltaApplyTest, AppliesAPatchWrittenByHand) {
  constexpr std::string_view kPatch =
      "Zucc\2\0\7\0"                // The magic number, and version 2.7.
      "\x0A\0\0\0\xC6\xC7\x84\xA6"  // The size and the checksum of the old file.
      "\x0A\0\0\0\x68\xDD\x0A\xF2"  // The size and the checksum of the new file.
      "\1\0\0\0"                    // The number of elements.
      "\0\0\0\0\x0A\0\0\0"          // The element's range in the old file.
      "\0\0\0\0\x0A\0\0\0"          // The element's range in the new file.
      "NoOp\1\0"                    // The element's type and version.
      "\2\0\0\0\x0C\x13"            // Copy a piece from 6 on, and one from 10 bytes before its end.
      "\2\0\0\0\0\1"                // The gaps before the two pieces have 0 bytes and 1 byte.
      "\2\0\0\0\4\5"                // The pieces have 4 and 5 bytes.
      "\1\0\0\0-"                   // The byte for the gap.
      "\2\0\0\0\3\0"                // The copied bytes 3 and 4 have to be corrected.
      "\2\0\0\0\1\x11"              // The corrections are +1 and +17.
      "\0\0\0\0"                    // There are no references, so the next line has no effect.
      "\1\0\0\0\3\3\0\0\0\5\xC2\1"sv;
  constexpr std::string_view kOldImage = "0123456789", kNewImage = "678:-A1234";
  const auto as_bytes = [](std::string_view text) { return Bytes(text.begin(), text.end()); };
  const Bytes patch = as_bytes(kPatch);
  const auto reader = PatchReader::Create(patch);
  ASSERT_TRUE(reader);
  Bytes result(kNewImage.size());
  EXPECT_EQ(ApplyImage(as_bytes(kOldImage), *reader, result), PatchStatus::kOk);
  EXPECT_EQ(result, as_bytes(kNewImage));
}

TEST(ExeDeltaApplyTest, FillsGapsBetweenCopiedPieces) {
  ElementStreams element;
  element.SetEquivalences({{0, 4, 3}});
  element.extra_data = Range(7, 0xE0);
  const Bytes new_image = {0xE0, 0xE1, 0xE2, 0xE3, 10, 11, 12, 0xE4, 0xE5, 0xE6};
  EXPECT_EQ(Apply(Range(5, 10), new_image, element), new_image);
}

TEST(ExeDeltaApplyTest, CountsRawDeltasThroughAllCopiedBytes) {
  ElementStreams element;
  element.SetEquivalences({{0, 0, 2}, {0, 3, 5}});
  element.extra_data = {0};
  element.SetRawDeltas({{0, 0xFF}, {3, 5}});
  const Bytes new_image = {0, 2, 0, 1, 7, 3, 4, 5};
  EXPECT_EQ(Apply(Range(5, 1), new_image, element), new_image);
}

TEST(ExeDeltaApplyTest, SaysWhyAnElementFails) {
  const struct {
    const char* message;
    std::function<void(ElementStreams&)> change;
  } kCases[] = {
      // The patch has the source offset of a further piece, but not its length and destination. The
      // reader ignores this piece, and applying the patch fails.
      {"Found trailing equivalence and extra_data", [](auto& e) { e.src_shift.push_back(0); }},
      {"Error reading equivalences",
       [](auto& e) {
         e.SetRawDeltas({{5, 1}});
       }},
      {"Found trailing raw_delta",
       [](auto& e) {
         e.SetRawDeltas({{0, 0}, {1, 1}});
       }},
      {"Found trailing ref_delta_source", [](auto& e) { e.reference_delta.push_back(0); }},
      {"Failed to create Disassembler",
       [](auto& e) {
         e.match.type = ExecutableType::kZtf;
         e.version = 0xFFFF;
       }},
  };
  testing::LogCapture log;
  for (const auto& [message, change] : kCases) {
    ElementStreams element;
    element.SetEquivalences({{0, 0, 5}});
    change(element);
    Apply(Range(5, 1), Range(5, 1), element, PatchStatus::kElementFailed);
    EXPECT_EQ(log.Take(), std::string(message) + "\n");
  }
}

TEST(ExeDeltaApplyTest, LeavesTheBufferAloneWhenAnImageDoesNotFit) {
  const Bytes old_image = Range(5, 1), new_image = Range(6, 1);
  const Bytes patch = testing::MakePatch(old_image, new_image, ExecutableType::kNoOp);
  const auto reader = PatchReader::Create(patch);
  ASSERT_TRUE(reader);
  testing::LogCapture log;
  const struct {
    Bytes old_image;
    size_t new_size;
    PatchStatus status;
    const char* message;
  } kCases[] = {
      {Range(5, 2), 6, PatchStatus::kInvalidOldImage, "Invalid old_image.\n"},
      {Range(4, 1), 6, PatchStatus::kInvalidOldImage, "Invalid old_image.\n"},
      {old_image, 5, PatchStatus::kInvalidNewImage, "Invalid new_image.\n"},
      {old_image, 7, PatchStatus::kInvalidNewImage, "Invalid new_image.\n"},
  };
  for (const auto& [given_old_image, new_size, status, message] : kCases) {
    Bytes result(new_size);
    EXPECT_EQ(ApplyImage(given_old_image, *reader, result), status);
    EXPECT_EQ(result, Bytes(new_size));
    EXPECT_EQ(log.Take(), message);
  }
}

TEST(ExeDeltaApplyTest, FindsAWrongResult) {
  const Bytes old_image = Range(5, 1), new_image = Range(5, 2);
  ElementStreams element;
  element.SetEquivalences({{0, 0, 5}});
  testing::LogCapture log;
  Apply(old_image, new_image, element, PatchStatus::kInvalidNewImage);
  EXPECT_EQ(log.Take(), "Invalid new_image.\n");
}

// Returns random bytes, and a second version in which pieces are moved, removed, inserted and
// changed.
std::pair<Bytes, Bytes> MakeRawImages() {
  std::minstd_rand random(7);
  Bytes old_image(5000);
  std::ranges::generate(old_image, [&] { return static_cast<uint8_t>(random()); });
  Bytes new_image = old_image;
  std::rotate(new_image.begin() + 100, new_image.begin() + 900, new_image.begin() + 3000);
  new_image.erase(new_image.begin() + 4000, new_image.begin() + 4100);
  new_image.insert(new_image.begin() + 1234, 50, 0xAB);
  for (size_t i = 0; i < new_image.size(); i += 97) new_image[i] += 3;
  return {old_image, new_image};
}

TEST(ExeDeltaApplyTest, RebuildsRawImages) {
  const auto [old_image, new_image] = MakeRawImages();
  const testing::PatchStatistics statistics =
      testing::ExpectPatchRebuilds(old_image, new_image, ExecutableType::kNoOp);
  EXPECT_LT(statistics.extra_bytes, 100u);
}

}  // namespace
}  // namespace exe_delta
