#ifndef BASE_HASH_HASH_H_
#define BASE_HASH_HASH_H_

#include <stdint.h>

#include <array>
#include <span>
#include <string>
#include <string_view>

// Hashes of texts and numbers. A function must always return the same value for the same data,
// because the values are in file names and in stored records. None of these functions protects
// against attackers: they can produce different data with the same hash, even with SHA-1.
namespace base {

// Returns Paul Hsieh's 32-bit hash. Returns 0 if `data` is empty or has 2^31 bytes or more.
uint32_t SuperFastHash(std::span<const uint8_t> data);
// Returns the same hash as `SuperFastHash`, but ends the process if `data` has 2^31 bytes or more.
uint32_t PersistentHash(std::span<const uint8_t> data);

uint64_t HashInts64(uint64_t a, uint64_t b);

using Sha1Value = std::array<uint8_t, 20>;
Sha1Value Sha1Digest(std::span<const uint8_t> data);

// Returns the first eight bytes of the SHA-1 of `text`, as a little-endian number.
uint64_t HashStringToUint64(std::string_view text);
// Returns `value` as a hexadecimal number in lower case, without leading zeros.
std::string Uint64ToHexString(uint64_t value);

}  // namespace base

#endif  // BASE_HASH_HASH_H_
