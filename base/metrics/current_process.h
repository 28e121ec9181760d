#ifndef BASE_METRICS_CURRENT_PROCESS_H_
#define BASE_METRICS_CURRENT_PROCESS_H_

#include <stdint.h>

#include "base/core/check.h"

namespace base {

// The type of the process that records a metric. No program of this project sets a type, so
// `GetInstance` returns an object of type 0.
class CurrentProcess {
 public:
  static constexpr int32_t kShortTypeCount = 13;

  static const CurrentProcess& GetInstance() {
    static const CurrentProcess kThisProcess(0);
    return kThisProcess;
  }

  explicit constexpr CurrentProcess(uint32_t type) : type_(type) {}

  // Maps the type to one of `kShortTypeCount` values, so that a histogram can have a bucket for
  // each. All rare types share one value. Terminates the process if the type is above 41.
  int32_t GetShortType() const {
    CHECK(type_ <= 41);
    if (type_ <= 9) return static_cast<int32_t>(type_);
    if (type_ == 11) return 10;
    return type_ == 40 ? 12 : 11;
  }

 private:
  const uint32_t type_;
};

}  // namespace base

#endif  // BASE_METRICS_CURRENT_PROCESS_H_
