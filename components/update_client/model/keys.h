#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_KEYS_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_KEYS_H_

#include <stdint.h>

#include <array>
#include <vector>

// The public keys that the engine trusts. They come from the engine's `Configurator`.
namespace update_client {

// The key with which the update server signs its responses.
struct ProofKey {
  int version = 0;
  std::vector<uint8_t> der;  // A SubjectPublicKeyInfo in DER form.
};

using KeyHash = std::array<uint8_t, 32>;  // The SHA-256 of a SubjectPublicKeyInfo.

// The keys of the publishers whose packages are accepted.
struct PublisherKeys {
  std::vector<KeyHash> publisher_key_hashes;
  // A further key that is accepted only for applications that allow test packages.
  KeyHash test_publisher_key_hash = {};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_KEYS_H_
