#ifndef URL_URL_CANON_H_
#define URL_URL_CANON_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <string_view>

// Converts a URL's components to their canonical form, which is appended to `output`. Functions
// that return a bool return whether the component is valid. An invalid component is appended too,
// with its forbidden characters escaped.
namespace url {

// Sets of ASCII characters. There is one for each kind of component: `kQueryClass`, for example,
// has the characters that needn't be escaped in a query.
enum CharClass : uint8_t {
  kQueryClass = 1,
  kUserInfoClass = 2,
  kFragmentClass = 4,
  // Doesn't include the dot, because the segments "." and ".." have to be resolved.
  kPathClass = 8,
  kOpaquePathClass = 16,
  kHostClass = 32,
  // All characters except control characters and the space.
  kVisibleClass = 64,
};

bool IsOfClass(char c, CharClass char_class);

// Appends the characters of `text` from `from` up to the first one that isn't in the class. Returns
// the position of that character, or the size of `text`.
size_t AppendRunOfClass(std::string_view text, size_t from, CharClass char_class,
                        std::string* output);

// Appends `text`, and escapes all characters that aren't in the class. Characters beyond ASCII are
// escaped as UTF-8. Malformed UTF-8 becomes U+FFFD.
void AppendTextOfClass(std::string_view text, CharClass char_class, std::string* output);

// Converts the scheme to lower case. A valid scheme consists of a letter, and then any letters,
// digits, "+", "-" and ".".
bool CanonicalizeScheme(std::string_view scheme, std::string* output);

// Resolves the segments "." and "..", even if their dots are escaped. Adds a slash at the start if
// there is none, unless the path is empty and the URL isn't special. A special URL has a known
// scheme that allows a host, such as "https" or "file". In a special URL, "\" means the same as
// "/".
void CanonicalizePath(std::string_view path, bool is_special, std::string* output);

}  // namespace url

#endif  // URL_URL_CANON_H_
