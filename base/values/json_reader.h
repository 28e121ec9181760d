#ifndef BASE_VALUES_JSON_READER_H_
#define BASE_VALUES_JSON_READER_H_

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/values/values.h"

namespace base {

// What the reader accepts beyond the JSON of RFC 8259; the values are bits to be combined.
enum JsonReadOptions {
  kJsonParseStrict = 0,
  // One comma after the last member of a list or dictionary.
  kJsonAllowTrailingCommas = 1,
  // In strings, ill-formed UTF-8 and escaped halves of surrogate pairs become U+FFFD.
  kJsonReplaceInvalidCharacters = 2,
  // "// to the line's end" and "/* to here */", wherever white space may stand.
  kJsonAllowComments = 4,
  // "\v" in strings.
  kJsonAllowVerticalTabEscape = 8,
  // "\x" and two hexadecimal digits in strings, for U+0000 to U+00FF.
  kJsonAllowHexEscape = 16,
  // Line feeds and carriage returns in strings. Other control characters are always errors.
  kJsonAllowNewlinesInStrings = 32,

  kJsonParseExtensions = kJsonAllowComments | kJsonAllowHexEscape | kJsonAllowNewlinesInStrings,
};

// Reads JSON text in UTF-8, after a byte-order mark if there is one, into a tree of values.
//
// Whole numbers become ints if they fit and doubles otherwise; numbers with a fraction or an
// exponent are always doubles, and those beyond the range of a double are errors. Of members with
// the same key the last one counts. Lists and dictionaries may be nested `max_depth` - 1 deep, and
// an empty dictionary one deeper; `max_depth` is at most kJsonMaxDepth.
class JSONReader {
 public:
  struct Error {
    std::string message;  // For people; ends with the place.
    // The place of the error: both count from 1, columns in bytes. -1 when above the int range.
    int line = 0;
    int column = 0;
  };

  static std::variant<Value, Error> ReadWithError(std::string_view json, int options,
                                                  int max_depth = kJsonMaxDepth);

  // Nothing when the text has an error.
  static std::optional<Value> Read(std::string_view json, int options,
                                   int max_depth = kJsonMaxDepth);

  // Nothing also when the text is no dictionary.
  static std::optional<Value::Dict> ReadDict(std::string_view json, int options,
                                             int max_depth = kJsonMaxDepth);
};

}  // namespace base

#endif  // BASE_VALUES_JSON_READER_H_
