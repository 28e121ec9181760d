/*
 * Decodes text one character at a time and encodes it again in another form. The
 * `ReadUnicodeCharacter` overloads hold the rules for well-formed text, and both `Convert` and
 * `IsStringUTF8` loop over them. `Convert` passes each code point to a writer, which advances a
 * pointer through a buffer of sufficient size. ASCII text takes a shortcut past all of this.
 */
#include "base/strings/utf_string_conversions.h"

#include <stdint.h>

#include "base/strings/string_util.h"

namespace base {
namespace {

constexpr bool IsHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit <= 0xDBFF; }
constexpr bool IsLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit <= 0xDFFF; }

constexpr bool IsNoncharacter(char32_t code_point) {
  // The second test finds the last two code points of each block of 0x10000, such as U+FFFE and
  // U+1FFFF.
  return (code_point >= 0xFDD0 && code_point <= 0xFDEF) || (code_point & 0xFFFE) == 0xFFFE;
}

// Returns the number of continuation bytes that follow a lead byte, or 0 if no sequence of several
// bytes starts with `lead`.
constexpr int ContinuationsOf(uint8_t lead) {
  // 0x80 to 0xBF are continuation bytes, 0xC0 and 0xC1 could start only overlong forms, and leads
  // above 0xF4 would exceed U+10FFFF.
  if (lead < 0xC2 || lead > 0xF4) return 0;
  return lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
}

// Writes one to four bytes without a bounds check and returns the position after them. U+20AC
// becomes 0xE2 0x82 0xAC: the top 4 bits, then twice 6 bits.
char* WriteUTF8(char32_t code_point, char* to) {
  const auto continuation = [code_point](int shift) {
    return static_cast<char>(0x80 | ((code_point >> shift) & 0x3F));
  };
  if (code_point < 0x80) {
    *to++ = static_cast<char>(code_point);
  } else if (code_point < 0x800) {
    *to++ = static_cast<char>(0xC0 | (code_point >> 6));
    *to++ = continuation(0);
  } else if (code_point < 0x10000) {
    *to++ = static_cast<char>(0xE0 | (code_point >> 12));
    *to++ = continuation(6);
    *to++ = continuation(0);
  } else {
    *to++ = static_cast<char>(0xF0 | (code_point >> 18));
    *to++ = continuation(12);
    *to++ = continuation(6);
    *to++ = continuation(0);
  }
  return to;
}

char16_t* WriteUTF16(char32_t code_point, char16_t* to) {
  // 0xD7C0 is 0xD800 - (0x10000 >> 10), so the addition also subtracts the offset of 0x10000 that
  // surrogate pairs have. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 | 0x200 = 0xDE00.
  if (code_point < 0x10000) {
    *to++ = static_cast<char16_t>(code_point);
  } else {
    *to++ = static_cast<char16_t>(0xD7C0 + (code_point >> 10));
    *to++ = static_cast<char16_t>(0xDC00 | (code_point & 0x3FF));
  }
  return to;
}

// Converts `text` to another encoding. `units_per_unit` is the largest number of output units that
// one unit of `text` can need. Allocates memory for the longest possible result and shrinks it at
// the end, instead of letting the result grow.
template <typename From, typename To, typename Write>
bool Convert(std::basic_string_view<From> text, size_t units_per_unit, Write write,
             std::basic_string<To>* output) {
  // ASCII characters have the same value in all three encodings, so the units can be copied one by
  // one.
  if (IsStringASCII(text)) {
    output->assign(text.begin(), text.end());
    return true;
  }
  // `write` doesn't check for space, so `units_per_unit` must not be too small. It must also cover
  // U+FFFD, which can replace a single ill-formed unit and takes three bytes in UTF-8.
  output->resize(text.size() * units_per_unit);
  To* end = output->data();
  bool all_valid = true;
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code_point;
    // `&=` evaluates its right side even after a failure, so the rest of the text is still
    // converted.
    all_valid &= ReadUnicodeCharacter(text, &i, &code_point);
    end = write(code_point, end);
  }
  output->resize(end - output->data());
  output->shrink_to_fit();
  return all_valid;
}

}  // namespace

bool IsStringUTF8(std::string_view text) {
  if (IsStringASCII(text)) return true;
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code_point;
    // Stricter than the conversions, which accept noncharacters.
    if (!ReadUnicodeCharacter(text, &i, &code_point) || IsNoncharacter(code_point)) return false;
  }
  return true;
}

bool ReadUnicodeCharacter(std::string_view text, size_t* index, char32_t* code_point) {
  *code_point = kReplacementCharacter;
  if (*index >= text.size()) return false;
  const uint8_t lead = text[*index];
  if (lead < 0x80) {
    *code_point = lead;
    return true;
  }
  const int continuations = ContinuationsOf(lead);
  if (continuations == 0) return false;
  // The range of the second byte excludes overlong forms, surrogates and values above U+10FFFF.
  uint8_t lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8_t highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  // Keeps the payload bits of the lead byte: the mask is 0x1F, 0x0F or 0x07 for one, two or three
  // continuations.
  char32_t value = lead & (0x3F >> continuations);
  for (int i = 0; i < continuations; ++i) {
    if (*index + 1 == text.size()) return false;
    const uint8_t byte = text[*index + 1];
    // `index` stays on the last byte that fitted, so the caller's `++index` reads the unsuitable
    // byte as a new start. 0xE2 0x82 'A' thus becomes U+FFFD and 'A'.
    if (byte < lowest || byte > highest) return false;
    value = value << 6 | (byte & 0x3F);
    ++*index;
    // The narrower range applies to the second byte only.
    lowest = 0x80;
    highest = 0xBF;
  }
  *code_point = value;
  return true;
}

bool ReadUnicodeCharacter(std::u16string_view text, size_t* index, char32_t* code_point) {
  *code_point = kReplacementCharacter;
  if (*index >= text.size()) return false;
  const char32_t unit = text[*index];
  // A high surrogate without a low one behind it falls through to the check below and is
  // ill-formed. `index` then stays on it, so the next unit is read on its own.
  if (IsHighSurrogate(unit) && *index + 1 < text.size() && IsLowSurrogate(text[*index + 1])) {
    *code_point = 0x10000 + ((unit & 0x3FF) << 10) + (text[++*index] & 0x3FF);
    return true;
  }
  if (!IsValidCodePoint(unit)) return false;
  *code_point = unit;
  return true;
}

bool ReadUnicodeCharacter(std::u32string_view text, size_t* index, char32_t* code_point) {
  // Each unit is a whole character, so `index` never moves.
  const bool valid = *index < text.size() && IsValidCodePoint(text[*index]);
  *code_point = valid ? text[*index] : kReplacementCharacter;
  return valid;
}

size_t WriteUnicodeCharacter(char32_t code_point, std::string* output) {
  // Four bytes are the longest sequence that `WriteUTF8` produces.
  char bytes[4];
  const size_t length = WriteUTF8(code_point, bytes) - bytes;
  output->append(bytes, length);
  return length;
}

bool UTF8ToUTF16(std::string_view text, std::u16string* output) {
  return Convert(text, 1, &WriteUTF16, output);
}

bool UTF16ToUTF8(std::u16string_view text, std::string* output) {
  // A single unit needs up to three bytes. A surrogate pair needs four, which is less than the six
  // reserved for its two units.
  return Convert(text, 3, &WriteUTF8, output);
}

bool WideToUTF8(std::u32string_view text, std::string* output) {
  return Convert(text, 4, &WriteUTF8, output);
}

std::string UTF16ToUTF8(std::u16string_view text) {
  std::string result;
  // Drops the information whether the text was well-formed; callers who need it use the overload
  // with `output`.
  UTF16ToUTF8(text, &result);
  return result;
}

std::string WideToUTF8(std::u32string_view text) {
  std::string result;
  WideToUTF8(text, &result);
  return result;
}

}  // namespace base
