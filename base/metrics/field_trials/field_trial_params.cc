/*
 * Reads the parameters of a feature's trial as text and converts them, with a default for values
 * that are missing or malformed. The duration getter calls the string getter, which checks the
 * feature and then has the associator look up the trial's group. A disabled feature, a feature
 * without a trial and an unset parameter all give an empty string, and so the default without an
 * error message.
 */
#include "base/metrics/field_trials/field_trial_params.h"

#include "base/core/histogram_functions.h"
#include "base/diagnostics/logging.h"
#include "base/features.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/field_trials/field_trial.h"
#include "base/metrics/storage/inconsistency_report.h"
#include "base/strings/string_number_conversions.h"
#include "base/time/time.h"

namespace base {
namespace {

// The feature must have a trial, because the trial's name is hashed here. The caller ensures this:
// text that isn't empty can only have come from a trial.
void LogInvalidValue(const Feature& feature, std::string_view type, std::string_view name,
                     const std::string& value, const std::string& default_value) {
  const uint32_t trial = HashFieldTrialName(FeatureList::GetFieldTrial(feature)->trial_name());
  UmaHistogramSparse("Variations.FieldTriamParamsLogInvalidValue", static_cast<int32_t>(trial));
  LOG(ERROR) << "Failed to parse field trial param " << name << " with string value " << value
             << " under feature " << feature.name << " into " << type
             << ". Falling back to default value of " << default_value;
  ReportInconsistency({FROM_HERE,
                       {{"FieldTrialParams-feature_name", feature.name},
                        {"FieldTrialParams-param_name", std::string(name)},
                        {"FieldTrialParams-value", value},
                        {"FieldTrialParams-default", default_value}}});
}

}  // namespace

std::string GetFieldTrialParamValueByFeature(Feature& feature, std::string_view name) {
  if (!FeatureList::IsEnabled(feature)) return {};
  FieldTrialParams params;
  if (!FieldTrialParamAssociator::GetInstance()->GetFieldTrialParams(
          FeatureList::GetFieldTrial(feature), &params)) {
    return {};
  }
  // If the name is unknown, `operator[]` adds an empty string, but only to this local copy.
  return params[std::string(name)];
}

TimeDelta GetFieldTrialParamByFeatureAsTimeDelta(Feature& feature, std::string_view name,
                                                 TimeDelta default_value) {
  const std::string text = GetFieldTrialParamValueByFeature(feature, name);
  if (text.empty()) return default_value;
  if (const std::optional<TimeDelta> value = TimeDeltaFromString(text)) return *value;
  LogInvalidValue(feature, "a base::TimeDelta", name, text,
                  NumberToString(default_value.InSecondsF()) + " s");
  return default_value;
}

bool IsFeatureParamWithCacheEnabled() { return FeatureList::IsEnabled(kFeatureParamWithCache); }

}  // namespace base
