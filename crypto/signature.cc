/*
 * Verifies RSA, ECDSA, Ed25519 and ML-DSA-44 signatures with OpenSSL. A table gives each algorithm
 * its kind of key, its hash and its padding. If there is a hash, `VerifySignature` uses a
 * `Verifier`, which hashes the message and passes the digest to `VerifySignatureOfDigest`.
 * Otherwise, OpenSSL gets the whole message. A key of the wrong kind ends the process, whereas a
 * signature that doesn't match only gives false.
 */
#include "crypto/signature.h"

#include <openssl/err.h>
#include <openssl/rsa.h>

#include <optional>

#include "base/core/check.h"

namespace crypto {
namespace {

using KeyContextOwner = std::unique_ptr<EVP_PKEY_CTX, OpensslDeleter<EVP_PKEY_CTX_free>>;

struct Scheme {
  // A name for `EVP_PKEY_is_a`. `EVP_PKEY_get_base_id` has no number for ML-DSA-44.
  const char* key_kind;
  std::optional<HashAlgorithm> hash;  // Absent if the algorithm hashes the message itself.
  // If this is false for an RSA key, OpenSSL's default padding for signatures applies, which is
  // PKCS #1 v1.5.
  bool is_pss = false;
};

// Indexed by `SignatureAlgorithm`.
constexpr Scheme kSchemes[] = {
    {"RSA", HashAlgorithm::kSha1},         {"RSA", HashAlgorithm::kSha256},
    {"RSA", HashAlgorithm::kSha384},       {"RSA", HashAlgorithm::kSha512},
    {"RSA", HashAlgorithm::kSha256, true}, {"RSA", HashAlgorithm::kSha384, true},
    {"RSA", HashAlgorithm::kSha512, true}, {"EC", HashAlgorithm::kSha1},
    {"EC", HashAlgorithm::kSha256},        {"EC", HashAlgorithm::kSha384},
    {"EC", HashAlgorithm::kSha512},        {"ED25519", std::nullopt},
    {"ML-DSA-44", std::nullopt},
};

const Scheme& SchemeOf(SignatureAlgorithm algorithm) {
  const auto index = static_cast<size_t>(algorithm);
  // The conversion to an unsigned type turns a negative value into a huge one, so this comparison
  // catches both ends of the range: 12 is the last valid index, and 13 and -1 fail.
  CHECK(index < std::size(kSchemes));
  return kSchemes[index];
}

HashAlgorithm HashOf(SignatureAlgorithm algorithm) {
  const std::optional<HashAlgorithm> hash = SchemeOf(algorithm).hash;
  // Ed25519 and ML-DSA-44 end the process here, which limits `Verifier` and
  // `VerifySignatureOfDigest` to RSA and ECDSA.
  CHECK(hash);
  return *hash;
}

// An RSA signature must be as long as the key. This has to be checked here, since OpenSSL also
// accepts a PSS signature without its leading zero bytes.
bool HasRightSize(const PublicKey& key, std::span<const uint8_t> signature) {
  // For a 2048-bit RSA key, the signature must have exactly 256 bytes. ECDSA signatures are
  // DER-encoded and vary in length, so they aren't compared with the key's size.
  return !key.IsRsa() || signature.size() == static_cast<size_t>(EVP_PKEY_get_size(key.get()));
}

bool SelectPss(EVP_PKEY_CTX* context, const EVP_MD* digest) {
  // The padding must be set first, because OpenSSL refuses a salt length while the context isn't
  // in PSS mode. With SHA-256, the salt must have 32 bytes.
  return EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING) == 1 &&
         EVP_PKEY_CTX_set_rsa_mgf1_md(context, digest) == 1 &&
         EVP_PKEY_CTX_set_rsa_pss_saltlen(context, RSA_PSS_SALTLEN_DIGEST) == 1;
}

bool VerifyWholeMessage(const PublicKey& key, std::span<const uint8_t> message,
                        std::span<const uint8_t> signature) {
  const DigestContextOwner context(EVP_MD_CTX_new());
  CHECK(context);
  // The digest argument is null because these algorithms process the message themselves. They need
  // the one-shot call, since OpenSSL can't verify Ed25519 in pieces.
  const bool verifies =
      EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
      EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                       message.size()) == 1;
  ERR_clear_error();
  return verifies;
}

}  // namespace

bool KeyFitsAlgorithm(SignatureAlgorithm algorithm, const PublicKey& key) {
  return EVP_PKEY_is_a(key.get(), SchemeOf(algorithm).key_kind) == 1;
}

bool VerifySignature(SignatureAlgorithm algorithm, const PublicKey& key,
                     std::span<const uint8_t> message, std::span<const uint8_t> signature) {
  // `VerifyWholeMessage` doesn't check the kind of key, so this must come before the branch.
  CHECK(KeyFitsAlgorithm(algorithm, key));
  if (!SchemeOf(algorithm).hash) return VerifyWholeMessage(key, message, signature);
  Verifier verifier(algorithm, key, signature);
  verifier.Update(message);
  return verifier.Finish();
}

bool VerifySignatureOfDigest(SignatureAlgorithm algorithm, const PublicKey& key,
                             std::span<const uint8_t> digest, std::span<const uint8_t> signature) {
  CHECK(KeyFitsAlgorithm(algorithm, key));
  const EVP_MD* const hash = DigestOf(HashOf(algorithm));
  const KeyContextOwner context(EVP_PKEY_CTX_new(key.get(), nullptr));
  CHECK(context);
  // Only 1 means success. For a malformed signature, OpenSSL returns -1.
  const bool verifies = HasRightSize(key, signature) && EVP_PKEY_verify_init(context.get()) == 1 &&
                        EVP_PKEY_CTX_set_signature_md(context.get(), hash) == 1 &&
                        (!SchemeOf(algorithm).is_pss || SelectPss(context.get(), hash)) &&
                        EVP_PKEY_verify(context.get(), signature.data(), signature.size(),
                                        digest.data(), digest.size()) == 1;
  // A failed verification leaves entries in the thread's error queue, which later OpenSSL calls on
  // this thread could mistake for their own.
  ERR_clear_error();
  return verifies;
}

Verifier::Verifier(SignatureAlgorithm algorithm, PublicKey key, std::span<const uint8_t> signature)
    : algorithm_(algorithm),
      key_(std::move(key)),
      signature_(signature.begin(), signature.end()),
      hash_(HashOf(algorithm)) {
  // The check uses the member, since the parameter `key` has been moved from. The signature was
  // copied, so the caller's buffer needn't outlive the constructor.
  CHECK(KeyFitsAlgorithm(algorithm_, key_));
}

bool Verifier::Finish() {
  // `SecureHash::Finish` accepts only a buffer of exactly the digest's size.
  std::vector<uint8_t> digest(hash_.digest_size());
  hash_.Finish(digest);
  return VerifySignatureOfDigest(algorithm_, key_, digest, signature_);
}

}  // namespace crypto
