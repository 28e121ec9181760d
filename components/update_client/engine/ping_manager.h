#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_PING_MANAGER_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_PING_MANAGER_H_

#include <string>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/values/values.h"
#include "components/update_client/configurator/configurator.h"
#include "components/update_client/model/znx_component.h"

namespace update_client {

// Reports events of applications to the update server.
class PingManager {
 public:
  explicit PingManager(base::scoped_refptr<Configurator> config) : config_(std::move(config)) {}

  // Sends the events in one request. The server's response isn't verified. Sends nothing if there
  // are no events, if `server_type` is `kDefaultLegacy`, or if the application requires encryption
  // and no address offers it.
  //
  // `done` runs in a later task in any case, even if sending has failed or this object was
  // destroyed.
  void SendPing(const std::string& session_id, UpdateServerType server_type,
                const ZnxComponent& record, std::vector<base::Value::Dict> events,
                base::OnceClosure done) const;

 private:
  const base::scoped_refptr<Configurator> config_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_PING_MANAGER_H_
