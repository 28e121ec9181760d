#ifndef BASE_STRINGS_UTF_STRING_CONVERSIONS_H_
#define BASE_STRINGS_UTF_STRING_CONVERSIONS_H_

#include <stddef.h>

#include <string>
#include <string_view>

// Conversions between UTF-8, UTF-16 and UTF-32. They never fail: U+FFFD takes the place of
// ill-formed text, and the return value tells whether that happened. The bytes of an incomplete
// UTF-8 sequence become a single U+FFFD.
namespace base {

inline constexpr char32_t kReplacementCharacter = 0xFFFD;

// Returns whether `code_point` is at most U+10FFFF and isn't a surrogate.
constexpr bool IsValidCodePoint(char32_t code_point) {
  return code_point < 0xD800 || (code_point >= 0xE000 && code_point <= 0x10FFFF);
}

// Returns whether `text` is well-formed and has no noncharacters (such as U+FFFE). Zero bytes are
// allowed.
bool IsStringUTF8(std::string_view text);

// Reads the character that starts at `index`, and moves `index` to the last unit of this character.
// So a loop gets to the next character with `++index`. Returns false and reads U+FFFD if the
// sequence is ill-formed or `index` is past the end. Noncharacters are valid here.
bool ReadUnicodeCharacter(std::string_view text, size_t* index, char32_t* code_point);
bool ReadUnicodeCharacter(std::u16string_view text, size_t* index, char32_t* code_point);
bool ReadUnicodeCharacter(std::u32string_view text, size_t* index, char32_t* code_point);

// Appends a valid code point as UTF-8. Returns the number of appended bytes.
size_t WriteUnicodeCharacter(char32_t code_point, std::string* output);

// These return true if the text was well-formed, so that nothing became U+FFFD.
bool UTF8ToUTF16(std::string_view text, std::u16string* output);
bool UTF16ToUTF8(std::u16string_view text, std::string* output);
bool WideToUTF8(std::u32string_view text, std::string* output);

std::string UTF16ToUTF8(std::u16string_view text);
std::string WideToUTF8(std::u32string_view text);

}  // namespace base

#endif  // BASE_STRINGS_UTF_STRING_CONVERSIONS_H_
