#ifndef TESTING_UPDATE_SERVER_TLS_IDENTITY_H_
#define TESTING_UPDATE_SERVER_TLS_IDENTITY_H_

#include <openssl/ssl.h>

#include <memory>
#include <string>

#include "crypto/openssl_owner.h"

namespace testing {

// A server's side of TLS.
struct TlsIdentity {
  // With a certificate from a new authority.
  static TlsIdentity Make(const std::string& certified_ip_address);
  // With the key and certificates of a PEM file, which must have them. The authority is the last.
  static TlsIdentity Read(const std::string& file);

  std::string authority_pem;
  std::unique_ptr<SSL_CTX, crypto::OpensslDeleter<SSL_CTX_free>> context{
      SSL_CTX_new(TLS_server_method())};
};

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_TLS_IDENTITY_H_
