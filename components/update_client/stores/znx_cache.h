#ifndef COMPONENTS_UPDATE_CLIENT_STORES_ZNX_CACHE_H_
#define COMPONENTS_UPDATE_CLIENT_STORES_ZNX_CACHE_H_

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/containers/expected.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequence_bound.h"
#include "components/update_client/model/errors.h"

namespace update_client {

class ZnxCacheImpl;

// Keeps the last package of each application, so that the next update can be a patch against it.
// Every file is named by its SHA-256, and one whose content doesn't match its name is never found.
// Only 64 hexadecimal digits count as a hash. Application ids ignore ASCII case.
//
// A directory belongs to one cache in one process. A second one would delete the packages that
// the file "metadata.json" doesn't name yet.
//
// Used on one sequence, where the answers arrive. The work is done on the thread pool, in the
// order of the calls.
class ZnxCache : public base::RefCountedThreadSafe<ZnxCache> {
 public:
  using PathOrError = base::Expected<base::FilePath, CacheError>;
  using PathCallback = base::OnceCallback<void(PathOrError)>;
  // The ids are in lower case.
  using HashesByAppId = std::multimap<std::string, std::string>;

  // Makes the directory, and deletes everything in it that it doesn't know. Without one nothing is
  // kept, and `GetByHash` and `Put` answer `kCacheDisabled`.
  explicit ZnxCache(std::optional<base::FilePath> directory);

  void ListHashesByAppId(base::OnceCallback<void(HashesByAppId)> callback) const;

  // Reads the whole file to check it. A damaged one is dropped.
  void GetByHash(const std::string& hash, PathCallback callback);

  // Moves the file into the cache, in place of the application's previous package, and deletes the
  // directory that it came from if that is then empty. After a failure the file is where it was.
  void Put(const base::FilePath& package, const std::string& app_id, const std::string& hash,
           PathCallback callback);

  void RemoveAll(const std::string& app_id, base::OnceClosure done);
  // Removes the packages of all other applications.
  void RemoveIfNot(const std::vector<std::string>& app_ids, base::OnceClosure done);

 private:
  friend class base::RefCountedThreadSafe<ZnxCache>;
  ~ZnxCache();

  base::SequenceBound<ZnxCacheImpl> impl_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_STORES_ZNX_CACHE_H_
