#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_KEYS_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_KEYS_H_

#include <stdint.h>

#include <array>
#include <vector>

// Whose signatures count. The engine has no keys of its own: it gets them from its configurator.
namespace update_client {

// With what the update server signs its answers.
struct ProofKey {
  int version = 0;
  std::vector<uint8_t> der;  // A SubjectPublicKeyInfo.
};

using KeyHash = std::array<uint8_t, 32>;  // The SHA-256 of a SubjectPublicKeyInfo.

// Who may publish packages.
struct PublisherKeys {
  std::vector<KeyHash> publisher_key_hashes;
  // Counts only for applications that accept test packages.
  KeyHash test_publisher_key_hash = {};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_KEYS_H_
