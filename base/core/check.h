#ifndef BASE_CORE_CHECK_H_
#define BASE_CORE_CHECK_H_

// Fatal checks that write nothing. If a condition that the program relies on is false, they end the
// process at once with a trap. So they can be used anywhere, even while the thread holds a lock, in
// signal handlers and in the logging code itself. The checks of base/diagnostics/check_error.h log
// a message first.

#define IMMEDIATE_CRASH() __builtin_trap()

// Ends the process if `condition` is false. `condition` is evaluated in every build.
#define CHECK(condition)             \
  do {                               \
    if (!(condition)) [[unlikely]] { \
      IMMEDIATE_CRASH();             \
    }                                \
  } while (false)

// Marks code that a correct program never reaches.
#define NOTREACHED() IMMEDIATE_CRASH()

#endif  // BASE_CORE_CHECK_H_
