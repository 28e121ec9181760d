#ifndef BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_PARAMS_H_
#define BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_PARAMS_H_

#include <mutex>
#include <string>
#include <string_view>

#include "base/core/time_delta.h"
#include "base/feature_list.h"

// Values that a feature's trial may set. Our programs have no trials, so they get the defaults.
// Each call counts as a question about the feature, and may be made on any thread.
namespace base {

// Empty unless the feature is on and the group of its trial has the parameter.
std::string GetFieldTrialParamValueByFeature(Feature& feature, std::string_view name);

// A text that isn't a duration like "1m30s" is reported, and counts as none.
TimeDelta GetFieldTrialParamByFeatureAsTimeDelta(Feature& feature, std::string_view name,
                                                 TimeDelta default_value);

// Whether callers may read a parameter once and keep it.
bool IsFeatureParamWithCacheEnabled();

template <typename T>
struct FeatureParam;

template <>
struct FeatureParam<TimeDelta> {
  Feature& feature;
  const char* name;
  TimeDelta default_value;
  mutable std::once_flag first_read = {};
  mutable TimeDelta cached_value = {};

  // What the first call found, as long as that is allowed.
  TimeDelta Get() const {
    if (!IsFeatureParamWithCacheEnabled()) return GetWithoutCache();
    std::call_once(first_read, [this] { cached_value = GetWithoutCache(); });
    return cached_value;
  }
  TimeDelta GetWithoutCache() const {
    return GetFieldTrialParamByFeatureAsTimeDelta(feature, name, default_value);
  }
};

}  // namespace base

#endif  // BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_PARAMS_H_
