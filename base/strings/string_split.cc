/*
 * Splits text at single bytes or at a substring, and parses lists of key-value pairs. `Split`
 * holds the only loop over separators. Its callers hand it a search function and the separator's
 * length, and choose between copies and views as the segment type. The key-value functions build
 * on the view version and cut each segment once more. Views point into the input, so the input
 * must outlive them.
 */
#include "base/strings/string_split.h"

#include <algorithm>

#include "base/strings/string_util.h"

namespace base {
namespace {

// Splits `input` at its separators, which are `separator_length` bytes long. `find(start)` returns
// the position of the first separator at or after `start`, or npos.
template <typename Segment, typename Find>
std::vector<Segment> Split(std::string_view input, size_t separator_length,
                           WhitespaceHandling whitespace, SplitResult result, Find find) {
  std::vector<Segment> segments;
  // Without this, empty input would give one empty segment under `SplitResult::kAll`.
  if (input.empty()) return segments;
  // The loop ends after the segment for which no separator was found. A separator at the very end
  // still gives a last, empty segment: for "a," `start` becomes 2, which equals the size and is a
  // valid argument for `substr`.
  for (size_t start = 0, end = 0; end != input.npos; start = end + separator_length) {
    end = find(start);
    std::string_view segment = input.substr(start, end == input.npos ? end : end - start);
    // Trimming comes before the test for emptiness, so `kNonEmpty` also drops segments that
    // consist only of whitespace.
    if (whitespace == WhitespaceHandling::kTrim) segment = TrimWhitespaceASCII(segment);
    if (result == SplitResult::kAll || !segment.empty()) segments.emplace_back(segment);
  }
  return segments;
}

template <typename Segment>
std::vector<Segment> SplitAtBytes(std::string_view input, std::string_view separators,
                                  WhitespaceHandling whitespace, SplitResult result) {
  // Each byte of `separators` separates by itself, hence the length 1. Splitting "a, b" at ", "
  // gives "a", an empty segment and "b". With no separators the whole input is one segment.
  return Split<Segment>(input, 1, whitespace, result,
                        [=](size_t from) { return input.find_first_of(separators, from); });
}

}  // namespace

std::vector<std::string> SplitString(std::string_view input, std::string_view separators,
                                     WhitespaceHandling whitespace, SplitResult result) {
  return SplitAtBytes<std::string>(input, separators, whitespace, result);
}

std::vector<std::string_view> SplitStringToViews(std::string_view input,
                                                 std::string_view separators,
                                                 WhitespaceHandling whitespace,
                                                 SplitResult result) {
  return SplitAtBytes<std::string_view>(input, separators, whitespace, result);
}

std::vector<std::string_view> SplitStringToViewsBySubstring(std::string_view input,
                                                            std::string_view delimiter,
                                                            WhitespaceHandling whitespace,
                                                            SplitResult result) {
  // An empty delimiter is found at every position with length 0, so the loop in `Split` would
  // never advance. The input is returned as it is, neither trimmed nor dropped if empty.
  if (delimiter.empty()) return {input};
  return Split<std::string_view>(input, delimiter.size(), whitespace, result,
                                 [=](size_t from) { return input.find(delimiter, from); });
}

std::optional<std::pair<std::string_view, std::string_view>> SplitStringOnce(
    std::string_view input, std::string_view separators) {
  const size_t at = input.find_first_of(separators);
  if (at == input.npos) return std::nullopt;
  // If the separator is the last character, `at + 1` equals the size and the second part is empty.
  // Later separators stay in that part: "a=b=c" gives "a" and "b=c".
  return std::pair(input.substr(0, at), input.substr(at + 1));
}

bool SplitStringIntoKeyValueViews(std::string_view input, char key_value_delimiter,
                                  char pair_delimiter, StringViewPairs* pairs) {
  pairs->clear();
  bool all_have_values = true;
  for (std::string_view segment :
       SplitStringToViews(input, std::string_view(&pair_delimiter, 1), WhitespaceHandling::kTrim,
                          SplitResult::kNonEmpty)) {
    // Adds a pair for each segment, even if it has no delimiter. Both views then stay empty, and
    // the empty value makes the result false.
    auto& [key, value] = pairs->emplace_back();
    const size_t key_end = segment.find(key_value_delimiter);
    if (key_end != segment.npos) {
      key = segment.substr(0, key_end);
      // Skips a run of delimiters, so "a==b" gives "a" and "b". For "a=" the search returns npos,
      // and the minimum turns it into the size, because `substr` throws for a position beyond the
      // end.
      value = segment.substr(
          std::min(segment.find_first_not_of(key_value_delimiter, key_end), segment.size()));
    }
    // A missing value doesn't stop the loop, so the pairs after it are still stored. Input without
    // segments returns true.
    all_have_values &= !value.empty();
  }
  return all_have_values;
}

bool SplitStringIntoKeyValuePairs(std::string_view input, char key_value_delimiter,
                                  char pair_delimiter, StringPairs* pairs) {
  StringViewPairs views;
  const bool all_have_values =
      SplitStringIntoKeyValueViews(input, key_value_delimiter, pair_delimiter, &views);
  // Copies the views into strings, so `pairs` no longer depends on `input`. Earlier contents are
  // replaced.
  pairs->assign(views.begin(), views.end());
  return all_have_values;
}

}  // namespace base
