#ifndef COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_ID_H_
#define COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_ID_H_

#include <stdint.h>

#include <span>
#include <string>
#include <string_view>

// The id of a package names its developer's key: the first 16 bytes of the key's SHA-256, with the
// letters "a" to "p" for hexadecimal digits.
namespace update_client {

// Of a SubjectPublicKeyInfo.
std::string ZnxIdFromPublicKey(std::span<const uint8_t> der);

// A hash of fewer than 16 bytes ends the process.
std::string ZnxIdFromHash(std::span<const uint8_t> hash);
inline std::string ZnxIdFromPublicKeyHash(std::span<const uint8_t> hash) {
  return ZnxIdFromHash(hash);
}

// Text of any length; what is no hexadecimal digit becomes "a".
std::string ZnxIdFromHex(std::string_view digits);

// 32 such letters, of either case.
bool IsValidZnxId(std::string_view id);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_ID_H_
