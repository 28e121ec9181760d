#ifndef BASE_STRINGS_UTF_STRING_CONVERSIONS_H_
#define BASE_STRINGS_UTF_STRING_CONVERSIONS_H_

#include <stddef.h>

#include <string>
#include <string_view>

// Unicode text in its three encodings. Conversions never fail: whatever is ill-formed becomes
// U+FFFD, one for each maximal ill-formed part of a UTF-8 sequence, and the result says so.
namespace base {

inline constexpr char32_t kReplacementCharacter = 0xFFFD;

// No surrogate, and not above U+10FFFF.
constexpr bool IsValidCodePoint(char32_t code_point) {
  return code_point < 0xD800 || (code_point >= 0xE000 && code_point <= 0x10FFFF);
}

// Whether `text` is well-formed and free of noncharacters. Zero bytes are fine.
bool IsStringUTF8(std::string_view text);

// Reads the character that starts at `index` and leaves `index` on its last unit, so that a loop
// goes on with the next one. Returns false and reads U+FFFD for an ill-formed sequence, or when
// `index` is past the end. Noncharacters are valid here.
bool ReadUnicodeCharacter(std::string_view text, size_t* index, char32_t* code_point);
bool ReadUnicodeCharacter(std::u16string_view text, size_t* index, char32_t* code_point);
bool ReadUnicodeCharacter(std::u32string_view text, size_t* index, char32_t* code_point);

// Appends a valid code point as UTF-8 and returns the number of bytes.
size_t WriteUnicodeCharacter(char32_t code_point, std::string* output);

// These return whether nothing had to be replaced.
bool UTF8ToUTF16(std::string_view text, std::u16string* output);
bool UTF16ToUTF8(std::u16string_view text, std::string* output);
bool WideToUTF8(std::u32string_view text, std::string* output);

std::string UTF16ToUTF8(std::u16string_view text);
std::string WideToUTF8(std::u32string_view text);

}  // namespace base

#endif  // BASE_STRINGS_UTF_STRING_CONVERSIONS_H_
