#ifndef BASE_DIAGNOSTICS_CHECK_ERROR_H_
#define BASE_DIAGNOSTICS_CHECK_ERROR_H_

#include <memory>
#include <string>
#include <type_traits>

#include "base/core/location.h"
#include "base/core/time_delta.h"
#include "base/diagnostics/logging.h"

// Checks of promises inside the program that log before they end it, and reports of broken
// promises that the program survives. All take further text:
//
//   CHECK_LOGGED(file.IsValid()) << path;
//   CHECK_EQ(erased, 1u);                       // "Check failed: erased == 1u (0 vs. 1). "
//   PCHECK(close(fd) == 0);                     // ends with the system error
//   DUMP_WILL_BE_CHECK(list.empty());           // an ERROR record and a crash report, no crash
//   DUMP_WILL_BE_NOTREACHED() << "Odd state " << state;
//   CHECK_NOT_FATAL_UNTIL(153, count <= limit); // fatal from that release on
//
// Conditions and operands are evaluated once, the further text only on failure. A non-fatal check
// takes a crash report only once in 30 days, its records are always written. Where logging can't
// run, and where it would be called by logging itself, use the silent `CHECK` of base/core/check.h.
namespace base {

// Takes a crash report of the running process, unless one was taken for the same `location` less
// than `interval` ago. Returns whether it was taken; it can't be before there is a crash reporter,
// nor by code that itself runs while this thread is taking one.
bool DumpWithoutCrashing(const Location& location = Location::Current(),
                         TimeDelta interval = Days(1));

// `function` writes the report. One call at a time, on the thread that reports.
using DumpFunction = void (*)();
void SetDumpWithoutCrashingFunction(DumpFunction function);

// The record of a failed check that may be survived. Before it is written a crash report is taken.
class CheckError : public LogMessage {
 public:
  enum class Kind { kCheck, kNotReached };

  static constexpr int kNeverFatal = -1;

  // Fatal if this release has reached `fatal_milestone`.
  explicit CheckError(Kind kind, int fatal_milestone = kNeverFatal,
                      const Location& location = Location::Current());
  ~CheckError();

 private:
  const Kind kind_;
  const int fatal_milestone_;
  const Location location_;
};

// How checks print their operands.
template <typename T>
void PrintOperand(std::ostream& out, const T& value) {
  if constexpr (std::is_null_pointer_v<T>) {
    out << "null";
  } else if constexpr (std::is_pointer_v<T> && !std::is_function_v<std::remove_pointer_t<T>>) {
    out << static_cast<const volatile void*>(value);
  } else if constexpr (std::is_enum_v<T>) {
    out << +static_cast<std::underlying_type_t<T>>(value);
  } else if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, char>) {
    out << +value;  // Bytes are numbers.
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

// Each returns null when the comparison holds, and otherwise its text. Integers are compared by
// value: 128 bits hold those of all signednesses.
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

// A loop instead of an `if`, so that it can stand before an `else`. It never runs twice. `text` is
// made by the caller: here, macros among the operands are replaced already.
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
