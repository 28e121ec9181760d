#ifndef BASE_VALUES_PLAIN_TEXT_H_
#define BASE_VALUES_PLAIN_TEXT_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include <bit>
#include <string_view>

namespace base {

// Returns the number of bytes before the first control character (below 0x20), non-ASCII byte (from
// 0x80) or byte that is one of `kSpecial`. Looks at eight bytes at a time.
template <char... kSpecial>
size_t PlainTextLength(std::string_view text) {
  static_assert(std::endian::native == std::endian::little);
  constexpr uint64_t kOnes = 0x0101010101010101;
  size_t length = 0;
  for (; text.size() - length >= 8; length += 8) {
    uint64_t bytes;
    memcpy(&bytes, text.data() + length, 8);
    // In `ends`, the top bit of each byte tells whether the search ends at this byte. If a
    // subtraction borrows from the next byte, the next byte's top bit may be wrong. But the byte
    // that borrows always ends the search, and its own top bit is set. So the lowest bit that is
    // set is always right.
    const uint64_t ends = (bytes | (bytes - kOnes * 0x20) |
                           (((bytes ^ (kOnes * static_cast<uint8_t>(kSpecial))) - kOnes) | ...)) &
                          (kOnes * 0x80);
    if (ends) return length + std::countr_zero(ends) / 8;
  }
  const auto is_plain = [](char c) {
    const auto byte = static_cast<uint8_t>(c);
    return byte >= 0x20 && byte < 0x80 && ((c != kSpecial) && ...);
  };
  while (length < text.size() && is_plain(text[length])) ++length;
  return length;
}

}  // namespace base

#endif  // BASE_VALUES_PLAIN_TEXT_H_
