#ifndef COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_VERIFIER_H_
#define COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_VERIFIER_H_

#include <stdint.h>

#include <optional>
#include <span>
#include <string>

#include "base/files/file_path.h"
#include "components/update_client/model/keys.h"

// Verifies the signatures of a package. A package file consists of:
//
//   "Zn24" or "ZnOD" | version, always 3 | size of the header | header | zip archive
//
// The version and the size are 32-bit numbers, little-endian. The header, which may have up to 64
// MiB and 100 fields, is described in znx3.proto. It has the id of the package and proofs: public
// keys, each with its signature of the id and the archive.
namespace update_client {

// The signature of a publisher that a package needs besides the signature of its developer.
enum class VerifierFormat : int32_t {
  kNoPublisherProof = 0,
  kPublisherOrTestProof = 1,
  kPublisherProof = 2,
};

// The result of `VerifyZnxFile`. If a package has several errors, the result is the one that comes
// first in the order 2, 3, 6, 8, 7, 4, 5.
enum class VerifierResult : int32_t {
  kValid = 0,
  kValidOD = 1,  // Valid, but begins with "ZnOD".
  kFileUnreadable = 2,
  kBadHeader = 3,
  kBadExpectedHash = 4,  // The required file hash has neither 0 nor 32 bytes.
  kFileHashMismatch = 5,
  kBadProofKey = 6,   // A key is malformed, or isn't of the type that the header states.
  kBadSignature = 7,  // A signature is wrong, or the archive can't be read.
  kMissingProof = 8,
};

// What the header of a package contains.
struct ZnxInfo {
  // These two texts are set only if the package is valid.
  std::string public_key;  // The developer's key, in base64.
  std::string package_id;
  // The compressed file "verified_contents.json" from the header. No signature covers it, and it
  // may be set even if the package is invalid.
  std::optional<std::string> compressed_verified_contents;
};

// Verifies a package, which is valid if all its signatures are valid and come from at least these
// keys: the key that the package id names, all keys in `required_key_hashes`, and a publisher's key
// if `format` demands one. If `required_file_hash` isn't empty, it must be the SHA-256 of the whole
// file. `info` may be null.
//
// Blocks, and reads the whole file once.
[[nodiscard]] VerifierResult VerifyZnxFile(const base::FilePath& path, VerifierFormat format,
                                           const PublisherKeys& publishers,
                                           std::span<const KeyHash> required_key_hashes,
                                           std::span<const uint8_t> required_file_hash,
                                           ZnxInfo* info);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ZNX_ZNX_VERIFIER_H_
