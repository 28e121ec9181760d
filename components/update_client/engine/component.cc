#include "components/update_client/engine/component.h"

#include <algorithm>
#include <utility>

#include "base/functional/callback_helpers.h"
#include "components/update_client/engine/update_context.h"
#include "components/update_client/model/post.h"
#include "components/update_client/stores/znx_cache.h"
#include "components/update_client/znx/znx_id.h"

namespace update_client {

std::string GetZnxComponentId(const ZnxComponent& record) {
  return record.app_id.empty() ? ZnxIdFromPublicKeyHash(record.required_key_hash) : record.app_id;
}

bool AreUpdatesAllowed(const ZnxComponent& record, const Configurator& config) {
  return record.updates_enabled &&
         (record.allow_updates_on_metered_connection || !config.IsConnectionMetered());
}

Component::Component(UpdateContext& context, std::string id) : context_(context) {
  CHECK(!id.empty());
  item_.id = std::move(id);
}

Component::~Component() = default;

void Component::SetRecord(const ZnxComponent& record) {
  CHECK(status_ == ComponentStatus::kNew);
  item_.component = record;
  previous_version_ = record.version;
}

const ZnxComponent& Component::record() const {
  CHECK(has_record());
  return *item_.component;
}

void Component::Handle(base::OnceClosure done) {
  CHECK(!step_done_ && !is_handled_);
  step_done_ = std::move(done);
  switch (status_) {
    case ComponentStatus::kNew:
      return HandleNew();
    case ComponentStatus::kChecking:
      return HandleChecking();
    case ComponentStatus::kCanUpdate:
      return HandleCanUpdate();
    case ComponentStatus::kUpdating:
      return HandleUpdating();
    case ComponentStatus::kUpdated:
      return HandleUpdated();
    case ComponentStatus::kUpToDate:
      return HandleUpToDate();
    case ComponentStatus::kUpdateError:
      return HandleUpdateError();
    case ComponentStatus::kDownloading:
    case ComponentStatus::kDecompressing:
    case ComponentStatus::kPatching:
    case ComponentStatus::kRunAction:
      break;
  }
  NOTREACHED();
}

void Component::HandleNew() {
  if (!has_record()) return Fail(Categorize(ServiceError::kComponentDataMissing));
  item_.last_check = base::TimeTicks::Now();
  TransitionState(ComponentStatus::kChecking);
  // `TransitionState` only posts the transition. The notification is posted after it, so that
  // observers see the new state.
  Post(base::BindOnce(&Component::NotifyObservers, weak_factory_.GetWeakPtr()));
}

void Component::SetUpdateCheckResult(const AppResult* answer, const CategorizedError& error,
                                     base::OnceClosure done) {
  CHECK(status_ == ComponentStatus::kChecking);
  SetError(error);
  if (!answer) {
    pipeline_ = error;
    return Post(std::move(done));
  }
  item_.custom_updatecheck_data = answer->custom_attributes;
  item_.next_version = answer->nextversion.IsValid() ? answer->nextversion : record().version;
  MakePipeline(
      MakeOperationContext(), *answer,
      base::BindOnce(&Component::OnPipelineMade, weak_factory_.GetWeakPtr(), std::move(done)));
}

OperationContext Component::MakeOperationContext() {
  const base::WeakPtr<Component> self = weak_factory_.GetWeakPtr();
  return {.config = context_.config,
          .get_available_space = context_.get_available_space,
          .is_foreground = context_.request.is_foreground,
          .session_id = context_.session_id,
          .app_id = item_.id,
          .component = record(),
          .track_state = base::BindRepeating(&Component::OnPipelineState, self),
          .add_event = base::BindRepeating(&Component::AppendEvent, self),
          .download_progress = base::BindRepeating(&Component::OnDownloadProgress, self),
          .install_progress = base::BindRepeating(&Component::OnInstallProgress, self),
          .install_result = base::BindRepeating(&Component::OnInstallerResult, self)};
}

void Component::OnPipelineMade(base::OnceClosure done, PipelineOrError pipeline) {
  pipeline_ = std::move(pipeline);
  std::move(done).Run();
}

void Component::HandleChecking() {
  if (item_.error_code) return TransitionState(ComponentStatus::kUpdateError);
  if (context_.is_cancelled) return Fail(Categorize(ServiceError::kCancelled));
  if (pipeline_.has_value()) return TransitionState(ComponentStatus::kCanUpdate);
  if (pipeline_.error().is_error()) return Fail(pipeline_.error());
  TransitionState(ComponentStatus::kUpToDate);
}

void Component::HandleCanUpdate() {
  is_update_available_ = true;
  NotifyObservers();
  const bool can_go_on = record().installer || context_.request.is_update_check_only;
  if (!can_go_on || !AreUpdatesAllowed(record(), *context_.config))
    return Fail(Categorize(ServiceError::kUpdateDisabled));
  if (context_.is_cancelled) return Fail(Categorize(ServiceError::kCancelled));
  if (context_.request.is_update_check_only) {
    SetError(Categorize(ServiceError::kCheckOnly));
    AppendEvent(MakeComponentEvent());
    return EndState();
  }
  update_begin_ = base::TimeTicks::Now();
  TransitionState(ComponentStatus::kUpdating);
}

void Component::HandleUpdating() {
  // The request may have been cancelled after the previous step, when there was no pipeline to
  // cancel.
  if (context_.is_cancelled) return Fail(Categorize(ServiceError::kCancelled));
  cancel_pipeline_ =
      std::move(pipeline_.value())
          .Run(base::BindOnce(&Component::OnPipelineComplete, weak_factory_.GetWeakPtr()));
  // If the pipeline begins with a "run" step, `Run` has called the `ActionHandler`, which may have
  // cancelled the request before `cancel_pipeline_` was set.
  if (context_.is_cancelled) CancelPipeline();
}

void Component::CancelPipeline() {
  if (cancel_pipeline_) std::move(cancel_pipeline_).Run();
}

void Component::OnDownloadProgress(int64_t downloaded, int64_t total) {
  item_.downloaded_bytes = downloaded;
  item_.total_bytes = total;
  NotifyObservers();
}

void Component::OnInstallProgress(int32_t percent) {
  if (percent >= 0 && percent <= 100) item_.install_progress = percent;
  NotifyObservers();
}

void Component::OnInstallerResult(const InstallerResult& result) {
  item_.installer_result = result;
  SetError(result.error);
}

void Component::OnPipelineComplete(const CategorizedError& error) {
  cancel_pipeline_ = nullptr;
  if (error.is_error()) SetError(error);
  if (!record().allow_cached_copies)
    context_.config->PackageCache()->RemoveAll(item_.id, base::DoNothing());
  if (item_.error().is_error()) return TransitionState(ComponentStatus::kUpdateError);
  if (item_.installer_result) return TransitionState(ComponentStatus::kUpdated);
  // The pipeline had no package to install, only programs to run. So the application keeps its
  // version.
  item_.next_version = record().version;
  TransitionState(ComponentStatus::kUpToDate);
}

void Component::HandleUpdated() {
  item_.component->version = item_.next_version;
  UpdateClientPersistedDataInterface& data = *context_.config->EnginePersistedData();
  data.SetProductVersion(item_.id, item_.next_version);
  // The caller may have described the application without a version.
  if (previous_version_.IsValid()) data.SetMaxPreviousProductVersion(item_.id, previous_version_);
  data.SetFingerprint(item_.id, record().fingerprint);
  AppendEvent(MakeComponentEvent());
  NotifyObservers();
  EndState();
}

void Component::HandleUpToDate() {
  NotifyObservers();
  EndState();
}

void Component::HandleUpdateError() {
  CHECK(item_.error().is_error() && item_.error_code);
  if (is_update_available_) AppendEvent(MakeComponentEvent());
  EndState();
  NotifyObservers();
}

void Component::TransitionState(ComponentStatus next) {
  Post(base::BindOnce(&Component::ChangeState, weak_factory_.GetWeakPtr(), next));
}

void Component::Fail(const CategorizedError& error) {
  SetError(error);
  TransitionState(ComponentStatus::kUpdateError);
}

void Component::EndState() {
  Post(base::BindOnce(&Component::ChangeState, weak_factory_.GetWeakPtr(), std::nullopt));
}

void Component::ChangeState(std::optional<ComponentStatus> next) {
  if (next)
    status_ = *next;
  else
    is_handled_ = true;
  Post(std::move(step_done_));
}

void Component::SetError(const CategorizedError& error) {
  item_.error_category = error.category;
  item_.error_code = error.code;
  item_.extra_code1 = error.extra;
}

base::Value::Dict Component::MakeComponentEvent() const {
  base::Value::Dict event =
      MakeEvent(context_.request.is_install ? EventType::kInstall : EventType::kUpdate,
                status_ == ComponentStatus::kUpdated, item_.error());
  if (!record().fingerprint.empty())
    event.Set("previousfp", base::Value::Dict().Set("fingerprint", record().fingerprint));
  return event;
}

void Component::AppendEvent(base::Value::Dict event) {
  if (previous_version_.IsValid()) event.Set("previousversion", previous_version_.GetString());
  if (item_.next_version.IsValid()) event.Set("nextversion", item_.next_version.GetString());
  events_.push_back(std::move(event));
}

void Component::NotifyObservers() const { context_.notify_observers_callback.Run(GetUpdateItem()); }

ZnxUpdateItem Component::GetUpdateItem() const {
  ZnxUpdateItem item = item_;
  item.state = status_ == ComponentStatus::kUpdating ? sub_state_.value_or(status_) : status_;
  return item;
}

base::TimeDelta Component::GetUpdateDuration() const {
  if (update_begin_.is_null()) return base::TimeDelta();
  return std::min(base::TimeTicks::Now() - update_begin_, context_.config->UpdateDelay());
}

}  // namespace update_client
