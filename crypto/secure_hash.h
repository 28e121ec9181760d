#ifndef CRYPTO_SECURE_HASH_H_
#define CRYPTO_SECURE_HASH_H_

#include <stdint.h>

#include <array>
#include <span>

#include "base/files/file.h"
#include "crypto/openssl_owner.h"

namespace crypto {

enum class HashAlgorithm : int32_t { kSha1 = 0, kSha256 = 1, kSha384 = 2, kSha512 = 3 };

using Sha256Digest = std::array<uint8_t, 32>;

Sha256Digest Sha256Hash(std::span<const uint8_t> bytes);

// The hash of `message` under `key`.
Sha256Digest HmacSha256(std::span<const uint8_t> key, std::span<const uint8_t> message);

// The digest of a message that comes in pieces. Used by one sequence at a time. Nothing here fails:
// misuse ends the process.
class SecureHash {
 public:
  explicit SecureHash(HashAlgorithm algorithm);

  // In bytes.
  size_t digest_size() const;

  void Update(std::span<const uint8_t> bytes);

  // `digest` must have exactly the algorithm's size. The object is of no use afterwards.
  void Finish(std::span<uint8_t> digest);

 private:
  DigestContextOwner context_;
};

// The digest of what `file` holds from its current position on. False, with zeroes in `digest`, if
// the file isn't open or can't be read. Blocks.
[[nodiscard]] bool ComputeFileDigest(HashAlgorithm algorithm, base::File& file,
                                     std::span<uint8_t> digest);

// Hands the rest of `file` to each of `hashes`. False if reading fails. Blocks.
[[nodiscard]] bool HashRestOfFile(base::File& file, std::span<SecureHash* const> hashes);

// The crypto library's name for the algorithm.
const EVP_MD* DigestOf(HashAlgorithm algorithm);

// Takes the same time wherever the two differ, unless it is in length.
bool ConstantTimeEquals(std::span<const uint8_t> a, std::span<const uint8_t> b);

}  // namespace crypto

#endif  // CRYPTO_SECURE_HASH_H_
