#ifndef CRYPTO_SIGNATURE_H_
#define CRYPTO_SIGNATURE_H_

#include <stdint.h>

#include <span>
#include <vector>

#include "crypto/public_key.h"
#include "crypto/secure_hash.h"

// Checking signatures. The key must be of the algorithm's kind, or the process ends. Whatever else
// is wrong with a key or a signature only makes the check fail.
namespace crypto {

// PSS uses its digest also for the mask, and a salt as long as the digest.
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
  kMlDsa44 = 12,  // The crypto library doesn't have it: no key is of this kind.
};

bool KeyFitsAlgorithm(SignatureAlgorithm algorithm, const PublicKey& key);

bool VerifySignature(SignatureAlgorithm algorithm, const PublicKey& key,
                     std::span<const uint8_t> message, std::span<const uint8_t> signature);

// The same for a message that has been hashed already with the algorithm's digest, so that one pass
// over it serves any number of signatures. Only for RSA and ECDSA.
bool VerifySignatureOfDigest(SignatureAlgorithm algorithm, const PublicKey& key,
                             std::span<const uint8_t> digest, std::span<const uint8_t> signature);

// The same for a message that comes in pieces. Only for RSA and ECDSA.
class Verifier {
 public:
  Verifier(SignatureAlgorithm algorithm, PublicKey key, std::span<const uint8_t> signature);

  void Update(std::span<const uint8_t> bytes) { hash_.Update(bytes); }

  // Whether the signature is that of all the pieces. Called once.
  [[nodiscard]] bool Finish();

 private:
  const SignatureAlgorithm algorithm_;
  const PublicKey key_;
  const std::vector<uint8_t> signature_;
  SecureHash hash_;
};

}  // namespace crypto

#endif  // CRYPTO_SIGNATURE_H_
