// Signs code, and creates the authority that a development build trusts.

#include <stdio.h>
#include <string.h>
#include <sys/stat.h>

#include <fstream>
#include <sstream>

#include "platform/signatures/signer.h"

namespace {

constexpr char kUsage[] =
    "sign_code SIGNER IDENTIFIER PATH\n"
    "  Signs the bundle or program at PATH. SIGNER is a PEM file with a private key, its\n"
    "  certificate, and the certificates between that and the authority's.\n"
    "sign_code --make-authority AUTHORITY SIGNER KEY\n"
    "  Creates an authority and a signer that it certifies. Writes the authority's certificate\n"
    "  to AUTHORITY, its private key to KEY, and the signer's key and certificates to SIGNER.\n";

int Fail(const char* what, const std::string& path) {
  fprintf(stderr, "sign_code: can't %s %s\n", what, path.c_str());
  return 1;
}

int MakeAuthority(const std::string& authority_path, const std::string& signer_path,
                  const std::string& key_path) {
  constexpr time_t kDay = 24 * 60 * 60;
  // Validity starts a day early, so a machine whose clock is up to a day behind already accepts
  // the certificates. It ends after 20 * 365 = 7300 days.
  const time_t now = time(nullptr);
  // The certificates get the extensions of kDeveloperId (see `ValidationCategory`): "6.2.6" marks
  // the issuer, and "6.1.13" the signer.
  platform::CertificateRequest request = {
      "", {"1.2.840.113635.100.6.2.6"}, now - kDay, now + 20 * 365 * kDay};
  const platform::SigningIdentity authority = platform::IssueCertificate(request);
  // The second request keeps the validity period and changes only the unit and the marker.
  request.organizational_unit = "TRVL";
  request.fields = {"1.2.840.113635.100.6.1.13"};
  const platform::SigningIdentity signer = platform::IssueCertificate(request, &authority);

  // Has to come before the first file is opened. Files created from here on are accessible only to
  // their owner, since two of them hold private keys.
  umask(077);
  std::ofstream signer_file(signer_path);
  signer_file << signer.private_key << signer.certificates;
  // Flushing brings out write errors while they can still be reported. It also fails if the file
  // couldn't be opened.
  if (!signer_file.flush()) return Fail("write", signer_path);
  std::ofstream key_file(key_path);
  key_file << authority.private_key;
  if (!key_file.flush()) return Fail("write", key_path);
  std::ofstream authority_file(authority_path);
  authority_file << authority.certificates;
  if (!authority_file.flush()) return Fail("write", authority_path);
  return 0;
}

int Sign(const std::string& signer_path, const char* identifier, const std::string& path) {
  std::ifstream file(signer_path);
  std::stringstream text;
  text << file.rdbuf();
  // The same text serves as key and as certificates, because the PEM readers skip blocks of other
  // types. If the file can't be read, the text is empty, no key is found, and `SignCode` returns
  // false.
  if (!platform::SignCode(path, identifier, {text.str(), text.str()})) return Fail("sign", path);
  return 0;
}

}  // namespace

// The exit status is 0 on success, 1 if the work fails, and 2 if the arguments don't fit.
int main(int argc, char** argv) {
  if (argc == 5 && strcmp(argv[1], "--make-authority") == 0)
    return MakeAuthority(argv[2], argv[3], argv[4]);
  if (argc == 4) return Sign(argv[1], argv[2], argv[3]);
  fputs(kUsage, stderr);
  return 2;
}
