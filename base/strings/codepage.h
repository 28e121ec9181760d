#ifndef BASE_STRINGS_CODEPAGE_H_
#define BASE_STRINGS_CODEPAGE_H_

#include <optional>
#include <string>
#include <string_view>

namespace base {

// Decodes bytes in the encoding that ICU knows by the name `codepage` ("cp437"). Bytes that can't
// be decoded become U+FFFD. Returns std::nullopt if ICU doesn't know the encoding, or if there is
// more than 1 GiB to decode.
std::optional<std::u16string> CodepageToUTF16(std::string_view bytes, const char* codepage);

}  // namespace base

#endif  // BASE_STRINGS_CODEPAGE_H_
