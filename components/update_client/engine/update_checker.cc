#include "components/update_client/engine/update_checker.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "components/update_client/engine/component.h"
#include "components/update_client/engine/request_parts.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/model/post.h"
#include "components/update_client/protocol/protocol_handler.h"
#include "components/update_client/sender/request_sender.h"

namespace update_client {
namespace {

// Returns the server type for this check. Usually, this is the type of the request. But if the
// request is for a single application whose own type is `kDefaultLegacy`, the check uses
// `kDefaultLegacy`.
UpdateServerType ChooseMode(const UpdateContext& context) {
  const std::vector<std::string>& ids = context.components_to_check_for_updates;
  const bool is_single_legacy =
      context.request.server_type == UpdateServerType::kDefault && ids.size() == 1 &&
      context.component(ids[0]).record().server_type == UpdateServerType::kDefaultLegacy;
  return is_single_legacy ? UpdateServerType::kDefaultLegacy : context.request.server_type;
}

}  // namespace

UpdateChecker::UpdateChecker(const UpdateContext& context)
    : context_(context),
      config_(*context.config),
      data_(*config_.EnginePersistedData()),
      mode_(ChooseMode(context)),
      urls_(mode_ >= UpdateServerType::kBrowser ? config_.UpdateUrl(mode_) : config_.UpdateUrl()) {}

UpdateChecker::~UpdateChecker() { cancellation_->Cancel(); }

void UpdateChecker::CheckForUpdates(Callback done) {
  done_ = std::move(done);
  config_.PackageCache()->ListHashesByAppId(
      base::BindOnce(&UpdateChecker::OnCachedHashes, weak_factory_.GetWeakPtr()));
}

void UpdateChecker::OnCachedHashes(ZnxCache::HashesByAppId hashes) {
  cached_hashes_ = std::move(hashes);
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, kFileTaskTraits,
      base::BindOnce(config_.GetUpdaterStateProvider(), /*is_machine=*/!config_.IsUserScope()),
      base::BindOnce(&UpdateChecker::OnUpdaterState, weak_factory_.GetWeakPtr()));
}

void UpdateChecker::OnUpdaterState(std::map<std::string, std::string> updater_state) {
  updater_state_ = std::move(updater_state);
  data_.GetActiveBits(context_.components_to_check_for_updates,
                      base::BindOnce(&UpdateChecker::OnActiveBits, weak_factory_.GetWeakPtr()));
}

void UpdateChecker::OnActiveBits(const std::set<std::string>& active_ids) {
  active_ids_ = active_ids;
  BuildAndSendRequest();
}

void UpdateChecker::BuildAndSendRequest() {
  if (urls_.empty()) return UpdateCheckFailed(ToCode(ProtocolError::kMissingUrls), 0);
  const GURL& url = urls_[current_url_];

  std::vector<std::string> ids;
  std::vector<ProtocolRequestApp> apps;
  apps.reserve(context_.components_to_check_for_updates.size());
  for (const std::string& id : context_.components_to_check_for_updates) {
    const ZnxComponent& record = context_.component(id).record();
    if (record.requires_network_encryption && !url.SchemeIsCryptographic()) continue;
    ids.push_back(id);
    apps.push_back(MakeApp(id, record));
  }
  if (apps.empty()) return UpdateCheckFailed(ToCode(ProtocolError::kMissingUrls), 0);

  const bool use_signing = config_.RequestSigningEnabled();
  const auto sender = base::MakeRefCounted<RequestSender>(
      config_.FetcherFactory(), use_signing ? config_.ServerProofKey(mode_) : ProofKey());
  cancellation_->OnCancel(sender->Send(
      {url},
      MakeUpdateRequestHeaders(config_.ProductId(), config_.ProductVersion(), ids,
                               context_.request.is_foreground),
      SerializeRequest(config_, mode_, context_.session_id, updater_state_, std::move(apps)),
      use_signing,
      base::BindOnce(&UpdateChecker::OnRequestSenderComplete, weak_factory_.GetWeakPtr())));
}

ProtocolRequestApp UpdateChecker::MakeApp(const std::string& id, const ZnxComponent& record) const {
  const bool is_active = active_ids_.contains(id);
  ProtocolAppParams app = DescribeApp(config_, record);
  if (mode_ == UpdateServerType::kDefaultLegacy) app.ap.clear();
  if (is_active) app.install_id = data_.GetInstallId(id);
  if (app.install_source.empty() && context_.request.is_foreground) app.install_source = "ondemand";

  const auto [first, last] = cached_hashes_.equal_range(base::ToLowerASCII(id));
  for (auto entry = first; entry != last; ++entry) app.cached_hashes.push_back(entry->second);

  app.update_check = MakeProtocolUpdateCheck(
      /*is_update_disabled=*/!AreUpdatesAllowed(record, config_), record.target_version_prefix,
      record.rollback_allowed, record.same_version_update_allowed);
  if (!record.install_data_index.empty())
    app.data.push_back({"install", record.install_data_index, /*untrusted_data=*/""});
  app.ping = MakeProtocolPing(id, data_, is_active);
  return MakeProtocolApp(std::move(app));
}

void UpdateChecker::OnRequestSenderComplete(int error, const std::string& response,
                                            int retry_after_sec) {
  cancellation_->Clear();
  if (error) {
    VLOG(1) << "RequestSender failed " << error;
    if (retry_after_sec < 1 && ++current_url_ < urls_.size()) return BuildAndSendRequest();
    return UpdateCheckFailed(error, retry_after_sec);
  }
  const auto parser = config_.GetProtocolHandlerFactory()->CreateParser();
  if (!parser->Parse(response)) {
    VLOG(1) << "Parse failed " << parser->errors();
    return UpdateCheckFailed(ToCode(ProtocolError::kParseFailed), retry_after_sec);
  }
  UpdateCheckSucceeded(parser->results(), retry_after_sec);
}

void UpdateChecker::UpdateCheckSucceeded(const ParseResults& results, int32_t retry_after_sec) {
  for (const AppResult& app : results.apps) {
    if (app.cohort) data_.SetCohort(app.app_id, *app.cohort);
    if (app.cohort_name) data_.SetCohortName(app.app_id, *app.cohort_name);
    if (app.cohort_hint) data_.SetCohortHint(app.app_id, *app.cohort_hint);
  }
  data_.SetLastUpdateCheckError({});
  data_.SetDateLastData(context_.components_to_check_for_updates, results.daystart_elapsed_days,
                        base::BindOnce(std::move(done_), results, retry_after_sec));
}

void UpdateChecker::UpdateCheckFailed(int32_t error, int32_t retry_after_sec) {
  const CategorizedError failure = {ErrorCategory::kUpdateCheck, error};
  data_.SetLastUpdateCheckError(failure);
  Post(base::BindOnce(std::move(done_), failure, retry_after_sec));
}

}  // namespace update_client
