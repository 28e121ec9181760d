#include "lumet/updater/maintenance/change_owners_task.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/strings/string_split.h"
#include "base/task/thread_pool.h"

namespace updater {
namespace {

// Finds what a path names one component at a time, holding on to each, so that nothing can be
// exchanged between a look at it and its use.
class PathWalk {
 public:
  // False, with the reason in errno, if the way is missing or leads through a link that somebody
  // other than root can have put there. A link at the end is not followed.
  bool To(std::string_view path) {
    if (!PutInFront(path)) return false;
    while (!names_.empty()) {
      const std::string name = std::move(names_.back());
      names_.pop_back();
      if (!Enter(name)) return false;
    }
    return true;
  }

  int fd() const { return here_.get(); }
  const struct stat& info() const { return info_; }

 private:
  bool PutInFront(std::string_view path) {
    const std::vector<std::string> names =
        base::SplitString(path, "/", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty);
    names_.insert(names_.end(), names.rbegin(), names.rend());
    return !path.starts_with('/') || Enter("/");
  }

  bool Enter(const std::string& name) {
    base::ScopedFD entry(openat(here_.is_valid() ? here_.get() : AT_FDCWD, name.c_str(),
                                O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!entry.is_valid() || fstat(entry.get(), &info_) != 0) return false;
    if (S_ISLNK(info_.st_mode) && !names_.empty()) return Follow(entry);
    here_ = std::move(entry);
    if (info_.st_uid != 0 || (info_.st_mode & (S_IWGRP | S_IWOTH))) others_shape_the_way_ = true;
    return true;
  }

  // The link's owner alone proves nothing: a user can have a link or a directory of his given to
  // root by putting it in place of the application, and then move it further up the path. A
  // sticky directory is no obstacle to that: he may move a whole tree of root's into it.
  bool Follow(const base::ScopedFD& link) {
    if (info_.st_uid != 0 || others_shape_the_way_ || --links_left_ < 0) {
      errno = ELOOP;
      return false;
    }
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.get(), "", target, sizeof(target));
    return length > 0 && PutInFront({target, static_cast<size_t>(length)});
  }

  std::vector<std::string> names_;  // What is still ahead, the next one last.
  base::ScopedFD here_;
  struct stat info_ = {};
  bool others_shape_the_way_ = false;  // They can add entries to one of the directories so far.
  int links_left_ = 40;
};

void GiveToRoot(const std::vector<base::FilePath>& paths) {
  for (const base::FilePath& path : paths) {
    if (path.empty()) continue;
    PathWalk walk;
    if (!walk.To(path.value())) {
      VPLOG(1) << "Failed to lstat " << path;
    } else if (walk.info().st_uid != 0 &&
               fchownat(walk.fd(), "", 0, walk.info().st_gid, AT_EMPTY_PATH) != 0) {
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
