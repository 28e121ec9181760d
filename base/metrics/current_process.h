#ifndef BASE_METRICS_CURRENT_PROCESS_H_
#define BASE_METRICS_CURRENT_PROCESS_H_

#include <stdint.h>

#include "base/core/check.h"

namespace base {

// The kind of process that records a metric. None of our programs names one, so theirs is 0.
class CurrentProcess {
 public:
  static constexpr int32_t kShortTypeCount = 13;

  static const CurrentProcess& GetInstance() {
    static const CurrentProcess kThisProcess(0);
    return kThisProcess;
  }

  explicit constexpr CurrentProcess(uint32_t type) : type_(type) {}

  // Few enough values for a histogram: rare types share one. A type above 41 ends the process.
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
