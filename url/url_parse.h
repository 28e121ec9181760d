#ifndef URL_URL_PARSE_H_
#define URL_URL_PARSE_H_

#include <optional>
#include <string_view>

// Finds where the components of a URL lie in a text, without changing or judging them. What may
// stand where depends on the scheme; the text is what follows the scheme's ":".
namespace url {

// The components as views into the parsed text, without their separators, though a path keeps its
// leading slash. A component may be present and empty.
struct Parts {
  using Part = std::optional<std::string_view>;

  std::string_view scheme;
  Part username;
  Part password;
  Part host;
  Part port;
  Part path;
  Part query;
  Part fragment;

  // The path is plain text, not a list of segments.
  bool path_is_opaque = false;

  // Of a "filesystem" URL: the URL within it, up to the first segment of its path. The rest of
  // that path is `path`. Empty when there is no such URL.
  std::string_view inner_url;
};

// For schemes like "https". Any number of slashes, forward or backward, may precede the host.
Parts ParseStandardURL(std::string_view text);

// Only exactly two slashes are followed by a host. There is no port or user name.
Parts ParseFileURL(std::string_view text);

// For schemes that mean nothing to us: "//" is followed by a host, which may be empty.
Parts ParseNonSpecialURL(std::string_view text);

// For schemes that never have a host.
Parts ParseOpaquePathURL(std::string_view text);

inline constexpr int kPortUnspecified = -1;
inline constexpr int kPortInvalid = -2;

// The number of a port, or one of the above.
int ParsePort(std::string_view port);

constexpr bool IsSlash(char c) { return c == '/' || c == '\\'; }

}  // namespace url

#endif  // URL_URL_PARSE_H_
