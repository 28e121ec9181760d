#ifndef URL_URL_CANON_H_
#define URL_URL_CANON_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <string_view>

// The canonical forms of a URL's components. Every function appends to `output`; what it cannot
// accept it appends as well, escaped, and returns false.
namespace url {

// Sets of ASCII characters that stay as they are in some component.
enum CharClass : uint8_t {
  kQueryClass = 1,
  kUserInfoClass = 2,
  kFragmentClass = 4,
  // Without the dots, which may be segments.
  kPathClass = 8,
  kOpaquePathClass = 16,
  kHostClass = 32,
  // Everything but controls and the space.
  kVisibleClass = 64,
};

bool IsOfClass(char c, CharClass char_class);

// Appends what `text` has of the class from `from` on and returns where that ends.
size_t AppendRunOfClass(std::string_view text, size_t from, CharClass char_class,
                        std::string* output);

// Escapes all other characters, those beyond ASCII as UTF-8. Ill-formed UTF-8 becomes U+FFFD.
void AppendTextOfClass(std::string_view text, CharClass char_class, std::string* output);

// Lower case; a letter followed by letters, digits, "+", "-" and ".".
bool CanonicalizeScheme(std::string_view scheme, std::string* output);

// Resolves the segments "." and "..", also escaped ones. Paths begin with a slash, but that of a
// non-special URL may be empty. Only a special URL takes "\" for "/".
void CanonicalizePath(std::string_view path, bool is_special, std::string* output);

}  // namespace url

#endif  // URL_URL_CANON_H_
