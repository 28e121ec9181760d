#ifndef BASE_DIAGNOSTICS_LOG_LIMIT_H_
#define BASE_DIAGNOSTICS_LOG_LIMIT_H_

#include <string_view>

#include "base/core/time_delta.h"

// Limits log records that other users or machines can cause as often as they like. Without a limit,
// such records could fill the disk:
//
//   LOG_IF(ERROR, base::IsWithinLogLimit()) << "Invalid message from " << peer;
//
// Each source line has a limit of its own, so a flood of one record doesn't suppress others.
namespace base {

inline constexpr int kLogLimitRecords = 50;
inline constexpr TimeDelta kLogLimitPeriod = Hours(1);

// Returns true for the first `kLogLimitRecords` calls from this source line within
// `kLogLimitPeriod`. The period begins with the first call. Logs a warning when the limit is
// reached. Thread-safe.
bool IsWithinLogLimit(const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Returns true for the first call with this text within `kLogLimitPeriod`. Use it for problems that
// are found again and again:
//
//   const std::string problem = StrCat({"Ignoring ", path, ": it is too large"});
//   LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
//
// All texts stay in memory, so there should be few different ones.
bool IsNewInLog(std::string_view text);

void ResetLogLimitsForTesting();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_LOG_LIMIT_H_
