#ifndef BASE_STRINGS_ESCAPE_H_
#define BASE_STRINGS_ESCAPE_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>

// Percent escapes ("%2F").
namespace base {

// Appends "%" and two upper-case digits.
void AppendEscapedByte(uint8_t byte, std::string* output);

// The byte that an escape at `index` stands for, if a complete one is there.
std::optional<char> EscapedByteAt(std::string_view text, size_t index);

// Escapes what may not stand in a URL, also "%" unless two hexadecimal digits follow it. A space
// becomes "%20".
std::string EscapeUrlKeepingEscapes(std::string_view text);

// What `UnescapeURLComponent` may unescape; the values are bits to be combined.
enum UnescapeRule : uint32_t {
  kUnescapeNone = 0,
  // Letters, digits and harmless punctuation, and all text beyond ASCII that can't deceive a
  // reader. Part of every other choice.
  kUnescapeNormal = 1,
  kUnescapeSpaces = 2,
  // "/" and "\".
  kUnescapePathSeparators = 4,
  // All other ASCII above the space.
  kUnescapeUrlSpecialCharacters = 8,
  // Also turns "+" into a space.
  kUnescapeReplacePlus = 16,
};

// For text that is shown or interpreted. Control characters and invisible or misleading ones stay
// escaped. Escapes that form no UTF-8 become raw bytes, so the result need not be valid UTF-8.
std::string UnescapeURLComponent(std::string_view escaped, uint32_t rules);

// For binary data: unescapes every byte. Of the rules only `kUnescapeReplacePlus` matters.
std::string UnescapeBinaryURLComponent(std::string_view escaped, uint32_t rules = kUnescapeNormal);

// The same, but returns false and clears `output` when a control character is escaped, or on
// request when "/" or "\" is.
bool UnescapeBinaryURLComponentSafe(std::string_view escaped, bool fail_on_path_separators,
                                    std::string* output);

}  // namespace base

#endif  // BASE_STRINGS_ESCAPE_H_
