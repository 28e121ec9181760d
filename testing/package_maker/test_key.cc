/*
 * Creates or parses private keys with OpenSSL, exports their public half and signs with them.
 * `Rsa`, `Ec` and `FromPem` all end in the private constructor, which takes ownership of the raw
 * key and whose check also catches a failed key generation. Only `FromPem` reports failure to its
 * caller, since a text without a usable key is an expected input.
 */
#include "testing/package_maker/test_key.h"

#include <openssl/pem.h>
#include <openssl/sha.h>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"

namespace testing {

std::string Sha256(std::string_view bytes) {
  uint8_t digest[SHA256_DIGEST_LENGTH];
  CHECK(SHA256(base::AsByteSpan(bytes).data(), bytes.size(), digest));
  return std::string(base::AsStringView(digest));
}

std::string Sha256Hex(std::string_view bytes) {
  return base::HexEncodeLower(base::AsByteSpan(Sha256(bytes)));
}

TestKey::TestKey(EVP_PKEY* key) : key_(crypto::KeyOwner(key)) { CHECK(key_); }

// The size is passed through variadic arguments, where OpenSSL reads a `size_t`. A plain `int`
// would be undefined behavior.
TestKey TestKey::Rsa() { return TestKey(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", size_t{2048})); }

TestKey TestKey::Ec() { return TestKey(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256")); }

std::optional<TestKey> TestKey::FromPem(std::string_view pem) {
  crypto::KeyOwner key(
      PEM_read_bio_PrivateKey(crypto::ReadFrom(pem).get(), nullptr, nullptr, nullptr));
  if (!key || !(EVP_PKEY_is_a(key.get(), "RSA") || EVP_PKEY_is_a(key.get(), "EC")))
    return std::nullopt;
  // Gives up ownership, so that the key isn't freed twice.
  return TestKey(key.release());
}

bool TestKey::is_rsa() const { return EVP_PKEY_is_a(get(), "RSA"); }

std::vector<uint8_t> TestKey::public_der() const {
  // With a null pointer, `i2d_PUBKEY` only returns the length. The second call writes the bytes
  // and advances the pointer, hence the separate `end`.
  std::vector<uint8_t> der(i2d_PUBKEY(get(), nullptr));
  uint8_t* end = der.data();
  CHECK(i2d_PUBKEY(get(), &end) > 0);
  return der;
}

std::array<uint8_t, 32> TestKey::hash() const {
  const std::vector<uint8_t> der = public_der();
  std::array<uint8_t, 32> digest;
  CHECK(SHA256(der.data(), der.size(), digest.data()));
  return digest;
}

std::string TestKey::Sign(std::string_view message) const {
  const crypto::DigestContextOwner context(EVP_MD_CTX_new());
  // This is only the maximum. ECDSA signatures vary in length, so `EVP_DigestSign` replaces it
  // with the actual size, and the rest of the buffer is left out.
  size_t size = EVP_PKEY_get_size(get());
  std::vector<uint8_t> signature(size);
  CHECK(EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, get()) == 1);
  CHECK(EVP_DigestSign(context.get(), signature.data(), &size, base::AsByteSpan(message).data(),
                       message.size()) == 1);
  return std::string(signature.begin(), signature.begin() + size);
}

// Never deleted, so it stays usable while static objects are destroyed. Another process generates
// another key, so its packages get a different id by default.
const TestKey& DeveloperKey() {
  static const TestKey& key = *new TestKey(TestKey::Ec());
  return key;
}

const TestKey& PublisherKey() {
  static const TestKey& key = *new TestKey(TestKey::Ec());
  return key;
}

}  // namespace testing
