#ifndef BASE_METRICS_HISTOGRAM_FACTORY_H_
#define BASE_METRICS_HISTOGRAM_FACTORY_H_

#include <memory>
#include <string_view>

#include "base/hash/metrics_hashes.h"
#include "base/metrics/histogram_base.h"
#include "base/metrics/samples/bucket_ranges.h"

// Code that the factory functions of all kinds of histograms share. Other code must not use it.
namespace base {

struct HistogramFactory;

struct HistogramKind {
  HistogramType type;
  // Null for sparse histograms, which have no fixed buckets.
  std::unique_ptr<BucketRanges> (*create_ranges)(const HistogramFactory&);
  std::unique_ptr<HistogramBase> (*heap_alloc)(std::string_view permanent_name, uint64_t id,
                                               const BucketRanges*);
};

// A request for a histogram, with valid arguments.
struct HistogramFactory {
  // Returns the registered histogram with this name. If there is none, creates it, in persistent
  // memory if possible. Returns the `DummyHistogram` if the registered one has another type or
  // other buckets, or if this histogram must not be recorded.
  HistogramBase* Build() const;

  // The hash of the name, which is recorded as a sample in histograms that count faulty requests.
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
