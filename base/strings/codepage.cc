#include "base/strings/codepage.h"

#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>

#include <limits>
#include <memory>

namespace base {
namespace {

// Writes U+FFFD for bytes that can't be decoded. ICU's own callback writes U+001A for some
// encodings.
void WriteReplacementCharacter(const void* context, UConverterToUnicodeArgs* arguments,
                               const char* bytes, int32_t length, UConverterCallbackReason reason,
                               UErrorCode* error) {
  // ICU also calls this function when the converter is reset, closed or cloned.
  if (reason > UCNV_IRREGULAR) return;
  constexpr UChar kReplacement = 0xFFFD;
  *error = U_ZERO_ERROR;
  ucnv_cbToUWriteUChars(arguments, &kReplacement, 1, 0, error);
}

}  // namespace

std::optional<std::u16string> CodepageToUTF16(std::string_view bytes, const char* codepage) {
  if (bytes.size() > std::numeric_limits<int32_t>::max() / 2) return std::nullopt;
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<UConverter, void (*)(UConverter*)> converter(ucnv_open(codepage, &error),
                                                                     &ucnv_close);
  ucnv_setToUCallBack(converter.get(), &WriteReplacementCharacter, nullptr, nullptr, nullptr,
                      &error);
  // One byte can become two UTF-16 units (a surrogate pair).
  std::u16string text(bytes.size() * 2, 0);
  const int32_t length =
      ucnv_toUChars(converter.get(), text.data(), text.size(), bytes.data(), bytes.size(), &error);
  if (U_FAILURE(error)) return std::nullopt;
  text.resize(length);
  return text;
}

}  // namespace base
