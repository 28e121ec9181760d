#ifndef COMPONENTS_UPDATE_CLIENT_FILES_FILE_UTILS_H_
#define COMPONENTS_UPDATE_CLIENT_FILES_FILE_UTILS_H_

#include <optional>
#include <string_view>

#include "base/files/file_path.h"
#include "base/task/task_traits.h"
#include "crypto/secure_hash.h"

// How the engine checks and deletes the files that it works with. All functions block; those that
// delete try five times, a second apart.
namespace update_client {

// For the thread pool's tasks that call these functions.
inline constexpr base::TaskTraits kFileTaskTraits = {base::MayBlock(),
                                                     base::TaskPriority::kUserVisible,
                                                     base::TaskShutdownBehavior::kSkipOnShutdown};

// Nothing unless `text` is exactly 64 hexadecimal digits, of either case.
std::optional<crypto::Sha256Digest> ParseSha256(std::string_view text);

// Whether the file can be read and has the hash that `expected` spells.
bool VerifyFileSha256(const base::FilePath& path, std::string_view expected);

// What stands in the names of the engine's work directories between the product's id and the random
// characters. By it the clean-up finds those that killed processes left.
inline constexpr std::string_view kDownloadDirectoryInfix = "_lumet_url_fetcher_";
inline constexpr std::string_view kUnpackDirectoryInfix = "_lumet_Unpacker_BeginUnzipping";

// A private directory in that for temporary files, named `prefix` and six random characters. False,
// with the reason in errno, when there can be none.
bool CreateWorkDirectory(std::string_view prefix, base::FilePath* directory);

// These are true also when there was nothing to delete.
bool DeleteDirectoryIfEmpty(const base::FilePath& directory);
bool DeleteFileAndEmptyParent(const base::FilePath& path);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_FILES_FILE_UTILS_H_
