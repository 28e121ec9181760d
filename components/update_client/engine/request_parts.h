#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_REQUEST_PARTS_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_REQUEST_PARTS_H_

#include <map>
#include <string>
#include <vector>

#include "components/update_client/configurator/configurator.h"
#include "components/update_client/model/znx_component.h"
#include "components/update_client/protocol/request_builder.h"

// Functions for both kinds of requests to the update server: update checks and pings.
namespace update_client {

// Collects what update checks and pings say about an application, from its record and from the
// persisted data.
ProtocolAppParams DescribeApp(const Configurator& config, const ZnxComponent& record);

// Returns the text of a request, which gets a new request id. It uses protocol version 4.0 for
// `kDefault`, and 3.1 for all other server types.
std::string SerializeRequest(const Configurator& config, UpdateServerType server_type,
                             const std::string& session_id,
                             std::map<std::string, std::string> updater_state,
                             std::vector<ProtocolRequestApp> apps);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_REQUEST_PARTS_H_
