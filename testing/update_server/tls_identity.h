#ifndef TESTING_UPDATE_SERVER_TLS_IDENTITY_H_
#define TESTING_UPDATE_SERVER_TLS_IDENTITY_H_

#include <openssl/ssl.h>

#include <memory>
#include <string>

#include "crypto/openssl_owner.h"

namespace testing {

// A new authority, and a server's side of TLS with a certificate from it.
struct TlsIdentity {
  explicit TlsIdentity(const std::string& certified_ip_address);

  std::string authority_pem;
  std::unique_ptr<SSL_CTX, crypto::OpensslDeleter<SSL_CTX_free>> context;
};

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_TLS_IDENTITY_H_
