#ifndef COMPONENTS_UPDATE_CLIENT_FILES_FILE_UTILS_H_
#define COMPONENTS_UPDATE_CLIENT_FILES_FILE_UTILS_H_

#include <optional>
#include <string_view>

#include "base/files/file_path.h"
#include "base/task/task_traits.h"
#include "crypto/secure_hash.h"

// Checks and deletes the files that the engine works with. All functions block. If deleting fails,
// it is tried up to five times at intervals of one second.
namespace update_client {

// The traits of the thread pool tasks that call the functions of this file.
inline constexpr base::TaskTraits kFileTaskTraits = {base::MayBlock(),
                                                     base::TaskPriority::kUserVisible,
                                                     base::TaskShutdownBehavior::kSkipOnShutdown};

// Returns std::nullopt unless `text` consists of exactly 64 hexadecimal digits.
std::optional<crypto::Sha256Digest> ParseSha256(std::string_view text);

// Returns whether the file can be read and its SHA-256 is `expected`, in hexadecimal digits.
bool VerifyFileSha256(const base::FilePath& path, std::string_view expected);

// The name of each temporary directory of the engine consists of the product id, one of these
// texts, and random characters. Clean-up tasks find the directories of killed processes by these
// names.
inline constexpr std::string_view kDownloadDirectoryInfix = "_lumet_url_fetcher_";
inline constexpr std::string_view kUnpackDirectoryInfix = "_lumet_Unpacker_BeginUnzipping";

// Creates a private directory for temporary files. Its name is `prefix` followed by six random
// characters. Returns false and sets errno if that fails.
bool CreateWorkDirectory(std::string_view prefix, base::FilePath* directory);

// Deletes the directory if it is empty. Returns false only if deleting fails.
bool DeleteDirectoryIfEmpty(const base::FilePath& directory);
// Deletes the file, and then its directory if that is empty. A file that doesn't exist isn't an
// error.
bool DeleteFileAndEmptyParent(const base::FilePath& path);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_FILES_FILE_UTILS_H_
