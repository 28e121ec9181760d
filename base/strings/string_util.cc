/*
 * Trims, compares, joins and replaces text byte by byte, and checks whether text is ASCII.
 * Templates in the unnamed namespace do the work that several public overloads share, such as
 * joining and the ASCII check for three character widths. Trimming works on views; the overloads
 * with `output` add the copy and the report of the trimmed ends. Joining, appending and replacing
 * compute the final length first, so that the appends after it don't reallocate.
 */
#include "base/strings/string_util.h"

#include <string.h>

#include <algorithm>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/core/check.h"

namespace base {
namespace {

bool Has(TrimPositions positions, TrimPositions position) {
  return static_cast<int>(positions) & static_cast<int>(position);
}

template <typename Convert>
std::string Converted(std::string_view text, Convert convert) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), convert);
  return result;
}

// Returns whether the `count` 64-bit words at `units` have only ASCII characters.
template <typename Unit>
bool AreWordsASCII(const Unit* units, size_t count) {
  // Dividing all ones by the largest unit puts a 1 into each unit of the word: 0x0101010101010101
  // for bytes, 0x0001000100010001 for 16-bit units. Multiplied by the unit's bits above 0x7F, this
  // gives the masks 0x8080808080808080 and 0xFF80FF80FF80FF80.
  constexpr uint64_t kOnes = ~uint64_t{0} / static_cast<Unit>(-1);
  constexpr uint64_t kHighBits = kOnes * static_cast<Unit>(~0x7F);
  uint64_t all = 0;
  for (size_t i = 0; i < count; ++i) {
    uint64_t word;
    // `units` may not be aligned for a 64-bit read, so the word is copied instead of read through
    // a cast pointer.
    memcpy(&word, units + i * (sizeof(word) / sizeof(Unit)), sizeof(word));
    all |= word;
  }
  return (all & kHighBits) == 0;
}

// `Unit` must be unsigned. Where `char` is signed, bytes from 0x80 on are negative and would pass
// the test `u < 0x80`.
template <typename Unit, typename Char>
bool AreUnitsASCII(std::basic_string_view<Char> text) {
  constexpr size_t kWord = sizeof(uint64_t) / sizeof(Unit);
  constexpr size_t kWordsOfBlock = 16;
  const Unit* unit = reinterpret_cast<const Unit*>(text.data());
  const Unit* const end = unit + text.size();
  // A block has 128 bytes, which are 128, 64 or 32 units. Testing the result once per block keeps
  // the inner loop free of branches, but still ends the scan early if the text isn't ASCII.
  for (; end - unit >= ptrdiff_t{kWord * kWordsOfBlock}; unit += kWord * kWordsOfBlock)
    if (!AreWordsASCII(unit, kWordsOfBlock)) return false;
  // Fewer than 16 words are left here, and after them less than one word. 300 bytes, for example,
  // are two blocks, 5 words and 4 single bytes.
  const size_t words = (end - unit) / kWord;
  return AreWordsASCII(unit, words) &&
         std::all_of(unit + words * kWord, end, [](Unit u) { return u < 0x80; });
}

template <typename Parts>
std::string Join(const Parts& parts, std::string_view separator) {
  std::string result;
  // Without parts, the subtraction below would wrap around to a huge length.
  if (std::empty(parts)) return result;
  size_t length = separator.size() * (std::size(parts) - 1);
  for (std::string_view part : parts) length += part.size();
  result.reserve(length);
  // `result.empty()` can't replace this flag: it would lose the separator after an empty first
  // part, as in {"", "b"}.
  bool first = true;
  for (std::string_view part : parts) {
    if (!first) result += separator;
    first = false;
    result += part;
  }
  return result;
}

}  // namespace

std::string ToLowerASCII(std::string_view text) {
  // The lambda selects the overload for one character; the bare name is ambiguous as a template
  // argument.
  return Converted(text, [](char c) { return ToLowerASCII(c); });
}

std::string ToUpperASCII(std::string_view text) {
  return Converted(text, [](char c) { return ToUpperASCII(c); });
}

const std::string& EmptyString() {
  // The string is never deleted, so references to it stay valid even while static objects are
  // destroyed at exit.
  static const auto& empty = *new std::string;
  return empty;
}

std::string_view TrimString(std::string_view input, std::string_view set, TrimPositions positions) {
  // If all bytes are in `set`, the search returns `npos`, which `std::min` turns into the whole
  // length.
  if (Has(positions, TrimPositions::kLeading))
    input.remove_prefix(std::min(input.find_first_not_of(set), input.size()));
  // If no byte remains, `npos + 1` wraps around to 0 and the result is empty.
  if (Has(positions, TrimPositions::kTrailing))
    input = input.substr(0, input.find_last_not_of(set) + 1);
  return input;
}

std::string_view TrimWhitespaceASCII(std::string_view input, TrimPositions positions) {
  return TrimString(input, kWhitespaceASCII, positions);
}

TrimPositions TrimString(std::string_view input, std::string_view set, TrimPositions positions,
                         std::string* output) {
  const std::string_view rest = TrimString(input, set, positions);
  int trimmed = 0;
  // Comparing the ends isn't enough if nothing is left: for "  " and `kAll`, the leading step
  // already removes everything, and the end of `rest` is still the end of `input`.
  if (rest.empty()) {
    trimmed = input.empty() ? 0 : static_cast<int>(positions);
  } else {
    if (rest.data() != input.data()) trimmed |= static_cast<int>(TrimPositions::kLeading);
    if (rest.end() != input.end()) trimmed |= static_cast<int>(TrimPositions::kTrailing);
  }
  output->assign(rest);
  return static_cast<TrimPositions>(trimmed);
}

TrimPositions TrimWhitespaceASCII(std::string_view input, TrimPositions positions,
                                  std::string* output) {
  return TrimString(input, kWhitespaceASCII, positions, output);
}

bool EqualsCaseInsensitiveASCII(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b,
                            [](char x, char y) { return ToLowerASCII(x) == ToLowerASCII(y); });
}

bool StartsWith(std::string_view text, std::string_view search, CompareCase compare_case) {
  // `substr` shortens the range if `text` is shorter than `search`; the comparison then fails
  // because the lengths differ.
  return compare_case == CompareCase::kSensitive
             ? text.starts_with(search)
             : EqualsCaseInsensitiveASCII(text.substr(0, search.size()), search);
}

bool EndsWith(std::string_view text, std::string_view search, CompareCase compare_case) {
  if (compare_case == CompareCase::kSensitive) return text.ends_with(search);
  // The length has to be checked first, because the subtraction would wrap around for a longer
  // `search`.
  return text.size() >= search.size() &&
         EqualsCaseInsensitiveASCII(text.substr(text.size() - search.size()), search);
}

bool StartsWith(std::u16string_view text, std::u16string_view search) {
  return text.starts_with(search);
}

bool EndsWith(std::u16string_view text, std::u16string_view search) {
  return text.ends_with(search);
}

bool IsStringASCII(std::string_view text) { return AreUnitsASCII<uint8_t>(text); }
bool IsStringASCII(std::u16string_view text) { return AreUnitsASCII<char16_t>(text); }
bool IsStringASCII(std::u32string_view text) { return AreUnitsASCII<char32_t>(text); }

std::string JoinString(std::span<const std::string> parts, std::string_view separator) {
  return Join(parts, separator);
}

std::string JoinString(std::span<const std::string_view> parts, std::string_view separator) {
  return Join(parts, separator);
}

std::string JoinString(std::initializer_list<std::string_view> parts, std::string_view separator) {
  return Join(parts, separator);
}

std::string StrCat(std::initializer_list<std::string_view> pieces) {
  std::string result;
  StrAppend(&result, pieces);
  return result;
}

void StrAppend(std::string* destination, std::initializer_list<std::string_view> pieces) {
  size_t length = destination->size();
  for (std::string_view piece : pieces) length += piece.size();
  destination->reserve(length);
  // Must follow `reserve`, which can move the text to another buffer: the check is about the
  // memory that the loop writes to.
  CHECK(!partition_arena::IsOutsideAllocation(destination->data(), length));
  for (std::string_view piece : pieces) *destination += piece;
}

bool ReplaceChars(std::string_view input, std::string_view set, std::string_view replacement,
                  std::string* output) {
  const size_t matches =
      std::ranges::count_if(input, [set](char c) { return set.find(c) != set.npos; });
  // The text is built in a separate string because `input` may view `*output`. After the
  // assignment at the end, `input` may dangle and must not be read.
  std::string result;
  result.reserve(input.size() - matches + matches * replacement.size());
  size_t copied = 0;
  // Because the matches were counted with the same `set`, `find_first_of` finds a byte in each
  // round and can't return `npos`.
  for (size_t i = 0; i < matches; ++i) {
    const size_t match = input.find_first_of(set, copied);
    result.append(input, copied, match - copied).append(replacement);
    copied = match + 1;
  }
  result.append(input, copied);
  *output = std::move(result);
  return matches > 0;
}

void ReplaceFirstSubstringAfterOffset(std::string* text, size_t start_offset,
                                      std::string_view pattern, std::string_view replacement) {
  // An empty pattern would match at `start_offset` and insert the replacement there.
  if (pattern.empty()) return;
  const size_t match = text->find(pattern, start_offset);
  if (match != text->npos) text->replace(match, pattern.size(), replacement);
}

void strlcpy(char* destination, const char* source, size_t size) {
  // Checks the full `size`, not just the bytes that the copy needs, so a wrong bound is noticed
  // even with a short `source`.
  CHECK(!partition_arena::IsOutsideAllocation(destination, size));
  CHECK(source);
  if (size == 0) return;
  // Reads at most `size - 1` bytes, so `source` needs no terminating zero within that range, and
  // one byte stays free for the zero below. With `size` 4, "abcdef" becomes "abc".
  const size_t length = strnlen(source, size - 1);
  memcpy(destination, source, length);
  destination[length] = '\0';
}

}  // namespace base
