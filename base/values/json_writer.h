#ifndef BASE_VALUES_JSON_WRITER_H_
#define BASE_VALUES_JSON_WRITER_H_

#include <optional>
#include <string>
#include <string_view>

#include "base/values/values.h"

namespace base {

// What `JSONWriter` does differently from its default. The values are bits and can be combined.
enum JsonWriteOptions {
  // Leaves out binary values together with their keys. Without this option, a binary value is an
  // error.
  kJsonWriteOmitBinaryValues = 1,
  // Writes a double such as 3.0 as "3", if it fits in 64 bits.
  kJsonWriteIntegralDoublesAsIntegers = 2,
  // Breaks and indents lines, so that the text is easy to read.
  kJsonWritePrettyPrint = 4,
};

// Writes values as JSON text. The same value always gives the same bytes: keys stand in byte order,
// numbers have their shortest form, and the same characters are always escaped.
//
// Everything that `JSONReader` accepts can be written with the same `max_depth`. Deeper nesting is
// an error. A `max_depth` above `kJsonMaxDepth` terminates the process.
class JSONWriter {
 public:
  // Returns false after an error. The text in `json` is then incomplete.
  static bool WriteWithOptions(const ValueView& node, int options, std::string* json,
                               int max_depth = kJsonMaxDepth);
  static bool Write(const ValueView& node, std::string* json, int max_depth = kJsonMaxDepth);
};

// Returns the text that `JSONWriter::Write` writes, or std::nullopt after an error.
std::optional<std::string> WriteJson(const ValueView& node, int max_depth = kJsonMaxDepth);

// Appends `text` as the content of a JSON string, in double quotes if `put_in_quotes` is set.
// Ill-formed UTF-8 becomes U+FFFD. Returns whether `text` was well-formed.
bool EscapeJSONString(std::string_view text, bool put_in_quotes, std::string* output);

}  // namespace base

#endif  // BASE_VALUES_JSON_WRITER_H_
