#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_COMPONENT_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_COMPONENT_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/values/values.h"
#include "components/update_client/model/znx_component.h"
#include "components/update_client/pipeline/pipeline.h"
#include "components/update_client/protocol/protocol_response.h"

namespace update_client {

struct UpdateContext;

// Returns the application id of the record. If the record has none, returns an id that is computed
// from `required_key_hash`.
std::string GetZnxComponentId(const ZnxComponent& record);

// The state machine of one application within one request. Each call of `Handle` does the next
// step.
//
//   kNew -> kChecking -> kCanUpdate -> kUpdating -> kUpdated
//               |            |             `-> kUpToDate, if nothing was installed
//               |            `-> the end, if the request only checks
//               `-> kUpToDate
//
// The first four states can also lead to `kUpdateError`. While the state is `kUpdating`,
// `GetUpdateItem` returns the current step of the pipeline as the state, for example
// `kDownloading`.
//
// Observers are notified in the states `kChecking` and `kCanUpdate`, about all progress, and at the
// end. Once the server has offered an update, the component collects events for the ping.
class Component {
 public:
  // `context` must own this object. `id` must not be empty.
  Component(UpdateContext& context, std::string id);
  Component(const Component&) = delete;
  Component& operator=(const Component&) = delete;
  ~Component();

  // Sets the record of the application. May only be called in the state `kNew`. A component without
  // a record fails in its first step.
  void SetRecord(const ZnxComponent& record);

  // Does the work of the current state. `done` is posted when the next state is reached or the
  // state machine has ended. Must not be called again before that.
  void Handle(base::OnceClosure done);

  // Sets the result of the update check. `answer` is the part of the server's response that is
  // about this application, or null if there is none. If the update check has failed for the
  // application, `error` is the reason. Must be called in the state `kChecking`, before `Handle`.
  // Posts `done` when `Handle` may be called.
  void SetUpdateCheckResult(const AppResult* answer, const CategorizedError& error,
                            base::OnceClosure done);

  // Cancels the pipeline if one is running.
  void CancelPipeline();

  ComponentStatus status() const { return status_; }
  bool has_record() const { return item_.component.has_value(); }
  const ZnxComponent& record() const;
  // Whether the state machine has ended.
  bool is_handled() const { return is_handled_; }
  bool is_update_available() const { return is_update_available_; }
  ZnxUpdateItem GetUpdateItem() const;
  std::vector<base::Value::Dict> TakeEvents() { return std::move(events_); }
  // Returns the time since the application's update began, but at most `Configurator::UpdateDelay`.
  // Returns 0 if no update has begun.
  base::TimeDelta GetUpdateDuration() const;

 private:
  void HandleNew();
  OperationContext MakeOperationContext();
  void OnPipelineMade(base::OnceClosure done, PipelineOrError pipeline);
  void HandleChecking();
  void HandleCanUpdate();
  void HandleUpdating();
  void OnPipelineState(ComponentStatus sub_state) { sub_state_ = sub_state; }
  void OnDownloadProgress(int64_t downloaded, int64_t total);
  void OnInstallProgress(int32_t percent);
  void OnInstallerResult(const InstallerResult& result);
  void OnPipelineComplete(const CategorizedError& error);
  void HandleUpdated();
  void HandleUpToDate();
  void HandleUpdateError();

  // Each step ends with a call of `TransitionState`, `Fail` or `EndState`.
  void TransitionState(ComponentStatus next);
  void Fail(const CategorizedError& error);
  void EndState();
  void ChangeState(std::optional<ComponentStatus> next);

  void SetError(const CategorizedError& error);
  base::Value::Dict MakeComponentEvent() const;
  void AppendEvent(base::Value::Dict event);
  void NotifyObservers() const;

  UpdateContext& context_;
  ComponentStatus status_ = ComponentStatus::kNew;
  std::optional<ComponentStatus> sub_state_;
  // Everything that `GetUpdateItem` returns, except the state.
  ZnxUpdateItem item_;
  base::Version previous_version_;
  bool is_update_available_ = false;
  bool is_handled_ = false;
  base::OnceClosure step_done_;

  PipelineOrError pipeline_ = PipelineStarter();
  base::OnceClosure cancel_pipeline_;
  base::TimeTicks update_begin_;
  std::vector<base::Value::Dict> events_;

  base::WeakPtrFactory<Component> weak_factory_{this};
};

// Returns false if the record forbids updates, or if it forbids them over metered networks and the
// current network is metered.
bool AreUpdatesAllowed(const ZnxComponent& record, const Configurator& config);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_COMPONENT_H_
