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

// Signing for tests. It shares no code with what checks signatures, so that one mistake can't be
// made on both sides.
namespace testing {

// 32 bytes, and 64 digits in lower case.
std::string Sha256(std::string_view bytes);
std::string Sha256Hex(std::string_view bytes);

// A private key. Copies share it.
class TestKey {
 public:
  // New ones, of 2048 bits and on P-256.
  static TestKey Rsa();
  static TestKey Ec();
  // Nothing unless the text is a private RSA or EC key.
  static std::optional<TestKey> FromPem(std::string_view pem);

  bool is_rsa() const;

  // The SubjectPublicKeyInfo, and its SHA-256.
  std::vector<uint8_t> public_der() const;
  std::array<uint8_t, 32> hash() const;

  // Over the message's SHA-256, by PKCS#1 v1.5 or ECDSA.
  std::string Sign(std::string_view message) const;

  EVP_PKEY* get() const { return key_.get(); }

 private:
  explicit TestKey(EVP_PKEY* key);

  std::shared_ptr<EVP_PKEY> key_;
};

// Who signs packages unless a test names others. Each is made once in a process.
const TestKey& DeveloperKey();
const TestKey& PublisherKey();

}  // namespace testing

#endif  // TESTING_PACKAGE_MAKER_TEST_KEY_H_
