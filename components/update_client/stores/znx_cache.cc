#include "components/update_client/stores/znx_cache.h"

#include <sys/stat.h>

#include <set>
#include <string_view>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "components/prefs/json_pref_store.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"

namespace update_client {
namespace {

// The content of this file is {"hashes": {"<hash>": {"appid": "<id>"}}}.
constexpr char kMetadataFile[] = "metadata.json";
constexpr char kHashesKey[] = "hashes";
constexpr char kAppIdKey[] = "appid";

// Returns whether `text` is a SHA-256 in hexadecimal digits. The update server and the metadata
// file supply hashes that become file names. Other texts, such as "../file", could lead out of the
// cache.
bool IsHash(std::string_view text) { return ParseSha256(text).has_value(); }

base::scoped_refptr<prefs::JsonPrefStore> ReadMetadata(const base::FilePath& file) {
  auto store = base::MakeRefCounted<prefs::JsonPrefStore>(file);
  const prefs::PrefReadError error = store->ReadPrefs();
  // `JsonPrefStore` never overwrites a file that it can't use. If the file stayed, the cache could
  // never store its metadata again, and would lose its packages each time the program ends.
  if ((error == prefs::PrefReadError::kNotAnObject || error == prefs::PrefReadError::kUnreadable) &&
      base::DeletePathRecursively(file)) {
    store = base::MakeRefCounted<prefs::JsonPrefStore>(file);
    store->ReadPrefs();
  }
  return store;
}

void DeleteDownloadDirectory(const base::FilePath& directory) {
  if (!base::IsDirectoryEmpty(directory))
    LOG(ERROR) << "Unexpected, directory not empty: " << directory;
  else if (!RetryFileOperation(&base::DeleteFile, directory))
    PLOG(ERROR) << "Error deleting directory: " << directory;
}

}  // namespace

// Does the work of `ZnxCache` on a sequence that may block.
class ZnxCacheImpl {
 public:
  explicit ZnxCacheImpl(const std::optional<base::FilePath>& directory) {
    if (!directory) return;
    directory_ = *directory;
    CreateDirectory();
    metadata_ = ReadMetadata(directory_.Append(kMetadataFile));
    if (!metadata_->values().FindDict(kHashesKey))
      metadata_->SetValue(kHashesKey, base::Value::Dict());
    MatchFilesWithMetadata();
  }

  ZnxCache::HashesByAppId ListHashesByAppId() {
    ZnxCache::HashesByAppId result;
    if (!metadata_) return result;
    for (const auto [hash, entry] : hashes()) {
      const base::Value::Dict* record = entry.GetIfDict();
      if (const std::string* app_id = record ? record->FindString(kAppIdKey) : nullptr)
        result.emplace(base::ToLowerASCII(*app_id), hash);
    }
    return result;
  }

  ZnxCache::PathOrError GetByHash(const std::string& hash) {
    if (!metadata_) return CacheError::kCacheDisabled;
    if (!IsHash(hash) || !hashes().contains(hash)) return CacheError::kCacheHashNotFound;
    const base::FilePath path = directory_.Append(hash);
    if (VerifyFileSha256(path, hash)) return path;
    Remove(hash);
    metadata_->CommitPendingWrite();
    return CacheError::kCacheHashNotFound;
  }

  ZnxCache::PathOrError Put(const base::FilePath& package, const std::string& app_id,
                            const std::string& hash) {
    if (!metadata_) return CacheError::kCacheDisabled;
    if (!IsHash(hash)) return CacheError::kCacheMoveFailed;
    const base::FilePath target = directory_.Append(hash);
    if (package == target) return target;

    RemoveAll(app_id);
    if (!CreateDirectory()) return CacheError::kCacheDirectoryFailed;
    if (!base::Move(package, target)) return CacheError::kCacheMoveFailed;
    DeleteDownloadDirectory(package.DirName());

    hashes().Set(hash, base::Value::Dict().Set(kAppIdKey, app_id));
    metadata_->ReportValueChanged(kHashesKey);
    // The metadata is written immediately. Processes of the updater often end soon, and the next
    // one would delete a package that isn't in the metadata.
    metadata_->CommitPendingWrite();
    return target;
  }

  void RemoveAll(const std::string& app_id) {
    const std::string doomed = base::ToLowerASCII(app_id);
    RemoveIf([&](const std::string& id) { return id == doomed; });
  }

  void RemoveIfNot(const std::vector<std::string>& app_ids) {
    std::set<std::string> kept;
    for (const std::string& id : app_ids) kept.insert(base::ToLowerASCII(id));
    RemoveIf([&](const std::string& id) { return !kept.contains(id); });
  }

 private:
  // Doesn't create missing parent directories: if they are missing, the program may just have been
  // uninstalled.
  bool CreateDirectory() const {
    return mkdir(directory_.value().c_str(), 0700) == 0 || base::DirectoryExists(directory_);
  }

  base::Value::Dict& hashes() { return metadata_->GetMutableValue(kHashesKey)->GetDict(); }

  void MatchFilesWithMetadata() {
    std::set<std::string> without_file;
    for (const auto [hash, entry] : hashes()) without_file.insert(hash);
    base::FileEnumerator(directory_, /*recursive=*/false, base::FileEnumerator::NAMES_ONLY)
        .ForEach([&](const base::FilePath& file) {
          const std::string name = file.BaseName().value();
          const bool is_package = IsHash(name) && without_file.erase(name);
          // This also deletes the temporary directory of a process that was killed while it copied
          // a package.
          if (!is_package && name != kMetadataFile)
            RetryFileOperation(&base::DeletePathRecursively, file);
        });
    for (const std::string& hash : without_file) Remove(hash);
  }

  void RemoveIf(const auto& is_doomed) {
    if (!metadata_) return;
    for (const auto& [app_id, hash] : ListHashesByAppId()) {
      if (is_doomed(app_id)) Remove(hash);
    }
    metadata_->CommitPendingWrite();
  }

  void Remove(const std::string& hash) {
    if (IsHash(hash)) RetryFileOperation(&base::DeleteFile, directory_.Append(hash));
    hashes().Remove(hash);
    metadata_->ReportValueChanged(kHashesKey);
  }

  base::FilePath directory_;
  base::scoped_refptr<prefs::JsonPrefStore> metadata_;  // Null if the cache has no directory.
};

ZnxCache::ZnxCache(std::optional<base::FilePath> directory)
    : impl_(base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()}), std::move(directory)) {
}

ZnxCache::~ZnxCache() = default;

void ZnxCache::ListHashesByAppId(base::OnceCallback<void(HashesByAppId)> callback) const {
  impl_.AsyncCallWithReply(FROM_HERE, std::move(callback), &ZnxCacheImpl::ListHashesByAppId);
}

void ZnxCache::GetByHash(const std::string& hash, PathCallback callback) {
  impl_.AsyncCallWithReply(FROM_HERE, std::move(callback), &ZnxCacheImpl::GetByHash, hash);
}

void ZnxCache::Put(const base::FilePath& package, const std::string& app_id,
                   const std::string& hash, PathCallback callback) {
  impl_.AsyncCallWithReply(FROM_HERE, std::move(callback), &ZnxCacheImpl::Put, package, app_id,
                           hash);
}

void ZnxCache::RemoveAll(const std::string& app_id, base::OnceClosure done) {
  impl_.AsyncCallWithReply(FROM_HERE, std::move(done), &ZnxCacheImpl::RemoveAll, app_id);
}

void ZnxCache::RemoveIfNot(const std::vector<std::string>& app_ids, base::OnceClosure done) {
  impl_.AsyncCallWithReply(FROM_HERE, std::move(done), &ZnxCacheImpl::RemoveIfNot, app_ids);
}

}  // namespace update_client
