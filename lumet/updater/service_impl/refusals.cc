#include "lumet/updater/service_impl/refusals.h"

#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "lumet/updater/service_impl/components.h"
#include "lumet/updater/service_impl/engine_reports.h"
#include "lumet/updater/service_impl/post_reply.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using Result = UpdateService_Result;

// The error codes of calls that policies forbid.
constexpr auto kInstallDisabledByPolicy = static_cast<int32_t>(0x80040812);
constexpr auto kUpdateDisabledByPolicy = static_cast<int32_t>(0x80040813);
constexpr auto kForegroundUpdateDisabledByPolicy = static_cast<int32_t>(0x8004081F);

void HandleUpdateDisabledByPolicy(const std::string& app_id, int32_t error_code,
                                  Observer observer) {
  Refuse(app_id, {update_client::ErrorCategory::kInstaller, error_code}, Result::kUpdateCheckFailed,
         std::move(observer));
}

}  // namespace

bool RefuseInvalidId(const char* action, const std::string& app_id,
                     UpdateService::Callback& callback) {
  if (IsValidAppId(app_id)) return false;
  VLOG(1) << "Refusing to " << action << " an invalid app ID: " << app_id;
  PostReply(FROM_HERE, std::move(callback), Result::kInvalidArgument);
  return true;
}

bool RefuseLongIndex(const std::string& app_id, const std::string& install_data_index,
                     UpdateService::Callback& callback) {
  if (install_data_index.size() <= kMaxInstallDataIndexSize) return false;
  VLOG(1) << "Refusing an install data index of " << install_data_index.size() << " bytes for "
          << app_id;
  PostReply(FROM_HERE, std::move(callback), Result::kInvalidArgument);
  return true;
}

bool RefuseUpdate(const Configurator& config, const std::string& app_id,
                  UpdateService_Priority priority, Observer& observer) {
  if (!config.UpdaterPersistedData()->IsRegistered(app_id)) {
    std::move(observer.on_result).Run(Result::kInvalidArgument);
    return true;
  }
  const std::optional<int> policy = config.PolicyServiceRef()->GetAppUpdatePolicy(app_id);
  if (!IsUpdateRefused(policy, priority)) return false;
  HandleUpdateDisabledByPolicy(app_id,
                               policy == kPolicyBackgroundUpdatesOnly
                                   ? kForegroundUpdateDisabledByPolicy
                                   : kUpdateDisabledByPolicy,
                               std::move(observer));
  return true;
}

bool RefuseInstall(const Configurator& config, const std::string& app_id, Observer& observer) {
  if (!IsInstallRefused(config, app_id)) return false;
  HandleUpdateDisabledByPolicy(app_id, kInstallDisabledByPolicy, std::move(observer));
  return true;
}

void Refuse(const std::string& app_id, const update_client::CategorizedError& error, Result result,
            Observer observer) {
  PostReply(FROM_HERE, std::move(observer.on_state), MakeFinalState(app_id, {.error = error}));
  PostReply(FROM_HERE, std::move(observer.on_result), result);
}

}  // namespace updater
