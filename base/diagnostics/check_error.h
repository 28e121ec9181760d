#ifndef BASE_DIAGNOSTICS_CHECK_ERROR_H_
#define BASE_DIAGNOSTICS_CHECK_ERROR_H_

#include <memory>
#include <string>
#include <type_traits>

#include "base/core/location.h"
#include "base/core/time_delta.h"
#include "base/diagnostics/logging.h"

// Checks that log why they fail. Some of them then end the process, others only log and write a
// crash report. Text can be added to all of them:
//
//   CHECK_LOGGED(file.IsValid()) << path;
//   CHECK_EQ(erased, 1u);                       // "Check failed: erased == 1u (0 vs. 1). "
//   PCHECK(close(fd) == 0);                     // adds the description of errno
//   DUMP_WILL_BE_CHECK(list.empty());           // never ends the process
//   DUMP_WILL_BE_NOTREACHED() << "Odd state " << state;
//   CHECK_NOT_FATAL_UNTIL(153, count <= limit); // ends the process from release 153 on
//
// Conditions and operands are evaluated once, the added text only if the check fails. A check that
// doesn't end the process logs each failure, but writes a crash report only once in 30 days.
// Logging itself, and code in which logging can't run, must use the silent `CHECK` of
// base/core/check.h.
namespace base {

// Writes a crash report of the running process, unless a report for the same `location` was written
// less than `interval` ago. Returns whether the report was written. Returns false if no crash
// reporter is installed, and if this thread is already writing a report.
bool DumpWithoutCrashing(const Location& location = Location::Current(),
                         TimeDelta interval = Days(1));

// The function that writes the crash reports. It is called by one thread at a time.
using DumpFunction = void (*)();
void SetDumpWithoutCrashingFunction(DumpFunction function);

// Logs a failed check that need not end the process. Writes a crash report before the log record.
class CheckError : public LogMessage {
 public:
  enum class Kind { kCheck, kNotReached };

  static constexpr int kNeverFatal = -1;

  // Ends the process if the current release is `fatal_milestone` or a later one.
  explicit CheckError(Kind kind, int fatal_milestone = kNeverFatal,
                      const Location& location = Location::Current());
  ~CheckError();

 private:
  const Kind kind_;
  const int fatal_milestone_;
  const Location location_;
};

// Prints an operand of a failed comparison.
template <typename T>
void PrintOperand(std::ostream& out, const T& value) {
  if constexpr (std::is_null_pointer_v<T>) {
    out << "null";
  } else if constexpr (std::is_pointer_v<T> && !std::is_function_v<std::remove_pointer_t<T>>) {
    out << static_cast<const volatile void*>(value);
  } else if constexpr (std::is_enum_v<T>) {
    out << +static_cast<std::underlying_type_t<T>>(value);
  } else if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, char>) {
    out << +value;  // The "+" prints bytes as numbers.
  } else if constexpr (requires { out << value; }) {
    out << value;
  } else {
    out << "?";
  }
}

template <typename A, typename B>
[[gnu::noinline]] std::unique_ptr<std::string> DescribeComparison(const char* expression,
                                                                  const A& a, const B& b) {
  LogText text;
  std::ostream out(&text);
  out << expression << " (";
  PrintOperand(out, a);
  out << " vs. ";
  PrintOperand(out, b);
  out << ")";
  return std::make_unique<std::string>(text.view());
}

// Defines functions such as `CheckEQ`. They return null if the comparison is true, and otherwise a
// text such as "count == 1 (0 vs. 1)". Integers are compared as 128-bit numbers, so that signed and
// unsigned ones compare correctly.
#define BASE_DEFINE_CHECK_OP(name, op)                                                       \
  template <typename A, typename B>                                                          \
  std::unique_ptr<std::string> Check##name(const char* expression, const A& a, const B& b) { \
    bool holds;                                                                              \
    if constexpr (std::is_integral_v<A> && std::is_integral_v<B>) {                          \
      holds = __int128{a} op __int128{b};                                                    \
    } else {                                                                                 \
      holds = static_cast<bool>(a op b);                                                     \
    }                                                                                        \
    if (holds) [[likely]]                                                                    \
      return nullptr;                                                                        \
    return DescribeComparison(expression, a, b);                                             \
  }
BASE_DEFINE_CHECK_OP(EQ, ==)
BASE_DEFINE_CHECK_OP(NE, !=)
BASE_DEFINE_CHECK_OP(LT, <)
BASE_DEFINE_CHECK_OP(LE, <=)
BASE_DEFINE_CHECK_OP(GT, >)
BASE_DEFINE_CHECK_OP(GE, >=)
#undef BASE_DEFINE_CHECK_OP

}  // namespace base

#define CHECK_LOGGED(condition)                                            \
  BASE_LOG_WHEN(!(condition), ::base::LogMessageFatal(__FILE__, __LINE__)) \
      << "Check failed: " #condition ". "
#define PCHECK(condition) \
  BASE_LOG_WHEN(!(condition), BASE_LOG_MESSAGE(FATAL, errno)) << "Check failed: " #condition ". "

#define DUMP_WILL_BE_CHECK(condition)                                               \
  BASE_LOG_WHEN(!(condition), ::base::CheckError(::base::CheckError::Kind::kCheck)) \
      << "Check failed: " #condition ". "
#define CHECK_NOT_FATAL_UNTIL(milestone, condition)                                            \
  BASE_LOG_WHEN(!(condition), ::base::CheckError(::base::CheckError::Kind::kCheck, milestone)) \
      << "Check failed: " #condition ". "
#define DUMP_WILL_BE_NOTREACHED() \
  ::base::CheckError(::base::CheckError::Kind::kNotReached).stream() << "NOTREACHED hit. "

// Uses `while` instead of `if`, so that an `else` after the macro can't become part of the macro's
// statement. The body ends the process, so it never runs twice.
//
// `text` is the condition as it stands in the source code. It can't be made from `a` and `b` here,
// because the preprocessor has already replaced any macros in them.
#define BASE_CHECK_OP(name, a, b, text)                              \
  while (const auto check_failure = ::base::Check##name(text, a, b)) \
  ::base::LogMessageFatal(__FILE__, __LINE__).stream() << "Check failed: " << *check_failure << ". "
#define CHECK_EQ(a, b) BASE_CHECK_OP(EQ, a, b, #a " == " #b)
#define CHECK_NE(a, b) BASE_CHECK_OP(NE, a, b, #a " != " #b)
#define CHECK_LT(a, b) BASE_CHECK_OP(LT, a, b, #a " < " #b)
#define CHECK_LE(a, b) BASE_CHECK_OP(LE, a, b, #a " <= " #b)
#define CHECK_GT(a, b) BASE_CHECK_OP(GT, a, b, #a " > " #b)
#define CHECK_GE(a, b) BASE_CHECK_OP(GE, a, b, #a " >= " #b)

#endif  // BASE_DIAGNOSTICS_CHECK_ERROR_H_
