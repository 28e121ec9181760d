#include "components/update_client/files/file_utils.h"

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_number_conversions.h"
#include "components/update_client/files/retry_file_operation.h"

namespace update_client {

std::optional<crypto::Sha256Digest> ParseSha256(std::string_view text) {
  crypto::Sha256Digest digest;
  if (!base::HexStringToSpan(text, digest)) return std::nullopt;
  return digest;
}

bool VerifyFileSha256(const base::FilePath& path, std::string_view expected) {
  const std::optional<crypto::Sha256Digest> expected_digest = ParseSha256(expected);
  if (!expected_digest) return false;
  base::File file(path, base::File::FLAG_OPEN | base::File::FLAG_READ);
  crypto::Sha256Digest digest;
  return crypto::ComputeFileDigest(crypto::HashAlgorithm::kSha256, file, digest) &&
         digest == *expected_digest;
}

bool CreateWorkDirectory(std::string_view prefix, base::FilePath* directory) {
  base::FilePath parent;
  return base::GetTempDir(&parent) && base::CreateTemporaryDirInDir(parent, prefix, directory);
}

bool DeleteDirectoryIfEmpty(const base::FilePath& directory) {
  return !base::IsDirectoryEmpty(directory) || RetryFileOperation(&base::DeleteFile, directory);
}

bool DeleteFileAndEmptyParent(const base::FilePath& path) {
  return RetryFileOperation(&base::DeleteFile, path) && DeleteDirectoryIfEmpty(path.DirName());
}

}  // namespace update_client
