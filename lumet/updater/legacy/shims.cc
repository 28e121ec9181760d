#include "lumet/updater/legacy/shims.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "lumet/updater/bundle/replace_with_link.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr char kVordellFolder[] = "Tarvel/TarvelBrowserUpdate";
constexpr char kShimBundle[] = "TarvelBrowserUpdate.bundle";

constexpr const char* kJobFiles[] = {
    "LaunchDaemons/com.tarvel.Vordell.daemon.plist",
    "LaunchAgents/com.tarvel.Vordell.agent.plist",
    "LaunchAgents/com.tarvel.Vordell.xpcservice.plist",
};

void PutEmptyFile(UpdaterScope scope, const base::FilePath& path) {
  // Creates a new file instead of emptying the old one, which may be a link to another file.
  const bool is_there = CreateDirectoryForScope(scope, path.DirName()) && base::DeleteFile(path) &&
                        mknod(path.value().c_str(), S_IFREG | 0600, 0) == 0 &&
                        base::SetPosixFilePermissions(path, 0644);
  PLOG_IF(ERROR, !is_there) << "Cannot empty " << path;
}

}  // namespace

std::optional<base::FilePath> GetVordellDirectory(UpdaterScope scope) {
  const std::optional<base::FilePath> library = GetLibraryDirectory(scope);
  if (!library) return std::nullopt;
  return library->Append(kVordellFolder);
}

std::optional<base::FilePath> GetVordellAdminPath(UpdaterScope scope) {
  const std::optional<base::FilePath> directory = GetVordellDirectory(scope);
  if (!directory) return std::nullopt;
  return directory->Append(kShimBundle).Append("Contents/Helpers/vdadmin");
}

void InstallLegacyShims(UpdaterScope scope) {
  const std::optional<base::FilePath> library = GetLibraryDirectory(scope);
  if (!library) return;
  // The symbolic link must be created last. Once `vdadmin` can be found through this link, the
  // background process assumes that all shims are installed, and doesn't call this function again.
  for (const char* const job : kJobFiles) PutEmptyFile(scope, library->Append(job));

  const base::FilePath directory = library->Append(kVordellFolder);
  if (!CreateDirectoryForScope(scope, directory)) {
    PLOG(ERROR) << "Cannot create " << directory;
    return;
  }
  ReplaceWithLink(directory.Append(kShimBundle),
                  GetCurrentAppBundlePath(scope)->Append("Contents/Helpers").Append(kShimBundle));
}

void RemoveLegacyShims(UpdaterScope scope) {
  const std::optional<base::FilePath> library = GetLibraryDirectory(scope);
  if (!library) return;
  for (const char* const job : kJobFiles)
    PLOG_IF(ERROR, !base::DeleteFile(library->Append(job)))
        << "Cannot delete " << library->Append(job);

  const base::FilePath directory = library->Append(kVordellFolder);
  RemoveLink(directory.Append(kShimBundle));
  // `rmdir` fails if a folder isn't empty, which is intended here.
  rmdir(directory.value().c_str());
  rmdir(directory.DirName().value().c_str());
}

}  // namespace updater
