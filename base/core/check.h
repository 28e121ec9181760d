#ifndef BASE_CORE_CHECK_H_
#define BASE_CORE_CHECK_H_

// The plain fatal checks: a broken promise inside the program ends it at once with a trap
// and writes nothing, so they may stand anywhere, also under locks, in signal handlers and
// in the logging code itself. Checks that log first are in base/diagnostics/check_error.h.

#define IMMEDIATE_CRASH() __builtin_trap()

// Ends the process unless `condition` holds. The condition is always evaluated.
#define CHECK(condition)             \
  do {                               \
    if (!(condition)) [[unlikely]] { \
      IMMEDIATE_CRASH();             \
    }                                \
  } while (false)

// Marks a place that a correct program never reaches.
#define NOTREACHED() IMMEDIATE_CRASH()

#endif  // BASE_CORE_CHECK_H_
