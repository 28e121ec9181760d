#ifndef BASE_VALUES_JSON_READER_H_
#define BASE_VALUES_JSON_READER_H_

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/values/values.h"

namespace base {

// What the reader accepts beyond the JSON of RFC 8259. The values are bits and can be combined.
enum JsonReadOptions {
  kJsonParseStrict = 0,
  // One comma after the last member of a list or dictionary.
  kJsonAllowTrailingCommas = 1,
  // In strings, ill-formed UTF-8 and escaped halves of surrogate pairs become U+FFFD.
  kJsonReplaceInvalidCharacters = 2,
  // Comments: "// to the line's end" and "/* to here */". They may stand wherever white space may
  // stand.
  kJsonAllowComments = 4,
  // "\v" in strings.
  kJsonAllowVerticalTabEscape = 8,
  // "\x" and two hexadecimal digits in strings, for U+0000 to U+00FF.
  kJsonAllowHexEscape = 16,
  // Line feeds and carriage returns in strings. Other control characters are always errors.
  kJsonAllowNewlinesInStrings = 32,

  kJsonParseExtensions = kJsonAllowComments | kJsonAllowHexEscape | kJsonAllowNewlinesInStrings,
};

// Reads JSON text in UTF-8 into a tree of values. Skips a byte-order mark at the beginning.
//
// - Whole numbers become ints if they fit, and doubles otherwise. Numbers with a fraction or an
//   exponent always become doubles. A number beyond the range of a double is an error.
// - If several members of a dictionary have the same key, the last one counts.
// - Lists and dictionaries may be nested `max_depth` - 1 levels deep. Only an empty dictionary may
//   be one level deeper. `max_depth` may be at most `kJsonMaxDepth`.
class JSONReader {
 public:
  struct Error {
    std::string message;  // For people. Ends with the line and the column.
    // The place of the error. Lines and columns count from 1, and a column is one byte. A number
    // that is too large for an int becomes -1.
    int line = 0;
    int column = 0;
  };

  static std::variant<Value, Error> ReadWithError(std::string_view json, int options,
                                                  int max_depth = kJsonMaxDepth);

  // Returns std::nullopt if the text has an error.
  static std::optional<Value> Read(std::string_view json, int options,
                                   int max_depth = kJsonMaxDepth);

  // Returns std::nullopt if the text has an error or isn't a dictionary.
  static std::optional<Value::Dict> ReadDict(std::string_view json, int options,
                                             int max_depth = kJsonMaxDepth);
};

}  // namespace base

#endif  // BASE_VALUES_JSON_READER_H_
