#include "lumet/updater/configurator/common_configurator.h"

#include "base/system/sys_info.h"
#include "components/update_client/protocol/protocol_handler.h"
#include "lumet/updater/util/version.h"

namespace updater {

std::vector<GURL> CommonConfigurator::PingUrl() const { return constants_.update_server_urls; }

std::vector<GURL> CommonConfigurator::PingUrl(update_client::UpdateServerType server_type) const {
  return constants_.ServerKindUrls(static_cast<int>(server_type));
}

base::Version CommonConfigurator::ProductVersion() const {
  return base::Version(GetUpdaterVersion());
}

std::string CommonConfigurator::OsName() const { return base::OperatingSystemName(); }

std::unique_ptr<update_client::ProtocolHandlerFactory>
CommonConfigurator::GetProtocolHandlerFactory() const {
  return std::make_unique<update_client::ProtocolHandlerFactoryJson>();
}

}  // namespace updater
