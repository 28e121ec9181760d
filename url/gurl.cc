/*
 * Keeps a URL as one text plus the positions of its components, so reading a component is only a
 * slice of that text. Parsing and replacing are left to `url::Canonicalize` and
 * `url::ReplaceComponents`, which fill the text and the positions together. The two free functions
 * derive their results through `ReplaceComponents`.
 */
#include "url/gurl.h"

#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/strings/escape.h"
#include "base/strings/string_util.h"

// Initializing `is_valid_` also writes the other two members. This works because `is_valid_` is
// declared last, so they already exist.
GURL::GURL(std::string_view text) : is_valid_(url::Canonicalize(text, &spec_, &parsed_)) {}

GURL::GURL(GURL&& other) noexcept { *this = std::move(other); }

// A defaulted move would leave `is_valid_` set in the source. Because `std::exchange` returns the
// old value first, moving an object to itself keeps its value.
GURL& GURL::operator=(GURL&& other) noexcept {
  spec_ = std::exchange(other.spec_, std::string());
  parsed_ = std::exchange(other.parsed_, url::Parsed());
  is_valid_ = std::exchange(other.is_valid_, false);
  return *this;
}

const std::string& GURL::spec() const {
  if (is_valid_ || spec_.empty()) return spec_;
  DUMP_WILL_BE_NOTREACHED() << "Trying to get the spec of an invalid URL!";
  return base::EmptyString();
}

std::optional<GURL> GURL::inner_url() const {
  if (!is_valid_ || !parsed_.inner) return std::nullopt;
  // The inner positions count from the start of the whole text, so the text isn't cut at its
  // beginning.
  return GURL(spec_.substr(0, parsed_.Length()), *parsed_.inner, true);
}

std::string GURL::ExtractFileName() const {
  const std::string_view path = parsed_.path.In(spec_);
  // Without a slash, `npos + 1` wraps to 0, and the whole path is the name.
  const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
  return std::string(name.substr(0, name.find(';')));
}

bool GURL::SchemeIsCryptographic() const {
  const std::string_view scheme = parsed_.scheme.In(spec_);
  return scheme == "https" || scheme == "wss";
}

GURL GURL::ReplaceComponents(const Replacements& replacements) const {
  GURL result;
  if (is_valid_)
    result.is_valid_ =
        url::ReplaceComponents(spec_, parsed_, replacements, &result.spec_, &result.parsed_);
  return result;
}

GURL EscapeForStrictReaders(const GURL& url) {
  const std::string path = base::EscapeUrlKeepingEscapes(url.path());
  const std::string query = base::EscapeUrlKeepingEscapes(url.query());
  const std::string fragment = base::EscapeUrlKeepingEscapes(url.fragment());
  GURL::Replacements replacements;
  // An empty text can mean an absent component. Replacing that with "" would add a bare "?" or
  // "#", so it stays unset, which keeps the component as it is.
  if (!path.empty()) replacements.path = path;
  if (!query.empty()) replacements.query = query;
  if (!fragment.empty()) replacements.fragment = fragment;
  return url.ReplaceComponents(replacements);
}

std::string SpecForLog(const GURL& url) {
  return url
      .ReplaceComponents({.username = std::nullopt,
                          .password = std::nullopt,
                          .query = std::nullopt,
                          .fragment = std::nullopt})
      .spec();
}
