#ifndef URL_URL_UTIL_H_
#define URL_URL_UTIL_H_

#include <stdint.h>

#include <concepts>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Functions for whole URLs: one converts any text to a canonical URL, the other replaces components
// of a canonical URL. Most code uses `GURL` instead.
namespace url {

// The position of a component in a text. A component can be absent, or present and empty.
struct Component {
  int32_t begin = 0;
  int32_t len = -1;

  bool is_present() const { return len >= 0; }
  int32_t end() const { return begin + len; }
  std::string_view In(std::string_view text) const {
    return len > 0 ? text.substr(begin, len) : std::string_view();
  }
};

// The components of a URL. They don't include their separators, but a path includes its first
// slash.
struct Parsed {
  Component scheme;
  Component username;
  Component password;
  Component host;
  Component port;
  Component path;
  Component query;
  Component fragment;
  // True if the original text had a "<", and tabs or line ends were removed from it. Such a text
  // may be a piece of HTML that was taken for a URL by mistake.
  bool had_whitespace_and_markup = false;
  // Whether the path is a single text that isn't divided into segments, such as "a@b" in
  // "mailto:a@b".
  bool path_is_opaque = false;
  // The components of the URL inside a valid "filesystem" URL. Their positions refer to the text of
  // the whole "filesystem" URL.
  std::shared_ptr<const Parsed> inner;

  // Returns the position at which the URL's text ends.
  int32_t Length() const;
};

// Tells `ReplaceComponents` what to do with one component: keep it (the default), remove it
// (std::nullopt), or replace it with a text, which the caller must keep alive.
class Replacement {
 public:
  Replacement() = default;
  Replacement(std::nullopt_t) : replaces_(true) {}
  template <std::convertible_to<std::string_view> Text>
  Replacement(const Text& text) : replaces_(true), value_(text) {}

  explicit operator bool() const { return replaces_; }
  const std::optional<std::string_view>& value() const { return value_; }

 private:
  bool replaces_ = false;
  std::optional<std::string_view> value_;
};

struct Replacements {
  Replacement scheme;
  Replacement username;
  Replacement password;
  Replacement host;
  Replacement port;
  Replacement path;
  Replacement query;
  Replacement fragment;
};

// Writes the canonical form of `input` to `output`, and returns whether `input` is a valid URL. For
// an invalid URL, `output` may be incomplete and only partly canonical. If `input` has no scheme,
// `output` is empty.
//
// Canonicalizing a canonical URL doesn't change it, except for "file" URLs whose path begins with
// several slashes. Only one of these slashes remains.
//
// Removes spaces and control characters at both ends of the text. If `trims_end` is false, those at
// the end are kept in URLs that can't have a host, such as "mailto:a@b", and in URLs with an
// unknown scheme.
bool Canonicalize(std::string_view input, std::string* output, Parsed* parsed,
                  bool trims_end = true);

// Replaces components of the canonical URL `spec`. `old` must contain the positions of its
// components. If the scheme is replaced, the rest of the URL is parsed again by the new scheme's
// rules. Returns whether the result is valid.
bool ReplaceComponents(std::string_view spec, const Parsed& old, const Replacements& replacements,
                       std::string* output, Parsed* parsed);

}  // namespace url

#endif  // URL_URL_UTIL_H_
