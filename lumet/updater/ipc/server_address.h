#ifndef LUMET_UPDATER_IPC_SERVER_ADDRESS_H_
#define LUMET_UPDATER_IPC_SERVER_ADDRESS_H_

#include <string>

#include "lumet/updater/util/scope.h"
#include "lumet/updater/util/version.h"

namespace updater {

// Identifies one service of the machine's updater or of the user's updater.
struct ServerAddress {
  enum class Service {
    kPublic,    // `UpdateService` of the active version.
    kInternal,  // `UpdateServiceInternal` of the version that this program belongs to.
  };

  // Returns the name of the port on which the service is offered.
  std::string Name() const {
    std::string name = "com.tarvel.BrowserUpdater.update";
    if (service == Service::kInternal) name += "-internal." + GetUpdaterVersion();
    return scope == UpdaterScope::kSystem ? name + ".system" : name;
  }

  UpdaterScope scope;
  Service service;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_SERVER_ADDRESS_H_
