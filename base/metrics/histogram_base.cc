/*
 * Implements what the different kinds of histograms share: permanent names, the recording of
 * times, and output as text, parameters or a pickle. `WriteAscii` formats the result of
 * `ToGraphDict`, which in turn works on a snapshot of the samples. The `DummyHistogram` and the
 * context of each thread are also kept here.
 */
#include "base/metrics/histogram_base.h"

#include <iterator>
#include <set>

#include "base/core/histogram_functions.h"
#include "base/core/lock.h"
#include "base/core/time_ticks.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/storage/pickle.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

constinit Lock g_names_lock;
constinit thread_local HistogramContext t_context;

}  // namespace

std::string_view HistogramTypeToString(HistogramType type) {
  // Indexed by the number of the type, so the order must match `HistogramType`. A negative number
  // becomes a huge index and fails the `CHECK` too.
  static constexpr std::string_view kNames[] = {"HISTOGRAM",         "LINEAR_HISTOGRAM",
                                                "BOOLEAN_HISTOGRAM", "CUSTOM_HISTOGRAM",
                                                "SPARSE_HISTOGRAM",  "DUMMY_HISTOGRAM"};
  const auto index = static_cast<size_t>(type);
  CHECK(index < std::size(kNames));
  return kNames[index];
}

std::string_view HistogramBase::GetPermanentName(std::string_view name) {
  // Never destroyed, and a `std::set` doesn't move its elements, so the returned views stay valid.
  // A name that is requested twice is stored once.
  static auto& names = *new std::set<std::string>;
  const AutoLock hold(g_names_lock);
  return *names.emplace(name).first;
}

void HistogramBase::AddTime(TimeDelta time) { Add(SaturatedSample(time.InMilliseconds())); }

void HistogramBase::AddTimeMicrosecondsGranularity(TimeDelta time) {
  if (TimeTicks::IsHighResolution()) Add(SaturatedSample(time.InMicroseconds()));
}

void HistogramBase::WriteAscii(std::string* output) const {
  // Both keys must be in the dictionary. `DummyHistogram` returns an empty one, so it has to
  // override `WriteAscii` as well.
  const Value::Dict graph = ToGraphDict();
  *output += StrCat({*graph.FindString("header"), "\n", *graph.FindString("body")});
}

Value::Dict HistogramBase::ToGraphDict() const {
  return SnapshotSamples()->ToGraphDictImpl(histogram_name(), flags());
}

Value::Dict HistogramBase::GetParameters() const {
  return Value::Dict().Set("type", HistogramTypeToString(GetHistogramType()));
}

void HistogramBase::SerializeInfoImpl(Pickle* pickle) const {
  pickle->WriteData(histogram_name());
  pickle->WriteInt(flags());
}

DummyHistogram* DummyHistogram::GetInstance() {
  static auto* const instance = new DummyHistogram;
  return instance;
}

uint64_t DummyHistogram::name_hash() const { return HashMetricName(histogram_name()); }

std::unique_ptr<HistogramSamples> DummyHistogram::SnapshotSamples() const {
  return std::make_unique<DummySampleVector>();
}

HistogramContext GetThreadLocalHistogramContext() { return t_context; }

void SetThreadLocalHistogramContext(HistogramContext context) { t_context = context; }

}  // namespace base
