#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_ENGINE_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_ENGINE_H_

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "components/update_client/configurator/configurator.h"
#include "components/update_client/engine/ping_manager.h"
#include "components/update_client/engine/update_checker.h"
#include "components/update_client/engine/update_context.h"
#include "components/update_client/model/znx_component.h"

namespace update_client {

// Runs requests in the steps that update_client.h describes. Any number of requests can run at the
// same time. Must be used on a single sequence.
//
// Within a request, one application is handled after another: first those that the caller hasn't
// described by a `ZnxComponent`, which fail, and then the others. Both groups are in the caller's
// order. After each application, its ping is sent, if there is one.
class UpdateEngine : public base::RefCountedThreadSafe<UpdateEngine> {
 public:
  // `notify_observers` is called for every change of an application in any request.
  UpdateEngine(base::scoped_refptr<Configurator> config, ZnxStateChangeCallback notify_observers);

  // Starts a request. Calls `data_callback` before it returns, unless the request is refused.
  // `done` is posted when the request has ended or was refused. `state_callback` may be null. The
  // returned closure cancels the request and may be run any number of times.
  //
  // A request is refused if it has no ids or an empty id. Requests without `is_foreground` are also
  // refused during a pause that the server has asked for.
  base::RepeatingClosure Update(UpdateRequest request, ZnxDataCallback data_callback,
                                ZnxStateChangeCallback state_callback, CompletionCallback done);

  // Reports an event with a new session id. `done` runs in a later task, always with `kNone`.
  void SendPing(const ZnxComponent& record, const PingParams& params, CompletionCallback done);

  // Returns the state of the application `id`, or std::nullopt if no running request contains it.
  std::optional<ZnxUpdateItem> GetUpdateState(const std::string& id) const;

 private:
  friend class base::RefCountedThreadSafe<UpdateEngine>;
  using Context = base::scoped_refptr<UpdateContext>;

  ~UpdateEngine();

  bool IsThrottled() const;
  void Throttle(int32_t retry_after_sec);

  // The steps of a request, in the order in which they run.
  void StartOperation(Context context, const std::vector<std::optional<ZnxComponent>>& records);
  void DoUpdateCheck(Context context);
  void UpdateCheckResultsAvailable(Context context, UpdateChecker::ResultsOrError results,
                                   int32_t retry_after_sec);
  void UpdateCheckComplete(Context context);
  void HandleComponent(Context context);
  void HandleComponentComplete(Context context);
  void UpdateComplete(Context context, UpdateClientError error);

  const base::scoped_refptr<Configurator> config_;
  const PingManager ping_manager_;
  const ZnxStateChangeCallback notify_observers_;
  std::map<std::string, Context> update_contexts_;  // The running requests, by their session ids.
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_ENGINE_H_
