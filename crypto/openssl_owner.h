#ifndef CRYPTO_OPENSSL_OWNER_H_
#define CRYPTO_OPENSSL_OWNER_H_

#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>
#include <string_view>

namespace crypto {

template <auto Free>
struct OpensslDeleter {
  void operator()(auto* object) const { Free(object); }
};

using BioOwner = std::unique_ptr<BIO, OpensslDeleter<BIO_free_all>>;
using DigestContextOwner = std::unique_ptr<EVP_MD_CTX, OpensslDeleter<EVP_MD_CTX_free>>;
using KeyOwner = std::unique_ptr<EVP_PKEY, OpensslDeleter<EVP_PKEY_free>>;
using CertificateOwner = std::unique_ptr<X509, OpensslDeleter<X509_free>>;

// Returns an object from which OpenSSL can read `text`, usually in PEM form. `text` must outlive
// the returned object.
inline BioOwner ReadFrom(std::string_view text) {
  return BioOwner(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

}  // namespace crypto

#endif  // CRYPTO_OPENSSL_OWNER_H_
