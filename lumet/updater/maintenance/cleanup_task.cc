#include "lumet/updater/maintenance/cleanup_task.h"

#include <algorithm>
#include <string>
#include <string_view>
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
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "platform/disk_image/disk_image.h"

namespace updater {
namespace {

constexpr uint32_t kMajorVersionsKept = 8;
constexpr base::TimeDelta kUninstallTimeout = base::Minutes(5);
constexpr base::TimeDelta kPauseAfterUninstall = base::Seconds(3);
constexpr int kDeleteTries = 5;
constexpr base::TimeDelta kPauseBetweenDeleteTries = base::Seconds(30);

constexpr base::TimeDelta kMaxTempDirAge = base::Days(1);
constexpr std::string_view kTempDirInfixes[] = {
    update_client::kDownloadDirectoryInfix, update_client::kUnpackDirectoryInfix, "_lumet_BITS_"};

void RunUninstallSelf(UpdaterScope scope, const base::FilePath& directory) {
  const base::Process process = base::LaunchProcess(MakeUpdaterCommandLine(
      directory.Append(GetExecutableRelativePath()), "uninstall-self", scope));
  int exit_code = 0;
  if (!process.IsValid()) {
    VLOG(1) << "Failed to launch uninstall process for " << directory;
  } else if (process.WaitForExitWithTimeout(kUninstallTimeout, &exit_code) && exit_code != 0) {
    VLOG(1) << "Failed to uninstall " << directory << " with exit code " << exit_code;
  }
}

void RemoveVersion(UpdaterScope scope, const base::FilePath& directory) {
  VLOG(1) << "CleanupTask cleaning up " << directory;
  RunUninstallSelf(scope, directory);
  base::PlatformThread::Sleep(kPauseAfterUninstall);
  if (!update_client::RetryFileOperation(&base::DeletePathRecursively, directory, kDeleteTries,
                                         kPauseBetweenDeleteTries)) {
    VLOG(1) << "Failed to delete " << directory;
  }
}

void RemoveOldVersions(UpdaterScope scope) {
  const base::Version own(GetUpdaterVersion());
  const uint32_t major = own.components().front();
  const base::Version cut_off(std::to_string(major - std::min(major, kMajorVersionsKept)));
  for (const base::FilePath& directory : GetOtherVersionDirectories(scope)) {
    const base::Version version(directory.BaseName().value());
    // An old version deletes itself, beginning with its program, and may be killed meanwhile.
    const bool is_half_deleted =
        version < own && !base::PathExists(directory.Append(GetExecutableRelativePath()));
    if (version <= cut_off || is_half_deleted) RemoveVersion(scope, directory);
  }
}

void DeleteStaleTempDirs(const std::string& product_id) {
  base::FilePath temp_dir;
  if (!base::GetTempDir(&temp_dir)) return;
  for (const std::string_view infix : kTempDirInfixes) {
    update_client::DeleteDirectoriesOlderThan(temp_dir, base::StrCat({"*", product_id, infix, "*"}),
                                              kMaxTempDirAge);
  }
}

void DeleteStale(const base::FilePath& directory, const std::string& pattern) {
  base::FileEnumerator(directory, /*recursive=*/false, base::FileEnumerator::NAMES_ONLY, pattern)
      .ForEach([](const base::FilePath& path) {
        update_client::DeletePathIfOlderThan(kMaxTempDirAge, path);
      });
}

// Such as prefs that a killed process had half written.
void DeleteStaleTempFiles(UpdaterScope scope) {
  const std::string file_pattern = base::FormatTemporaryFileName("??????", /*hidden=*/true);
  for (const auto& directory : {GetInstallDirectory(scope), GetVersionedInstallDirectory(scope)}) {
    if (directory) DeleteStale(*directory, file_pattern);
  }
  base::FilePath temp_dir;
  if (!base::GetTempDir(&temp_dir)) return;
  DeleteStale(temp_dir, file_pattern);
  const std::string directory = base::StrCat({base::ScopedTempDir::GetTempDirPrefix(), ".??????"});
  DeleteStale(temp_dir, base::FormatTemporaryFileName(directory, /*hidden=*/false));
}

void CleanUpFiles(UpdaterScope scope, const std::string& product_id) {
  RemoveOldVersions(scope);
  DeleteStaleTempFiles(scope);
  DeleteStaleTempDirs(product_id);
  platform::DiskImage::DeleteAbandoned(kMaxTempDirAge);
}

void CleanUpStores(base::scoped_refptr<Configurator> config, base::OnceClosure done) {
  PersistedData& persisted_data = *config->UpdaterPersistedData();
  std::vector<std::string> app_ids = persisted_data.GetAppIds();
  // The next hourly job tries to install these again.
  if (const auto forced_ids = config->PolicyServiceRef()->ForceInstallAppsPolicy())
    app_ids.insert(app_ids.end(), forced_ids->begin(), forced_ids->end());
  config->PackageCache()->RemoveIfNot(app_ids, std::move(done));
  persisted_data.RemoveApp("");
}

}  // namespace

void CleanupTask(base::scoped_refptr<Configurator> config, base::OnceClosure done) {
  base::ThreadPool::PostTaskAndReply(
      FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()},
      base::BindOnce(&CleanUpFiles, config->scope(), config->ProductId()),
      base::BindOnce(&CleanUpStores, config, std::move(done)));
}

}  // namespace updater
