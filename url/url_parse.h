#ifndef URL_URL_PARSE_H_
#define URL_URL_PARSE_H_

#include <optional>
#include <string_view>

// Splits the text of a URL into components. Doesn't change them, and doesn't check if they are
// valid.
namespace url {

inline constexpr int kPortUnspecified = -1;
inline constexpr int kPortInvalid = -2;

// Determines how the text behind the scheme is parsed.
enum class SchemeKind {
  // For example "https". Any number of slashes and backslashes may precede the host.
  kStandard,
  // Only "file". There is a host only after exactly two slashes, and never a port or a user name.
  kFile,
  // Only "filesystem". The scheme is followed by another URL.
  kFileSystem,
  // For example "mailto". There is never a host.
  kOpaquePath,
  // All schemes that this library doesn't know. A host follows after "//", and may be empty.
  kNonSpecial,
};

// The components as views into the parsed text. They don't include their separators, but a path
// includes its first slash. A component can be absent, or present and empty.
struct Parts {
  using Part = std::optional<std::string_view>;

  SchemeKind kind = SchemeKind::kNonSpecial;
  int default_port = kPortUnspecified;

  std::string_view scheme;
  Part username;
  Part password;
  Part host;
  Part port;
  Part path;
  Part query;
  Part fragment;

  // Whether the path is a single text that isn't divided into segments, such as "a@b" in
  // "mailto:a@b".
  bool path_is_opaque = false;

  // The URL inside a "filesystem" URL, up to the first segment of its path. `path` has the
  // remaining segments. In "filesystem:http://h/temporary/a", `inner_url` is "http://h/temporary"
  // and `path` is "/a". Empty for all other URLs.
  std::string_view inner_url;
};

// Returns std::nullopt if the text has no ":", and thus no scheme.
std::optional<Parts> Parse(std::string_view text);

// Returns the port's number, `kPortUnspecified` for an empty text, or `kPortInvalid` for any other
// text.
int ParsePort(std::string_view port);

constexpr bool IsSlash(char c) { return c == '/' || c == '\\'; }

}  // namespace url

#endif  // URL_URL_PARSE_H_
