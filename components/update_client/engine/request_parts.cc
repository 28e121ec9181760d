#include "components/update_client/engine/request_parts.h"

#include <utility>

#include "components/update_client/engine/component.h"
#include "components/update_client/protocol/protocol_handler.h"

namespace update_client {

ProtocolAppParams DescribeApp(const Configurator& config, const ZnxComponent& record) {
  const UpdateClientPersistedDataInterface& data = *config.EnginePersistedData();
  ProtocolAppParams app;
  app.app_id = GetZnxComponentId(record);
  app.version = record.version;
  app.ap = record.ap;
  app.brand = record.brand;
  app.lang = record.lang.empty() ? config.Language() : record.lang;
  app.install_date = data.GetInstallDate(app.app_id);
  app.install_source = record.install_source;
  app.installedby = record.installed_by;
  app.installer_attributes = record.installer_attributes;
  app.cohort = data.GetCohort(app.app_id);
  app.cohort_hint = data.GetCohortHint(app.app_id);
  app.cohort_name = data.GetCohortName(app.app_id);
  app.release_channel = record.release_channel;
  app.disabled_reasons = record.disabled_reasons;
  app.fingerprint = record.fingerprint;
  return app;
}

std::string SerializeRequest(const Configurator& config, UpdateServerType server_type,
                             const std::string& session_id,
                             std::map<std::string, std::string> updater_state,
                             std::vector<ProtocolRequestApp> apps) {
  const std::map<std::string, std::string> extras = config.RequestExtras();
  const ProtocolRequest request =
      MakeProtocolRequest({.is_legacy = server_type != UpdateServerType::kDefault,
                           .is_machine = !config.IsUserScope(),
                           .session_id = session_id,
                           .prod_id = config.ProductId(),
                           .version = config.ProductVersion().GetString(),
                           .channel = config.ChannelName(),
                           .os_long_name = config.OsName(),
                           .download_preference = config.DownloadPreference(),
                           .domain_joined = config.IsManagedMachine(),
                           .additional_attributes = {extras.begin(), extras.end()},
                           .updater_state = std::move(updater_state)},
                          std::move(apps));
  return config.GetProtocolHandlerFactory()->CreateSerializer()->Serialize(request);
}

}  // namespace update_client
