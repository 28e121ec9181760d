/*
 * Writes and reads percent escapes. `EscapedByteAt` alone decides what counts as an escape, and
 * both the escaping and the unescaping functions build on it. `UnescapeURLComponent` gathers
 * neighboring escapes into whole UTF-8 characters, because its rules apply to characters and not
 * to bytes. The binary functions decode byte by byte and need no such grouping. The functions
 * share only constants, so they can be called in any order.
 */
#include "base/strings/escape.h"

#include <algorithm>
#include <optional>

#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"

namespace base {
namespace {

constexpr size_t kEscapeLength = 3;

// A view made from a literal doesn't include the terminating NUL, so a NUL in `c` isn't found by
// accident.
constexpr bool IsOneOf(std::string_view set, char c) { return set.find(c) != set.npos; }

// "%" is in the set too. The caller has to find out first whether it begins an escape that should
// stay.
constexpr bool MustBeEscapedInUrl(char c) {
  const auto byte = static_cast<uint8_t>(c);
  return byte <= ' ' || byte >= 0x7F || IsOneOf("\"#%<>[\\]^`{|}", c);
}

// Code points that are invisible, look like spaces, change the direction of text or imitate the
// padlock of a secure connection.
constexpr struct {
  // Both ends belong to the range, and a single code point has equal ends. The two ranges from
  // U+1F50F to U+1F513 leave out U+1F511, a plain key. `IsDeceptive` tests range after range, so
  // the order of the rows doesn't matter.
  char32_t first, last;
} kDeceptiveCodePoints[] = {
    {0x0085, 0x0085},   {0x00A0, 0x00A0},   {0x00AD, 0x00AD},   {0x034F, 0x034F},
    {0x0600, 0x0605},   {0x061C, 0x061C},   {0x06DD, 0x06DD},   {0x070F, 0x070F},
    {0x08E2, 0x08E2},   {0x115F, 0x1160},   {0x1680, 0x1680},   {0x17B4, 0x17B5},
    {0x180B, 0x180E},   {0x2000, 0x200F},   {0x2028, 0x202F},   {0x205F, 0x206F},
    {0x2800, 0x2800},   {0x3000, 0x3000},   {0x3164, 0x3164},   {0xFE00, 0xFE0F},
    {0xFEFF, 0xFEFF},   {0xFFA0, 0xFFA0},   {0xFFF0, 0xFFFB},   {0x110BD, 0x110BD},
    {0x110CD, 0x110CD}, {0x13430, 0x13438}, {0x1BCA0, 0x1BCA3}, {0x1D173, 0x1D17A},
    {0x1F50F, 0x1F510}, {0x1F512, 0x1F513}, {0xE0000, 0xE0FFF},
};

bool IsDeceptive(char32_t code_point) {
  return std::ranges::any_of(kDeceptiveCodePoints, [code_point](const auto& range) {
    return code_point >= range.first && code_point <= range.last;
  });
}

bool MayUnescape(char32_t code_point, uint32_t rules) {
  // From here on the code point is ASCII, so the cast to char loses nothing.
  if (code_point >= 0x80) return !IsDeceptive(code_point);
  const char c = static_cast<char>(code_point);
  if (IsAsciiAlpha(c) || IsAsciiDigit(c) || IsOneOf("\"-<>_~", c)) return true;
  if (c == ' ') return rules & kUnescapeSpaces;
  if (c == '/' || c == '\\') return rules & kUnescapePathSeparators;
  // Control characters fail the first test and stay escaped under any rules. "%" ends up here as
  // well, so "%25" is decoded only with `kUnescapeUrlSpecialCharacters`.
  return c > ' ' && (rules & kUnescapeUrlSpecialCharacters);
}

// Returns the bytes of the consecutive escapes that begin at `index`, but at most four: no UTF-8
// character is longer.
std::string EscapedSequenceAt(std::string_view text, size_t index) {
  std::string bytes;
  while (bytes.size() < 4) {
    // The nth escape after the first begins 3n characters further on. The index may run past the
    // end of `text`, where `EscapedByteAt` returns std::nullopt and ends the loop.
    const std::optional<char> byte = EscapedByteAt(text, index + bytes.size() * kEscapeLength);
    if (!byte) break;
    bytes += *byte;
  }
  return bytes;
}

// Meant for characters that stand in the text literally. Callers don't pass decoded bytes, so
// "%2B" remains a plus.
char UnescapedPlus(char c, uint32_t rules) {
  return c == '+' && (rules & kUnescapeReplacePlus) ? ' ' : c;
}

}  // namespace

void AppendEscapedByte(uint8_t byte, std::string* output) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  const char escape[] = {'%', kDigits[byte >> 4], kDigits[byte & 15]};
  // `escape` has no terminating NUL, so the length must be given.
  output->append(escape, kEscapeLength);
}

std::optional<char> EscapedByteAt(std::string_view text, size_t index) {
  // The size is tested first because the subtraction is unsigned: for a text of two characters it
  // would wrap around to a huge limit and allow reads past the end.
  if (text.size() < kEscapeLength || index > text.size() - kEscapeLength || text[index] != '%' ||
      !IsHexDigit(text[index + 1]) || !IsHexDigit(text[index + 2]))
    return std::nullopt;
  // For "%5c" this is 5 * 16 + 12 = 92, a backslash.
  return static_cast<char>(HexDigitToInt(text[index + 1]) * 16 + HexDigitToInt(text[index + 2]));
}

std::string EscapeUrlKeepingEscapes(std::string_view text) {
  std::string result;
  // Enough for the worst case, in which each character becomes an escape.
  result.reserve(text.size() * kEscapeLength);
  for (size_t i = 0; i < text.size(); ++i) {
    // Only "%" can begin an escape. The two digits after a kept "%" need no special care, since
    // digits are copied anyway.
    if (!MustBeEscapedInUrl(text[i]) || EscapedByteAt(text, i))
      result += text[i];
    else
      AppendEscapedByte(text[i], &result);
  }
  return result;
}

std::string UnescapeURLComponent(std::string_view escaped, uint32_t rules) {
  // Needed because `MayUnescape` accepts letters and digits even if no rule bit is set.
  if (rules == kUnescapeNone) return std::string(escaped);
  std::string result;
  result.reserve(escaped.size());
  for (size_t i = 0; i < escaped.size();) {
    const std::string bytes = EscapedSequenceAt(escaped, i);
    if (bytes.empty()) {
      result += UnescapedPlus(escaped[i++], rules);
      continue;
    }
    size_t last = 0;
    char32_t code_point;
    // `bytes` may hold several characters, but only the first is read. `last` becomes the index of
    // its final byte.
    const bool valid = ReadUnicodeCharacter(bytes, &last, &code_point);
    // After an invalid byte only that one is used up, so the next escape gets a fresh start:
    // "%FF%41" gives the raw byte FF and then "A".
    const size_t used = valid ? last + 1 : 1;
    // `code_point` is looked at only if the read succeeded. An escape that must stay is copied
    // from the input, which keeps the case of its digits.
    if (!valid || MayUnescape(code_point, rules))
      result.append(bytes, 0, used);
    else
      result.append(escaped, i, used * kEscapeLength);
    // For "%E2%80%AE" `used` is 3, so nine characters are skipped. Decoded text isn't scanned
    // again, so "%2541" gives at most "%41".
    i += used * kEscapeLength;
  }
  return result;
}

std::string UnescapeBinaryURLComponent(std::string_view escaped, uint32_t rules) {
  std::string result;
  result.reserve(escaped.size());
  for (size_t i = 0; i < escaped.size();) {
    const std::optional<char> byte = EscapedByteAt(escaped, i);
    result += byte ? *byte : UnescapedPlus(escaped[i], rules);
    i += byte ? kEscapeLength : 1;
  }
  return result;
}

bool UnescapeBinaryURLComponentSafe(std::string_view escaped, bool fail_on_path_separators,
                                    std::string* output) {
  // `escaped` must not point into `output`, which is emptied before the text is read. Decoding
  // starts only after the whole text has passed the checks, so a failure leaves no partial result.
  output->clear();
  for (size_t i = 0; i < escaped.size();) {
    const std::optional<char> byte = EscapedByteAt(escaped, i);
    // Where char is signed, bytes from 0x80 up are negative and would count as control characters
    // without the cast.
    if (byte && static_cast<uint8_t>(*byte) < ' ') return false;
    if (byte && fail_on_path_separators && (*byte == '/' || *byte == '\\')) return false;
    i += byte ? kEscapeLength : 1;
  }
  *output = UnescapeBinaryURLComponent(escaped);
  return true;
}

}  // namespace base
