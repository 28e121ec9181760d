#include "lumet/updater/maintenance/change_owners_task.h"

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

namespace updater {
namespace {

constexpr gid_t kSameGroup = static_cast<gid_t>(-1);

void GiveToRoot(const std::vector<base::FilePath>& paths) {
  for (const base::FilePath& path : paths) {
    if (path.empty()) continue;
    const std::optional<TreeEntry> entry = WalkTo(path);
    if (!entry) {
      VPLOG(1) << "Failed to lstat " << path;
    } else if (entry->owner == 0) {
      continue;
    } else if (!S_ISDIR(entry->mode) && entry->name_count > 1) {
      VLOG(1) << "Not given to root, since it has other names: " << path;
    } else if (fchownat(entry->fd.get(), "", 0, kSameGroup, AT_EMPTY_PATH) != 0) {
      VPLOG(1) << "Failed to lchown " << path;
    }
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
                                     base::BindOnce(&GiveToRoot, std::move(paths)),
                                     std::move(done));
}

}  // namespace updater
