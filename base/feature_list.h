#ifndef BASE_FEATURE_LIST_H_
#define BASE_FEATURE_LIST_H_

#include <stdint.h>

#include <atomic>

namespace base {

class FieldTrial;

// A switch for a part of the program's behaviour. Metrics record it by its name. Features are
// global variables, and all are in base/features.h.
struct Feature {
  const char* name;
  bool enabled_by_default;
  // Bits that say which access metrics have already recorded this feature (feature_list.cc).
  std::atomic<uint32_t> state = 0;
  // The field trial that sets the feature's parameters. Only tests have field trials.
  FieldTrial* trial = nullptr;
};

// Tells which features are enabled. At present, a feature is enabled if it is enabled by default,
// since nothing can override the defaults. Any thread may call these functions.
class FeatureList {
 public:
  // Returns whether `feature` is enabled. The first call for each feature is recorded in the
  // metrics. Every call activates the field trial of the feature, if there is one.
  static bool IsEnabled(Feature& feature);

  // Returns the object that overrides the defaults of features. There is no such object, so the
  // result is always null.
  static FeatureList* GetInstance() { return nullptr; }
  static FieldTrial* GetFieldTrial(const Feature& feature) { return feature.trial; }

 private:
  friend class FieldTrialList;

  // The function that activates a field trial. Null unless a `FieldTrialList` exists. This is a
  // pointer because field trials belong to a library that is built on top of this one.
  static inline constinit std::atomic<void (*)(FieldTrial&)> activate_trial_ = nullptr;
};

}  // namespace base

#endif  // BASE_FEATURE_LIST_H_
