#ifndef LUMET_UPDATER_CONFIGURATOR_COMMON_CONFIGURATOR_H_
#define LUMET_UPDATER_CONFIGURATOR_COMMON_CONFIGURATOR_H_

#include <memory>
#include <string>
#include <vector>

#include "components/update_client/configurator/configurator.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The base class of the updater's two configurators, `Configurator` and `PingConfigurator`.
// Provides the data about the updater that the update client sends to the update server, and the
// server's URLs for pings.
class CommonConfigurator : public update_client::Configurator {
 public:
  UpdaterScope scope() const { return scope_; }
  const ExternalConstants& constants() const { return constants_; }

  std::vector<GURL> PingUrl() const final;
  std::vector<GURL> PingUrl(update_client::UpdateServerType server_type) const final;
  std::string ProductId() const final { return "TarvelBrowserUpdater"; }
  base::Version ProductVersion() const final;
  std::string ChannelName() const final { return {}; }
  std::string Language() const final { return {}; }
  std::string OsName() const final;
  bool IsUserScope() const final { return scope_ == UpdaterScope::kUser; }
  std::unique_ptr<update_client::ProtocolHandlerFactory> GetProtocolHandlerFactory() const final;

 protected:
  // `constants` must outlive the configurator.
  CommonConfigurator(const ExternalConstants& constants, UpdaterScope scope)
      : constants_(constants), scope_(scope) {}
  ~CommonConfigurator() override = default;

 private:
  const ExternalConstants& constants_;
  const UpdaterScope scope_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_COMMON_CONFIGURATOR_H_
