#ifndef BASE_CORE_LOCATION_H_
#define BASE_CORE_LOCATION_H_

#include <string>

namespace base {

class TracedDictionary;

// A place in the source code, for example where a task was posted, a timer was created or a log
// message was written. A small value that owns nothing: it points to texts in the program.
class Location {
 public:
  // An unknown place: it has no names, the line is -1, and the program counter is null.
  constexpr Location() = default;

  // Returns the place of the call. The file name is relative to the root of the source code, for
  // example "base/run_loop.cc". Never inlined, so that each place has its own program counter.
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

  // Returns "function@file:line", or "pc:address" if the function or the file is unknown.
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

// Returns `file_name`, which comes from the compiler, without a leading "../../".
const char* SourceFileName(const char* file_name);

}  // namespace base

// The place in the source code where this macro is used. Functions that post tasks have a parameter
// for this place.
#define FROM_HERE ::base::Location::Current()

#endif  // BASE_CORE_LOCATION_H_
