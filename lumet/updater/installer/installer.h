#ifndef LUMET_UPDATER_INSTALLER_INSTALLER_H_
#define LUMET_UPDATER_INSTALLER_INSTALLER_H_

#include <optional>
#include <string>

#include "base/containers/expected.h"
#include "components/update_client/model/installer.h"
#include "lumet/updater/installer/application_installer.h"

namespace updater {

// Installs what the engine has unpacked for one application, with `RunApplicationInstaller`.
class Installer : public update_client::Installer {
 public:
  // Whether the application's scripts are told that usage statistics may be sent. Asked on the
  // thread pool, where it may block.
  using ConsentCallback = base::RepeatingCallback<bool()>;

  // Gets the application's turn, and the version that is registered by then if that has changed. An
  // error says why there is none. Run on the thread pool, as is what it is given, maybe much later.
  using AppOrError = base::Expected<AppInstallInfo, update_client::CategorizedError>;
  using TakeLockCallback =
      base::RepeatingCallback<void(AppInstallInfo, base::OnceCallback<void(AppOrError)>)>;

  // The client's install data, unless it is empty, is used in place of the server's.
  Installer(AppInstallInfo app, std::string client_install_data, ConsentCallback has_consent,
            TakeLockCallback take_lock);

  // Runs the file that the server names, which must lie inside the directory, or the directory
  // itself if it names none. The first progress, 0, says that it is the application's turn.
  void Install(const base::FilePath& unpack_directory, const std::string& public_key,
               std::optional<update_client::InstallParams> params, ProgressCallback progress,
               Callback done) override;

  // Always nothing.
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
