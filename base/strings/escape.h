#ifndef BASE_STRINGS_ESCAPE_H_
#define BASE_STRINGS_ESCAPE_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>

// Functions for percent escapes in URLs, such as "%2F" for "/".
namespace base {

// Appends the escape of `byte`, with upper-case digits.
void AppendEscapedByte(uint8_t byte, std::string* output);

// Returns the byte that the escape at `index` stands for, or std::nullopt if there is no complete
// escape at `index`.
std::optional<char> EscapedByteAt(std::string_view text, size_t index);

// Escapes the characters that may not stand in a URL, and keeps the escapes that `text` already
// has. "%" is escaped only if it isn't followed by two hexadecimal digits.
std::string EscapeUrlKeepingEscapes(std::string_view text);

// What `UnescapeURLComponent` may unescape. The values are bits and can be combined.
enum UnescapeRule : uint32_t {
  kUnescapeNone = 0,
  // Letters, digits and harmless punctuation, and all non-ASCII characters except invisible and
  // misleading ones. These are also unescaped with each of the values below.
  kUnescapeNormal = 1,
  kUnescapeSpaces = 2,
  // "/" and "\".
  kUnescapePathSeparators = 4,
  // All other ASCII characters above the space.
  kUnescapeUrlSpecialCharacters = 8,
  // Also turns "+" into a space.
  kUnescapeReplacePlus = 16,
};

// Unescapes text that will be shown or interpreted. Control characters below U+0020 and most
// invisible or misleading characters stay escaped. Escapes that aren't valid UTF-8 become raw
// bytes, so the result may be invalid UTF-8.
std::string UnescapeURLComponent(std::string_view escaped, uint32_t rules);

// Unescapes every byte, since `escaped` may stand for binary data. Of the rules, only
// `kUnescapeReplacePlus` has an effect.
std::string UnescapeBinaryURLComponent(std::string_view escaped, uint32_t rules = kUnescapeNormal);

// Like `UnescapeBinaryURLComponent`, but returns false and clears `output` if `escaped` has the
// escape of a control character (below 0x20) or, with `fail_on_path_separators`, of "/" or "\".
bool UnescapeBinaryURLComponentSafe(std::string_view escaped, bool fail_on_path_separators,
                                    std::string* output);

}  // namespace base

#endif  // BASE_STRINGS_ESCAPE_H_
