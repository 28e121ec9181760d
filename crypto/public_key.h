#ifndef CRYPTO_PUBLIC_KEY_H_
#define CRYPTO_PUBLIC_KEY_H_

#include <stdint.h>

#include <memory>
#include <optional>
#include <span>

#include "crypto/openssl_owner.h"

namespace crypto {

// An RSA key, an EC key on P-256, P-384 or P-521, an Ed25519 key, an X25519 key or, with
// OpenSSL 3.5 or later, an ML-DSA-44 key. The object is immutable, and copies share the same key.
class PublicKey {
 public:
  // Parses a SubjectPublicKeyInfo in DER form. Returns std::nullopt and logs a warning if `der` is
  // malformed, has data behind the key, or contains a key of another kind. An EC key must give its
  // curve by name.
  static std::optional<PublicKey> FromSubjectPublicKeyInfo(std::span<const uint8_t> der);

  bool IsRsa() const;
  bool IsEc() const;

  EVP_PKEY* get() const { return key_.get(); }

 private:
  explicit PublicKey(KeyOwner key) : key_(std::move(key)) {}

  std::shared_ptr<EVP_PKEY> key_;
};

}  // namespace crypto

#endif  // CRYPTO_PUBLIC_KEY_H_
