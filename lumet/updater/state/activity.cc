#include "lumet/updater/state/activity.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>
#include <set>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"

namespace updater {
namespace {

constexpr char kActivityFolder[] = "Library/Tarvel/TarvelBrowserUpdate/Actives";

enum class Afterwards { kKeep, kClear };

std::vector<base::FilePath> GetHomeDirPaths(UpdaterScope scope) {
  if (scope == UpdaterScope::kUser) return {base::GetHomeDir()};
  std::vector<base::FilePath> homes;
  base::FileEnumerator(base::GetMachineRoot().Append("home"), /*recursive=*/false,
                       base::FileEnumerator::DIRECTORIES)
      .ForEach([&](const base::FilePath& home) {
        if (base::PathIsWritable(home)) homes.push_back(home);
      });
  return homes;
}

// The folder may be a link to anywhere, so root deletes only what its user could have.
void ClearActiveBitInHome(const base::FilePath& home, int folder, const char* name) {
  struct stat home_info, file_info;
  if (stat(home.value().c_str(), &home_info) != 0) {
    VPLOG(2) << "Failed to stat " << home;
    return;
  }
  if (fstatat(folder, name, &file_info, AT_SYMLINK_NOFOLLOW) == 0 &&
      file_info.st_uid == home_info.st_uid) {
    unlinkat(folder, name, 0);
  }
}

// Ids are only compared with what the folders list and never become paths, so that none can lead
// elsewhere.
std::set<std::string> FindActiveIds(UpdaterScope scope, const std::vector<std::string>& ids,
                                    Afterwards afterwards) {
  std::multimap<std::string, std::string> ids_by_lower_case;
  for (const std::string& id : ids) ids_by_lower_case.emplace(base::ToLowerASCII(id), id);

  std::set<std::string> active_ids;
  for (const base::FilePath& home : GetHomeDirPaths(scope)) {
    base::DirectoryReader folder(AT_FDCWD, home.Append(kActivityFolder).value().c_str(),
                                 /*follows_link=*/true);
    if (!folder.IsValid()) continue;
    while (const char* name = folder.Next()) {
      const auto [first, last] = ids_by_lower_case.equal_range(base::ToLowerASCII(name));
      if (first == last) continue;
      if (faccessat(folder.fd(), name, W_OK, 0) == 0) {
        for (auto match = first; match != last; ++match) active_ids.insert(match->second);
      }
      if (afterwards == Afterwards::kClear) ClearActiveBitInHome(home, folder.fd(), name);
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
