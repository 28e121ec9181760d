#ifndef PLATFORM_SIGNATURES_SIGNER_H_
#define PLATFORM_SIGNATURES_SIGNER_H_

#include <ctime>
#include <string>
#include <vector>

// Makes certificates and signs code with them: for the build and for tests. Programs that only
// check signatures don't link this.
namespace platform {

struct CertificateRequest {
  std::string organizational_unit;
  // Extensions that mark a kind of certificate: their object identifiers, in dotted form.
  std::vector<std::string> fields;
  time_t valid_from;
  time_t valid_until;
  // Tests ask for others, to see them refused.
  const char* curve = "P-256";
  const char* purpose = "codeSigning";
};

// A key with its certificates, as PEM text. Keep the first of them private.
struct SigningIdentity {
  std::string private_key;
  // The key's own certificate, then those above it.
  std::string certificates;
};

// Makes a new key and a certificate for it. `issuer` signs the certificate, which then may sign
// code; without one it is an authority of its own, which may only issue others.
SigningIdentity IssueCertificate(const CertificateRequest& request,
                                 const SigningIdentity* issuer = nullptr);

// Writes the seal of the bundle or program at `path`, in place of an earlier one. False when
// something in it can't be sealed, the identity is malformed or the seal can't be written.
[[nodiscard]] bool SignCode(const std::string& path, const std::string& identifier,
                            const SigningIdentity& signer, time_t time = ::time(nullptr));

}  // namespace platform

#endif  // PLATFORM_SIGNATURES_SIGNER_H_
