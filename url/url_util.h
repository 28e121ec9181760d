#ifndef URL_URL_UTIL_H_
#define URL_URL_UTIL_H_

#include <stdint.h>

#include <concepts>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Whole URLs: from any text to the canonical one, and from that to one with other components.
// Most code uses GURL instead.
namespace url {

// Where a component lies in a text. It may be absent, or present and empty.
struct Component {
  int32_t begin = 0;
  int32_t len = -1;

  bool is_present() const { return len >= 0; }
  int32_t end() const { return begin + len; }
  std::string_view In(std::string_view text) const {
    return len > 0 ? text.substr(begin, len) : std::string_view();
  }
};

// The components of one URL, without their separators, though a path keeps its leading slash.
struct Parsed {
  Component scheme;
  Component username;
  Component password;
  Component host;
  Component port;
  Component path;
  Component query;
  Component fragment;
  // Tabs or line ends were dropped from a text that has a "<": it may be torn out of markup.
  bool had_whitespace_and_markup = false;
  // The path is plain text, not a list of segments.
  bool path_is_opaque = false;
  // Of a valid "filesystem" URL: the components of the URL within it, in the same text.
  std::shared_ptr<const Parsed> inner;

  // Where the last component ends, together with a separator that follows it.
  int32_t Length() const;
};

// What becomes of one component: it is kept, removed (std::nullopt) or replaced by a text that the
// caller keeps alive.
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

// Writes the canonical form of `input` to `output` and returns whether it is a valid URL. That form
// is canonical itself. An invalid URL leaves as much as could be made of it, nothing without a
// scheme. Blanks at the end are dropped, too; on request not those of a URL whose scheme has no
// rules for hosts.
bool Canonicalize(std::string_view input, std::string* output, Parsed* parsed,
                  bool trims_end = true);

// Makes a URL of the canonical text `spec` with some components replaced. The rest of the URL is
// read again by the rules of a new scheme. Returns whether the result is valid.
bool ReplaceComponents(std::string_view spec, const Parsed& old, const Replacements& replacements,
                       std::string* output, Parsed* parsed);

}  // namespace url

#endif  // URL_URL_UTIL_H_
