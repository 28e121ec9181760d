#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_REQUEST_PARTS_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_REQUEST_PARTS_H_

#include <map>
#include <string>
#include <vector>

#include "components/update_client/configurator/configurator.h"
#include "components/update_client/model/znx_component.h"
#include "components/update_client/protocol/request_builder.h"

// What update checks and pings have in common.
namespace update_client {

// All that both say about an application, from its record and the persisted data.
ProtocolAppParams DescribeApp(const Configurator& config, const ZnxComponent& record);

// The text of a request with a new request id: in layout "4.0" for the default server, and in "3.1"
// for all others.
std::string SerializeRequest(const Configurator& config, UpdateServerType server_type,
                             const std::string& session_id,
                             std::map<std::string, std::string> updater_state,
                             std::vector<ProtocolRequestApp> apps);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_REQUEST_PARTS_H_
