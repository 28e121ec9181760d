/*
 * Turns what the update client reports into the states and results of `UpdateService`. Two
 * constant tables pair the values, and `Translate` looks them up. `ConvertEngineItem` runs for
 * each state change of an application, while `ConvertEngineError` runs once at the end, since it
 * consumes its callback. `MakeFinalState` builds a last state directly from an installer's result
 * and needs no table.
 */
#include "lumet/updater/service_impl/engine_reports.h"

#include <utility>

#include "base/functional/bind.h"

namespace updater {
namespace {

using State = UpdateState_State;
using Result = UpdateService_Result;
using update_client::ComponentStatus;
using update_client::UpdateClientError;

// Both kUpdating and kRunAction become kInstalling, so the original status can't be regained from
// a converted state.
constexpr std::pair<ComponentStatus, State> kStates[] = {
    {ComponentStatus::kNew, State::kNotStarted},
    {ComponentStatus::kChecking, State::kCheckingForUpdates},
    {ComponentStatus::kCanUpdate, State::kUpdateAvailable},
    {ComponentStatus::kDownloading, State::kDownloading},
    {ComponentStatus::kDecompressing, State::kDecompressing},
    {ComponentStatus::kPatching, State::kPatching},
    {ComponentStatus::kUpdating, State::kInstalling},
    {ComponentStatus::kUpdated, State::kUpdated},
    {ComponentStatus::kUpToDate, State::kNoUpdate},
    {ComponentStatus::kUpdateError, State::kUpdateError},
    {ComponentStatus::kRunAction, State::kInstalling}};

// An error without a row reaches the caller as kUnknown. Unlike a state, it isn't dropped, because
// the caller waits for a result.
constexpr std::pair<UpdateClientError, Result> kResults[] = {
    {UpdateClientError::kNone, Result::kSuccess},
    {UpdateClientError::kUpdateInProgress, Result::kUpdateInProgress},
    {UpdateClientError::kUpdateCanceled, Result::kUpdateCanceled},
    {UpdateClientError::kRetryLater, Result::kRetryLater},
    {UpdateClientError::kServiceError, Result::kServiceFailed},
    {UpdateClientError::kUpdateCheckError, Result::kUpdateCheckFailed},
    {UpdateClientError::kApplicationNotFound, Result::kAppNotFound},
    {UpdateClientError::kInvalidArgument, Result::kInvalidArgument},
    {UpdateClientError::kBadZnxDataCallback, Result::kInvalidArgument}};

// Compares row by row and returns the first match. The size is deduced from the array, so a new
// row needs no other change. `To` must have a value kUnknown.
template <typename From, typename To, size_t kSize>
To Translate(const std::pair<From, To> (&table)[kSize], From value) {
  for (const auto& [from, to] : table) {
    if (from == value) return to;
  }
  return To::kUnknown;
}

bool IsFinal(State state) {
  return state == State::kUpdated || state == State::kNoUpdate || state == State::kUpdateError;
}

void ConvertEngineItem(const base::scoped_refptr<Configurator>& config,
                       const UpdateService::StateChangeCallback& on_state,
                       const update_client::ZnxUpdateItem& item) {
  UpdateState state;
  state.app_id = item.id;
  state.state = Translate(kStates, item.state);
  // A status without a row ends here: the caller hears nothing of it, and no prefs are written.
  if (state.state == State::kUnknown) return;
  if (item.next_version.IsValid()) state.next_version = item.next_version.GetString();
  state.downloaded_bytes = item.downloaded_bytes;
  state.total_bytes = item.total_bytes;
  state.install_progress = static_cast<int8_t>(item.install_progress);
  state.error_category = update_client::ToCode(item.error_category);
  state.error_code = item.error_code;
  state.extra_code1 = item.extra_code1;
  // Without an installer result, both texts keep their default values.
  if (item.installer_result) {
    state.installer_text = item.installer_result->installer_text;
    state.installer_cmd_line = item.installer_result->installer_cmd_line;
  }
  // The write is requested before the caller is told, so it comes first even if the caller reacts
  // to the last state with another call.
  if (IsFinal(state.state)) config->PrefStore()->CommitPendingWrite();
  on_state.Run(state);
}

void ConvertEngineError(UpdateService::Callback on_result, UpdateClientError error) {
  std::move(on_result).Run(Translate(kResults, error));
}

}  // namespace

update_client::ZnxStateChangeCallback MakeEngineStateCallback(
    base::scoped_refptr<Configurator> config, UpdateService::StateChangeCallback on_state) {
  return base::BindRepeating(&ConvertEngineItem, std::move(config), std::move(on_state));
}

update_client::UpdateClient::Callback MakeEngineCompletion(UpdateService::Callback on_result) {
  return base::BindOnce(&ConvertEngineError, std::move(on_result));
}

UpdateState MakeFinalState(const std::string& app_id,
                           const update_client::InstallerResult& result) {
  UpdateState state;
  state.app_id = app_id;
  // Only the error decides between the two states. Its numbers are copied below in both cases.
  state.state = result.error.is_error() ? State::kUpdateError : State::kUpdated;
  state.error_category = update_client::ToCode(result.error.category);
  state.error_code = result.error.code;
  state.extra_code1 = result.error.extra;
  state.installer_text = result.installer_text;
  state.installer_cmd_line = result.installer_cmd_line;
  return state;
}

}  // namespace updater
