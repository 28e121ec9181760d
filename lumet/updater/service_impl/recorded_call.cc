#include "lumet/updater/service_impl/recorded_call.h"

#include <map>
#include <utility>

#include "lumet/updater/history/events.h"

namespace updater {
namespace {

void AddErrorOf(const UpdateState& state, HistoryEvent& event) {
  if (state.error_category != 0)
    event.errors.push_back({state.error_category, state.error_code, state.extra_code1});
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
      end.AddUpdateState(state.state);
    }
    caller_.on_state.Run(state);
  }

  void OnResult(UpdateService_Result result) {
    for (auto& [app_id, end] : ends_) {
      end.result = result;
      WriteAsync(end);
    }
    std::move(caller_.on_result).Run(result);
  }

 private:
  Observer caller_;
  std::map<std::string, UpdateEndEvent> ends_;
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
    end_.version = persisted_data_->GetProductVersion(app_id_).GetString();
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
