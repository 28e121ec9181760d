#include "lumet/updater/util/paths.h"

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr char kCompany[] = "Tarvel";
constexpr char kProduct[] = "TarvelBrowserUpdater";

std::optional<base::FilePath> Below(const std::optional<base::FilePath>& directory,
                                    std::string_view relative) {
  if (!directory) return std::nullopt;
  return directory->Append(relative);
}

}  // namespace

std::optional<base::FilePath> GetInstallDirectory(UpdaterScope scope) {
  constexpr auto kPlace = base::StandardDirectory::kApplicationSupport;
  const base::FilePath support = scope == UpdaterScope::kSystem ? base::GetLocalDirectory(kPlace)
                                                                : base::GetUserDirectory(kPlace);
  if (support.empty()) return std::nullopt;
  return support.Append(kCompany).Append(kProduct);
}

bool CreateInstallDirectory(UpdaterScope scope) {
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  if (!directory) return false;
  return scope == UpdaterScope::kSystem ? base::CreateReadableDirectory(*directory)
                                        : base::CreateDirectory(*directory);
}

std::optional<base::FilePath> GetVersionedInstallDirectory(UpdaterScope scope) {
  return Below(GetInstallDirectory(scope), kUpdaterVersion);
}

std::optional<base::FilePath> GetUpdaterAppBundlePath(UpdaterScope scope) {
  return Below(GetVersionedInstallDirectory(scope), "TarvelBrowserUpdater.app");
}

std::optional<base::FilePath> GetUpdaterExecutablePath(UpdaterScope scope) {
  return Below(GetUpdaterAppBundlePath(scope), "Contents/MacOS/TarvelBrowserUpdater");
}

}  // namespace updater
