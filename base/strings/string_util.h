#ifndef BASE_STRINGS_STRING_UTIL_H_
#define BASE_STRINGS_STRING_UTIL_H_

#include <stddef.h>
#include <stdint.h>

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

// Byte strings: trimming, ASCII case, prefixes, joining, replacing. Text is UTF-8 by convention,
// but nothing here depends on it: bytes from 0x80 on are never whitespace, letters or digits.
namespace base {

// The bytes that count as whitespace everywhere, also for splitting and for number parsing.
inline constexpr std::string_view kWhitespaceASCII = "\t\v\f \n\r";

constexpr bool IsAsciiWhitespace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool IsAsciiDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsAsciiUpper(char c) { return c >= 'A' && c <= 'Z'; }
constexpr bool IsAsciiLower(char c) { return c >= 'a' && c <= 'z'; }
constexpr bool IsAsciiAlpha(char c) { return IsAsciiUpper(c) || IsAsciiLower(c); }
constexpr bool IsHexDigit(char c) {
  return IsAsciiDigit(c) || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
}

// The value of a character that `IsHexDigit` accepts.
constexpr int HexDigitToInt(char c) {
  return IsAsciiDigit(c) ? c - '0' : IsAsciiUpper(c) ? c - 'A' + 10 : c - 'a' + 10;
}

constexpr char ToLowerASCII(char c) { return IsAsciiUpper(c) ? static_cast<char>(c + 32) : c; }
constexpr char ToUpperASCII(char c) { return IsAsciiLower(c) ? static_cast<char>(c - 32) : c; }
std::string ToLowerASCII(std::string_view text);
std::string ToUpperASCII(std::string_view text);

// The same memory as the other kind of view.
inline std::span<const uint8_t> AsByteSpan(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsStringView(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// One empty string for functions that return a reference to something that may be missing.
const std::string& EmptyString();

// Ends of a text; the values are bits.
enum class TrimPositions { kNone = 0, kLeading = 1, kTrailing = 2, kAll = 3 };

// The part of `input` that is left without the bytes of `set` at the given ends.
std::string_view TrimString(std::string_view input, std::string_view set, TrimPositions positions);
std::string_view TrimWhitespaceASCII(std::string_view input,
                                     TrimPositions positions = TrimPositions::kAll);

// The same into `output`, which may be what `input` views. Returns the ends that lost bytes: none
// for empty input, all the requested ones when nothing is left.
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

// Whether every unit is below 0x80. Reads whole words: cheap enough to ask before slower work.
bool IsStringASCII(std::string_view text);
bool IsStringASCII(std::u16string_view text);
bool IsStringASCII(std::u32string_view text);

// The parts with `separator` between them.
std::string JoinString(std::span<const std::string> parts, std::string_view separator);
std::string JoinString(std::span<const std::string_view> parts, std::string_view separator);
std::string JoinString(std::initializer_list<std::string_view> parts, std::string_view separator);

// Concatenation with one allocation: StrCat({directory, "/", name}). The pieces must not view the
// string that is appended to.
std::string StrCat(std::initializer_list<std::string_view> pieces);
void StrAppend(std::string* destination, std::initializer_list<std::string_view> pieces);

// Writes `input` to `output`, which may be the same string, with every byte of `set` replaced by
// `replacement`. Returns whether there was one.
bool ReplaceChars(std::string_view input, std::string_view set, std::string_view replacement,
                  std::string* output);

// Replaces the first occurrence of a non-empty `pattern` at or after `start_offset`, if any.
void ReplaceFirstSubstringAfterOffset(std::string* text, size_t start_offset,
                                      std::string_view pattern, std::string_view replacement);

// Copies as much of `source` as fits and always ends it with a zero, unless `size` is 0.
void strlcpy(char* destination, const char* source, size_t size);

}  // namespace base

#endif  // BASE_STRINGS_STRING_UTIL_H_
