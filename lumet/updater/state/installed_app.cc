#include "lumet/updater/state/installed_app.h"

#include <errno.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <optional>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

// An application counts as uninstalled only if its path doesn't exist. Other errors can be
// temporary, such as those of a network file system, and a deleted registration never comes back.
std::optional<AppSight> FindApp(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path);
  const bool is_link = entry && S_ISLNK(entry->mode);
  if (entry && (!is_link || WalkTo(path, LastLink::kFollow)))
    return AppSight{.is_roots = entry->owner == 0};
  if (errno == ENOENT || errno == ENOTDIR) return AppSight{.is_gone = true};
  // These errors aren't temporary. The application counts as installed, since its scripts may be
  // able to update it even if this process can't see it.
  const bool is_hidden = errno == EACCES || errno == EINVAL || (errno == ELOOP && is_link);
  return is_hidden ? std::optional(AppSight()) : std::nullopt;
}

std::optional<bool> LookForReadOnlyFileSystem(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path, LastLink::kFollow);
  struct statvfs info;
  if (!entry || fstatvfs(entry->fd.get(), &info) != 0) return std::nullopt;
  return (info.f_flag & ST_RDONLY) != 0;
}

std::optional<base::FilePath> FindPlace(const base::FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path, LastLink::kFollow);
  return entry ? std::optional(entry->CurrentPath()) : std::nullopt;
}

}  // namespace

std::optional<AppSight> LookForApp(const base::FilePath& existence_checker_path) {
  return InspectWithTimeout(existence_checker_path, &FindApp);
}

bool IsOnReadOnlyFileSystem(const base::FilePath& existence_checker_path) {
  if (existence_checker_path.empty()) return false;
  const std::optional<bool> is_read_only =
      InspectWithTimeout(existence_checker_path, &LookForReadOnlyFileSystem);
  // Limits the number of these log records, since users can register as many applications as they
  // like.
  LOG_IF(ERROR, !is_read_only && base::IsWithinLogLimit())
      << "Failed to stat: " << existence_checker_path;
  return is_read_only.value_or(false);
}

bool IsRegisteredElsewhere(const PersistedData& data, const RegistrationRequest& request) {
  const base::FilePath registered = data.GetExistenceCheckerPath(request.app_id);
  if (registered.empty()) return data.IsRegistered(request.app_id);
  const std::optional<base::FilePath> place = InspectWithTimeout(registered, &FindPlace);
  if (!place) return errno != ENOENT && errno != ENOTDIR;
  return place != InspectWithTimeout(request.existence_checker_path, &FindPlace);
}

std::string LookupString(const PropertyLocation& location, std::string fallback) {
  if (location.path.empty() || location.key.empty()) return fallback;
  const auto look = [key = location.key](const base::FilePath& path) -> std::optional<std::string> {
    const std::optional<TreeEntry> file = WalkTo(path, LastLink::kFollow);
    if (!file) return std::nullopt;
    auto text = platform::ReadValueFromPlist(base::FilePath(file->ProcPath()), key);
    if (text && text->size() <= kMaxAppTextSize) return text;
    errno = text ? EFBIG : ENODATA;
    return std::nullopt;
  };
  return InspectWithTimeout(location.path, look).value_or(fallback);
}

base::Version LookupVersion(const PropertyLocation& location, base::Version fallback) {
  const base::Version version(LookupString(location, ""));
  return version.IsValid() ? version : fallback;
}

}  // namespace updater
