#ifndef BASE_CORE_LOCATION_H_
#define BASE_CORE_LOCATION_H_

#include <string>

namespace base {

class TracedDictionary;

// The place in the source that posted a task, made a timer or wrote a log record. A small
// value that points to texts compiled into the program and owns nothing.
class Location {
 public:
  // Knows nothing: no names, line -1, no program counter.
  constexpr Location() = default;

  // The place of the call. The file name is relative to the source root ("base/run_loop.cc").
  // Stays out of line, so that the program counter tells call sites apart.
  [[gnu::noinline]] static Location Current(const char* function_name = __builtin_FUNCTION(),
                                            const char* file_name = __builtin_FILE(),
                                            int line_number = __builtin_LINE());
  [[gnu::noinline]] static Location CurrentWithoutFunctionName(
      const char* file_name = __builtin_FILE(), int line_number = __builtin_LINE());

  const char* function_name() const { return function_name_; }
  const char* file_name() const { return file_name_; }
  int line_number() const { return line_number_; }
  const void* program_counter() const { return program_counter_; }
  bool has_source_info() const { return function_name_ && file_name_; }

  // "function@file:line", or "pc:address" without source information.
  std::string ToString() const;

  void WriteIntoTrace(TracedDictionary& dict) const;

  friend bool operator==(const Location&, const Location&) = default;

 private:
  constexpr Location(const char* function_name, const char* file_name, int line_number,
                     const void* program_counter)
      : function_name_(function_name),
        file_name_(file_name),
        line_number_(line_number),
        program_counter_(program_counter) {}

  const char* function_name_ = nullptr;
  const char* file_name_ = nullptr;
  int line_number_ = -1;
  const void* program_counter_ = nullptr;
};

// `file_name` as the compiler records it, without the leading "../../" when there is one.
const char* SourceFileName(const char* file_name);

}  // namespace base

// The place where it is written, for posting tasks.
#define FROM_HERE ::base::Location::Current()

#endif  // BASE_CORE_LOCATION_H_
