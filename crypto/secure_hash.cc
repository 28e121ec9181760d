/*
 * Computes SHA digests and HMACs with OpenSSL, from a whole buffer, from pieces through
 * `SecureHash`, or from an open file. For a file, `ComputeFileDigest` creates the hash, lets
 * `HashRestOfFile` feed it and then finishes it. A failed OpenSSL call ends the process through
 * CHECK, whereas a failed read makes the file functions return false.
 */
#include "crypto/secure_hash.h"

#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include <algorithm>
#include <vector>

#include "base/core/check.h"

namespace crypto {

Sha256Digest Sha256Hash(std::span<const uint8_t> bytes) {
  Sha256Digest digest;
  CHECK(EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, EVP_sha256(), nullptr) == 1);
  return digest;
}

Sha256Digest HmacSha256(std::span<const uint8_t> key, std::span<const uint8_t> message) {
  Sha256Digest digest;
  // `HMAC` returns a pointer, which is null on failure, so the result isn't compared with 1 here.
  CHECK(HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), message.data(), message.size(),
             digest.data(), nullptr));
  return digest;
}

SecureHash::SecureHash(HashAlgorithm algorithm) : context_(EVP_MD_CTX_new()) {
  CHECK(context_ && EVP_DigestInit_ex(context_.get(), DigestOf(algorithm), nullptr) == 1);
}

size_t SecureHash::digest_size() const {
  return static_cast<size_t>(EVP_MD_CTX_get_size(context_.get()));
}

void SecureHash::Update(std::span<const uint8_t> bytes) {
  CHECK(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) == 1);
}

void SecureHash::Finish(std::span<uint8_t> digest) {
  // OpenSSL isn't told the size of the buffer and writes the whole digest, so the size must be
  // checked first.
  CHECK(digest.size() == digest_size());
  CHECK(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
}

bool ComputeFileDigest(HashAlgorithm algorithm, base::File& file, std::span<uint8_t> digest) {
  SecureHash hash(algorithm);
  if (!file.IsValid() || !HashRestOfFile(file, std::array{&hash})) {
    std::ranges::fill(digest, 0);
    return false;
  }
  hash.Finish(digest);
  return true;
}

bool HashRestOfFile(base::File& file, std::span<SecureHash* const> hashes) {
  // This size needs few system calls, but still fits into the processor's cache.
  std::vector<uint8_t> piece(256 * 1024);
  // A missing size is a read error and ends the loop, while 0 bytes mean the end of the file. If
  // each read fills the buffer, 600 KiB arrive as 256, 256 and 88 KiB, followed by 0. After an
  // error, the hashes already contain the earlier pieces.
  while (const std::optional<size_t> size = file.ReadAtCurrentPos(piece)) {
    if (*size == 0) return true;
    for (SecureHash* const hash : hashes) hash->Update(std::span(piece).first(*size));
  }
  return false;
}

const EVP_MD* DigestOf(HashAlgorithm algorithm) {
  switch (algorithm) {
    case HashAlgorithm::kSha1:
      return EVP_sha1();
    case HashAlgorithm::kSha256:
      return EVP_sha256();
    case HashAlgorithm::kSha384:
      return EVP_sha384();
    case HashAlgorithm::kSha512:
      return EVP_sha512();
  }
  NOTREACHED();
}

bool ConstantTimeEquals(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  // `CRYPTO_memcmp` reads the same number of bytes from both spans, so the sizes must be compared
  // first.
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace crypto
