/*
 * Checks the two steps that predict where a reference points: translating old offsets through the
 * copied pieces, and finding the nearest key in a sorted target list. The projector tests pass
 * their pieces through the encoded streams, so they cover decoding and the removal of overlaps as
 * well. The expected numbers pin down ties and rounding, which the patch generator has to share.
 */
#include "components/exe_delta/target_projection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta {
namespace {

OffsetProjector MakeProjector(const std::vector<Equivalence>& equivalences, uint32_t old_size,
                              uint32_t new_size) {
  testing::ElementStreams streams;
  streams.SetEquivalences(equivalences);
  // The constructor reads the decoder to its end and keeps its own list of pieces, so `streams`
  // may go away when this function returns.
  return OffsetProjector(
      EquivalenceDecoder(streams.src_shift, streams.dst_gap, streams.copy_length), old_size,
      new_size);
}

TEST(OffsetProjectorTest, ProjectsThroughTheNearestPiece) {
  const struct {
    const char* what;
    // Each piece is a source offset, a destination offset and a length. With {0, 100, 10} and {5,
    // 300, 8}, the first keeps the common bytes 5 to 9 and the second becomes {10, 305, 3}, so 11
    // gives 306.
    std::vector<Equivalence> equivalences;
    ImageOffset offset;
    // Results are clamped to the new element: 5 + 3 - 20 is negative and gives 0, and 1990 + 80 -
    // 20 = 2050 gives 1999.
    ImageOffset projected;
  } kCases[] = {
      {"a longer piece wins the overlap", {{0, 100, 10}, {5, 300, 20}}, 7, 302},
      {"and cuts the shorter one", {{0, 100, 10}, {5, 300, 20}}, 4, 104},
      {"the first of two equally long ones wins", {{0, 100, 10}, {5, 300, 10}}, 7, 107},
      {"a shorter piece inside is lost", {{0, 100, 10}, {5, 300, 3}}, 7, 107},
      {"a shorter piece behind keeps its end", {{0, 100, 10}, {5, 300, 8}}, 11, 306},
      {"and no more", {{0, 100, 10}, {5, 300, 8}}, 9, 109},
      {"pieces passed over by the winner are lost",
       {{0, 100, 9}, {2, 200, 8}, {4, 300, 30}},
       3,
       103},
      {"as far before the next piece", {{0, 0, 10}, {20, 50, 10}}, 15, 45},
      {"nearer to the one before", {{0, 0, 10}, {20, 50, 10}}, 14, 14},
      {"one more byte between them", {{0, 0, 10}, {21, 50, 10}}, 15, 15},
      {"before all pieces, cut at 0", {{20, 5, 10}}, 3, 0},
      {"after all pieces, cut at the end", {{20, 1990, 10}}, 80, 1999},
      {"beyond the element", {{0, 0, 10}}, 1000, 2000},
      {"further beyond", {{0, 0, 10}}, 1005, 2005},
      {"the last fake offset", {{0, 0, 10}}, 0x7FFFFFFF - 1001, 0x7FFFFFFE},
      {"too far beyond", {{0, 0, 10}}, 0x7FFFFFFF - 1000, 0x7FFFFFFE},
      {"and further", {{0, 0, 10}}, 0x7FFFFFFE, 0x7FFFFFFE},
  };
  for (const auto& [what, equivalences, offset, projected] : kCases) {
    EXPECT_EQ(MakeProjector(equivalences, 1000, 2000).ExtendedProject(offset), projected) << what;
  }
}

TEST(OffsetProjectorTest, ProjectsWhatWasCopiedAndDropsTheRest) {
  const struct {
    const char* what;
    std::vector<Equivalence> equivalences;
    std::vector<ImageOffset> offsets;
    // Follows the order of the sources, so it needn't ascend: 19 gives 109, but 25 gives 0. That
    // is why `ProjectTargets` has to sort again.
    std::vector<ImageOffset> projected;
  } kCases[] = {
      {"pieces with a gap between them",
       {{25, 0, 6}, {10, 100, 10}},
       {0, 10, 19, 20, 25, 30, 31},
       {100, 109, 0, 5}},
      {"a piece loses its end to a longer one",
       {{0, 100, 10}, {5, 300, 20}},
       {4, 5, 9, 10, 24, 25},
       {104, 300, 304, 305, 319}},
      {"a piece loses its start to a longer one",
       {{0, 100, 10}, {5, 300, 8}},
       {4, 5, 9, 10, 12, 13},
       {104, 105, 109, 305, 307}},
  };
  for (const auto& [what, equivalences, offsets, projected] : kCases) {
    std::vector<ImageOffset> found = offsets;
    MakeProjector(equivalences, 40, 400).ProjectAll(found);
    EXPECT_EQ(found, projected) << what;
  }
}

TEST(PoolTargetListTest, FindsTheNearestKey) {
  const PoolTargetList targets({20, 10, 20});
  EXPECT_EQ(targets.targets(), (std::vector<ImageOffset>{10, 20}));
  // 15 is 5 away from both targets, so the lower key wins. 16 is 6 away from 10 but 4 away from
  // 20. For 25, `LowerBound` returns 2, the number of targets, and the key before it is used.
  constexpr struct {
    ImageOffset offset;
    uint32_t key;
  } kCases[] = {{5, 0}, {10, 0}, {15, 0}, {16, 1}, {20, 1}, {25, 1}};
  for (const auto& [offset, key] : kCases) EXPECT_EQ(targets.NearestKey(offset), key) << offset;
  EXPECT_TRUE(targets.HasKey(1));
  EXPECT_FALSE(targets.HasKey(2));
  EXPECT_EQ(PoolTargetList().NearestKey(5), 0u);
}

TEST(PoolTargetListTest, FindsKeysInLongLists) {
  // Most targets are less than 50,000, and a few are far greater.
  std::minstd_rand random(3);
  std::set<ImageOffset> expected;
  std::vector<ImageOffset> given;
  for (int i = 0; i < 20000; ++i) {
    // 20,000 values are enough for the radix sort. The few great ones stretch the index, so that
    // the small ones crowd into few of its entries.
    given.push_back(i % 50 ? random() % 50000 : random());
    expected.insert(given.back());
  }
  const PoolTargetList targets(given);
  ASSERT_TRUE(std::ranges::equal(targets.targets(), expected));
  for (uint32_t key = 1; key < targets.targets().size(); ++key) {
    const ImageOffset target = targets.TargetAt(key);
    const ImageOffset below = targets.TargetAt(key - 1);
    // The last offset that still belongs to the lower key. Between 10 and 20 this is 15, a tie,
    // and between 10 and 13 it is 11.
    const ImageOffset middle = below + (target - below) / 2;
    ASSERT_EQ(targets.NearestKey(target), key);
    ASSERT_EQ(targets.NearestKey(middle), key - 1);
    ASSERT_EQ(targets.NearestKey(middle + 1), key);
  }
}

}  // namespace
}  // namespace exe_delta
