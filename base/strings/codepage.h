#ifndef BASE_STRINGS_CODEPAGE_H_
#define BASE_STRINGS_CODEPAGE_H_

#include <optional>
#include <string>
#include <string_view>

namespace base {

// Decodes bytes in the encoding that ICU knows by the name `codepage` ("cp437"), with U+FFFD for
// what cannot be read. Nothing when the encoding is unknown.
std::optional<std::u16string> CodepageToUTF16(std::string_view bytes, const char* codepage);

}  // namespace base

#endif  // BASE_STRINGS_CODEPAGE_H_
