#ifndef LUMET_UPDATER_SETTINGS_DEPLOYMENT_H_
#define LUMET_UPDATER_SETTINGS_DEPLOYMENT_H_

#include <array>

namespace updater {

// What a build of the updater belongs to: servers, which all have "https://" addresses, and the
// keys whose signatures it trusts. Everything is fixed when the program is built, so nobody can
// send an installed updater elsewhere.
//
// A deployment copies deployment.cc, puts its own values in, and names the copy to cmake as
// TARVEL_DEPLOYMENT. Keys and hashes are written in hexadecimal digits:
//
//   openssl pkey -pubin -in key.pem -outform DER | xxd -p -c 0             (a key)
//   openssl pkey -pubin -in key.pem -outform DER | sha256sum               (its hash)
struct Deployment {
  const char* update_url;
  const char* browser_update_url;
  // For extensions of the maker's own brand, Brenvo, Drimble, Kestrim and Galvern.
  std::array<const char*, 5> extension_update_urls;

  // The update server signs its answers with an ECDSA key on the curve P-256.
  struct ProofKey {
    int version;
    const char* key;
  };
  std::array<ProofKey, 4> proof_keys;

  // Packages are signed by a publisher. The test key only counts where a build asks for that.
  std::array<const char*, 2> publisher_key_hashes;
  const char* test_publisher_key_hash;
};

extern const Deployment kDeployment;

}  // namespace updater

#endif  // LUMET_UPDATER_SETTINGS_DEPLOYMENT_H_
