/*
 * Installs a package that has already been unpacked, once the application lock has been taken.
 * `Install` just asks for the lock and hands the directory, the parameters and the callbacks on to
 * `OnLock`, which reports an error at once or else passes the result of `Run` to `done`. From
 * there on the work uses the `AppInstallInfo` that came with the lock and not `app_`, which may be
 * out of date by then.
 */
#include "lumet/updater/installer/installer.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "lumet/updater/bundle/copy_dir.h"

namespace updater {

Installer::Installer(AppInstallInfo app, std::string client_install_data,
                     ConsentCallback has_consent, TakeLockCallback take_lock)
    : app_(std::move(app)),
      client_install_data_(std::move(client_install_data)),
      has_consent_(std::move(has_consent)),
      take_lock_(std::move(take_lock)) {}

void Installer::Install(const base::FilePath& unpack_directory, const std::string& public_key,
                        std::optional<update_client::InstallParams> params,
                        ProgressCallback progress, Callback done) {
  // Missing parameters become empty ones, so `Run` then passes on `unpack_directory` itself, with
  // no arguments and no install data from the server.
  take_lock_.Run(app_, base::BindOnce(&Installer::OnLock, this, unpack_directory,
                                      params.value_or(update_client::InstallParams()),
                                      std::move(progress), std::move(done)));
}

void Installer::OnLock(const base::FilePath& unpack_directory,
                       const update_client::InstallParams& params, const ProgressCallback& progress,
                       Callback done, AppOrError app) const {
  // Without the lock, the package isn't touched and `progress` isn't called.
  if (!app.has_value()) return std::move(done).Run({.error = app.error()});
  progress.Run(0);
  std::move(done).Run(Run(unpack_directory, params, progress, app.value()));
}

InstallerRunResult Installer::Run(const base::FilePath& unpack_directory,
                                  const update_client::InstallParams& params,
                                  const ProgressCallback& progress,
                                  const AppInstallInfo& app) const {
  const base::FilePath run(params.run);
  // A path with ".." is refused even if it would lead back into the package, as
  // "../source/.install" does.
  if (run.IsAbsolute() || run.ReferencesParent()) {
    LOG(ERROR) << "The installer of " << app.app_id << " is not in its package: " << run;
    return MakeInstallFailure(kInstallerUnusable);
  }
  // The update client unpacks files so that only their owner can read them. Scripts usually copy
  // these modes, but all users of the machine must be able to run the application. The file with
  // the install data, which can be secret, doesn't exist yet and isn't affected.
  if (app.scope == UpdaterScope::kSystem && !SetPermissionsRecursive(unpack_directory)) {
    PLOG(ERROR) << "Cannot open the package of " << app.app_id << " to all users";
    return MakeInstallFailure(kInstallerUnusable);
  }
  // The client's data wins. If both strings are empty, scripts get three arguments instead of
  // four.
  const std::string& data =
      client_install_data_.empty() ? params.server_install_data : client_install_data_;
  return RunInstallerWithData(app, unpack_directory.Append(run), params.arguments, data,
                              unpack_directory, has_consent_.Run(), progress);
}

std::optional<base::FilePath> Installer::GetInstalledFile(const std::string& file) {
  return std::nullopt;
}

}  // namespace updater
