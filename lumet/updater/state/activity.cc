#include "lumet/updater/state/activity.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>
#include <set>
#include <utility>

#include "base/files/directory_reader.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/with_timeout.h"

namespace updater {
namespace {

constexpr char kActivityFolder[] = "Library/Tarvel/TarvelBrowserUpdate/Actives";

// If this number of home directories don't respond, their file server is probably down. So the
// remaining home directories are skipped.
constexpr int kMaxSilentHomes = 16;

enum class Afterwards { kKeep, kClear };

// What to look for in each home directory.
struct Question {
  std::multimap<std::string, std::string> ids_by_lower_case;
  Afterwards afterwards;
};

std::optional<std::vector<base::FilePath>> ListDirectory(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path, LastLink::kFollow);
  if (!entry) return std::nullopt;
  base::DirectoryReader names(entry->fd.get(), ".", /*follows_link=*/false);
  if (!names.IsValid()) return std::nullopt;
  std::vector<base::FilePath> entries;
  while (const char* name = names.Next()) entries.push_back(path.Append(name));
  return entries;
}

std::vector<base::FilePath> GetHomeDirPaths(UpdaterScope scope) {
  if (scope == UpdaterScope::kUser) return {base::GetHomeDir()};
  return InspectWithTimeout(base::GetMachineRoot().Append("home"), &ListDirectory)
      .value_or(std::vector<base::FilePath>());
}

// Deletes the file `name`, with which an application has reported that it is in use.
//
// Deletes nothing in a home directory that belongs to root. Other users may be able to write to
// such a directory, and could make this function delete other files of root there.
void ClearActiveBit(uid_t owner_of_home, int folder, const char* name) {
  struct stat info;
  if (owner_of_home != 0 && fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 &&
      info.st_uid == owner_of_home) {
    unlinkat(folder, name, 0);
  }
}

// Returns the IDs in `question` for which the folder `actives` contains a file that this process
// can write to. Compares the IDs with the names of all files in the folder. An ID is never used as
// a path, since an ID such as "../file" would lead out of the folder.
std::optional<std::set<std::string>> FindActiveIdsInHome(const Question& question,
                                                         const base::FilePath& home,
                                                         const base::FilePath& actives) {
  std::set<std::string> active_ids;
  const std::optional<TreeEntry> owned_home = WalkTo(home, LastLink::kFollow);
  const std::optional<TreeEntry> folder = WalkTo(actives, LastLink::kFollow);
  if (!owned_home || !folder) return errno == ENOENT ? std::optional(active_ids) : std::nullopt;
  base::DirectoryReader names(folder->fd.get(), ".", /*follows_link=*/false);
  if (!names.IsValid()) return std::nullopt;
  while (const char* name = names.Next()) {
    const auto [first, last] = question.ids_by_lower_case.equal_range(base::ToLowerASCII(name));
    if (first == last) continue;
    if (faccessat(names.fd(), name, W_OK, AT_SYMLINK_NOFOLLOW) == 0) {
      for (auto match = first; match != last; ++match) active_ids.insert(match->second);
    }
    if (question.afterwards == Afterwards::kClear)
      ClearActiveBit(owned_home->owner, names.fd(), name);
  }
  return active_ids;
}

std::set<std::string> FindActiveIds(UpdaterScope scope, const std::vector<std::string>& ids,
                                    Afterwards afterwards) {
  Question question = {.afterwards = afterwards};
  for (const std::string& id : ids) question.ids_by_lower_case.emplace(base::ToLowerASCII(id), id);

  std::set<std::string> active_ids;
  int silent_homes = 0;
  for (const base::FilePath& home : GetHomeDirPaths(scope)) {
    const auto look = [=](const base::FilePath& actives) {
      return FindActiveIdsInHome(question, home, actives);
    };
    if (auto found = InspectWithTimeout(home.Append(kActivityFolder), look)) {
      active_ids.merge(*found);
    } else if (errno == ETIMEDOUT && ++silent_homes == kMaxSilentHomes) {
      break;
    }
  }
  return active_ids;
}

void FindActiveIdsOnPool(UpdaterScope scope, const std::vector<std::string>& ids,
                         Afterwards afterwards, update_client::ActiveBitsCallback callback) {
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()}, base::BindOnce(&FindActiveIds, scope, ids, afterwards),
      std::move(callback));
}

}  // namespace

void ActivityDataService::GetActiveBits(const std::vector<std::string>& ids,
                                        update_client::ActiveBitsCallback callback) const {
  FindActiveIdsOnPool(scope_, ids, Afterwards::kKeep, std::move(callback));
}

void ActivityDataService::GetAndClearActiveBits(const std::vector<std::string>& ids,
                                                update_client::ActiveBitsCallback callback) {
  FindActiveIdsOnPool(scope_, ids, Afterwards::kClear, std::move(callback));
}

}  // namespace updater
