#include "lumet/updater/service_impl/recorded_call.h"

#include <algorithm>
#include <iomanip>
#include <map>
#include <utility>

#include "base/diagnostics/logging.h"
#include "components/update_client/model/app_id.h"
#include "components/update_client/model/errors.h"
#include "lumet/updater/history/events.h"

namespace updater {
namespace {

using update_client::ErrorCategory;

// Adds the error of `state` to `event`, unless it is the error that was added last. After an error,
// every progress report contains the same error again.
void AddErrorOf(const UpdateState& state, HistoryEvent& event) {
  const UpdaterEventError error = {state.error_category, state.error_code, state.extra_code1};
  if (error.category != 0 && (event.errors.empty() || event.errors.back() != error))
    event.errors.push_back(error);
}

// Errors of these categories cause a warning in the log. Other errors aren't failures, for example
// a cancellation, or have been logged already, for example those of installers.
constexpr int32_t kCategoriesToWarnOf[] = {ToCode(ErrorCategory::kDownload),
                                           ToCode(ErrorCategory::kUnpack),
                                           ToCode(ErrorCategory::kUpdateCheck)};

bool NeedsWarning(const std::pair<const std::string, UpdateEndEvent>& update) {
  const UpdateEndEvent& end = update.second;
  return !end.errors.empty() && end.update_states.back().state == UpdateState_State::kUpdateError &&
         std::ranges::count(kCategoriesToWarnOf, end.errors.back().category);
}

class RecordedUpdate : public base::RefCounted<RecordedUpdate> {
 public:
  RecordedUpdate(const std::vector<std::string>& app_ids, UpdateService_Priority priority,
                 Observer caller)
      : caller_(std::move(caller)) {
    for (const std::string& app_id : app_ids) {
      UpdateStartEvent start;
      start.app_id = app_id;
      start.priority = priority;
      WriteAsync(start);
      ends_[app_id].event_id = start.event_id;
    }
  }

  void OnState(const UpdateState& state) {
    if (const auto found = ends_.find(state.app_id); found != ends_.end()) {
      UpdateEndEvent& end = found->second;
      AddErrorOf(state, end);
      if (!state.next_version.empty()) end.next_version = state.next_version;
      // Skip states that only report new progress.
      if (end.update_states.empty() || end.update_states.back().state != state.state)
        end.AddUpdateState(state.state);
    }
    caller_.on_state.Run(state);
  }

  void OnResult(UpdateService_Result result) {
    WarnOfFailures();
    for (auto& [app_id, end] : ends_) {
      end.result = result;
      WriteAsync(end);
    }
    std::move(caller_.on_result).Run(result);
  }

 private:
  // Logs only one line for all applications, since they usually fail for the same reason.
  void WarnOfFailures() const {
    const auto first = std::ranges::find_if(ends_, &NeedsWarning);
    if (first == ends_.end()) return;
    const auto& [category, code, extra_code1] = first->second.errors.back();
    LOG(WARNING) << std::ranges::count_if(ends_, &NeedsWarning) << " of " << ends_.size()
                 << " applications could not be updated. " << std::quoted(first->first)
                 << ": error category " << category << ", error code " << code << ", extra code "
                 << extra_code1 << ".";
  }

  Observer caller_;
  std::map<std::string, UpdateEndEvent, update_client::AppIdLess> ends_;
};

class RecordedInstall : public base::RefCounted<RecordedInstall> {
 public:
  RecordedInstall(const std::string& app_id, base::scoped_refptr<PersistedData> persisted_data,
                  Observer caller)
      : app_id_(app_id), persisted_data_(std::move(persisted_data)), caller_(std::move(caller)) {
    InstallStartEvent start;
    start.app_id = app_id;
    WriteAsync(start);
    end_.event_id = start.event_id;
  }

  void OnState(const UpdateState& state) {
    AddErrorOf(state, end_);
    caller_.on_state.Run(state);
  }

  void OnResult(UpdateService_Result result) {
    const base::Version version = persisted_data_->GetProductVersion(app_id_);
    if (version.IsValid()) end_.version = version.GetString();
    WriteAsync(end_);
    std::move(caller_.on_result).Run(result);
  }

 private:
  const std::string app_id_;
  const base::scoped_refptr<PersistedData> persisted_data_;
  Observer caller_;
  InstallEndEvent end_;
};

}  // namespace

Observer RecordUpdate(const std::vector<std::string>& app_ids, UpdateService_Priority priority,
                      Observer caller) {
  return MakeObserver<RecordedUpdate>(app_ids, priority, std::move(caller));
}

Observer RecordInstall(const std::string& app_id, base::scoped_refptr<PersistedData> persisted_data,
                       Observer caller) {
  return MakeObserver<RecordedInstall>(app_id, std::move(persisted_data), std::move(caller));
}

}  // namespace updater
