#include "components/update_client/engine/update_engine.h"

#include <algorithm>
#include <set>
#include <string_view>
#include <utility>

#include "base/functional/callback_helpers.h"
#include "components/update_client/engine/component.h"
#include "components/update_client/model/post.h"

namespace update_client {
namespace {

// The longest pause that the server can ask for. If the stored end of a pause lies further in the
// future, the system clock was wrong when the end was stored. Such a pause is ignored.
constexpr base::TimeDelta kMaxThrottle = base::Hours(24);

constexpr std::pair<std::string_view, ProtocolError> kErrorStatuses[] = {
    {"error-unknownApplication", ProtocolError::kUnknownApplication},
    {"restricted", ProtocolError::kRestrictedApplication},
    {"error-invalidAppId", ProtocolError::kInvalidAppId},
    {"error-osnotsupported", ProtocolError::kOsNotSupported},
    {"error-hwnotsupported", ProtocolError::kHardwareNotSupported},
    {"error-hash", ProtocolError::kNoHash},
    {"error-unsupportedprotocol", ProtocolError::kUnsupportedProtocol},
    {"error-internal", ProtocolError::kInternal},
    {"error-inexpressible", ProtocolError::kInexpressible},
};

// Returns the error in the server's answer about an application. There is none if the status is
// "ok" or "noupdate". `answer` is null if the response doesn't mention the application.
CategorizedError ErrorOf(const AppResult* answer) {
  if (!answer) return Categorize(ProtocolError::kApplicationNotInResponse);
  if (answer->status == "ok" || answer->status == "noupdate") return {};
  for (const auto& [status, error] : kErrorStatuses) {
    if (answer->status == status) return Categorize(error);
  }
  return Categorize(ProtocolError::kUnknownStatus);
}

void NotifyBoth(const ZnxStateChangeCallback& caller, const ZnxStateChangeCallback& observers,
                const ZnxUpdateItem& item) {
  if (caller) caller.Run(item);
  observers.Run(item);
}

}  // namespace

UpdateEngine::UpdateEngine(base::scoped_refptr<Configurator> config,
                           ZnxStateChangeCallback notify_observers)
    : config_(std::move(config)),
      ping_manager_(config_),
      notify_observers_(std::move(notify_observers)) {}

UpdateEngine::~UpdateEngine() = default;

base::RepeatingClosure UpdateEngine::Update(UpdateRequest request, ZnxDataCallback data_callback,
                                            ZnxStateChangeCallback state_callback,
                                            CompletionCallback done) {
  const auto refuse = [&](UpdateClientError error) {
    Post(base::BindOnce(std::move(done), error));
    return base::DoNothing();
  };
  if (request.ids.empty() || std::ranges::any_of(request.ids, &std::string::empty))
    return refuse(UpdateClientError::kInvalidArgument);
  if (!request.is_foreground && IsThrottled()) return refuse(UpdateClientError::kRetryLater);

  const auto context = base::MakeRefCounted<UpdateContext>(
      config_, std::move(request),
      base::BindRepeating(&NotifyBoth, std::move(state_callback), notify_observers_),
      std::move(done));
  const bool is_new = update_contexts_.emplace(context->session_id, context).second;
  CHECK(is_new);
  std::move(data_callback)
      .Run(context->request.ids, base::BindOnce(&UpdateEngine::StartOperation, this, context));
  return base::BindRepeating(&UpdateContext::Cancel, context);
}

void UpdateEngine::StartOperation(Context context,
                                  const std::vector<std::optional<ZnxComponent>>& records) {
  const std::vector<std::string>& ids = context->request.ids;
  if (records.size() != ids.size())
    return UpdateComplete(context, UpdateClientError::kBadZnxDataCallback);

  std::set<std::string_view, AppIdLess> seen;
  for (size_t i = 0; i < ids.size(); ++i) {
    if (!seen.insert(ids[i]).second) continue;
    if (records[i] && IsSameAppId(GetZnxComponentId(*records[i]), ids[i])) {
      context->component(ids[i]).SetRecord(*records[i]);
      context->components_to_check_for_updates.push_back(ids[i]);
    } else {
      context->component_queue.push_back(ids[i]);
    }
  }
  Post(base::BindOnce(context->components_to_check_for_updates.empty()
                          ? &UpdateEngine::HandleComponent
                          : &UpdateEngine::DoUpdateCheck,
                      this, context));
}

void UpdateEngine::DoUpdateCheck(Context context) {
  for (const std::string& id : context->components_to_check_for_updates)
    context->component(id).Handle(base::DoNothing());
  context->update_checker = std::make_unique<UpdateChecker>(*context);
  context->update_checker->CheckForUpdates(
      base::BindOnce(&UpdateEngine::UpdateCheckResultsAvailable, this, context));
}

void UpdateEngine::UpdateCheckResultsAvailable(Context context,
                                               UpdateChecker::ResultsOrError results,
                                               int32_t retry_after_sec) {
  Throttle(retry_after_sec);
  const std::vector<std::string>& ids = context->components_to_check_for_updates;
  const base::RepeatingClosure one_done = base::BarrierClosure(
      ids.size(), base::BindOnce(&UpdateEngine::UpdateCheckComplete, this, context));

  if (!results.has_value()) {
    context->update_check_error = results.error().code;
    for (const std::string& id : ids)
      context->component(id).SetUpdateCheckResult(nullptr, results.error(), one_done);
    return;
  }
  std::map<std::string_view, const AppResult*, AppIdLess> answers;
  for (const AppResult& answer : results.value().apps) answers[answer.app_id] = &answer;
  for (const std::string& id : ids) {
    const AppResult* answer = answers[id];
    context->component(id).SetUpdateCheckResult(answer, ErrorOf(answer), one_done);
  }
}

void UpdateEngine::UpdateCheckComplete(Context context) {
  for (const std::string& id : context->components_to_check_for_updates) {
    context->component_queue.push_back(id);
    context->component(id).Handle(base::DoNothing());
  }
  Post(base::BindOnce(&UpdateEngine::HandleComponent, this, context));
}

void UpdateEngine::HandleComponent(Context context) {
  if (context->component_queue.empty()) {
    return UpdateComplete(context, context->update_check_error
                                       ? UpdateClientError::kUpdateCheckError
                                       : UpdateClientError::kNone);
  }
  Component& component = context->component(context->component_queue.front());
  if (!context->next_update_delay.is_zero() && component.is_update_available()) {
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
        FROM_HERE, base::BindOnce(&UpdateEngine::HandleComponent, this, context),
        std::exchange(context->next_update_delay, base::TimeDelta()));
    return;
  }
  component.Handle(base::BindOnce(&UpdateEngine::HandleComponentComplete, this, context));
}

void UpdateEngine::HandleComponentComplete(Context context) {
  Component& component = context->component(context->component_queue.front());
  base::OnceClosure go_on = base::BindOnce(&UpdateEngine::HandleComponent, this, context);
  if (!component.is_handled()) return Post(std::move(go_on));

  context->next_update_delay = component.GetUpdateDuration();
  context->component_queue.pop_front();
  std::vector<base::Value::Dict> events = component.TakeEvents();
  if (events.empty()) return Post(std::move(go_on));
  ping_manager_.SendPing(context->session_id, context->request.server_type, component.record(),
                         std::move(events), std::move(go_on));
}

void UpdateEngine::UpdateComplete(Context context, UpdateClientError error) {
  const size_t removed = update_contexts_.erase(context->session_id);
  CHECK(removed == 1);
  Post(base::BindOnce(std::move(context->callback), error));
}

bool UpdateEngine::IsThrottled() const {
  const base::Time until = config_->EnginePersistedData()->GetThrottleUpdatesUntil();
  const base::Time now = base::Time::Now();
  return !until.is_null() && until - kMaxThrottle < now && now < until;
}

void UpdateEngine::Throttle(int32_t retry_after_sec) {
  if (retry_after_sec < 0) return;
  const base::TimeDelta pause = std::min(base::Seconds(retry_after_sec), kMaxThrottle);
  config_->EnginePersistedData()->SetThrottleUpdatesUntil(
      pause.is_zero() ? base::Time() : base::Time::Now() + pause);
}

void UpdateEngine::SendPing(const ZnxComponent& record, const PingParams& params,
                            CompletionCallback done) {
  std::vector<base::Value::Dict> events(1);
  base::Value::Dict& event = events[0];
  event.Set("eventtype", params.event_type);
  event.Set("eventresult", params.event_result);
  if (params.error_code) event.Set("errorcode", params.error_code);
  if (params.extra_code1) event.Set("extracode1", params.extra_code1);
  if (!params.app_command_id.empty()) event.Set("appcommandid", params.app_command_id);
  event.Set("previousversion", record.version.GetString());
  ping_manager_.SendPing(MakeSessionId(), record.server_type, record, std::move(events),
                         base::BindOnce(std::move(done), UpdateClientError::kNone));
}

std::optional<ZnxUpdateItem> UpdateEngine::GetUpdateState(const std::string& id) const {
  for (const auto& [session_id, context] : update_contexts_) {
    if (context->components.contains(id)) return context->component(id).GetUpdateItem();
  }
  return std::nullopt;
}

}  // namespace update_client
