#include "lumet/updater/state/installed_app.h"

#include <errno.h>
#include <sys/statvfs.h>

#include <optional>

#include "lumet/updater/bundle/aside.h"
#include "lumet/updater/bundle/path_walk.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

// What is found goes into the one request for all applications, and a server may refuse that for
// its size.
constexpr size_t kMaxTextSize = 1024;

std::optional<bool> LookForReadOnlyFileSystem(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path, LastLink::kFollow);
  struct statvfs info;
  if (!entry || fstatvfs(entry->fd.get(), &info) != 0) return std::nullopt;
  return (info.f_flag & ST_RDONLY) != 0;
}

std::optional<base::FilePath> FindPlace(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path, LastLink::kFollow);
  return entry ? std::optional(entry->Place()) : std::nullopt;
}

}  // namespace

bool IsWithinReach(const base::FilePath& existence_checker_path) {
  const auto look = [](const base::FilePath& path) {
    const bool is_barred = !WalkTo(path) && errno == ELOOP;
    const bool is_away = !WalkTo(path, LastLink::kFollow) && errno == ENOMEDIUM;
    return is_barred || is_away ? std::nullopt : std::optional(true);
  };
  return existence_checker_path.empty() || LookAt(existence_checker_path, look);
}

bool IsOnReadOnlyFileSystem(const base::FilePath& existence_checker_path) {
  return !existence_checker_path.empty() &&
         LookAt(existence_checker_path, &LookForReadOnlyFileSystem).value_or(false);
}

bool IsRegisteredElsewhere(const PersistedData& data, const RegistrationRequest& request) {
  const base::FilePath registered = data.GetExistenceCheckerPath(request.app_id);
  if (registered.empty()) return data.IsRegistered(request.app_id);
  const std::optional<base::FilePath> place = LookAt(registered, &FindPlace);
  if (!place) return errno != ENOENT && errno != ENOTDIR;
  return place != LookAt(request.existence_checker_path, &FindPlace);
}

std::string LookupString(const PropertyLocation& location, std::string fallback) {
  if (location.path.empty() || location.key.empty()) return fallback;
  const auto look = [key = location.key](const base::FilePath& path) -> std::optional<std::string> {
    const std::optional<TreeEntry> file = WalkTo(path, LastLink::kFollow);
    if (!file) return std::nullopt;
    auto text = platform::ReadValueFromPlist(base::FilePath(file->Path()), key);
    if (text && text->size() <= kMaxTextSize) return text;
    errno = text ? EFBIG : ENODATA;
    return std::nullopt;
  };
  return LookAt(location.path, look).value_or(fallback);
}

base::Version LookupVersion(const PropertyLocation& location, base::Version fallback) {
  const base::Version version(LookupString(location, ""));
  return version.IsValid() ? version : fallback;
}

}  // namespace updater
