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

// Keeps the last package of each application, so that the next package can be downloaded as a
// patch. Each file is named after its SHA-256. `GetByHash` never returns a file whose content
// doesn't match its name. Hashes must have 64 hexadecimal digits. Application ids are compared
// without regard to ASCII case.
//
// Only one cache in one process may use a directory. A second one would delete packages that aren't
// in the file "metadata.json" yet.
//
// Must be used on a single sequence, on which all callbacks run. The work is done on the thread
// pool, in the order of the calls.
class ZnxCache : public base::RefCountedThreadSafe<ZnxCache> {
 public:
  using PathOrError = base::Expected<base::FilePath, CacheError>;
  using PathCallback = base::OnceCallback<void(PathOrError)>;
  // The ids are in lower case.
  using HashesByAppId = std::multimap<std::string, std::string>;

  // Creates the directory, but no missing parent directories, and deletes all files in it that
  // aren't known packages. Without a directory nothing is cached, and `GetByHash` and `Put` return
  // `kCacheDisabled`.
  explicit ZnxCache(std::optional<base::FilePath> directory);

  void ListHashesByAppId(base::OnceCallback<void(HashesByAppId)> callback) const;

  // Returns the path of a package. Reads the whole file to verify it, and deletes it if it is
  // damaged.
  void GetByHash(const std::string& hash, PathCallback callback);

  // Moves a package into the cache, where it replaces the application's previous package, and
  // returns its new path. Also deletes the directory from which the package came, if that directory
  // is now empty. If `Put` fails, the package stays where it was. `Put` fails if the parent of the
  // cache's directory doesn't exist any more, for example because the program has been uninstalled.
  void Put(const base::FilePath& package, const std::string& app_id, const std::string& hash,
           PathCallback callback);

  void RemoveAll(const std::string& app_id, base::OnceClosure done);
  // Removes the packages of all applications except `app_ids`.
  void RemoveIfNot(const std::vector<std::string>& app_ids, base::OnceClosure done);

 private:
  friend class base::RefCountedThreadSafe<ZnxCache>;
  ~ZnxCache();

  base::SequenceBound<ZnxCacheImpl> impl_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_STORES_ZNX_CACHE_H_
