#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CONTEXT_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CONTEXT_H_

#include <stdint.h>

#include <deque>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "components/update_client/configurator/configurator.h"
#include "components/update_client/model/app_id.h"
#include "components/update_client/model/znx_component.h"
#include "components/update_client/pipeline/operation.h"

namespace update_client {

class Component;
class UpdateChecker;

using CompletionCallback = base::OnceCallback<void(UpdateClientError)>;

// What a caller wants of the engine.
struct UpdateRequest {
  std::vector<std::string> ids;
  bool is_foreground = false;
  bool is_update_check_only = false;
  bool is_install = false;  // Changes only how it is reported.
  UpdateServerType server_type = UpdateServerType::kDefault;
};

// A random text in braces, by which the server knows which checks and pings belong together.
std::string MakeSessionId();

// One request on its way through the engine, shared by the engine, the checker and the components.
struct UpdateContext : base::RefCountedThreadSafe<UpdateContext> {
  // Makes a component for each id; one for an id that is repeated.
  UpdateContext(base::scoped_refptr<Configurator> config, UpdateRequest request,
                ZnxStateChangeCallback notify_observers_callback, CompletionCallback callback);

  // Of one of the request's ids.
  Component& component(const std::string& id) const;

  // No component starts an update any more, and one that is under way is asked to stop.
  void Cancel();

  const base::scoped_refptr<Configurator> config;
  const UpdateRequest request;
  const std::string session_id = MakeSessionId();
  const AvailableSpaceQuery get_available_space;
  const ZnxStateChangeCallback notify_observers_callback;
  CompletionCallback callback;
  bool is_cancelled = false;
  std::map<std::string, std::unique_ptr<Component>, AppIdLess> components;

  // The ids whose records have arrived, in the caller's order.
  std::vector<std::string> components_to_check_for_updates;
  std::unique_ptr<UpdateChecker> update_checker;
  int32_t update_check_error = 0;

  // Those that are still to be driven to their end, the first of them being under way.
  std::deque<std::string> component_queue;
  // The pause before the next of them that has an update.
  base::TimeDelta next_update_delay;

 private:
  friend class base::RefCountedThreadSafe<UpdateContext>;
  ~UpdateContext();
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CONTEXT_H_
