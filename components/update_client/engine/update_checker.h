#ifndef COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CHECKER_H_
#define COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CHECKER_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/containers/expected.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "components/update_client/engine/update_context.h"
#include "components/update_client/model/cancellation.h"
#include "components/update_client/protocol/protocol_request.h"
#include "components/update_client/protocol/protocol_response.h"
#include "components/update_client/stores/znx_cache.h"

namespace update_client {

// Makes the update check of one request: asks the server about all applications that the caller has
// described by a `ZnxComponent`. Stores the result in the persisted data: the error or, after a
// success, the server's day number and the cohort of each application (see
// persisted_data_interface.h).
//
// The addresses of the server are tried one after another. After a failed transfer, the next
// address is tried unless the server has asked for a pause. Applications that require encryption
// are left out of requests to addresses without encryption.
//
// Destroying the object cancels the check, and the callback never runs.
class UpdateChecker {
 public:
  // The server's response, or an error of the category `kUpdateCheck`.
  using ResultsOrError = base::Expected<ParseResults, CategorizedError>;
  // `retry_after_sec` is the pause that the server has asked for. It is usually negative if the
  // server has said nothing about a pause.
  using Callback = base::OnceCallback<void(ResultsOrError, int32_t retry_after_sec)>;

  // `context` must outlive this object.
  explicit UpdateChecker(const UpdateContext& context);
  UpdateChecker(const UpdateChecker&) = delete;
  UpdateChecker& operator=(const UpdateChecker&) = delete;
  ~UpdateChecker();

  // May be called only once. `done` runs in a later task.
  void CheckForUpdates(Callback done);

 private:
  void OnCachedHashes(ZnxCache::HashesByAppId hashes);
  void OnUpdaterState(std::map<std::string, std::string> updater_state);
  void OnActiveBits(const std::set<std::string>& active_ids);
  void BuildAndSendRequest();
  ProtocolRequestApp MakeApp(const std::string& id, const ZnxComponent& record) const;
  void OnRequestSenderComplete(int error, const std::string& response, int retry_after_sec);
  void UpdateCheckSucceeded(const ParseResults& results, int32_t retry_after_sec);
  void UpdateCheckFailed(int32_t error, int32_t retry_after_sec);

  const UpdateContext& context_;
  Configurator& config_;
  UpdateClientPersistedDataInterface& data_;
  // The server type that selects the protocol version and the server's key. See `ChooseMode`.
  const UpdateServerType mode_;
  const std::vector<GURL> urls_;
  size_t current_url_ = 0;

  ZnxCache::HashesByAppId cached_hashes_;
  std::map<std::string, std::string> updater_state_;
  std::set<std::string> active_ids_;

  Callback done_;
  const base::scoped_refptr<Cancellation> cancellation_ = base::MakeRefCounted<Cancellation>();
  base::WeakPtrFactory<UpdateChecker> weak_factory_{this};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_ENGINE_UPDATE_CHECKER_H_
