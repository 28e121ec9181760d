#include "lumet/updater/maintenance/change_owners_task.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/with_timeout.h"

namespace updater {
namespace {

constexpr gid_t kSameGroup = static_cast<gid_t>(-1);

// Makes root the owner of `path`, if it is a directory that no other user can move. Returns 0 if
// there was no error, otherwise the errno value. Returns std::nullopt if `path` can't be opened.
std::optional<int> GiveToRoot(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path);
  if (!entry) return std::nullopt;
  if (entry->owner == 0 || !entry->is_fixed || !S_ISDIR(entry->mode)) return 0;
  return fchownat(entry->fd.get(), "", 0, kSameGroup, AT_EMPTY_PATH) == 0 ? 0 : errno;
}

void GiveAllToRoot(const std::vector<base::FilePath>& paths) {
  for (const base::FilePath& path : paths) {
    if (path.empty()) continue;
    errno = InspectWithTimeout(path, &GiveToRoot).value_or(0);
    if (errno != 0) VPLOG(1) << "Failed to lchown " << path;
  }
}

}  // namespace

void ChangeOwners(base::scoped_refptr<PersistedData> persisted_data, UpdaterScope scope,
                  base::OnceClosure done) {
  std::vector<base::FilePath> paths;
  if (scope == UpdaterScope::kSystem) {
    for (const std::string& app_id : persisted_data->GetAppIds())
      paths.push_back(persisted_data->GetExistenceCheckerPath(app_id));
  }
  base::ThreadPool::PostTaskAndReply(FROM_HERE, {base::MayBlock()},
                                     base::BindOnce(&GiveAllToRoot, std::move(paths)),
                                     std::move(done));
}

}  // namespace updater
