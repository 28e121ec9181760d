#ifndef FERRY_PUBLIC_WIRE_URL_TYPE_H_
#define FERRY_PUBLIC_WIRE_URL_TYPE_H_

#include <stddef.h>

#include <string>
#include <string_view>

#include "ferry/public/wire/wire.h"
#include "url/gurl.h"

// A URL is sent as text. The receiving process parses the text again, so it doesn't have to trust
// the sender. Link with ferry_public_wire_url.
namespace ferry {

inline constexpr size_t kMaxUrlChars = 2 * 1024 * 1024;

struct UrlStructTraits {
  // Returns an empty text if the URL is invalid or too long.
  static std::string_view url(const GURL& url);

  // Returns false if the text is too long or isn't a valid URL. An empty text is accepted and gives
  // an empty URL, which is invalid.
  static bool Read(std::string_view text, GURL* url);
};

template <>
struct Wire<GURL> : Conversion<GURL, BoxedText> {
  static BoxedText ToRecord(const GURL& url) { return {std::string(UrlStructTraits::url(url))}; }
  static bool FromRecord(const BoxedText& record, GURL* url) {
    return UrlStructTraits::Read(TextOf(record), url);
  }
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_URL_TYPE_H_
