#ifndef BASE_STRINGS_STRING_SPLIT_H_
#define BASE_STRINGS_STRING_SPLIT_H_

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Functions that split text. The views that they return point into `input`.
namespace base {

enum class WhitespaceHandling { kKeep, kTrim };

// Whether the result includes empty segments, also those that are empty after trimming.
enum class SplitResult { kAll, kNonEmpty };

// Splits `input` at every byte that is one of `separators`. Empty input has no segments, but "a,"
// has two: "a" and "".
std::vector<std::string> SplitString(std::string_view input, std::string_view separators,
                                     WhitespaceHandling whitespace, SplitResult result);
std::vector<std::string_view> SplitStringToViews(std::string_view input,
                                                 std::string_view separators,
                                                 WhitespaceHandling whitespace, SplitResult result);

// Splits `input` at every occurrence of the whole `delimiter`. If `delimiter` is empty, the
// unchanged input is the only segment.
std::vector<std::string_view> SplitStringToViewsBySubstring(std::string_view input,
                                                            std::string_view delimiter,
                                                            WhitespaceHandling whitespace,
                                                            SplitResult result);

// Returns what stands before and after the first byte that is one of `separators`, or std::nullopt
// if `input` has no such byte.
std::optional<std::pair<std::string_view, std::string_view>> SplitStringOnce(
    std::string_view input, std::string_view separators);

using StringPairs = std::vector<std::pair<std::string, std::string>>;
using StringViewPairs = std::vector<std::pair<std::string_view, std::string_view>>;
// Reads text such as "key=value;key=value", with any two delimiters. Ignores empty pairs, and the
// whitespace around pairs. All delimiters between a key and its value are skipped: "a==b" has the
// key "a" and the value "b".
//
// Returns false if a pair has no value. `pairs` includes this pair nevertheless. If the pair
// doesn't even have a `key_value_delimiter`, its key is empty, too.
bool SplitStringIntoKeyValuePairs(std::string_view input, char key_value_delimiter,
                                  char pair_delimiter, StringPairs* pairs);
bool SplitStringIntoKeyValueViews(std::string_view input, char key_value_delimiter,
                                  char pair_delimiter, StringViewPairs* pairs);

}  // namespace base

#endif  // BASE_STRINGS_STRING_SPLIT_H_
