#ifndef BASE_HASH_HASH_H_
#define BASE_HASH_HASH_H_

#include <stdint.h>

#include <array>
#include <span>
#include <string>
#include <string_view>

// Hashes of strings and numbers. Their values never change: they name files and appear in
// records. None but SHA-1 is hard to reverse, and not even that protects against collisions made
// on purpose.
namespace base {

// Paul Hsieh's 32-bit hash. Nothing, and 2^31 bytes or more, hash to 0.
uint32_t SuperFastHash(std::span<const uint8_t> data);
// The same for data that must be shorter than 2^31 bytes; longer data ends the process.
uint32_t PersistentHash(std::span<const uint8_t> data);

uint64_t HashInts64(uint64_t a, uint64_t b);

using Sha1Value = std::array<uint8_t, 20>;
Sha1Value Sha1Digest(std::span<const uint8_t> data);

// The first eight bytes of the text's SHA-1, as a little-endian number.
uint64_t HashStringToUint64(std::string_view text);
// Lower case, without leading zeroes.
std::string Uint64ToHexString(uint64_t value);

}  // namespace base

#endif  // BASE_HASH_HASH_H_
