#ifndef LUMET_UPDATER_SETTINGS_DEPLOYMENT_H_
#define LUMET_UPDATER_SETTINGS_DEPLOYMENT_H_

#include <array>

namespace updater {

// The servers that the updater uses, and the keys whose signatures it trusts. These values are
// compiled into the programs, so that nobody can redirect an installed updater to other servers.
// All addresses must begin with "https://".
//
// To build the updater for your own servers, copy deployment.cc, change the values, and pass the
// path of the copy to CMake as TARVEL_DEPLOYMENT. Keys and hashes are hexadecimal numbers. If
// key.pem is the private key, these commands print its public key, and the hash of that:
//
//   openssl pkey -in key.pem -pubout -outform DER | od -An -v -tx1 | tr -d ' \n'
//   openssl pkey -in key.pem -pubout -outform DER | sha256sum | cut -d ' ' -f 1
struct Deployment {
  const char* update_url;
  const char* browser_update_url;
  // The update servers for browser extensions, in this order: extensions of our own brand, of
  // Brenvo, of Drimble, of Kestrim and of Galvern.
  std::array<const char*, 5> extension_update_urls;

  // The update server signs its responses with these keys. They are ECDSA keys on the curve P-256.
  struct ProofKey {
    int version;
    const char* key;
  };
  std::array<ProofKey, 4> proof_keys;

  // The SHA-256 hashes of the publisher's keys. Each package must be signed with one of these keys.
  // The test key is only accepted if `ExternalConstants::package_verifier_format` is 1.
  std::array<const char*, 2> publisher_key_hashes;
  const char* test_publisher_key_hash;
};

extern const Deployment kDeployment;

}  // namespace updater

#endif  // LUMET_UPDATER_SETTINGS_DEPLOYMENT_H_
