#ifndef BASE_VALUES_JSON_WRITER_H_
#define BASE_VALUES_JSON_WRITER_H_

#include <optional>
#include <string>
#include <string_view>

#include "base/values/values.h"

namespace base {

// The values are bits to be combined.
enum JsonWriteOptions {
  // Leaves binary values out, with their keys. Otherwise they are errors.
  kJsonWriteOmitBinaryValues = 1,
  // Writes a double such as 3.0 as "3", if it fits in 64 bits.
  kJsonWriteIntegralDoublesAsIntegers = 2,
  // Breaks lines and indents, for people.
  kJsonWritePrettyPrint = 4,
};

// Writes values as JSON text. The same values always give the same bytes: keys in byte order,
// numbers in their shortest form, and a fixed set of escapes. Requests are signed over this text.
//
// Whatever JSONReader accepts with the same `max_depth` can be written; deeper nesting is an
// error. A `max_depth` above kJsonMaxDepth ends the process.
class JSONWriter {
 public:
  // Returns false on an error; `json` is then of no use.
  static bool WriteWithOptions(const ValueView& node, int options, std::string* json,
                               int max_depth = kJsonMaxDepth);
  static bool Write(const ValueView& node, std::string* json, int max_depth = kJsonMaxDepth);
};

// The text without options, or nothing on an error.
std::optional<std::string> WriteJson(const ValueView& node, int max_depth = kJsonMaxDepth);

// Appends `text` as the content of a JSON string, in double quotes on request. Ill-formed UTF-8
// becomes U+FFFD; returns whether there was none.
bool EscapeJSONString(std::string_view text, bool put_in_quotes, std::string* output);

}  // namespace base

#endif  // BASE_VALUES_JSON_WRITER_H_
