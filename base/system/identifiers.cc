/*
 * Makes random or unique identifiers from `RandUint64`, and converts them to text or back.
 */
#include "base/system/identifiers.h"

#include <inttypes.h>

#include <algorithm>
#include <atomic>

#include "base/core/check.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"
#include "base/system/random.h"

namespace base {

Token Token::CreateRandom() {
  const Token token(RandUint64(), RandUint64());
  // `Deserialize` reads two zeros as no token, so such a token must not be made.
  CHECK(token != Token(0, 0));
  return token;
}

std::string Token::ToString() const {
  return StringPrintf("%016" PRIX64 "%016" PRIX64, high_, low_);
}

std::optional<UnguessableToken> UnguessableToken::Deserialize(uint64_t high, uint64_t low) {
  if (high == 0 && low == 0) return std::nullopt;
  return UnguessableToken(Token(high, low));
}

Uuid Uuid::GenerateRandomV4() {
  const uint64_t high = RandUint64(), low = RandUint64();
  // These bits mark the version and the variant. If the low 16 bits of `high` are 0xABCD, (0xABCD
  // & 0x0FFF) | 0x4000 gives "4bcd".
  constexpr uint64_t kVersion4 = 0x4000, kVariant = 0x8000;
  return Uuid(StringPrintf("%08" PRIx64 "-%04" PRIx64 "-%04" PRIx64 "-%04" PRIx64 "-%012" PRIx64,
                           high >> 32, (high >> 16) & 0xFFFF, (high & 0x0FFF) | kVersion4,
                           ((low >> 48) & 0x3FFF) | kVariant, low & 0xFFFFFFFFFFFF));
}

Uuid Uuid::ParseCaseInsensitive(std::string_view text) {
  constexpr std::string_view kForm = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  // `equal` also requires the same length, so longer or shorter text is refused.
  const bool is_uuid = std::ranges::equal(
      text, kForm, [](char c, char form) { return form == 'x' ? IsHexDigit(c) : c == form; });
  return is_uuid ? Uuid(ToLowerASCII(text)) : Uuid();
}

uint64_t NextUniqueId() {
  static const uint64_t base = RandUint64();
  static constinit std::atomic<uint64_t> count = 0;
  // XOR with a fixed number maps different counts to different results, so no number repeats until
  // the count wraps.
  return base ^ count++;
}

}  // namespace base
