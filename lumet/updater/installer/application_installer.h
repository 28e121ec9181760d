#ifndef LUMET_UPDATER_INSTALLER_APPLICATION_INSTALLER_H_
#define LUMET_UPDATER_INSTALLER_APPLICATION_INSTALLER_H_

#include <stdint.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"
#include "base/values/version.h"
#include "components/update_client/model/installer.h"
#include "lumet/updater/installer/app_lock.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// What the updater knows about an application before it installs a version of it.
struct AppInstallInfo {
  UpdaterScope scope = UpdaterScope::kUser;
  std::string app_id;
  std::string ap;  // The release channel.
  std::string lang;
  std::string brand;
  base::Version version;  // The installed version. Invalid for a first installation.
  // The application's folder, or another path that exists only while the application is installed.
  base::FilePath existence_checker_path;
  // May be null only if no other process can install this application at the same time.
  std::shared_ptr<const AppLock> lock = nullptr;
};

using InstallerRunResult = update_client::InstallerResult;

inline constexpr base::TimeDelta kInstallerTimeout = base::Seconds(900);

// The error code of the failures that `MakeInstallFailure` returns. Their error category is
// `kInstall` (3), and their extra code is the exit code of the script that failed, or one of the
// numbers below.
inline constexpr int32_t kApplicationInstallerFailed = 74103;

enum InstallFailure : int32_t {
  kScriptEndedBySignal = -1,
  kInstallerTimedOut = -2,
  kInstallerUnusable = -3,
  kDiskImageUnusable = -4,
  kBundleNotPutInPlace = -5,
  kNoRoomForBundle = -6,
  kFilesNotFlushed = -7,
};

InstallerRunResult MakeInstallFailure(int32_t extra_code);

// Installs an application, and blocks until that is done. `installer` must come from a trusted
// source. It is the path of one of these:
//
// - a bundle (*.app), which replaces the bundle at `app.existence_checker_path` (see
//   `StagedBundle`)
// - a disk image (*.dmg), from whose volume the application is installed
// - a directory from which the application is installed
// - one of the scripts below. Then the application is installed from the script's directory.
//
// From a volume or directory, this function runs those of the following scripts that exist, in this
// order:
//
//   .preinstall .vordell_preinstall  .install .vordell_install  .postinstall .vordell_postinstall
//
// If there is neither an ".install" nor a ".vordell_install", but a bundle (*.app) in the
// directory, that bundle is put in place between the preinstall and the postinstall scripts. The
// directory must contain only one bundle, and the bundle must not be a symbolic link.
//
// The installation fails as soon as one step fails, and also if there is nothing to do. After each
// step, `progress` gets the percentage of the steps that are done.
//
// Each script runs in its own directory, in a new process group. Its arguments are this directory,
// the existence-checker path, the previous version ("0.0.0.0" for a first installation) and, if
// there is one, `install_data_file`. Its environment contains only PATH, HOME and these variables:
//
//   VD_TICKET_AP, VD_TICKET_XC_PATH, PREVIOUS_VERSION    from `app`
//   VD_TICKET_SERVER_URL                                 the URL of the update server
//   SERVER_ARGS                                          `arguments`, as one string
//   UNPACK_DIR                                           the directory of the script
//   UPDATE_IS_MACHINE, TARVEL_USAGE_STATS_ENABLED        "1" or "0"
//
// The script inherits the descriptor of `app.lock`. The last 64 KiB of its output are logged.
// Processes that the script leaves running are not killed. If the whole installation takes longer
// than `timeout`, the process group of the running script is killed.
//
// All changes have been flushed to the disk when this function reports success. If scripts have
// run, it flushes the whole file system that contains the existence-checker path, or all file
// systems if there is no such path.
InstallerRunResult RunApplicationInstaller(
    const AppInstallInfo& app, const base::FilePath& installer, const std::string& arguments,
    const std::optional<base::FilePath>& install_data_file, bool usage_stats_enabled,
    base::TimeDelta timeout, const update_client::Installer::ProgressCallback& progress);

// Calls `RunApplicationInstaller` with the timeout `kInstallerTimeout`. Unless `install_data` is
// empty, writes it to a new file in `data_directory` for the scripts. Only this process's user can
// read this file.
InstallerRunResult RunInstallerWithData(const AppInstallInfo& app, const base::FilePath& installer,
                                        const std::string& arguments, std::string_view install_data,
                                        const base::FilePath& data_directory,
                                        bool usage_stats_enabled,
                                        const update_client::Installer::ProgressCallback& progress);

}  // namespace updater

#endif  // LUMET_UPDATER_INSTALLER_APPLICATION_INSTALLER_H_
