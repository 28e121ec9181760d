/*
 * Tests how trials are announced, recorded and read back, and how feature parameters depend on
 * them. Trials, listeners and allocators are declared before the `FieldTrialList` that uses them,
 * so that they outlive it, and each list is gone before the next test creates its own. The
 * associator is shared by the whole process and keeps its contents between tests, so each test
 * uses its own trial names.
 */
#include "base/metrics/field_trials/field_trial.h"

#include <gtest/gtest.h>

#include "base/features.h"
#include "base/metrics/field_trials/field_trial_params.h"
#include "testing/output.h"

namespace base {
namespace {

void Associate(std::string_view trial, std::string_view group, FieldTrialParams params) {
  FieldTrialParamAssociator::GetInstance()->AssociateFieldTrialParams(trial, group, params);
}

// Appends each announcement to one string, so that a comparison checks the number and the order of
// the calls as well as the names.
struct Listener : FieldTrialList::Observer {
  void OnFieldTrialGroupFinalized(const FieldTrial& trial, const std::string& group) override {
    heard += trial.trial_name() + "/" + group + " ";
  }
  std::string heard;
};

TEST(FieldTrialTest, RegisteredTrialsAreAnnouncedOnceToThoseWhoMayKnow) {
  FieldTrial usual("Usual", "", {}), rare("Rare", "Few", {.is_low_anonymity = true});
  FieldTrial unregistered("Unregistered", "", {});
  Listener ordinary, trusted;
  FieldTrialList list;
  list.AddObserver(&ordinary, /*includes_low_anonymity=*/false);
  list.AddObserver(&trusted, /*includes_low_anonymity=*/true);
  list.Register(&usual);
  list.Register(&rare);
  // The second activation of `usual` finds it already reported, and `unregistered` is never passed
  // to `Announce`.
  for (FieldTrial* const trial : {&usual, &rare, &unregistered, &usual}) trial->ActivateGroup();
  EXPECT_EQ(ordinary.heard, "Usual/0 ");
  EXPECT_EQ(trusted.heard, "Usual/0 Rare/Few ");
}

TEST(FieldTrialTest, AskingAboutAFeatureActivatesItsTrialWhateverTheAnswer) {
  FieldTrial first("First", "", {}), second("Second", "", {});
  Feature on{"On", true, 0, &first}, off{"Off", false, 0, &second};
  // Without a list this can't announce the trial, and it doesn't use up the announcement either:
  // the same question below is still heard.
  EXPECT_TRUE(FeatureList::IsEnabled(on));
  Listener listener;
  FieldTrialList list;
  list.AddObserver(&listener, /*includes_low_anonymity=*/false);
  list.Register(&first);
  list.Register(&second);
  EXPECT_TRUE(FeatureList::IsEnabled(on));
  EXPECT_FALSE(FeatureList::IsEnabled(off));
  EXPECT_EQ(listener.heard, "First/0 Second/0 ");
}

TEST(FieldTrialTest, ParametersAreReadBackFromASoundRecord) {
  alignas(8) uint8_t segment[1024] = {};
  PersistentMemoryAllocator allocator(segment, 0, 0, "",
                                      PersistentMemoryAllocator::AccessMode::kReadWrite);
  FieldTrial trial("Stored", "G", {});
  FieldTrialList list(&allocator);
  list.Register(&trial);
  // Must come before the activation, which copies the parameters into the record.
  Associate("Stored", "G", {{"a", "1"}, {"b", "2"}});
  FieldTrialParams params;
  EXPECT_FALSE(FieldTrialList::GetParamsFromSharedMemory(trial, &params));
  trial.ActivateGroup();
  EXPECT_TRUE(FieldTrialList::GetParamsFromSharedMemory(trial, &params));
  EXPECT_EQ(params, (FieldTrialParams{{"a", "1"}, {"b", "2"}}));

  // Finds the record by iterating, without help from the trial. The type is spelled out, so
  // changing `kTypeId` makes this test fail.
  auto* const entry = allocator.GetAsObject<FieldTrialEntry>(
      PersistentMemoryAllocator::RecordIterator(&allocator).GetNextOfType(0xABA17E16));
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->activated, 1u);
  // Cuts off the value of the last parameter.
  entry->pickle_size -= 8;
  *reinterpret_cast<uint32_t*>(entry + 1) -= 8;
  // `GetParams` adds to the map without clearing it, so "b" would otherwise remain from the first
  // reading.
  params.clear();
  EXPECT_FALSE(FieldTrialList::GetParamsFromSharedMemory(trial, &params));
  EXPECT_EQ(params, (FieldTrialParams{{"a", "1"}}));
  // So close to the 64-bit maximum that a size check which adds to it would overflow.
  entry->pickle_size = UINT64_MAX - 7;
  EXPECT_FALSE(FieldTrialList::GetParamsFromSharedMemory(trial, &params));
}

TEST(FieldTrialTest, ATrialHasOneRecordWhichSaysWhetherItIsActivated) {
  alignas(8) uint8_t segment[1024] = {};
  PersistentMemoryAllocator allocator(segment, 0, 0, "",
                                      PersistentMemoryAllocator::AccessMode::kReadWrite);
  FieldTrial early("Early", "G", {}), late("Late", "G", {});
  FieldTrialList list(&allocator);
  // Each call uses a new iterator, which starts again at the first record.
  const auto activated = [&] {
    std::vector<uint32_t> found;
    PersistentMemoryAllocator::RecordIterator records(&allocator);
    while (const RecordRef ref = records.GetNextOfType(FieldTrialEntry::kTypeId))
      found.push_back(allocator.GetAsObject<FieldTrialEntry>(ref)->activated);
    return found;
  };
  for (FieldTrial* const trial : {&early, &late}) list.Register(trial);
  // The second call finds the existing record and adds no other. `activated` stays 0, because this
  // doesn't report the trial.
  for (int i = 0; i < 2; ++i) list.AddToAllocator(&early);
  late.ActivateGroup();
  EXPECT_EQ(activated(), (std::vector<uint32_t>{0, 1}));
  // Changes the first record in place, so there are still two.
  early.ActivateGroup();
  EXPECT_EQ(activated(), (std::vector<uint32_t>{1, 1}));
}

TEST(FieldTrialTest, NothingIsWrittenToWhatIsOnlyRead) {
  alignas(8) uint8_t segment[1024] = {};
  using enum PersistentMemoryAllocator::AccessMode;
  // Prepares the zeroed segment, which an allocator that may only read can't do itself.
  PersistentMemoryAllocator(segment, 0, 0, "", kReadWrite);
  PersistentMemoryAllocator allocator(segment, 0, 0, "", kReadOnly);
  FieldTrial trial("Read", "G", {});
  FieldTrialList list(&allocator);
  list.Register(&trial);
  // `WriteRecord` returns early for a read-only allocator, so the trial's `record_` stays 0.
  trial.ActivateGroup();
  FieldTrialParams params;
  EXPECT_FALSE(FieldTrialList::GetParamsFromSharedMemory(trial, &params));
}

TEST(FieldTrialTest, AParameterIsKeptFromItsFirstReadingWhileThatIsAllowed) {
  FieldTrial trial("Cached", "G", {});
  Associate("Cached", "G", {{"pause", "30s"}});
  Feature feature = {"Cached", true};
  const FeatureParam<TimeDelta> pause = {feature, "pause", Seconds(1)};
  // The feature has no trial yet, so this caches the default of 1 second. The trial attached next
  // would give 30 seconds, but `Get` doesn't read the parameter again until caching is turned off.
  EXPECT_EQ(pause.Get(), Seconds(1));
  feature.trial = &trial;
  EXPECT_EQ(pause.Get(), Seconds(1));
  kFeatureParamWithCache.enabled_by_default = false;
  EXPECT_EQ(pause.Get(), Seconds(30));
  // The feature is shared by the whole process, so later tests need its old value back.
  kFeatureParamWithCache.enabled_by_default = true;
}

TEST(FieldTrialTest, ADurationIsTheTrialsOrTheDefault) {
  FieldTrial trial("Durations", "G", {});
  Associate("Durations", "G", {{"good", "30s"}, {"bad", "soon"}});
  Feature on{"On", true, 0, &trial}, off{"Off", false, 0, &trial}, plain{"Plain", true};
  // Builds a new `FeatureParam` for each reading and bypasses the cache, so no result depends on
  // an earlier one.
  const auto read = [](Feature& feature, const char* name) {
    return FeatureParam<TimeDelta>{feature, name, Seconds(10)}.GetWithoutCache().InSeconds();
  };
  // A missing parameter, a disabled feature and a feature without a trial must all be silent. The
  // value "soon" isn't even parsed for `off`, since the feature is checked first.
  EXPECT_EQ(testing::StderrOf([&] {
              EXPECT_EQ(read(on, "good"), 30);
              EXPECT_EQ(read(on, "missing"), 10);
              EXPECT_EQ(read(off, "bad"), 10);
              EXPECT_EQ(read(plain, "good"), 10);
            }),
            "");
  EXPECT_NE(plain.state, 0u);
  // Compares only the end of the output, as a log line may have a prefix.
  EXPECT_TRUE(testing::StderrOf([&] { EXPECT_EQ(read(on, "bad"), 10); })
                  .ends_with("Failed to parse field trial param bad with string value soon under "
                             "feature On into a base::TimeDelta. Falling back to default value of "
                             "10 s\n"));
}

}  // namespace
}  // namespace base
