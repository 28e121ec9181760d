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

// Its application id or, if it has none, the id of its required key.
std::string GetZnxComponentId(const ZnxComponent& record);

// One application within one request: a state machine that the engine drives step by step.
//
//   kNew -> kChecking -> kCanUpdate -> kUpdating -> kUpdated
//               |            |             `-> kUpToDate, if nothing was installed
//               |            `-> the end, if the request only checks
//               `-> kUpToDate
//
// Each of the first four can lead to `kUpdateError` instead. While it is in `kUpdating`, snapshots
// show what the pipeline is doing.
//
// Observers hear of it in `kChecking`, in `kCanUpdate`, of all progress and at the end. Once an
// update has been offered it collects events for the ping.
class Component {
 public:
  // The context owns it. The id is not empty.
  Component(UpdateContext& context, std::string id);
  Component(const Component&) = delete;
  Component& operator=(const Component&) = delete;
  ~Component();

  // In `kNew`. Without a record it fails there.
  void SetRecord(const ZnxComponent& record);

  // Does the work of the current state. `done` is posted when the next one has been entered, or
  // when `is_handled`. One step at a time.
  void Handle(base::OnceClosure done);

  // In `kChecking`, before that is handled. `answer` is null when the server gave none. `done` is
  // posted.
  void SetUpdateCheckResult(const AppResult* answer, const CategorizedError& error,
                            base::OnceClosure done);

  // Does nothing unless one is running.
  void CancelPipeline();

  ComponentStatus status() const { return status_; }
  bool has_record() const { return item_.component.has_value(); }
  const ZnxComponent& record() const;
  // Whether the machine has come to its end.
  bool is_handled() const { return is_handled_; }
  bool is_update_available() const { return is_update_available_; }
  ZnxUpdateItem GetUpdateItem() const;
  std::vector<base::Value::Dict> TakeEvents() { return std::move(events_); }
  // Since its update began, if it did, but at most the configurator's `UpdateDelay`.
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

  // Every step ends with one of these three.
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
  // All that a snapshot shows, except the state.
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

// Whether the record, and the network that it would come over, allow an update.
bool AreUpdatesAllowed(const ZnxComponent& record, const Configurator& config);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_COMPONENT_H_
