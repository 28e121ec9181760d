#ifndef CRYPTO_SIGNATURE_H_
#define CRYPTO_SIGNATURE_H_

#include <stdint.h>

#include <span>
#include <vector>

#include "crypto/public_key.h"
#include "crypto/secure_hash.h"

// Verifies signatures. The functions end the process if the key can't be used with the algorithm,
// so check `KeyFitsAlgorithm` first. For any other fault of a key or a signature, they return
// false.
namespace crypto {

// The PSS algorithms use the same digest for the message and for the mask function MGF1. The salt
// is as long as the digest.
enum class SignatureAlgorithm : int32_t {
  kRsaPkcs1Sha1 = 0,
  kRsaPkcs1Sha256 = 1,
  kRsaPkcs1Sha384 = 2,
  kRsaPkcs1Sha512 = 3,
  kRsaPssSha256 = 4,
  kRsaPssSha384 = 5,
  kRsaPssSha512 = 6,
  kEcdsaSha1 = 7,
  kEcdsaSha256 = 8,
  kEcdsaSha384 = 9,
  kEcdsaSha512 = 10,
  kEd25519 = 11,
  kMlDsa44 = 12,  // Needs OpenSSL 3.5. Older versions can't parse its keys.
};

bool KeyFitsAlgorithm(SignatureAlgorithm algorithm, const PublicKey& key);

bool VerifySignature(SignatureAlgorithm algorithm, const PublicKey& key,
                     std::span<const uint8_t> message, std::span<const uint8_t> signature);

// Verifies the signature of a message of which only the digest is given. The caller must have
// computed `digest` with the algorithm's hash function. So a large message with several signatures
// needs to be hashed only once. Supports only RSA and ECDSA.
bool VerifySignatureOfDigest(SignatureAlgorithm algorithm, const PublicKey& key,
                             std::span<const uint8_t> digest, std::span<const uint8_t> signature);

// Verifies the signature of a message that comes in pieces. Supports only RSA and ECDSA.
class Verifier {
 public:
  Verifier(SignatureAlgorithm algorithm, PublicKey key, std::span<const uint8_t> signature);

  void Update(std::span<const uint8_t> bytes) { hash_.Update(bytes); }

  // Returns whether the signature is valid for the data that was passed to `Update`. Must be called
  // only once.
  [[nodiscard]] bool Finish();

 private:
  const SignatureAlgorithm algorithm_;
  const PublicKey key_;
  const std::vector<uint8_t> signature_;
  SecureHash hash_;
};

}  // namespace crypto

#endif  // CRYPTO_SIGNATURE_H_
