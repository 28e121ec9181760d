#ifndef TESTING_UPDATE_SERVER_TLS_IDENTITY_H_
#define TESTING_UPDATE_SERVER_TLS_IDENTITY_H_

#include <openssl/ssl.h>

#include <memory>
#include <string>

#include "crypto/openssl_owner.h"

namespace testing {

// The key and the certificates with which a server uses TLS.
struct TlsIdentity {
  // Creates a new certificate authority, and a new key with a certificate from this authority. The
  // certificate is valid for the IP address.
  static TlsIdentity Make(const std::string& certified_ip_address);
  // Reads the key and its certificates from a PEM file. The last certificate is used as that of the
  // authority. The process ends if the key or its certificate is missing.
  static TlsIdentity Read(const std::string& file);

  std::string authority_pem;
  std::unique_ptr<SSL_CTX, crypto::OpensslDeleter<SSL_CTX_free>> context{
      SSL_CTX_new(TLS_server_method())};
};

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_TLS_IDENTITY_H_
