#ifndef COMPONENTS_UPDATE_CLIENT_SENDER_CUP_ECDSA_H_
#define COMPONENTS_UPDATE_CLIENT_SENDER_CUP_ECDSA_H_

#include <stdint.h>

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "crypto/public_key.h"
#include "crypto/secure_hash.h"

namespace update_client {

// Verifies that a response comes from the update server and is the answer to this very request,
// even if the connection can't be trusted. The request contains a random number and the hash of its
// body, and the server signs both together with the response. The client only needs the server's
// public key.
//
// Each object can be used for one request.
class CupEcdsa {
 public:
  // The key is built into the program, so an invalid one ends the process: `key_version` must be
  // positive, and `public_key` an EC key.
  static std::unique_ptr<CupEcdsa> Create(int key_version, std::span<const uint8_t> public_key);

  // Returns the parameters that must be added to the URL: "cup2key=VERSION:NONCE&cup2hreq=HASH".
  std::string SignRequest(std::string_view request_body);

  // Returns whether the server has signed this response to this request. `server_proof` is
  // "SIGNATURE:HASH" in hexadecimal digits, and may have the form of an HTTP entity tag, with
  // quotes and "W/". An empty response is never valid. Must be called after `SignRequest`.
  [[nodiscard]] bool ValidateResponse(std::string_view response_body,
                                      std::string_view server_proof) const;

 private:
  CupEcdsa(int key_version, crypto::PublicKey public_key)
      : pub_key_version_(key_version), public_key_(std::move(public_key)) {}

  crypto::Sha256Digest SignedDigest(std::string_view response_body) const;

  const int pub_key_version_;
  const crypto::PublicKey public_key_;
  crypto::Sha256Digest request_hash_ = {};
  std::string request_query_cup2key_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_SENDER_CUP_ECDSA_H_
