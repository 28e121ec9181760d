#ifndef BASE_STRINGS_STRING_SPLIT_H_
#define BASE_STRINGS_STRING_SPLIT_H_

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Splitting text. The functions that return views point into their input.
namespace base {

enum class WhitespaceHandling { kKeep, kTrim };

// Whether segments that are empty (after trimming) are left out.
enum class SplitResult { kAll, kNonEmpty };

// Splits at every byte of `separators`. Empty input has no segments at all; "a," has two.
std::vector<std::string> SplitString(std::string_view input, std::string_view separators,
                                     WhitespaceHandling whitespace, SplitResult result);
std::vector<std::string_view> SplitStringToViews(std::string_view input,
                                                 std::string_view separators,
                                                 WhitespaceHandling whitespace, SplitResult result);

// Splits at every occurrence of the whole `delimiter`. With an empty one the untouched input is the
// only segment.
std::vector<std::string_view> SplitStringToViewsBySubstring(std::string_view input,
                                                            std::string_view delimiter,
                                                            WhitespaceHandling whitespace,
                                                            SplitResult result);

// What stands before and after the first byte of `separators`; nothing when there is none.
std::optional<std::pair<std::string_view, std::string_view>> SplitStringOnce(
    std::string_view input, std::string_view separators);

// Reads "key=value;key=value" with any two delimiters. Whitespace around pairs is dropped, and so
// are empty pairs. A value begins after all delimiters that follow its key ("a==b" is a and b).
// Returns false when a pair has no value; it is in `pairs` nevertheless, and without a delimiter
// also its key is empty.
using StringPairs = std::vector<std::pair<std::string, std::string>>;
using StringViewPairs = std::vector<std::pair<std::string_view, std::string_view>>;
bool SplitStringIntoKeyValuePairs(std::string_view input, char key_value_delimiter,
                                  char pair_delimiter, StringPairs* pairs);
bool SplitStringIntoKeyValueViews(std::string_view input, char key_value_delimiter,
                                  char pair_delimiter, StringViewPairs* pairs);

}  // namespace base

#endif  // BASE_STRINGS_STRING_SPLIT_H_
