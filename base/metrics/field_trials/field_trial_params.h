#ifndef BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_PARAMS_H_
#define BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_PARAMS_H_

#include <mutex>
#include <string>
#include <string_view>

#include "base/core/time_delta.h"
#include "base/feature_list.h"

// Functions that read the parameters of features. The field trial of a feature can set its
// parameters. The programs of this project have no trials, so they get the default values. Reading
// a parameter activates the feature's trial, as `FeatureList::IsEnabled` does. All functions are
// thread-safe.
namespace base {

// Returns the value of the parameter `name`. Returns an empty string if the feature is disabled, or
// if the group of its trial doesn't have this parameter.
std::string GetFieldTrialParamValueByFeature(Feature& feature, std::string_view name);

// Returns the value of the parameter, or `default_value` if it isn't set. If the value isn't a
// duration like "1m30s", logs an error and returns `default_value`.
TimeDelta GetFieldTrialParamByFeatureAsTimeDelta(Feature& feature, std::string_view name,
                                                 TimeDelta default_value);

// Returns whether the value of a parameter may be cached after it was read once.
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

  // Reads the parameter on the first call, and then always returns this value. If caching is
  // disabled, reads the parameter on every call.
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
