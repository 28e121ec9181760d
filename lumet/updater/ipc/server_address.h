#ifndef LUMET_UPDATER_IPC_SERVER_ADDRESS_H_
#define LUMET_UPDATER_IPC_SERVER_ADDRESS_H_

#include <string>

#include "lumet/updater/util/scope.h"
#include "lumet/updater/util/version.h"

namespace updater {

// Which of the updater's servers is meant.
struct ServerAddress {
  enum class Service {
    kPublic,    // `UpdateService`, of whichever version is current.
    kInternal,  // `UpdateServiceInternal`, of this build's version.
  };

  // The name of its port.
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
