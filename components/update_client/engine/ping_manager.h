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

// Tells the update server what has happened to an application.
class PingManager {
 public:
  explicit PingManager(base::scoped_refptr<Configurator> config) : config_(std::move(config)) {}

  // Sends one unsigned request with the events. Sends none without events, for `kDefaultLegacy`,
  // and when no address may hear of the application. `done` runs in a later task, whatever came of
  // it, also when this object is gone.
  void SendPing(const std::string& session_id, UpdateServerType server_type,
                const ZnxComponent& record, std::vector<base::Value::Dict> events,
                base::OnceClosure done) const;

 private:
  const base::scoped_refptr<Configurator> config_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_PING_MANAGER_H_
