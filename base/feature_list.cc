#include "base/feature_list.h"

#include "base/core/histogram_functions.h"
#include "base/hash/metrics_hashes.h"

namespace base {
namespace {

// The metrics that record which features have been checked. "Variations.FeatureAccessEarly" records
// only features that were checked before the program had created a feature list. No program creates
// one, so both metrics record the same features.
constexpr struct {
  uint32_t recorded;
  const char* histogram;
} kAccessMetrics[] = {{0x10000, "Variations.FeatureAccess"},
                      {0x20000, "Variations.FeatureAccessEarly"}};
constexpr uint32_t kAllRecorded = 0x30000;

void RecordAccess(Feature& feature) {
  const auto hash = static_cast<int32_t>(HashFieldTrialName(feature.name));
  for (const auto& [recorded, histogram] : kAccessMetrics) {
    const bool first = !(feature.state.fetch_or(recorded, std::memory_order_relaxed) & recorded);
    if (first) UmaHistogramSparse(histogram, hash);
  }
}

}  // namespace

bool FeatureList::IsEnabled(Feature& feature) {
  if (feature.state.load(std::memory_order_relaxed) != kAllRecorded) RecordAccess(feature);
  if (feature.trial) {
    if (const auto activate = activate_trial_.load()) activate(*feature.trial);
  }
  return feature.enabled_by_default;
}

}  // namespace base
