#ifndef BASE_FEATURE_LIST_H_
#define BASE_FEATURE_LIST_H_

#include <stdint.h>

#include <atomic>

namespace base {

class FieldTrial;

// A switch for some behaviour, named for metrics. Features are globals; all are in
// base/features.h.
struct Feature {
  const char* name;
  bool enabled_by_default;
  // Which of the two access metrics know of the feature already.
  std::atomic<uint32_t> state = 0;
  // Where its parameters come from. Only tests have trials.
  FieldTrial* trial = nullptr;
};

// Answers which features are on: always those that are by default, since nothing in the system
// overrides them. May be asked on any thread.
class FeatureList {
 public:
  // The first question about a feature is counted in the metrics, and every one activates its
  // trial.
  static bool IsEnabled(Feature& feature);

  // What would override features: there is none.
  static FeatureList* GetInstance() { return nullptr; }
  static FieldTrial* GetFieldTrial(const Feature& feature) { return feature.trial; }

 private:
  friend class FieldTrialList;

  // Trials stand above this library, and activating one shows only while they have a list. Null
  // otherwise.
  static inline constinit std::atomic<void (*)(FieldTrial&)> activate_trial_ = nullptr;
};

}  // namespace base

#endif  // BASE_FEATURE_LIST_H_
