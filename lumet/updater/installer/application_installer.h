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

// What is known about an application before it is installed.
struct AppInstallInfo {
  UpdaterScope scope = UpdaterScope::kUser;
  std::string app_id;
  std::string ap;  // The channel tag.
  std::string lang;
  std::string brand;
  base::Version version;  // Invalid if there is none yet: scripts then get "0.0.0.0".
  base::FilePath existence_checker_path;
  // Null only where nobody else can install it.
  std::shared_ptr<const AppLock> lock = nullptr;
};

using InstallerRunResult = update_client::InstallerResult;

inline constexpr base::TimeDelta kInstallerTimeout = base::Seconds(900);

// Every failure has the category 3 and this code. Its extra code is the exit code of the script
// that failed, or one of the numbers below.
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

// Installs an application from something that the caller trusts, and blocks until that is done.
//
// A path that ends in ".app" is a bundle, which takes the place of the one at the application's
// existence-checker path (see `StagedBundle`). Otherwise the source is the volume of a ".dmg", a
// directory, or the directory of one of these scripts, and those that it has run in this order:
//
//   .preinstall  .vordell_preinstall  .install  .vordell_install  .postinstall .vordell_postinstall
//
// Without either of the middle two, the source's one ".app" is put in place in their stead; it
// must be a directory and no link. The first failure ends the run, and having nothing to do is one.
// `progress` gets the percentage of the steps that are done.
//
// A script runs in the source, as the leader of a process group. Its arguments are the source, the
// existence-checker path, the previous version and, if there is one, `install_data_file`. Its
// environment is PATH, HOME and these:
//
//   VD_TICKET_AP, VD_TICKET_XC_PATH, PREVIOUS_VERSION    from `app`
//   VD_TICKET_SERVER_URL                                 the update server
//   SERVER_ARGS                                          `arguments`, as one text
//   UNPACK_DIR                                           the source
//   UPDATE_IS_MACHINE, TARVEL_USAGE_STATS_ENABLED        "1" or "0"
//
// It inherits `app.lock`. The last 64 KiB of its output are logged, and what it leaves running is
// left alone. `timeout` is for the whole run: the group of the script that exceeds it is ended.
//
// Success means that everything has reached the disk. After scripts, the whole file system of the
// existence-checker path is flushed for that; without such a path, all are.
InstallerRunResult RunApplicationInstaller(
    const AppInstallInfo& app, const base::FilePath& installer, const std::string& arguments,
    const std::optional<base::FilePath>& install_data_file, bool usage_stats_enabled,
    base::TimeDelta timeout, const update_client::Installer::ProgressCallback& progress);

// The same within `kInstallerTimeout`, for scripts that get `install_data` unless it is empty. Then
// a new file in `data_directory` holds it, which only this user can read.
InstallerRunResult RunInstallerWithData(const AppInstallInfo& app, const base::FilePath& installer,
                                        const std::string& arguments, std::string_view install_data,
                                        const base::FilePath& data_directory,
                                        bool usage_stats_enabled,
                                        const update_client::Installer::ProgressCallback& progress);

}  // namespace updater

#endif  // LUMET_UPDATER_INSTALLER_APPLICATION_INSTALLER_H_
