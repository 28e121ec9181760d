#ifndef BASE_STRINGS_STRING_UTIL_H_
#define BASE_STRINGS_STRING_UTIL_H_

#include <stddef.h>
#include <stdint.h>

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

// Functions for byte strings: trimming, ASCII case, prefixes, joining, replacing. Most text is
// UTF-8, but nothing here depends on that: bytes from 0x80 on are never whitespace, letters or
// digits.
namespace base {

// The bytes that count as whitespace, also when text is split and when numbers are parsed.
inline constexpr std::string_view kWhitespaceASCII = "\t\v\f \n\r";

constexpr bool IsAsciiWhitespace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool IsAsciiDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsAsciiUpper(char c) { return c >= 'A' && c <= 'Z'; }
constexpr bool IsAsciiLower(char c) { return c >= 'a' && c <= 'z'; }
constexpr bool IsAsciiAlpha(char c) { return IsAsciiUpper(c) || IsAsciiLower(c); }
constexpr bool IsHexDigit(char c) {
  return IsAsciiDigit(c) || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
}

// Returns the value of a hexadecimal digit. `IsHexDigit(c)` must be true.
constexpr int HexDigitToInt(char c) {
  return IsAsciiDigit(c) ? c - '0' : IsAsciiUpper(c) ? c - 'A' + 10 : c - 'a' + 10;
}

constexpr char ToLowerASCII(char c) { return IsAsciiUpper(c) ? static_cast<char>(c + 32) : c; }
constexpr char ToUpperASCII(char c) { return IsAsciiLower(c) ? static_cast<char>(c - 32) : c; }
std::string ToLowerASCII(std::string_view text);
std::string ToUpperASCII(std::string_view text);

// These convert between views of characters and views of bytes, without copying the text.
inline std::span<const uint8_t> AsByteSpan(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsStringView(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Returns an empty string that lives forever. Functions that return a reference use it when they
// have nothing to refer to.
const std::string& EmptyString();

// The ends of a text that are to be trimmed or have been trimmed. The values are bits.
enum class TrimPositions { kNone = 0, kLeading = 1, kTrailing = 2, kAll = 3 };

// Returns `input` without the bytes of `set` that stand at the given ends.
std::string_view TrimString(std::string_view input, std::string_view set, TrimPositions positions);
std::string_view TrimWhitespaceASCII(std::string_view input,
                                     TrimPositions positions = TrimPositions::kAll);

// These store the trimmed text in `output`, which may be the string that `input` views. They return
// the ends where bytes were removed: `kNone` for empty input, and all of `positions` if nothing is
// left.
TrimPositions TrimString(std::string_view input, std::string_view set, TrimPositions positions,
                         std::string* output);
TrimPositions TrimWhitespaceASCII(std::string_view input, TrimPositions positions,
                                  std::string* output);

enum class CompareCase { kSensitive, kInsensitiveASCII };

bool EqualsCaseInsensitiveASCII(std::string_view a, std::string_view b);
bool StartsWith(std::string_view text, std::string_view search,
                CompareCase compare_case = CompareCase::kSensitive);
bool EndsWith(std::string_view text, std::string_view search,
              CompareCase compare_case = CompareCase::kSensitive);
bool StartsWith(std::u16string_view text, std::u16string_view search);
bool EndsWith(std::u16string_view text, std::u16string_view search);

// Returns whether all characters are ASCII. Reads eight bytes at a time, so callers gain time if
// they check this first and skip slower work for ASCII text.
bool IsStringASCII(std::string_view text);
bool IsStringASCII(std::u16string_view text);
bool IsStringASCII(std::u32string_view text);

// Returns the parts with `separator` between them.
std::string JoinString(std::span<const std::string> parts, std::string_view separator);
std::string JoinString(std::span<const std::string_view> parts, std::string_view separator);
std::string JoinString(std::initializer_list<std::string_view> parts, std::string_view separator);

// Concatenates the pieces with one allocation: `StrCat({directory, "/", name})`. The pieces must
// not be views of `destination`, whose memory may move.
std::string StrCat(std::initializer_list<std::string_view> pieces);
void StrAppend(std::string* destination, std::initializer_list<std::string_view> pieces);

// Writes `input` to `output`, which may be the same string, and replaces every byte that is in
// `set` by `replacement`. Returns whether anything was replaced.
bool ReplaceChars(std::string_view input, std::string_view set, std::string_view replacement,
                  std::string* output);

// Replaces the first occurrence of `pattern` at or after `start_offset`, if there is one. Does
// nothing if `pattern` is empty.
void ReplaceFirstSubstringAfterOffset(std::string* text, size_t start_offset,
                                      std::string_view pattern, std::string_view replacement);

// Copies as much of `source` as fits into `size` bytes. The copy ends with a zero byte unless
// `size` is 0.
void strlcpy(char* destination, const char* source, size_t size);

}  // namespace base

#endif  // BASE_STRINGS_STRING_UTIL_H_
