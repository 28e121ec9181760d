#ifndef COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_ID_H_
#define COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_ID_H_

#include <stdint.h>

#include <span>
#include <string>
#include <string_view>

// The id of a package identifies the key of its developer. It consists of the first 16 bytes of the
// key's SHA-256 in hexadecimal digits, with the letters "a" to "p" instead of "0" to "f".
namespace update_client {

// Returns the id for a public key, which is a SubjectPublicKeyInfo in DER form.
std::string ZnxIdFromPublicKey(std::span<const uint8_t> der);

// Returns the id for the SHA-256 of a public key. If `hash` has fewer than 16 bytes, the process
// ends.
std::string ZnxIdFromHash(std::span<const uint8_t> hash);
inline std::string ZnxIdFromPublicKeyHash(std::span<const uint8_t> hash) {
  return ZnxIdFromHash(hash);
}

// Replaces each hexadecimal digit with a letter: "0" with "a", and so on to "f" with "p". All other
// characters become "a".
std::string ZnxIdFromHex(std::string_view digits);

// Returns whether `id` consists of 32 letters from "a" to "p", in either case.
bool IsValidZnxId(std::string_view id);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_ID_H_
