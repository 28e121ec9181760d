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

// Makes sure that an answer comes from the update server and is meant for this very request,
// whatever lies between the two. The request carries a nonce and its own hash; the server signs
// these together with its answer. The client needs no secret for that.
//
// One object serves one request.
class CupEcdsa {
 public:
  // The keys are built in: a version below 1, or anything but an EC key, ends the process.
  static std::unique_ptr<CupEcdsa> Create(int key_version, std::span<const uint8_t> public_key);

  // What has to be added to the URL's query: "cup2key=VERSION:NONCE&cup2hreq=HASH".
  std::string SignRequest(std::string_view request_body);

  // `server_proof` is "SIGNATURE:HASH" in hexadecimal digits, maybe dressed as an entity tag with
  // quotes and "W/". An empty answer is never valid. `SignRequest` must have been called.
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
