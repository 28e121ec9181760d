#include "base/files/path_service.h"

#include <dlfcn.h>
#include <link.h>

#include <map>

#include "base/core/lock.h"
#include "base/files/file_util.h"
#include "base/files/places.h"

namespace base {
namespace {

// Returns the path for `key`. Returns the empty path if the key is unknown or the path can't be
// determined.
FilePath Find(int key) {
  switch (key) {
    case FILE_EXE:
    case FILE_MODULE:
      return GetExecutablePath();
    case DIR_EXE:
    case DIR_MODULE: {
      const FilePath program = GetExecutablePath();
      return program.empty() ? program : program.DirName();
    }
    case DIR_ASSETS:
      return IsRunningFromBundle() ? FrameworkBundlePath().Append("Resources") : Find(DIR_MODULE);
    case DIR_TEMP: {
      FilePath path;
      GetTempDir(&path);
      return path;
    }
    case DIR_HOME:
      return GetHomeDir();
    case DIR_USER_DESKTOP:
      return GetUserDirectory(StandardDirectory::kDesktop);
    case DIR_APP_SUPPORT:
      return GetUserDirectory(StandardDirectory::kApplicationSupport);
    case DIR_CACHES:
      return GetUserDirectory(StandardDirectory::kCaches);
    default:
      return FilePath();
  }
}

struct Cache {
  Lock lock;
  std::map<int, FilePath> paths;
};

}  // namespace

bool PathService::Get(int key, FilePath* result) {
  if (key == DIR_CURRENT) return GetCurrentDirectory(result);
  static auto& cache = *new Cache;
  {
    const AutoLock lock(cache.lock);
    const auto known = cache.paths.find(key);
    if (known != cache.paths.end()) {
      *result = known->second;
      return true;
    }
  }
  FilePath path = Find(key);
  if (path.ReferencesParent()) path = MakeAbsoluteFilePath(path);
  if (path.empty()) return false;
  *result = path;
  const AutoLock lock(cache.lock);
  cache.paths.insert_or_assign(key, std::move(path));
  return true;
}

bool GetModulePathForAddress(FilePath* path, const void* address) {
  Dl_info info;
  link_map* module = nullptr;
  if (!dladdr1(address, &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP)) return false;
  // For the program itself, the dynamic loader leaves `l_name` empty. `info` only has argv[0],
  // which can be anything.
  *path = *module->l_name ? FilePath(module->l_name) : GetExecutablePath();
  return true;
}

}  // namespace base
