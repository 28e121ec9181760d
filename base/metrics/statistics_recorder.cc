/*
 * Keeps the process-wide registry of histograms, boundaries and observers, and routes samples into
 * it. `Install` makes `Record` the receiver of named samples, which finds or creates the histogram
 * and adds the value. The histogram then comes back through `RunCallbacksIfAny` to notify
 * callbacks and observers. One lock guards the registry, and functions copy what they need under
 * it and call other code only after releasing it. This works because histograms and observer lists
 * are never removed, so their pointers stay valid without the lock.
 */
#include "base/metrics/statistics_recorder.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "base/at_exit.h"
#include "base/core/lock.h"
#include "base/diagnostics/logging.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/global_histogram_allocator.h"
#include "base/metrics/histogram.h"
#include "base/metrics/sparse_histogram.h"
#include "base/observer_list/observer_list_thread_safe.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

using Observers = ObserverListThreadSafe<StatisticsRecorder::SampleObserver>;

// While this lock is held, nothing may be deleted, reported, logged or posted. All of these may
// record a sample, which takes this lock again.
constinit Lock g_lock;

HistogramBase* HistogramFor(const NamedSample& sample) {
  constexpr int32_t kFlags = HistogramBase::kUmaTargeted;
  // The names are bound by position, so they must follow the order of the fields in `NamedSample`.
  const auto& [name, kind, value, minimum, maximum, buckets] = sample;
  switch (kind) {
    case NamedSample::Kind::kExponential:
      return Histogram::FactoryGet(name, minimum, maximum, buckets, kFlags);
    case NamedSample::Kind::kLinear:
      return LinearHistogram::FactoryGet(name, minimum, maximum, buckets, kFlags);
    case NamedSample::Kind::kBoolean:
      return BooleanHistogram::FactoryGet(name, kFlags);
    case NamedSample::Kind::kSparse:
      return SparseHistogram::FactoryGet(name, kFlags);
  }
  NOTREACHED();
}

// Uses the histogram without a null check, so each factory function above has to return an object
// even if the name belongs to another kind.
void Record(const NamedSample& sample) { HistogramFor(sample)->Add(sample.sample); }

// Must be called without `g_lock`, since importing registers the histograms it finds, and
// registering takes that lock.
void ImportPersistentHistograms() {
  if (GlobalHistogramAllocator* const allocator = GlobalHistogramAllocator::Get())
    allocator->ImportHistogramsToStatisticsRecorder();
}

void DumpHistogramsToVlog(void*) {
  std::string graphs;
  StatisticsRecorder::WriteGraph("", &graphs);
  // Logs each line as a message of its own. The views point into `graphs`, which therefore has to
  // live until the loop ends.
  for (const std::string_view line :
       SplitStringToViews(graphs, "\n", WhitespaceHandling::kKeep, SplitResult::kNonEmpty))
    VLOG(1) << line;
}

}  // namespace

// Holds everything that a test scope replaces, so exchanging one pointer is enough.
// `callbacks_are_active_` is outside and isn't reset by a scope.
struct StatisticsRecorder::Registry {
  std::unordered_map<uint64_t, HistogramBase*> histograms;
  // A list stays here even after its last observer has gone. Its raw pointer is used after the
  // lock has been released, so erasing entries would need another way to keep it alive.
  std::unordered_map<uint64_t, scoped_refptr<Observers>> observers;
  RangesManager ranges;
  RecordChecker checker = nullptr;
  SampleCallback callback = nullptr;
};

StatisticsRecorder::Registry& StatisticsRecorder::GetRegistry() {
  // Creates the registry on first use, also within a test scope, which starts with a null pointer.
  if (!registry_) registry_ = new Registry;
  return *registry_;
}

void StatisticsRecorder::Install() {
  // The previous recorder is null only on the first call. A repeated call thus doesn't register a
  // second dump at exit.
  const bool is_first_time = !SetHistogramRecorder(&Record);
  if (is_first_time && VLOG_IS_ON(1))
    AtExitManager::RegisterCallback(&DumpHistogramsToVlog, nullptr);
}

HistogramBase* StatisticsRecorder::RegisterOrDeleteDuplicate(
    std::unique_ptr<HistogramBase> histogram) {
  CHECK(histogram);
  const uint64_t hash = histogram->name_hash();
  // If the argument is a duplicate, it is deleted when the function has returned and the lock has
  // been released.
  const AutoLock hold(g_lock);
  Registry& registry = GetRegistry();
  // A new hash gets a null entry, which is filled through this reference. Only the hash is
  // compared, so two names with equal hashes would share one histogram.
  HistogramBase*& registered = registry.histograms[hash];
  if (!registered) {
    registered = histogram.release();
    // Covers observers that were added before the histogram existed. `AddObserver` covers the
    // opposite order.
    if (registry.observers.contains(hash)) registered->SetFlags(HistogramBase::kCallbackExists);
  }
  return registered;
}

const BucketRanges* StatisticsRecorder::RegisterOrDeleteDuplicateRanges(
    std::unique_ptr<BucketRanges> ranges) {
  const AutoLock hold(g_lock);
  // The manager gets the pointer by reference. Ranges that it doesn't take stay in the parameter
  // and are deleted after the lock has been released.
  return GetRegistry().ranges.GetOrRegisterCanonicalRanges(ranges);
}

HistogramBase* StatisticsRecorder::FindHistogram(uint64_t name_hash) {
  ImportPersistentHistograms();
  const AutoLock hold(g_lock);
  const auto& histograms = GetRegistry().histograms;
  // Unlike `operator[]`, `find` leaves no null entry for an unknown hash, which `GetHistograms`
  // would then dereference.
  const auto found = histograms.find(name_hash);
  return found == histograms.end() ? nullptr : found->second;
}

std::vector<HistogramBase*> StatisticsRecorder::GetHistograms(bool include_persistent,
                                                              int32_t excluded_flags) {
  ImportPersistentHistograms();
  // One common flag is enough to leave a histogram out, so this only adds to the caller's
  // exclusions.
  if (!include_persistent) excluded_flags |= HistogramBase::kIsPersistent;
  std::vector<HistogramBase*> histograms;
  const AutoLock hold(g_lock);
  for (const auto& [hash, histogram] : GetRegistry().histograms)
    if (!(histogram->flags() & excluded_flags)) histograms.push_back(histogram);
  return histograms;
}

// Imports nothing first, so the number can be lower than the size of what `GetHistograms` returns.
size_t StatisticsRecorder::GetHistogramCount() {
  const AutoLock hold(g_lock);
  return GetRegistry().histograms.size();
}

void StatisticsRecorder::WriteGraph(std::string_view query, std::string* output) {
  *output += query.empty() ? "Collections of all histograms\n"
                           : StrCat({"Collections of histograms for ", query, "\n"});
  // Copies the names, since another process could change those in persistent memory while they are
  // being sorted.
  std::vector<std::pair<std::string, const HistogramBase*>> matching;
  for (const HistogramBase* const histogram :
       GetHistograms(/*include_persistent=*/true, HistogramBase::kLeftOutOfGraphs)) {
    const std::string_view name = histogram->histogram_name();
    // An empty query is found at position 0 of every name, so it selects all histograms.
    if (name.find(query) != name.npos) matching.emplace_back(name, histogram);
  }
  std::sort(matching.begin(), matching.end());
  for (const auto& [name, histogram] : matching) {
    histogram->WriteAscii(output);
    *output += '\n';
  }
}

void StatisticsRecorder::SetRecordChecker(RecordChecker checker) {
  const AutoLock hold(g_lock);
  GetRegistry().checker = checker;
}

bool StatisticsRecorder::ShouldRecordHistogram(uint32_t name_hash) {
  RecordChecker checker;
  {
    const AutoLock hold(g_lock);
    // Copies the pointer so that the checker runs without the lock, as it may record samples
    // itself.
    checker = GetRegistry().checker;
  }
  return !checker || checker(name_hash);
}

void StatisticsRecorder::SetSampleCallback(SampleCallback callback) {
  const AutoLock hold(g_lock);
  // A thread that has already copied the old callback may still call it after this function has
  // returned.
  GetRegistry().callback = callback;
  // Set even for a null callback and never cleared here. It only opens the slower path, which
  // checks again what there is to call.
  callbacks_are_active_ = true;
}

void StatisticsRecorder::AddObserver(std::string_view name, SampleObserver* observer) {
  const uint64_t hash = HashMetricName(name);
  Observers* observers;
  {
    const AutoLock hold(g_lock);
    Registry& registry = GetRegistry();
    scoped_refptr<Observers>& list = registry.observers[hash];
    if (!list) list = MakeRefCounted<Observers>();
    observers = list.get();
    // A histogram that already exists needs the flag now, or `FindAndRunHistogramCallbacks` would
    // pass over its observers. A sample that arrives before the observer is added below just finds
    // an empty list.
    if (const auto found = registry.histograms.find(hash); found != registry.histograms.end())
      found->second->SetFlags(HistogramBase::kCallbackExists);
    callbacks_are_active_ = true;
  }
  observers->AddObserver(observer);
}

void StatisticsRecorder::RemoveObserver(std::string_view name, SampleObserver* observer) {
  Observers* observers;
  {
    const AutoLock hold(g_lock);
    const auto found = GetRegistry().observers.find(HashMetricName(name));
    // A name that never had an observer is ignored.
    if (found == GetRegistry().observers.end()) return;
    observers = found->second.get();
  }
  observers->RemoveObserver(observer);
}

void StatisticsRecorder::FindAndRunHistogramCallbacks(const HistogramBase& histogram,
                                                      int32_t sample) {
  const std::string_view name = histogram.histogram_name();
  const uint64_t hash = histogram.name_hash();
  SampleCallback callback;
  Observers* observers = nullptr;
  {
    const AutoLock hold(g_lock);
    const Registry& registry = GetRegistry();
    callback = registry.callback;
    const auto found = registry.observers.find(hash);
    // Both conditions are needed: a histogram without the flag notifies nobody, even if there is a
    // list for its name.
    if (histogram.HasFlags(HistogramBase::kCallbackExists) && found != registry.observers.end())
      observers = found->second.get();
  }
  if (callback) callback(name, hash, sample, GetThreadLocalHistogramContext());
  // Observers may run later on their own sequences, and `name` doesn't own its text. The text has
  // to outlive the notification, which is one more reason why registered histograms must not be
  // deleted.
  if (observers) observers->Notify(FROM_HERE, &SampleObserver::OnSample, name, hash, sample);
}

// Exchanges the registry without taking the lock, so it relies on no other thread recording
// meanwhile. Each object remembers what it replaced, so scopes can be nested if they end in
// reverse order.
StatisticsRecorder::ScopedForTesting::ScopedForTesting()
    : previous_registry_(std::exchange(registry_, nullptr)),
      previous_allocator_(GlobalHistogramAllocator::ExchangeForTesting(nullptr)),
      previous_recorder_(SetHistogramRecorder(&Record)) {}

StatisticsRecorder::ScopedForTesting::~ScopedForTesting() {
  SetHistogramRecorder(previous_recorder_);
  // The histograms of this scope are never deleted, since other code may still have pointers to
  // them.
  static auto& kept = *new std::vector<const void*>;
  kept.push_back(GlobalHistogramAllocator::ExchangeForTesting(previous_allocator_));
  kept.push_back(std::exchange(registry_, previous_registry_));
}

}  // namespace base
