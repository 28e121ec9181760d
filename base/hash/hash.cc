/*
 * Computes a 32-bit shift-and-add hash of bytes, a weighted sum of two integers and a SHA-1
 * digest, and shortens or prints such values. `PersistentHash` checks the size and leaves the work
 * to `SuperFastHash`, and `HashStringToUint64` keeps the start of what `Sha1Digest` returns. The
 * functions share no state, so they can be called in any order.
 */
#include "base/hash/hash.h"

// This file uses the deprecated SHA-1 functions of OpenSSL, which can't fail. The functions that
// replace them fail on machines whose OpenSSL configuration leaves SHA-1 out.
#define OPENSSL_SUPPRESS_DEPRECATED

#include <inttypes.h>
#include <openssl/sha.h>
#include <string.h>

#include <limits>

#include "base/core/check.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"

namespace base {
namespace {

constexpr size_t kMaxLength = std::numeric_limits<int32_t>::max();

// Puts the first byte in the low half, whatever the machine's byte order: 0x61, 0x62 gives 0x6261.
uint32_t Read16(const uint8_t* bytes) { return bytes[0] | bytes[1] << 8; }

// `SuperFastHash` takes the last byte as a signed number if the number of bytes is odd.
uint32_t ReadSigned(const uint8_t* byte) {
  // The cast to int8_t extends the sign: 0x80 becomes 0xFFFFFF80, but 0x7F stays 0x7F.
  return static_cast<uint32_t>(static_cast<int8_t>(*byte));
}

}  // namespace

uint32_t SuperFastHash(std::span<const uint8_t> data) {
  if (data.size() > kMaxLength) return 0;
  // Without data this is 0, and the final shifts and sums keep it 0.
  uint32_t hash = static_cast<uint32_t>(data.size());
  for (; data.size() >= 4; data = data.subspan(4)) {
    hash += Read16(&data[0]);
    hash = (hash << 16) ^ (Read16(&data[2]) << 11) ^ hash;
    hash += hash >> 11;
  }
  switch (data.size()) {
    case 3:
      hash += Read16(&data[0]);
      hash ^= hash << 16;
      hash ^= ReadSigned(&data[2]) << 18;
      hash += hash >> 11;
      break;
    case 2:
      hash += Read16(&data[0]);
      hash ^= hash << 11;
      hash += hash >> 17;
      break;
    case 1:
      hash += ReadSigned(&data[0]);
      hash ^= hash << 10;
      hash += hash >> 1;
      break;
  }
  hash ^= hash << 3;
  hash += hash >> 5;
  hash ^= hash << 4;
  hash += hash >> 17;
  hash ^= hash << 25;
  hash += hash >> 6;
  return hash;
}

uint32_t PersistentHash(std::span<const uint8_t> data) {
  CHECK(data.size() <= kMaxLength);
  return SuperFastHash(data);
}

uint64_t HashInts64(uint64_t a, uint64_t b) {
  // Each product of two 32-bit numbers fits into 64 bits. The sum may wrap around, which is well
  // defined for unsigned numbers.
  constexpr uint64_t kLowHalf = 0xFFFFFFFF;
  return (a & kLowHalf) * 842304669 + (a >> 32) * 619063811 + (b & kLowHalf) * 937041849 +
         (b >> 32) * 3309708029;
}

Sha1Value Sha1Digest(std::span<const uint8_t> data) {
  SHA_CTX context;
  SHA1_Init(&context);
  SHA1_Update(&context, data.data(), data.size());
  Sha1Value digest;
  SHA1_Final(digest.data(), &context);
  return digest;
}

uint64_t HashStringToUint64(std::string_view text) {
  const Sha1Value digest = Sha1Digest(AsByteSpan(text));
  uint64_t hash = 0;
  memcpy(&hash, digest.data(), sizeof(hash));
  return hash;
}

std::string Uint64ToHexString(uint64_t value) { return StringPrintf("%" PRIx64, value); }

}  // namespace base
