#include "lumet/updater/installer/application_installer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <iterator>
#include <memory>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_util.h"
#include "lumet/updater/bundle/copy_dir.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/staged_bundle.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/installer/install_script.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/version.h"
#include "platform/disk_image/disk_image.h"

namespace updater {
namespace {

using base::FilePath;

using ScriptNames = std::array<std::string_view, 2>;
constexpr ScriptNames kPreinstallScripts = {".preinstall", ".vordell_preinstall"};
constexpr ScriptNames kInstallScripts = {".install", ".vordell_install"};
constexpr ScriptNames kPostinstallScripts = {".postinstall", ".vordell_postinstall"};

bool IsBundle(const FilePath& path) { return path.FinalExtension() == ".app"; }

bool IsRealDirectory(const FilePath& path) {
  return base::DirectoryExists(path) && !base::IsLink(path);
}

// Also returns true for a broken symbolic link. If a script is such a link, the installation should
// try to run it and fail, rather than skip the script.
bool IsPresent(const FilePath& path) { return base::PathExists(path) || base::IsLink(path); }

bool IsScript(const FilePath& path) {
  const std::string name = path.BaseName().value();
  for (const ScriptNames& names : {kPreinstallScripts, kInstallScripts, kPostinstallScripts})
    if (std::ranges::count(names, name) > 0) return IsPresent(path);
  return false;
}

// Returns the scripts to run and the bundle to install from `source`, in the order of the
// installation. Returns an empty list if it isn't clear which bundle to install.
std::vector<FilePath> FindSteps(const FilePath& source) {
  std::vector<FilePath> steps;
  const auto add_scripts = [&](const ScriptNames& names) {
    for (const std::string_view name : names)
      if (IsPresent(source.Append(name))) steps.push_back(source.Append(name));
  };
  add_scripts(kPreinstallScripts);
  const size_t before_install = steps.size();
  add_scripts(kInstallScripts);
  if (steps.size() == before_install) {
    std::vector<FilePath> bundles;
    base::FileEnumerator(source, /*recursive=*/false, base::FileEnumerator::NAMES_ONLY, "*.app")
        .ForEach([&](const FilePath& path) { bundles.push_back(path); });
    // If there are files whose names end with ".app", exactly one of them must be a directory and
    // not a link. Otherwise the installation has to fail, rather than succeed without installing a
    // bundle.
    if (!bundles.empty() && std::ranges::count_if(bundles, IsRealDirectory) != 1) return {};
    std::ranges::copy_if(bundles, std::back_inserter(steps), IsRealDirectory);
  }
  add_scripts(kPostinstallScripts);
  return steps;
}

// `is_awaited` becomes false when the caller has given up waiting. The caller may then have deleted
// `bundle`, or a part of it, so the copy must not be put in place.
int32_t PutBundleInPlace(const FilePath& bundle, const FilePath& destination, bool world_readable,
                         const std::atomic<bool>& is_awaited) {
  if (!destination.IsAbsolute() || !IsBundle(destination)) {
    LOG(ERROR) << "No place for a bundle: " << destination;
    return kBundleNotPutInPlace;
  }
  StagedBundle copy;
  if (copy.CopyFrom(bundle, destination, world_readable) && is_awaited && copy.PutInPlace())
    return 0;
  return update_client::IsLackOfRoom(copy.failure()) ? kNoRoomForBundle : kBundleNotPutInPlace;
}

// Flushes the file system that contains `place`, or all file systems if `place` can't be opened.
// `place` is the path at which the installed application should now exist.
std::optional<bool> FlushFileSystemOf(const FilePath& place) {
  const std::optional<TreeEntry> entry = WalkTo(place, LastLink::kFollow);
  const bool is_file = entry && (S_ISREG(entry->mode) || S_ISDIR(entry->mode));
  constexpr int kMode = O_RDONLY | O_NONBLOCK | O_CLOEXEC;
  const base::ScopedFD file(is_file ? open(entry->ProcPath().c_str(), kMode) : -1);
  if (!file.is_valid()) sync();
  return !file.is_valid() || syncfs(file.get()) == 0 ? std::optional(true) : std::nullopt;
}

// Writes `data` to a new file and returns its path. Returns std::nullopt if `data` is empty or
// can't be written.
std::optional<FilePath> WriteInstallerDataToTempFile(const FilePath& directory,
                                                     std::string_view data) {
  if (data.empty() || !base::DirectoryExists(directory)) return std::nullopt;
  FilePath path;
  base::File file = base::CreateAndOpenTemporaryFileInDir(directory, &path);
  if (!file.IsValid()) return std::nullopt;
  if (file.WriteAtCurrentPosAndCheck(base::AsByteSpan(data))) return path;
  base::DeleteFile(path);
  return std::nullopt;
}

// One run of `RunApplicationInstaller`. Member functions that return an int32_t return 0 on
// success, and otherwise the `extra_code` for `MakeInstallFailure`.
struct Installation {
  int32_t InstallFrom(const FilePath& installer) const {
    if (IsBundle(installer)) return RunSteps({installer});
    if (base::DirectoryExists(installer)) return RunSteps(FindSteps(installer));
    if (IsScript(installer)) return RunSteps(FindSteps(installer.DirName()));
    if (installer.FinalExtension() != ".dmg") return kInstallerUnusable;
    platform::DiskImage image;
    // Replaces the file modes in the image, for two reasons:
    //
    // - Other users of the machine may not be allowed to read the files.
    // - The files are often read-only. If a script copied them to a user's folder with these modes,
    //   the next update, which runs as the same user, couldn't replace them.
    if (image.Attach(installer, deadline) && SetPermissionsRecursive(image.volume()))
      return RunSteps(FindSteps(image.volume()));
    return IsTimeUp() ? kInstallerTimedOut : kDiskImageUnusable;
  }

  int32_t RunSteps(const std::vector<FilePath>& steps) const {
    if (steps.empty()) return kInstallerUnusable;
    size_t done = 0;
    for (const FilePath& step : steps) {
      if (IsTimeUp()) return kInstallerTimedOut;
      if (const int32_t failure = IsBundle(step) ? PutInPlace(step) : RunScript(step))
        return failure;
      progress.Run(static_cast<int32_t>(100 * ++done / steps.size()));
    }
    // `PutInPlace` has already flushed the bundles, but files that scripts have written aren't
    // flushed yet.
    return std::ranges::all_of(steps, &IsBundle) ? 0 : FlushFiles(steps.front().DirName());
  }

  // If the application's disk stops responding, the thread that copies the bundle can continue much
  // later. `is_awaited` tells this thread that nobody waits for it any more.
  int32_t PutInPlace(const FilePath& bundle) const {
    const auto is_awaited = std::make_shared<std::atomic<bool>>(true);
    const auto put = [bundle, is_awaited,
                      world_readable = IsMachine()](const FilePath& destination) {
      return std::optional(PutBundleInPlace(bundle, destination, world_readable, *is_awaited));
    };
    const FilePath place = app.existence_checker_path.StripTrailingSeparators();
    const std::optional<int32_t> failure = RunWithTimeout(place, TimeLeft(), put);
    *is_awaited = false;
    return failure.value_or(kInstallerTimedOut);
  }

  int32_t RunScript(const FilePath& script) const {
    const FilePath source = script.DirName();
    std::vector<std::string> argv = {script.value(), source.value(),
                                     app.existence_checker_path.value(), PreviousVersion()};
    if (install_data_file) argv.push_back(install_data_file->value());
    return RunInstallScript(argv, MakeEnvironment(source), source,
                            app.lock ? app.lock->descriptor() : -1, deadline);
  }

  // `RunWithTimeout` runs only one function for each path at a time. Applications without an
  // existence-checker path use `source` instead, so that they don't have to wait for each other.
  int32_t FlushFiles(const FilePath& source) const {
    const FilePath& place = app.existence_checker_path;
    const auto flush = [place](const FilePath&) { return FlushFileSystemOf(place); };
    return RunWithTimeout(place.empty() ? source : place, TimeLeft(), flush) ? 0 : kFilesNotFlushed;
  }

  std::vector<std::string> MakeEnvironment(const FilePath& source) const {
    const std::vector<GURL>& servers = GetExternalConstants().update_server_urls;
    return {"PATH=/usr/bin:/bin:/usr/sbin:/sbin",
            "HOME=" + base::GetHomeDir().value(),
            "VD_TICKET_AP=" + app.ap,
            "VD_TICKET_SERVER_URL=" + (servers.empty() ? "" : servers.front().spec()),
            "VD_TICKET_XC_PATH=" + app.existence_checker_path.value(),
            "PREVIOUS_VERSION=" + PreviousVersion(),
            "SERVER_ARGS=" + arguments,
            "UNPACK_DIR=" + source.value(),
            base::StrCat({"UPDATE_IS_MACHINE=", IsMachine() ? "1" : "0"}),
            base::StrCat({"TARVEL_USAGE_STATS_ENABLED=", usage_stats_enabled ? "1" : "0"})};
  }

  std::string PreviousVersion() const {
    return app.version.IsValid() ? app.version.GetString() : kNullVersion;
  }
  bool IsMachine() const { return app.scope == UpdaterScope::kSystem; }
  base::TimeDelta TimeLeft() const { return deadline - base::TimeTicks::Now(); }
  bool IsTimeUp() const { return TimeLeft() <= base::TimeDelta(); }

  const AppInstallInfo& app;
  const std::string& arguments;
  const std::optional<FilePath>& install_data_file;
  const bool usage_stats_enabled;
  const base::TimeTicks deadline;
  const update_client::Installer::ProgressCallback& progress;
};

}  // namespace

InstallerRunResult MakeInstallFailure(int32_t extra_code) {
  return {{update_client::ErrorCategory::kInstall, kApplicationInstallerFailed, extra_code}};
}

InstallerRunResult RunApplicationInstaller(
    const AppInstallInfo& app, const FilePath& installer, const std::string& arguments,
    const std::optional<FilePath>& install_data_file, bool usage_stats_enabled,
    base::TimeDelta timeout, const update_client::Installer::ProgressCallback& progress) {
  VLOG(1) << "Installing " << app.app_id << " from " << installer;
  const Installation installation = {
      app,     arguments, install_data_file, usage_stats_enabled, base::TimeTicks::Now() + timeout,
      progress};
  // Scripts run in another directory, so they need an absolute path. `path` is std::nullopt if
  // `installer` is empty.
  const std::optional<FilePath> path = base::MakeAbsoluteFilePathLexically(installer);
  const int32_t failure = path ? installation.InstallFrom(*path) : kInstallerUnusable;
  LOG_IF(ERROR, failure != 0) << "Cannot install " << app.app_id << ": " << failure;
  return failure == 0 ? InstallerRunResult() : MakeInstallFailure(failure);
}

InstallerRunResult RunInstallerWithData(
    const AppInstallInfo& app, const FilePath& installer, const std::string& arguments,
    std::string_view install_data, const FilePath& data_directory, bool usage_stats_enabled,
    const update_client::Installer::ProgressCallback& progress) {
  const std::optional<FilePath> data_file =
      WriteInstallerDataToTempFile(data_directory, install_data);
  if (!install_data.empty() && !data_file) {
    LOG(ERROR) << "Cannot write the install data of " << app.app_id;
    return MakeInstallFailure(kInstallerUnusable);
  }
  return RunApplicationInstaller(app, installer, arguments, data_file, usage_stats_enabled,
                                 kInstallerTimeout, progress);
}

}  // namespace updater
