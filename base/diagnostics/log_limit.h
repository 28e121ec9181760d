#ifndef BASE_DIAGNOSTICS_LOG_LIMIT_H_
#define BASE_DIAGNOSTICS_LOG_LIMIT_H_

#include "base/core/time_delta.h"

// For log records that somebody else can bring about as often as he likes, and so fill the disk:
//
//   LOG_IF(ERROR, base::IsWithinLogLimit()) << "Invalid message from " << peer;
//
// Each line of the source is counted by itself, so a flood of one kind hides no other.
namespace base {

inline constexpr int kLogLimitRecords = 50;
inline constexpr TimeDelta kLogLimitPeriod = Hours(1);

// True for the first `kLogLimitRecords` calls from this line in a period, which begins with the
// first of them. The first refusal is noted in the log. May be called from any thread.
bool IsWithinLogLimit(const char* file = __builtin_FILE(), int line = __builtin_LINE());

void ResetLogLimitsForTesting();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_LOG_LIMIT_H_
