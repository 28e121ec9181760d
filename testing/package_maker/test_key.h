#ifndef TESTING_PACKAGE_MAKER_TEST_KEY_H_
#define TESTING_PACKAGE_MAKER_TEST_KEY_H_

#include <stdint.h>

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/openssl_owner.h"

// Signs data in tests. This shares no code with the functions that verify signatures. Otherwise a
// mistake in the shared code could go unnoticed.
namespace testing {

// Return the SHA-256 as 32 bytes, or as 64 hexadecimal digits in lower case.
std::string Sha256(std::string_view bytes);
std::string Sha256Hex(std::string_view bytes);

// A private key. Copies share the same key.
class TestKey {
 public:
  // Create a new key: RSA with 2048 bits, or EC on the curve P-256.
  static TestKey Rsa();
  static TestKey Ec();
  // Returns std::nullopt unless the text is a private RSA or EC key.
  static std::optional<TestKey> FromPem(std::string_view pem);

  bool is_rsa() const;

  // `public_der` returns the public key as a SubjectPublicKeyInfo in DER form. `hash` returns the
  // SHA-256 of these bytes.
  std::vector<uint8_t> public_der() const;
  std::array<uint8_t, 32> hash() const;

  // Signs the message's SHA-256, with PKCS#1 v1.5 for an RSA key and ECDSA for an EC key.
  std::string Sign(std::string_view message) const;

  EVP_PKEY* get() const { return key_.get(); }

 private:
  explicit TestKey(EVP_PKEY* key);

  std::shared_ptr<EVP_PKEY> key_;
};

// The keys that sign packages by default. Each is created at its first use in a process.
const TestKey& DeveloperKey();
const TestKey& PublisherKey();

}  // namespace testing

#endif  // TESTING_PACKAGE_MAKER_TEST_KEY_H_
