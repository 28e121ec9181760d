#ifndef BASE_METRICS_HISTOGRAM_FACTORY_H_
#define BASE_METRICS_HISTOGRAM_FACTORY_H_

#include <memory>
#include <string_view>

#include "base/hash/metrics_hashes.h"
#include "base/metrics/histogram_base.h"
#include "base/metrics/samples/bucket_ranges.h"

// What the factories of all kinds of histogram share. Not for other code.
namespace base {

struct HistogramFactory;

struct HistogramKind {
  HistogramType type;
  // Null for the kind without buckets.
  std::unique_ptr<BucketRanges> (*create_ranges)(const HistogramFactory&);
  std::unique_ptr<HistogramBase> (*heap_alloc)(std::string_view permanent_name, uint64_t id,
                                               const BucketRanges*);
};

// One request for a histogram, with arguments that make sense.
struct HistogramFactory {
  // The registered histogram of the name, which is made if there is none: in the process's
  // persistent segment if possible. The dummy if it is of another shape or isn't to be recorded.
  HistogramBase* Build() const;

  // How reports name the histogram.
  int32_t hash_as_sample() const { return static_cast<int32_t>(name_hash); }

  const HistogramKind& kind;
  std::string_view name;
  int32_t flags;
  HistogramBase::Sample minimum = 0;
  HistogramBase::Sample maximum = 0;
  size_t bucket_count = 0;
  uint64_t name_hash = HashMetricName(name);
};

}  // namespace base

#endif  // BASE_METRICS_HISTOGRAM_FACTORY_H_
