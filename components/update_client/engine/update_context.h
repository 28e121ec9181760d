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

// What a caller asks the engine to do.
struct UpdateRequest {
  std::vector<std::string> ids;
  bool is_foreground = false;
  bool is_update_check_only = false;
  bool is_install = false;  // Changes only the type of the reported events.
  UpdateServerType server_type = UpdateServerType::kDefault;
};

// Returns a new id, which is a random UUID in braces. The update check of a request and its pings
// contain the same session id, so that the server knows that they belong together.
std::string MakeSessionId();

// The state of one request. The engine, the update checker and the components share it.
struct UpdateContext : base::RefCountedThreadSafe<UpdateContext> {
  // Creates a component for each id. An id that occurs several times gets one component.
  UpdateContext(base::scoped_refptr<Configurator> config, UpdateRequest request,
                ZnxStateChangeCallback notify_observers_callback, CompletionCallback callback);

  // Returns the component of an application. `id` must be one of the request's ids.
  Component& component(const std::string& id) const;

  // Cancels running pipelines. No component starts an update afterwards.
  void Cancel();

  const base::scoped_refptr<Configurator> config;
  const UpdateRequest request;
  const std::string session_id = MakeSessionId();
  const AvailableSpaceQuery get_available_space;
  const ZnxStateChangeCallback notify_observers_callback;
  CompletionCallback callback;
  bool is_cancelled = false;
  std::map<std::string, std::unique_ptr<Component>, AppIdLess> components;

  // The ids of the applications that the caller has described by a `ZnxComponent`, in the caller's
  // order. All other applications of the request fail without an update check.
  std::vector<std::string> components_to_check_for_updates;
  std::unique_ptr<UpdateChecker> update_checker;
  int32_t update_check_error = 0;

  // The components whose state machines haven't ended yet. The first one is being handled.
  std::deque<std::string> component_queue;
  // The pause before the next component, if there is an update for it.
  base::TimeDelta next_update_delay;

 private:
  friend class base::RefCountedThreadSafe<UpdateContext>;
  ~UpdateContext();
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CONTEXT_H_
