#include "lumet/updater/maintenance/cleanup_task.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/scoped_temp_dir.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "base/threading/platform_thread.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/stores/znx_cache.h"
#include "lumet/updater/bundle/staged_bundle.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "platform/disk_image/disk_image.h"

namespace updater {
namespace {

constexpr uint32_t kMajorVersionsKept = 8;
constexpr base::TimeDelta kUninstallTimeout = base::Minutes(5);
constexpr int kDeleteTries = 5;
constexpr base::TimeDelta kPauseBetweenDeleteTries = base::Seconds(30);

constexpr base::TimeDelta kMaxTempFileAge = base::Days(1);

void RunUninstallSelf(UpdaterScope scope, const base::FilePath& directory) {
  const base::Process process = base::LaunchProcess(MakeUpdaterCommandLine(
      directory.Append(GetExecutableRelativePath()), kUninstallSelfSwitch, scope));
  int exit_code = 0;
  if (!process.IsValid()) {
    VLOG(1) << "Failed to launch uninstall process for " << directory;
  } else if (process.WaitForExitWithTimeout(kUninstallTimeout, &exit_code) && exit_code != 0) {
    VLOG(1) << "Failed to uninstall " << directory << " with exit code " << exit_code;
  }
}

void RemoveVersion(UpdaterScope scope, const base::FilePath& directory, base::TimeDelta pause) {
  VLOG(1) << "CleanupTask cleaning up " << directory;
  RunUninstallSelf(scope, directory);
  base::PlatformThread::Sleep(pause);
  if (!update_client::RetryFileOperation(&base::DeletePathRecursively, directory, kDeleteTries,
                                         kPauseBetweenDeleteTries)) {
    VLOG(1) << "Failed to delete " << directory;
  }
}

// Returns whether this old version of the updater can still uninstall itself. Usually, old versions
// uninstall themselves when the hourly job starts them. But if one of them was killed during that,
// its program may already be missing.
bool CanRemoveItself(UpdaterScope scope, const base::FilePath& directory) {
  return TestLauncher(directory.Append(GetLauncherRelativePath())) == 0 &&
         TestUpdater(scope, directory.Append(GetExecutableRelativePath())) == 0;
}

void RemoveOldVersions(UpdaterScope scope, base::TimeDelta pause) {
  const base::Version own(GetUpdaterVersion());
  const uint32_t major = own.components().front();
  const base::Version cut_off(std::to_string(major - std::min(major, kMajorVersionsKept)));
  for (const base::FilePath& directory : GetOtherVersionDirectories(scope)) {
    const base::Version version(directory.BaseName().value());
    if (version <= cut_off || (version < own && !CanRemoveItself(scope, directory)))
      RemoveVersion(scope, directory, pause);
  }
}

void DeleteOlderThan(base::TimeDelta age, const base::FilePath& directory,
                     const std::string& pattern) {
  base::FileEnumerator(directory, /*recursive=*/false, base::FileEnumerator::NAMES_ONLY, pattern)
      .ForEach(
          [age](const base::FilePath& path) { update_client::DeletePathIfOlderThan(age, path); });
}

std::string TempFilePattern() { return base::FormatTemporaryFileName("??????", /*hidden=*/true); }

void DeleteOldFiles(UpdaterScope scope, const std::string& product_id) {
  // This deletes, for example, prefs files that a killed process has written only in part.
  for (const auto& directory : {GetInstallDirectory(scope), GetVersionedInstallDirectory(scope)})
    if (directory) DeleteOlderThan(kMaxTempFileAge, *directory, TempFilePattern());
  DeleteTempFiles(product_id, kMaxTempFileAge);
}

void CleanUpFiles(UpdaterScope scope, const std::string& product_id, bool is_at_work,
                  base::TimeDelta pause) {
  // This step must come first, because it relies on `is_at_work`. The other steps take some time,
  // and meanwhile an installation may begin.
  if (!is_at_work) DeleteOldFiles(scope, product_id);
  // If a process was killed while it replaced this version's bundle, the bundle may be missing.
  // This call restores it. It also deletes the incomplete copies of bundles that killed processes
  // have left behind more than a day ago.
  if (const auto bundle = GetUpdaterAppBundlePath(scope)) FinishInterruptedReplacement(*bundle);
  RemoveOldVersions(scope, pause);
}

void CleanUpStores(base::scoped_refptr<Configurator> config, base::OnceClosure done) {
  PersistedData& persisted_data = *config->UpdaterPersistedData();
  std::vector<std::string> app_ids = persisted_data.GetAppIds();
  // Keeps the packages of applications that must be installed according to a policy. If their
  // installation has failed, the next hourly job tries again.
  if (const auto forced_ids = config->PolicyServiceRef()->ForceInstallAppsPolicy())
    app_ids.insert(app_ids.end(), forced_ids->begin(), forced_ids->end());
  config->PackageCache()->RemoveIfNot(app_ids, std::move(done));
  persisted_data.RemoveApp("");
}

}  // namespace

void DeleteTempFiles(const std::string& product_id, base::TimeDelta min_age) {
  base::FilePath temp_dir;
  if (!base::GetTempDir(&temp_dir)) return;
  const std::string scoped_dir = base::StrCat({base::ScopedTempDir::GetTempDirPrefix(), ".??????"});
  for (const std::string& pattern :
       {base::StrCat({"*", product_id, update_client::kDownloadDirectoryInfix, "*"}),
        base::StrCat({"*", product_id, update_client::kUnpackDirectoryInfix, "*"}),
        base::StrCat({"*", product_id, "_lumet_BITS_*"}), TempFilePattern(),
        base::FormatTemporaryFileName(scoped_dir, /*hidden=*/false)}) {
    DeleteOlderThan(min_age, temp_dir, pattern);
  }
  platform::DiskImage::DeleteAbandoned(min_age);
}

void CleanupTask(base::scoped_refptr<Configurator> config, bool is_at_work,
                 base::OnceClosure done) {
  base::ThreadPool::PostTaskAndReply(
      FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()},
      base::BindOnce(&CleanUpFiles, config->scope(), config->ProductId(), is_at_work,
                     config->constants().pause_after_uninstall),
      base::BindOnce(&CleanUpStores, config, std::move(done)));
}

}  // namespace updater
