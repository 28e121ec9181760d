#ifndef LUMET_UPDATER_INSTALLER_INSTALLER_H_
#define LUMET_UPDATER_INSTALLER_INSTALLER_H_

#include <optional>
#include <string>

#include "base/containers/expected.h"
#include "components/update_client/model/installer.h"
#include "lumet/updater/installer/application_installer.h"

namespace updater {

// Installs a package of one application after the update client has unpacked it. Uses
// `RunApplicationInstaller`.
class Installer : public update_client::Installer {
 public:
  // Returns whether the application's scripts may send usage statistics. Called on the thread pool.
  // May block.
  using ConsentCallback = base::RepeatingCallback<bool()>;

  // Takes the application lock, and then runs the callback with a copy of the `AppInstallInfo`
  // whose `lock` is set. If another version or path of the application has been registered
  // meanwhile, `version` and `existence_checker_path` are updated in the copy. If the lock can't be
  // taken, the callback gets an error.
  //
  // This function and its callback run on the thread pool. The callback may run much later.
  using AppOrError = base::Expected<AppInstallInfo, update_client::CategorizedError>;
  using TakeLockCallback =
      base::RepeatingCallback<void(AppInstallInfo, base::OnceCallback<void(AppOrError)>)>;

  // Scripts get `client_install_data`. If it is empty, they get the install data in the `params` of
  // `Install`, if there is any.
  Installer(AppInstallInfo app, std::string client_install_data, ConsentCallback has_consent,
            TakeLockCallback take_lock);

  // Takes the application lock, and then calls `progress` with 0. Then calls
  // `RunApplicationInstaller` with the file in `unpack_directory` that the update server has named
  // in `params->run`, or with `unpack_directory` itself if the server has named none.
  void Install(const base::FilePath& unpack_directory, const std::string& public_key,
               std::optional<update_client::InstallParams> params, ProgressCallback progress,
               Callback done) override;

  // Always returns std::nullopt.
  std::optional<base::FilePath> GetInstalledFile(const std::string& file) override;

 private:
  ~Installer() override = default;

  void OnLock(const base::FilePath& unpack_directory, const update_client::InstallParams& params,
              const ProgressCallback& progress, Callback done, AppOrError app) const;
  InstallerRunResult Run(const base::FilePath& unpack_directory,
                         const update_client::InstallParams& params,
                         const ProgressCallback& progress, const AppInstallInfo& app) const;

  const AppInstallInfo app_;
  const std::string client_install_data_;
  const ConsentCallback has_consent_;
  const TakeLockCallback take_lock_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_INSTALLER_INSTALLER_H_
