#ifndef URL_GURL_H_
#define URL_GURL_H_

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "url/url_util.h"

// A URL in canonical form, with the places of its components. A plain value: made once from any
// text, and never changed but by assignment. The default and the moved-from URL is empty and
// invalid.
class GURL {
 public:
  using Replacements = url::Replacements;

  GURL() = default;
  explicit GURL(std::string_view text);
  // Believes that `spec` is canonical and that the others describe it.
  GURL(std::string spec, url::Parsed parsed, bool is_valid)
      : spec_(std::move(spec)), parsed_(std::move(parsed)), is_valid_(is_valid) {}
  GURL(const GURL&) = default;
  GURL& operator=(const GURL&) = default;
  GURL(GURL&& other) noexcept;
  GURL& operator=(GURL&& other) noexcept;

  bool is_valid() const { return is_valid_; }

  // The text of a valid URL. Asking an invalid one gives an empty text, and is reported as a
  // mistake of the caller unless the URL is empty.
  const std::string& spec() const;

  // Also of an invalid URL: what could be made of the original text.
  const std::string& raw_spec() const { return spec_; }

  // Positions in `raw_spec`. Tells an absent query from an empty one.
  const url::Parsed& parsed() const { return parsed_; }

  // Of a valid "filesystem" URL: the same text with the components of the URL within it.
  std::optional<GURL> inner_url() const;

  // Empty if there is none.
  std::string path() const { return std::string(parsed_.path.In(spec_)); }
  std::string query() const { return std::string(parsed_.query.In(spec_)); }
  std::string fragment() const { return std::string(parsed_.fragment.In(spec_)); }

  // The last segment of the path, without what follows a ";" in it.
  std::string ExtractFileName() const;

  // Whether the scheme promises an encrypted connection: "https" or "wss".
  bool SchemeIsCryptographic() const;

  // This URL with other components: url.ReplaceComponents({.query = "a=b"}). An invalid URL gives
  // the empty one.
  GURL ReplaceComponents(const Replacements& replacements) const;

  // These compare the texts alone.
  friend bool operator==(const GURL& a, const GURL& b) { return a.spec_ == b.spec_; }
  friend auto operator<=>(const GURL& a, const GURL& b) { return a.spec_ <=> b.spec_; }

 private:
  std::string spec_;
  url::Parsed parsed_;
  bool is_valid_ = false;
};

// The URL for readers that are stricter than the canonical form: in path, query and fragment they
// get characters like "|" and "^" only escaped. An invalid URL gives the empty one.
GURL EscapeForStrictReaders(const GURL& url);

// The URL as others may read it: without user name, password, query and fragment, which can all
// open what isn't theirs. An invalid URL gives the empty text.
std::string SpecForLog(const GURL& url);

#endif  // URL_GURL_H_
