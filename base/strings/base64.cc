/*
 * Encodes groups of three bytes as four characters. The URL variant encodes in the standard way
 * first, then swaps two characters and may cut the padding.
 */
#include "base/strings/base64.h"

#include <algorithm>

namespace base {

std::string Base64Encode(std::span<const uint8_t> bytes) {
  std::string result;
  Base64EncodeAppend(bytes, &result);
  return result;
}

void Base64EncodeAppend(std::span<const uint8_t> bytes, std::string* output) {
  constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const size_t start = output->size();
  // Filling with "=" up front provides the padding. Four bytes give (4 + 2) / 3 * 4 = 8
  // characters, and the last group overwrites just two of its four.
  output->resize(start + (bytes.size() + 2) / 3 * 4, '=');
  char* to = output->data() + start;
  for (; !bytes.empty(); bytes = bytes.subspan(std::min<size_t>(3, bytes.size()))) {
    const uint32_t group =
        bytes[0] << 16 | (bytes.size() > 1 ? bytes[1] << 8 : 0) | (bytes.size() > 2 ? bytes[2] : 0);
    *to++ = kAlphabet[group >> 18];
    *to++ = kAlphabet[group >> 12 & 63];
    if (bytes.size() > 1) *to++ = kAlphabet[group >> 6 & 63];
    if (bytes.size() > 2) *to++ = kAlphabet[group & 63];
  }
}

void Base64UrlEncode(std::span<const uint8_t> bytes, Base64UrlEncodePolicy policy,
                     std::string* output) {
  *output = Base64Encode(bytes);
  std::ranges::replace(*output, '+', '-');
  std::ranges::replace(*output, '/', '_');
  // For empty text, npos + 1 wraps to 0, so nothing is erased.
  if (policy == Base64UrlEncodePolicy::kOmitPadding)
    output->erase(output->find_last_not_of('=') + 1);
}

}  // namespace base
