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

// Returns the HMAC of `message` with the secret `key`.
Sha256Digest HmacSha256(std::span<const uint8_t> key, std::span<const uint8_t> message);

// Computes the digest of data that comes in pieces. Not thread-safe. Incorrect use ends the
// process, and there are no other errors.
class SecureHash {
 public:
  explicit SecureHash(HashAlgorithm algorithm);

  // The size of the digest in bytes.
  size_t digest_size() const;

  void Update(std::span<const uint8_t> bytes);

  // Stores the digest in `digest`, which must have a size of `digest_size`. The object must not be
  // used afterwards.
  void Finish(std::span<uint8_t> digest);

 private:
  DigestContextOwner context_;
};

// Computes the digest of `file` from its current position to its end. Returns false and fills
// `digest` with zeros if the file isn't open or can't be read. Blocks.
[[nodiscard]] bool ComputeFileDigest(HashAlgorithm algorithm, base::File& file,
                                     std::span<uint8_t> digest);

// Reads `file` from its current position to its end, and updates all `hashes` with the content.
// Returns false if the file can't be read. Blocks.
[[nodiscard]] bool HashRestOfFile(base::File& file, std::span<SecureHash* const> hashes);

// Returns OpenSSL's description of the algorithm.
const EVP_MD* DigestOf(HashAlgorithm algorithm);

// Compares two secrets in constant time. If they have the same size, the duration doesn't tell an
// attacker where they differ.
bool ConstantTimeEquals(std::span<const uint8_t> a, std::span<const uint8_t> b);

}  // namespace crypto

#endif  // CRYPTO_SECURE_HASH_H_
