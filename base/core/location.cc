/*
 * Captures the place of a call from default arguments that the compiler fills in and from the
 * return address, and renders it as text or as trace entries.
 */
#include "base/core/location.h"

#include <stdio.h>
#include <string.h>

#include "base/core/trace_event.h"

namespace base {

const char* SourceFileName(const char* file_name) {
  // The result points into the same text, so nothing is copied: "../../base/run_loop.cc" gives
  // "base/run_loop.cc".
  return strncmp(file_name, "../../", 6) == 0 ? file_name + 6 : file_name;
}

Location Location::Current(const char* function_name, const char* file_name, int line_number) {
  return Location(function_name, SourceFileName(file_name), line_number,
                  __builtin_return_address(0));
}

Location Location::CurrentWithoutFunctionName(const char* file_name, int line_number) {
  return Location(nullptr, SourceFileName(file_name), line_number, __builtin_return_address(0));
}

std::string Location::ToString() const {
  // Places from `CurrentWithoutFunctionName` take the "pc:" form although their file is known,
  // because both names are needed here.
  if (has_source_info())
    return std::string(function_name_) + "@" + file_name_ + ":" + std::to_string(line_number_);
  char text[32];
  snprintf(text, sizeof(text), "pc:%p", program_counter_);
  return text;
}

void Location::WriteIntoTrace(TracedDictionary& dict) const {
  dict.Add("function_name", function_name_);
  dict.Add("file_name", file_name_);
  dict.Add("line_number", line_number_);
}

}  // namespace base
