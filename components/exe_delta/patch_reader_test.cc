#include "components/exe_delta/patch_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string_view>

#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta {
namespace {

using testing::Bytes;
using testing::ElementStreams;

// Returns an element that builds 10 new bytes from 10 old ones: it copies two pieces and inserts a
// new byte between them.
ElementStreams GoodElement() {
  ElementStreams element;
  element.match = {{0, 10}, {0, 10}, ExecutableType::kNoOp};
  element.SetEquivalences({{6, 0, 4}, {0, 5, 5}});
  element.extra_data = {0xEE};
  return element;
}

Bytes PatchOf(const std::vector<ElementStreams>& elements, size_t new_size = 10) {
  return testing::WritePatch(Bytes(10), Bytes(new_size), elements);
}

Bytes PatchWith(const std::function<void(ElementStreams&)>& change) {
  ElementStreams element = GoodElement();
  change(element);
  return PatchOf({element});
}

// Takes a valid patch, writes `value` at `offset`, and returns the result.
template <typename T>
Bytes PatchWithValue(size_t offset, T value) {
  Bytes patch = PatchOf({GoodElement()});
  MutableByteView(patch).Write<T>(offset, value);
  return patch;
}

Bytes Truncated(size_t removed_from_end) {
  Bytes patch = PatchOf({GoodElement()});
  patch.resize(patch.size() - removed_from_end);
  return patch;
}

constexpr size_t kFirstElement = sizeof(PatchHeader) + 4;
constexpr size_t kFirstBuffer = kFirstElement + 22;

TEST(PatchReaderTest, AcceptsWellFormedPatches) {
  const struct {
    const char* what;
    Bytes patch;
  } kCases[] = {
      {"one element", PatchOf({GoodElement()})},
      {"an empty new file", PatchOf({}, 0)},
      {"the same old range twice", PatchOf({GoodElement(),
                                            [] {
                                              ElementStreams second = GoodElement();
                                              second.match.new_region.offset = 10;
                                              return second;
                                            }()},
                                           20)},
      {"a type that can only be read", PatchWith([](ElementStreams& element) {
         element.match.type = ExecutableType::kZtf;
         element.version = 0xFFFF;
       })},
  };
  for (const auto& [what, patch] : kCases) {
    EXPECT_TRUE(PatchReader::Create(patch)) << what;
  }
}

TEST(PatchReaderTest, KnowsTypesByTheirLetters) {
  const struct {
    std::string_view letters;
    ExecutableType type;
  } kCases[] = {
      {"NoOp", ExecutableType::kNoOp},     {"Px86", ExecutableType::kWin32X86},
      {"Px64", ExecutableType::kWin32X64}, {"Ex86", ExecutableType::kElfX86},
      {"Ex64", ExecutableType::kElfX64},   {"EA32", ExecutableType::kElfArm32},
      {"EA64", ExecutableType::kElfArm64}, {"DEX ", ExecutableType::kDex},
  };
  for (const auto& [letters, type] : kCases) {
    Bytes patch = PatchOf({GoodElement()});
    std::ranges::copy(letters, patch.begin() + kFirstElement + 16);
    const auto reader = PatchReader::Create(patch);
    ASSERT_TRUE(reader) << letters;
    EXPECT_EQ(reader->elements()[0].element_match().type, type) << letters;
  }
}

TEST(PatchReaderTest, SaysWhatIsWrong) {
  const struct {
    const char* message;
    Bytes patch;
  } kCases[] = {
      {"Impossible to read header from source.", Bytes(23)},
      {"Patch contains invalid magic.", PatchWithValue<uint32_t>(0, 0x6363755B)},
      {"Patch major version doesn't match. Expected: 2, Actual: 1.",
       PatchWithValue<uint16_t>(4, 1)},
      {"Impossible to read element_count from source.",
       Truncated(PatchOf({GoodElement()}).size() - 27)},
      {"Impossible to read ElementMatch from source.", PatchWithValue<uint32_t>(24, 2)},
      {"Invalid element encountered.",
       PatchWith([](ElementStreams& element) { element.match.old_region.offset = 1; })},
      {"Invalid element encountered.",
       PatchWith([](ElementStreams& element) { element.match.new_region.offset = 1; })},
      {"Invalid element encountered.", PatchOf({GoodElement(), GoodElement()}, 20)},
      {"Patch elements don't fully cover new image file.", PatchOf({}, 5)},
      {"Patch elements don't fully cover new image file.", PatchOf({GoodElement()}, 11)},
      {"Patch was not fully consumed.",
       [] {
         Bytes patch = PatchOf({GoodElement()});
         patch.push_back(0);
         return patch;
       }()},
      {"Invalid ExecutableType found.", PatchWithValue<uint8_t>(kFirstElement + 16, 'n')},
      {"Element version doesn't match. Expected: 1, Actual: 2.",
       PatchWith([](ElementStreams& element) { element.version = 2; })},
      {"Element version doesn't match. Expected: 65535, Actual: 1.",
       PatchWith([](ElementStreams& element) { element.match.type = ExecutableType::kZtf; })},
      {"Empty patch element found.",
       PatchWith([](ElementStreams& element) { element.match.old_region.size = 0; })},
      {"Empty patch element found.",
       PatchWith([](ElementStreams& element) { element.match.new_region.size = 0; })},
      {"Impossible to read buffer size from source.", Truncated(5)},
      {"Impossible to read buffer content from source.",
       PatchWithValue<uint32_t>(kFirstBuffer, 0xFFFFFFFF)},
      {"Out of bounds equivalence detected.",
       PatchWith([](ElementStreams& element) { element.match.old_region.size = 9; })},
      {"Out of bounds equivalence detected.",
       PatchWith([](ElementStreams& element) { element.match.new_region.size = 9; })},
      {"Out of bounds equivalence detected.", PatchWith([](ElementStreams& element) {
         element.SetEquivalences({{10, 0, 0}});  // Added to the valid ones.
       })},
      // Even an empty piece must not begin at the end of the old element.
      {"Out of bounds equivalence detected.", PatchWith([](ElementStreams& element) {
         element = {.match = element.match};
         element.SetEquivalences({{10, 0, 0}});
       })},
      {"Incorrect amount of extra_data.",
       PatchWith([](ElementStreams& element) { element.extra_data.push_back(0); })},
      {"Impossible to read pool_count from source.", Truncated(1)},
      {"Impossible to read pool_tag from source.",
       [] {
         Bytes patch = PatchOf({GoodElement()});
         patch[patch.size() - 4] = 1;
         return patch;
       }()},
      {"Invalid pool_tag encountered in ExtraTargetList.",
       PatchWith([](ElementStreams& element) { element.AddExtraTargets(255, {}); })},
      {"Multiple ExtraTargetList found for the same pool_tag.",
       PatchWith([](ElementStreams& element) {
         element.AddExtraTargets(3, {});
         element.AddExtraTargets(3, {});
       })},
  };
  testing::LogCapture log;
  for (const auto& [message, patch] : kCases) {
    EXPECT_FALSE(PatchReader::Create(patch)) << message;
    EXPECT_EQ(log.Take(), std::string(message) + "\n");
  }
}

TEST(PatchReaderTest, ReadsVarInts) {
  constexpr uint32_t kMax = 0xFFFFFFFF;
  const struct {
    Bytes bytes;
    uint32_t value;
    int32_t signed_value;
  } kCases[] = {
      {{0x01}, 1, -1},
      {{0x02}, 2, 1},
      {{0xFF, 0xFF, 0xFF, 0xFF, 0x0F}, kMax, INT32_MIN},
      {{0xFF, 0xFF, 0xFF, 0xFF, 0x7F}, kMax, INT32_MIN},
  };
  for (const auto& [bytes, value, signed_value] : kCases) {
    BufferCursor source(bytes), signed_source(bytes);
    uint32_t read = 0;
    int32_t signed_read = 0;
    EXPECT_TRUE(ReadVarUInt(source, read));
    EXPECT_TRUE(ReadVarInt(signed_source, signed_read));
    EXPECT_EQ(read, value);
    EXPECT_EQ(signed_read, signed_value);
    EXPECT_TRUE(source.empty());
  }

  testing::LogCapture log;
  for (const Bytes& bytes : {Bytes{0x80}, Bytes(6, 0x80)}) {
    BufferCursor source(bytes);
    uint32_t read;
    int32_t signed_read;
    EXPECT_FALSE(ReadVarUInt(source, read));
    EXPECT_THAT(log.Take(), ::testing::StartsWith("Impossible to read VarUInt from source.\n"));
    EXPECT_FALSE(ReadVarInt(source, signed_read));
    EXPECT_THAT(log.Take(), ::testing::StartsWith("Impossible to read VarInt from source.\n"));
    EXPECT_EQ(source.size(), bytes.size());
  }
}

template <typename Decoder>
auto DecodeAll(Decoder decoder) {
  std::vector<typename decltype(decoder.Next())::value_type> records;
  while (const auto record = decoder.Next()) records.push_back(*record);
  return records;
}

TEST(PatchReaderTest, DecodersEndWhereARecordIsImpossible) {
  const Bytes zero = {0}, one = {1}, two = {2}, minus_one = {1};
  const Bytes max = {0xFF, 0xFF, 0xFF, 0xFF, 0x0F};
  EXPECT_EQ(DecodeAll(EquivalenceDecoder(two, one, one)).size(), 1u);
  EXPECT_TRUE(DecodeAll(EquivalenceDecoder(minus_one, one, one)).empty());
  EXPECT_TRUE(DecodeAll(EquivalenceDecoder(two, one, max)).empty());
  // The destination of the second piece doesn't fit in 32 bits.
  const Bytes two_shifts = {0, 0}, two_lengths = {1, 1};
  Bytes two_gaps = max;
  two_gaps.push_back(0);
  EXPECT_EQ(DecodeAll(EquivalenceDecoder(two_shifts, two_gaps, two_lengths)).size(), 1u);

  // A gap is the number of bytes that are skipped before the next corrected byte. A difference of 0
  // is invalid and ends the stream.
  const Bytes gaps = {3, 0, 1, 0}, diffs = {7, 8, 9, 0};
  const std::vector<RawDelta> deltas = DecodeAll(RawDeltaDecoder(gaps, diffs));
  ASSERT_EQ(deltas.size(), 3u);
  EXPECT_EQ(deltas[2].copy_offset, 6u);
  EXPECT_EQ(deltas[2].diff, 9u);
  EXPECT_TRUE(DecodeAll(RawDeltaDecoder(max, one)).empty());
  Bytes beyond = zero;
  std::ranges::copy(max, std::back_inserter(beyond));
  EXPECT_EQ(DecodeAll(RawDeltaDecoder(beyond, two_lengths)).size(), 1u);

  const Bytes targets = {5, 0, 2};
  EXPECT_EQ(DecodeAll(ExtraTargetDecoder(targets)), (std::vector<ImageOffset>{5, 6, 9}));
  EXPECT_TRUE(DecodeAll(ExtraTargetDecoder(max)).empty());
}

}  // namespace
}  // namespace exe_delta
