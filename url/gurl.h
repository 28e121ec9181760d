#ifndef URL_GURL_H_
#define URL_GURL_H_

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "url/url_util.h"

// A URL in canonical form. It can be created from any text, and `is_valid` returns whether the text
// is a URL. After that, only an assignment changes the object. A default-constructed or moved-from
// object is empty and invalid.
class GURL {
 public:
  using Replacements = url::Replacements;

  GURL() = default;
  explicit GURL(std::string_view text);
  // Doesn't check its arguments: `spec` must be canonical, and `parsed` and `is_valid` must
  // describe `spec`.
  GURL(std::string spec, url::Parsed parsed, bool is_valid)
      : spec_(std::move(spec)), parsed_(std::move(parsed)), is_valid_(is_valid) {}
  GURL(const GURL&) = default;
  GURL& operator=(const GURL&) = default;
  GURL(GURL&& other) noexcept;
  GURL& operator=(GURL&& other) noexcept;

  bool is_valid() const { return is_valid_; }

  // Returns the text of a valid URL, and an empty text for an invalid one. Callers have to check
  // `is_valid` first: calling this for an invalid URL that isn't empty logs an error.
  const std::string& spec() const;

  // Returns the text even if the URL is invalid. In that case, the text may be incomplete and only
  // partly canonical.
  const std::string& raw_spec() const { return spec_; }

  // The positions of the components in `raw_spec`. They also tell whether a component is absent or
  // only empty.
  const url::Parsed& parsed() const { return parsed_; }

  // Returns the URL inside a valid "filesystem" URL, or std::nullopt for any other URL. For
  // "filesystem:http://h/temporary/a", the result's `path` is "/temporary", but its `spec` is still
  // the whole text.
  std::optional<GURL> inner_url() const;

  // Each of these functions returns an empty text if the URL doesn't have the component.
  std::string path() const { return std::string(parsed_.path.In(spec_)); }
  std::string query() const { return std::string(parsed_.query.In(spec_)); }
  std::string fragment() const { return std::string(parsed_.fragment.In(spec_)); }

  // Returns the last segment of the path, up to the first ";" in it.
  std::string ExtractFileName() const;

  // Returns whether the scheme requires an encrypted connection: "https" or "wss".
  bool SchemeIsCryptographic() const;

  // Returns this URL with some components replaced, or an empty URL if this one is invalid.
  // Example:
  //   url.ReplaceComponents({.query = "a=b"})
  GURL ReplaceComponents(const Replacements& replacements) const;

  // The comparisons only look at the text.
  friend bool operator==(const GURL& a, const GURL& b) { return a.spec_ == b.spec_; }
  friend auto operator<=>(const GURL& a, const GURL& b) { return a.spec_ <=> b.spec_; }

 private:
  std::string spec_;
  url::Parsed parsed_;
  bool is_valid_ = false;
};

// Returns the URL with more characters escaped in its path, query and fragment. This is for
// programs that refuse characters such as "|" and "^", which a canonical URL can contain. Returns
// an empty URL if `url` is invalid.
GURL EscapeForStrictReaders(const GURL& url);

// Returns the URL's text for logs. Leaves out the user name, the password, the query and the
// fragment, since all of these can contain secrets. Returns an empty text if the URL is invalid.
std::string SpecForLog(const GURL& url);

#endif  // URL_GURL_H_
