/*
 * Prepares what a server needs for TLS: an OpenSSL context with a key and its certificate, and the
 * authority's certificate as PEM text for clients. `Make` creates an authority that signs itself
 * and then lets it sign the server's certificate, both through `Certify`. `Read` loads everything
 * from one file instead. The checks in both end the process if a step fails.
 */
#include "testing/update_server/tls_identity.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "base/core/check.h"
#include "base/diagnostics/check_error.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "testing/package_maker/test_key.h"

namespace testing {
namespace {

// Derives the name from the key. If all authorities had the same name, a client could confuse them.
void SetName(X509_NAME* name, const TestKey& key) {
  const std::string text = base::HexEncodeLower(key.hash());
  // The first -1 lets OpenSSL measure the text up to its terminating zero, and the second one
  // appends the entry at the end of the name.
  CHECK(X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, base::AsByteSpan(text).data(), -1, -1,
                                   0) == 1);
}

// `key` is the subject, and `authority` is the issuer that signs. Passing the same key twice makes
// a self-signed certificate.
crypto::CertificateOwner Certify(const TestKey& key, const TestKey& authority, int extension_id,
                                 const std::string& extension_value) {
  constexpr long kDay = 24 * 60 * 60;
  crypto::CertificateOwner owner(X509_new());
  X509* const certificate = owner.get();
  X509_set_version(certificate, X509_VERSION_3);
  // Both certificates of `Make` have the same issuer, so their serial numbers must differ. They do
  // because each has another extension.
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), extension_id);
  // Starting a day in the past lets clients accept the certificate even if their clock is somewhat
  // behind.
  X509_gmtime_adj(X509_getm_notBefore(certificate), -kDay);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 30 * kDay);
  SetName(X509_get_subject_name(certificate), key);
  SetName(X509_get_issuer_name(certificate), authority);
  X509_set_pubkey(certificate, key.get());
  const std::unique_ptr<X509_EXTENSION, crypto::OpensslDeleter<X509_EXTENSION_free>> extension(
      X509V3_EXT_conf_nid(nullptr, nullptr, extension_id, extension_value.c_str()));
  CHECK(extension && X509_add_ext(certificate, extension.get(), -1) == 1);
  // The signature covers all fields, so this must stay the last step. X509_sign returns the
  // signature's size, or 0 on failure.
  CHECK(X509_sign(certificate, authority.get(), EVP_sha256()) > 0);
  return owner;
}

std::string ToPem(X509* certificate) {
  const crypto::BioOwner memory(BIO_new(BIO_s_mem()));
  CHECK(PEM_write_bio_X509(memory.get(), certificate) == 1);
  char* text = nullptr;
  // `text` points into the memory of the BIO and has no terminating zero. So it is copied by its
  // size, before the BIO is freed.
  const long size = BIO_get_mem_data(memory.get(), &text);
  return std::string(text, size);
}

}  // namespace

TlsIdentity TlsIdentity::Make(const std::string& certified_ip_address) {
  const TestKey authority = TestKey::Ec();
  TlsIdentity identity = {
      ToPem(Certify(authority, authority, NID_basic_constraints, "critical,CA:TRUE").get())};
  const TestKey key = TestKey::Ec();
  // Clients that connect to an IP address compare it with this extension, not with the name from
  // `SetName`.
  const crypto::CertificateOwner certificate =
      Certify(key, authority, NID_subject_alt_name, "IP:" + certified_ip_address);
  SSL_CTX* const context = identity.context.get();
  CHECK(context && SSL_CTX_use_certificate(context, certificate.get()) == 1 &&
        SSL_CTX_use_PrivateKey(context, key.get()) == 1);
  return identity;
}

TlsIdentity TlsIdentity::Read(const std::string& file) {
  TlsIdentity identity;
  SSL_CTX* const context = identity.context.get();
  // The file must begin with the server's own certificate, followed by those above it. The key is
  // loaded second, so that OpenSSL can compare it with the certificate.
  CHECK_LOGGED(context && SSL_CTX_use_certificate_chain_file(context, file.c_str()) == 1 &&
               SSL_CTX_use_PrivateKey_file(context, file.c_str(), SSL_FILETYPE_PEM) == 1)
      << "No key with its certificate in " << file;
  // The context still owns this list and its certificates, so they aren't freed here.
  STACK_OF(X509)* above = nullptr;
  SSL_CTX_get0_chain_certs(context, &above);
  const int count = sk_X509_num(above);
  // The list excludes the server's own certificate. If the file has three certificates, `count` is
  // 2 and index 1 is the last one. If it has only one, that certificate serves as its own
  // authority.
  identity.authority_pem =
      ToPem(count > 0 ? sk_X509_value(above, count - 1) : SSL_CTX_get0_certificate(context));
  return identity;
}

}  // namespace testing
