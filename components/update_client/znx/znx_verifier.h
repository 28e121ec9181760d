#ifndef COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_VERIFIER_H_
#define COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_VERIFIER_H_

#include <stdint.h>

#include <optional>
#include <span>
#include <string>

#include "base/files/file_path.h"
#include "components/update_client/model/keys.h"

// Tells a signed package from a forged one. A package is
//
//   "Zn24" or "ZnOD" | the version, 3 | the header's size | the header | a zip archive
//
// with numbers of 32 bits, little-endian. The header (znx3.proto) holds the package's id and any
// number of proofs: keys, each with its signature over the id and the archive.
namespace update_client {

enum class VerifierFormat : int32_t {
  kNoPublisherProof = 0,
  kPublisherOrTestProof = 1,
  kPublisherProof = 2,
};

// Faults are looked for in the order 2, 3, 6, 8, 7, 4, 5.
enum class VerifierResult : int32_t {
  kValid = 0,
  kValidOD = 1,  // Valid, with the magic "ZnOD".
  kFileUnreadable = 2,
  kBadHeader = 3,
  kBadExpectedHash = 4,  // The required file hash is neither empty nor of 32 bytes.
  kFileHashMismatch = 5,
  kBadProofKey = 6,   // A key is malformed or not of its proof's kind.
  kBadSignature = 7,  // Or the archive can't be read.
  kMissingProof = 8,
};

// What a package says about itself.
struct ZnxInfo {
  // These two are set only for a valid package.
  std::string public_key;  // The developer's, in base64.
  std::string package_id;
  // Set as soon as the header has been read. No signature covers it.
  std::optional<std::string> compressed_verified_contents;
};

// A package is valid if all its proofs are, and among them are those of the key that its id names,
// of every required key and, if `format` asks for that, of a publisher. Unless it is empty,
// `required_file_hash` must be the SHA-256 of the whole file. `info` may be null.
//
// Blocks: reads the file once from end to end.
[[nodiscard]] VerifierResult VerifyZnxFile(const base::FilePath& path, VerifierFormat format,
                                           const PublisherKeys& publishers,
                                           std::span<const KeyHash> required_key_hashes,
                                           std::span<const uint8_t> required_file_hash,
                                           ZnxInfo* info);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_VERIFIER_H_
