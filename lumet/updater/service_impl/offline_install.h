#ifndef LUMET_UPDATER_SERVICE_IMPL_OFFLINE_INSTALL_H_
#define LUMET_UPDATER_SERVICE_IMPL_OFFLINE_INSTALL_H_

#include <string>

#include "base/files/file_path.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service_impl/observer.h"

namespace updater {

// The arguments of `UpdateService::RunInstaller`.
struct OfflineInstaller {
  std::string app_id;
  base::FilePath path;
  std::string arguments;
  std::string install_data;
  std::string install_settings;
  std::string language;
};

// Runs the installer on the thread pool when it is the application's turn, and keeps and reports
// the outcome as if the engine had. `observer` hears everything on the calling sequence.
void RunOfflineInstall(base::scoped_refptr<Configurator> config,
                       base::scoped_refptr<update_client::UpdateClient> update_client,
                       OfflineInstaller installer, Observer observer);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_OFFLINE_INSTALL_H_
