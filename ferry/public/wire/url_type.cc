/*
 * Turns a `GURL` into text and back; an invalid or overlong URL travels as empty text, which
 * reading accepts.
 */
#include "ferry/public/wire/url_type.h"

namespace ferry {

std::string_view UrlStructTraits::url(const GURL& url) {
  if (!url.is_valid() || url.spec().size() > kMaxUrlChars) return {};
  return url.spec();
}

bool UrlStructTraits::Read(std::string_view text, GURL* url) {
  if (text.size() > kMaxUrlChars) return false;
  *url = GURL(text);
  return text.empty() || url->is_valid();
}

}  // namespace ferry
