#ifndef BASE_STRINGS_BASE64_H_
#define BASE_STRINGS_BASE64_H_

#include <stdint.h>

#include <span>
#include <string>

namespace base {

// Encodes `bytes` in standard base64, padded with "=".
std::string Base64Encode(std::span<const uint8_t> bytes);
void Base64EncodeAppend(std::span<const uint8_t> bytes, std::string* output);

enum class Base64UrlEncodePolicy { kIncludePadding, kOmitPadding };

// Writes "-" and "_" instead of "+" and "/", so that the text can stand in a URL without escapes.
void Base64UrlEncode(std::span<const uint8_t> bytes, Base64UrlEncodePolicy policy,
                     std::string* output);

}  // namespace base

#endif  // BASE_STRINGS_BASE64_H_
