/*
 * Derives ids in a chain: a key is hashed, the first 16 bytes of the hash are written as 32
 * hexadecimal digits, and each digit is shifted into the letters "a" to "p".
 */
#include "components/update_client/znx/znx_id.h"

#include <algorithm>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "crypto/secure_hash.h"

namespace update_client {
namespace {

constexpr size_t kIdBytes = 16;

}  // namespace

std::string ZnxIdFromPublicKey(std::span<const uint8_t> der) {
  return ZnxIdFromHash(crypto::Sha256Hash(der));
}

std::string ZnxIdFromHash(std::span<const uint8_t> hash) {
  CHECK(hash.size() >= kIdBytes);
  return ZnxIdFromHex(base::HexEncode(hash.first(kIdBytes)));
}

std::string ZnxIdFromHex(std::string_view digits) {
  std::string id(digits);
  // For example, "3F" becomes "dp": 3 letters after "a" comes "d", and 15 letters after it "p".
  for (char& c : id)
    c = static_cast<char>('a' + (base::IsHexDigit(c) ? base::HexDigitToInt(c) : 0));
  return id;
}

bool IsValidZnxId(std::string_view id) {
  return id.size() == 2 * kIdBytes &&
         std::ranges::all_of(base::ToLowerASCII(id), [](char c) { return c >= 'a' && c <= 'p'; });
}

}  // namespace update_client
