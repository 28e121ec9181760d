#ifndef CRYPTO_PUBLIC_KEY_H_
#define CRYPTO_PUBLIC_KEY_H_

#include <stdint.h>

#include <memory>
#include <optional>
#include <span>

#include "crypto/openssl_owner.h"

namespace crypto {

// An RSA key, an EC key on P-256, P-384 or P-521, an Ed25519 key or an X25519 key. It never
// changes, and copies share it.
class PublicKey {
 public:
  // Nothing, and a warning in the log, unless `der` is exactly one SubjectPublicKeyInfo of such a
  // key. A curve must be given by its name.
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
