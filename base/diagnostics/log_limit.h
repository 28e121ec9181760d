#ifndef BASE_DIAGNOSTICS_LOG_LIMIT_H_
#define BASE_DIAGNOSTICS_LOG_LIMIT_H_

#include <string_view>

#include "base/core/time_delta.h"

// For log records that somebody else can bring about as often as they like, and so fill the disk:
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

// True for the first call with this text in such a period, for what is found again at every look:
//
//   const std::string problem = StrCat({"Ignoring ", path, ": it is too large"});
//   LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
//
// Every text is kept, so there should be few.
bool IsNewInLog(std::string_view text);

void ResetLogLimitsForTesting();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_LOG_LIMIT_H_
