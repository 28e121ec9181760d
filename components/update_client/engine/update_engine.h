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

// Runs requests as update_client.h tells it, as many at once as it is given. Within a request one
// component is driven at a time: first those without a record, then the others, each in the
// caller's order and followed by its ping. Belongs to one sequence.
class UpdateEngine : public base::RefCountedThreadSafe<UpdateEngine> {
 public:
  // `notify_observers` hears of every change in every request.
  UpdateEngine(base::scoped_refptr<Configurator> config, ZnxStateChangeCallback notify_observers);

  // Asks `data_callback` at once, unless there are no ids or the server has asked for a pause.
  // `state_callback` may be null; `done` is posted. The closure cancels, and may run many times.
  base::RepeatingClosure Update(UpdateRequest request, ZnxDataCallback data_callback,
                                ZnxStateChangeCallback state_callback, CompletionCallback done);

  // In a session of its own. `done` runs in a later task, with `kNone`.
  void SendPing(const ZnxComponent& record, const PingParams& params, CompletionCallback done);

  // Nothing when no running request has the id.
  std::optional<ZnxUpdateItem> GetUpdateState(const std::string& id) const;

 private:
  friend class base::RefCountedThreadSafe<UpdateEngine>;
  using Context = base::scoped_refptr<UpdateContext>;

  ~UpdateEngine();

  bool IsThrottled() const;
  void Throttle(int32_t retry_after_sec);

  // The steps of a request, in their order.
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
  std::map<std::string, Context> update_contexts_;  // By session id.
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_ENGINE_H_
