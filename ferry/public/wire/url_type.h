#ifndef FERRY_PUBLIC_WIRE_URL_TYPE_H_
#define FERRY_PUBLIC_WIRE_URL_TYPE_H_

#include <stddef.h>

#include <string>
#include <string_view>

#include "ferry/public/wire/wire.h"
#include "url/gurl.h"

// A URL travels as its text, so the process that uses it has checked it itself. Link with
// ferry_public_wire_url.
namespace ferry {

inline constexpr size_t kMaxUrlChars = 2 * 1024 * 1024;

struct UrlStructTraits {
  // Empty for a URL that is invalid or too long.
  static std::string_view url(const GURL& url);

  // Refuses a text that is too long or no URL. The empty one gives the empty, invalid URL.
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
