#ifndef URL_URL_PARSE_H_
#define URL_URL_PARSE_H_

#include <optional>
#include <string_view>

// Finds where the components of a URL lie in a text, without changing or judging them.
namespace url {

inline constexpr int kPortUnspecified = -1;
inline constexpr int kPortInvalid = -2;

// The rules that the scheme sets for the rest of the URL.
enum class SchemeKind {
  // Like "https": any number of slashes, forward or backward, may precede the host.
  kStandard,
  // Only exactly two slashes are followed by a host. There is no port or user name.
  kFile,
  // Another URL follows.
  kFileSystem,
  // There is never a host.
  kOpaquePath,
  // Schemes that mean nothing to us: "//" is followed by a host, which may be empty.
  kNonSpecial,
};

// The components as views into the parsed text, without their separators, though a path keeps its
// leading slash. A component may be present and empty.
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

  // The path is plain text, not a list of segments.
  bool path_is_opaque = false;

  // Of a "filesystem" URL: the URL within it, up to the first segment of its path. The rest of
  // that path is `path`. Empty when there is no such URL.
  std::string_view inner_url;
};

// Nothing when the text has no ":" and thereby no scheme.
std::optional<Parts> Parse(std::string_view text);

// The number of a port, or one of the above.
int ParsePort(std::string_view port);

constexpr bool IsSlash(char c) { return c == '/' || c == '\\'; }

}  // namespace url

#endif  // URL_URL_PARSE_H_
