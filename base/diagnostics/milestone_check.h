#ifndef BASE_DIAGNOSTICS_MILESTONE_CHECK_H_
#define BASE_DIAGNOSTICS_MILESTONE_CHECK_H_

#include "base/diagnostics/check_error.h"

// Compares two operands like `CHECK_NOT_FATAL_UNTIL(milestone, a op b)`, and also logs their
// values. `name` is EQ, NE, LT, LE, GT or GE:
//
//   CHECK_OP_NOT_FATAL_UNTIL(153, LE, count, limit);  // "Check failed: count <= limit (9 vs. 8). "
#define CHECK_OP_NOT_FATAL_UNTIL(milestone, name, a, b)                              \
  for (auto check_failure = ::base::Check##name(#a BASE_CHECK_SIGN_##name #b, a, b); \
       check_failure; check_failure.reset())                                         \
  ::base::CheckError(::base::CheckError::Kind::kCheck, milestone).stream()           \
      << "Check failed: " << *check_failure << ". "

#define BASE_CHECK_SIGN_EQ " == "
#define BASE_CHECK_SIGN_NE " != "
#define BASE_CHECK_SIGN_LT " < "
#define BASE_CHECK_SIGN_LE " <= "
#define BASE_CHECK_SIGN_GT " > "
#define BASE_CHECK_SIGN_GE " >= "

#endif  // BASE_DIAGNOSTICS_MILESTONE_CHECK_H_
