#ifndef PLATFORM_SIGNATURES_SIGNER_H_
#define PLATFORM_SIGNATURES_SIGNER_H_

#include <ctime>
#include <string>
#include <vector>

// Issues certificates and signs code with them, for the build and for tests. Programs that only
// check signatures don't link this library.
namespace platform {

struct CertificateRequest {
  std::string organizational_unit;
  // The object identifiers of the extensions that mark the kind of certificate, for example
  // "1.2.840.113635.100.6.1.13".
  std::vector<std::string> fields;
  time_t valid_from;
  time_t valid_until;
  // Tests set other values, and check that the certificate is then refused.
  const char* curve = "P-256";
  const char* purpose = "codeSigning";
};

// A private key with its certificates, both in PEM form.
struct SigningIdentity {
  std::string private_key;
  // The key's own certificate, followed by those of its issuers.
  std::string certificates;
};

// Creates a key and a certificate for this key. If `issuer` isn't null, the issuer signs the
// certificate, which is then meant for signing code. Otherwise the certificate is that of a new
// authority, which may only issue other certificates.
SigningIdentity IssueCertificate(const CertificateRequest& request,
                                 const SigningIdentity* issuer = nullptr);

// Writes the seal of the bundle or program at `path`, and replaces an earlier one. Returns false if
// one of its files can't be sealed, if the private key of `signer` can't be used, or if the seal
// can't be written. Doesn't check the certificates of `signer`: if they are missing or don't belong
// to the key, returns true, but `CheckCode` then rejects the seal.
[[nodiscard]] bool SignCode(const std::string& path, const std::string& identifier,
                            const SigningIdentity& signer, time_t time = ::time(nullptr));

}  // namespace platform

#endif  // PLATFORM_SIGNATURES_SIGNER_H_
