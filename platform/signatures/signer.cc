/*
 * Creates certificates with their keys, and writes seals with them. `IssueCertificate` builds an
 * X.509 certificate in memory, signs it with the issuer's key or its own, and returns everything
 * as PEM text. `SignCode` takes such an identity, describes the code through the functions of
 * seal.h, signs the certificates and the statement together, and writes the result to disk.
 * Between the two, keys and certificates travel only as text, which the helpers parse again on
 * each use.
 */
#include "platform/signatures/signer.h"

#include <fcntl.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <filesystem>
#include <fstream>

#include "base/core/check.h"
#include "base/core/scoped_fd.h"
#include "crypto/openssl_owner.h"
#include "platform/signatures/seal.h"

namespace platform {
namespace {

std::string TextIn(const crypto::BioOwner& memory) {
  char* text = nullptr;
  const long length = BIO_get_mem_data(memory.get(), &text);
  // The text belongs to the BIO, so it is copied. The explicit length matters because DER data can
  // contain zero bytes.
  return std::string(text, length);
}

crypto::KeyOwner KeyOf(const SigningIdentity& identity) {
  return crypto::KeyOwner(PEM_read_bio_PrivateKey(crypto::ReadFrom(identity.private_key).get(),
                                                  nullptr, nullptr, nullptr));
}

// Reads only the first certificate, so an identity's own certificate must come before those of its
// issuers.
crypto::CertificateOwner CertificateOf(const SigningIdentity& identity) {
  return crypto::CertificateOwner(
      PEM_read_bio_X509(crypto::ReadFrom(identity.certificates).get(), nullptr, nullptr, nullptr));
}

// The context gives OpenSSL both certificates, because values such as "hash" and "keyid" are
// computed from them. `X509_add_ext` stores a copy, so the extension is freed here.
void AddExtension(X509* certificate, X509* issuer, const char* name, const char* value) {
  X509V3_CTX context;
  X509V3_set_ctx_nodb(&context);
  X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
  X509_EXTENSION* const extension = X509V3_EXT_nconf(nullptr, &context, name, value);
  CHECK(extension && X509_add_ext(certificate, extension, -1));
  X509_EXTENSION_free(extension);
}

// Returns all certificates of `identity` in DER form, one after the other.
std::string DerCertificates(const SigningIdentity& identity) {
  const crypto::BioOwner source = crypto::ReadFrom(identity.certificates);
  const crypto::BioOwner result(BIO_new(BIO_s_mem()));
  // Ends at the first read that yields no certificate, which is normally the end of the text. The
  // order is kept, so the signer's certificate stays first, as the seal's format requires.
  while (const crypto::CertificateOwner certificate{
      PEM_read_bio_X509(source.get(), nullptr, nullptr, nullptr)}) {
    CHECK(i2d_X509_bio(result.get(), certificate.get()));
  }
  return TextIn(result);
}

std::string Sign(EVP_PKEY* key, const std::string& bytes) {
  const crypto::DigestContextOwner context(EVP_MD_CTX_new());
  const auto* const data = reinterpret_cast<const uint8_t*>(bytes.data());
  // This is the largest possible size. An ECDSA signature varies in length, for example up to 72
  // bytes for P-256, so the string is cut to the real length afterwards.
  size_t length = EVP_PKEY_get_size(key);
  std::string signature(length, '\0');
  if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key) != 1 ||
      EVP_DigestSign(context.get(), reinterpret_cast<uint8_t*>(signature.data()), &length, data,
                     bytes.size()) != 1) {
    return {};
  }
  signature.resize(length);
  return signature;
}

std::optional<FileDescriptions> DescribeProgram(const std::string& path) {
  const base::ScopedFD program(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  const auto description = DescribeFile(program.get());
  if (!description) return std::nullopt;
  return FileDescriptions{{"", *description}};
}

}  // namespace

SigningIdentity IssueCertificate(const CertificateRequest& request, const SigningIdentity* issuer) {
  const crypto::KeyOwner key(EVP_EC_gen(request.curve));
  const crypto::CertificateOwner certificate(X509_new());
  const crypto::KeyOwner issuer_key = issuer ? KeyOf(*issuer) : nullptr;
  const crypto::CertificateOwner issuer_certificate = issuer ? CertificateOf(*issuer) : nullptr;
  // Comparing the negations requires a key and a certificate exactly when there is an issuer. An
  // issuer whose PEM text can't be parsed fails here.
  CHECK(key && certificate && !issuer == !issuer_key && !issuer == !issuer_certificate);
  // An authority is its own issuer, so `above` is then the new certificate itself.
  X509* const above = issuer ? issuer_certificate.get() : certificate.get();

  // Certificates of one issuer are told apart by their serial numbers, so each gets 64 random
  // bits.
  uint64_t serial = 0;
  CHECK(RAND_bytes(reinterpret_cast<uint8_t*>(&serial), sizeof(serial)) == 1);
  ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate.get()), serial);
  X509_set_version(certificate.get(), X509_VERSION_3);
  X509_set_pubkey(certificate.get(), key.get());
  ASN1_TIME_set(X509_getm_notBefore(certificate.get()), request.valid_from);
  ASN1_TIME_set(X509_getm_notAfter(certificate.get()), request.valid_until);
  X509_NAME* const subject = X509_get_subject_name(certificate.get());
  const auto add_name = [&](const char* field, const std::string& value) {
    CHECK(X509_NAME_add_entry_by_txt(subject, field, MBSTRING_UTF8,
                                     reinterpret_cast<const uint8_t*>(value.data()),
                                     static_cast<int>(value.size()), -1, 0));
  };
  add_name("CN", issuer ? "Code signing" : "Code signing authority");
  if (!request.organizational_unit.empty()) add_name("OU", request.organizational_unit);
  // Must follow the calls of `add_name`: for an authority, this copies the subject that they have
  // just filled in.
  X509_set_issuer_name(certificate.get(), X509_get_subject_name(above));

  // "hash" is computed from the public key, so the key must have been set before. "keyid" refers
  // to this same extension in the issuer's certificate.
  AddExtension(certificate.get(), above, "subjectKeyIdentifier", "hash");
  AddExtension(certificate.get(), above, "authorityKeyIdentifier", "keyid");
  if (issuer) {
    AddExtension(certificate.get(), above, "keyUsage", "critical,digitalSignature");
    AddExtension(certificate.get(), above, "extendedKeyUsage",
                 (std::string("critical,") + request.purpose).c_str());
  } else {
    AddExtension(certificate.get(), above, "keyUsage", "critical,keyCertSign");
    AddExtension(certificate.get(), above, "basicConstraints", "critical,CA:TRUE");
  }
  // The value is an ASN.1 null, since the identifier alone carries the information.
  for (const std::string& field : request.fields)
    AddExtension(certificate.get(), above, field.c_str(), "ASN1:NULL");
  // The signature covers all fields and extensions, so any change to the certificate has to come
  // before this line.
  CHECK(X509_sign(certificate.get(), issuer ? issuer_key.get() : key.get(), EVP_sha256()));

  const crypto::BioOwner key_text(BIO_new(BIO_s_mem()));
  const crypto::BioOwner certificate_text(BIO_new(BIO_s_mem()));
  CHECK(PEM_write_bio_PrivateKey(key_text.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr));
  CHECK(PEM_write_bio_X509(certificate_text.get(), certificate.get()));
  // Appending the issuer's certificates gives the whole chain: a signer's text holds its own
  // certificate and then the authority's.
  return {TextIn(key_text), TextIn(certificate_text) + (issuer ? issuer->certificates : "")};
}

bool SignCode(const std::string& path, const std::string& identifier, const SigningIdentity& signer,
              time_t time) {
  // If `path` is a symbolic link, the seal has to lie beside the link's target, where `CheckCode`
  // looks for it.
  std::error_code error;
  // If the path can't be resolved, `code` is empty. It then counts as a program that can't be
  // opened, and the function returns false below. A canonical path also has no slash at its end,
  // which `DescribeBundle` relies on.
  const std::string code = std::filesystem::canonical(path, error);
  const bool is_bundle = std::filesystem::is_directory(code, error);
  const auto files = is_bundle ? DescribeBundle(code) : DescribeProgram(code);
  const crypto::KeyOwner key = KeyOf(signer);
  if (!files || !key) return false;
  const std::string bytes =
      JoinSignedBytes(DerCertificates(signer), WriteStatement({identifier, time, *files}));
  const std::string signature = Sign(key.get(), bytes);
  std::ofstream seal(is_bundle ? code + "/" + kBundleSealPath : code + kProgramSealSuffix,
                     std::ios::binary | std::ios::trunc);
  seal << JoinSeal(signature, bytes);
  // Closing writes out the buffered bytes, so `fail` can report an error only after it. A bundle
  // without a "Contents" directory also fails here, as the stream doesn't create directories.
  seal.close();
  return !signature.empty() && !seal.fail();
}

}  // namespace platform
